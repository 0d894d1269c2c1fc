import { nextTick, onBeforeUnmount, onMounted, type Ref, shallowRef, watch } from 'vue'
import { writeNumber } from '../../../core/data/numbers.ts'
import { failureText } from '../../../platform/browser.ts'
import { Failure, t } from '../../../platform/data.ts'
import { feedback } from '../../store/feedback.ts'

const printing = shallowRef(false)
const turns = ['beforeprint', 'afterprint'] as const
let isFollowed = false

/**
 * Whether the page is being put on paper, which can't be scrolled, nor turned to the next page of a list. `redraw` has to
 * draw at once: a queued drawing would come too late.
 */
export function usePaper(redraw: () => void): Readonly<Ref<boolean>> {
  if (!isFollowed) {
    isFollowed = true
    // before all that is to be drawn
    for (const turn of turns) addEventListener(turn, () => void (printing.value = turn === 'beforeprint'), true)
  }
  onMounted(() => turns.forEach(turn => addEventListener(turn, redraw)))
  onBeforeUnmount(() => turns.forEach(turn => removeEventListener(turn, redraw)))
  return printing
}

/** Fetches all rows of a list, and gives the way back to its page. */
type Fetch = () => Promise<() => void>
const pagedLists = new Set<Fetch>()

/** A list that has a part of its rows alone, and the server the others. */
interface PartOfList {
  total: () => number
  /** More would take a browser minutes to lay out. */
  most?: number
  isWhole: () => boolean
  isLoading: () => boolean
  /** Asks the server for all of them, and gives the way back. */
  ask: () => () => void
}
const MOST_ROWS = 5000
const PATIENCE = 60_000

async function fetchAll({ total, most = MOST_ROWS, isWhole, isLoading, ask }: PartOfList): Promise<() => void> {
  if (isWhole()) return () => {}
  if (total() > most) throw new Failure(400, t('widgets.list.tooLong', { most: writeNumber(most) }))
  const goBack = ask()
  await new Promise<void>((resolve, reject) => {
    const stop = watch(
      () => !isLoading() && isWhole(),
      isThere => isThere && end(resolve),
      { flush: 'post' },
    )
    const waiting = setTimeout(() => {
      goBack()
      end(() => reject(new Failure('widgets.list.notFetched', 'widgets.list.notFetched')))
    }, PATIENCE)
    function end(tell: () => void) {
      stop()
      clearTimeout(waiting)
      tell()
    }
  })
  return goBack
}

export function useWholePrint(list: PartOfList): void {
  const fetch = () => fetchAll(list)
  onMounted(() => pagedLists.add(fetch))
  onBeforeUnmount(() => pagedLists.delete(fetch))
}

/** What a print button calls: the page as it stands, but with every row of its lists, also those that the server still has. */
export async function printPage(): Promise<void> {
  const fetched = await Promise.allSettled([...pagedLists].map(fetch => fetch()))
  const goBack = () => fetched.forEach(each => each.status === 'fulfilled' && each.value())
  const failed = fetched.find(each => each.status === 'rejected')
  if (failed) {
    goBack()
    feedback(failureText(failed.reason), 8000)
    return
  }
  await nextTick()
  // a phone goes on while its sheets are still being made
  addEventListener('afterprint', goBack, { once: true })
  window.print()
}
