import { onBeforeUnmount, onMounted, type Ref, shallowRef } from 'vue'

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
