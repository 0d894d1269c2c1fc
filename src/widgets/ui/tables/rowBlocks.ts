import {
  type ComponentPublicInstance,
  computed,
  inject,
  type InjectionKey,
  onBeforeUnmount,
  onMounted,
  provide,
  type Ref,
  shallowRef,
} from 'vue'
import { inItsFrame } from '../waiting/frames.ts'
import { usePaper } from './printing.ts'

const rowsInBlock = 12
/** A slow phone draws so many between two frames. */
const rowsInFrame = 2
/** So many rows are simply drawn. */
const drawnAtOnce = 100
/** Rows that are there before anybody has scrolled. */
const firstRows = 20
/** Drawn before it is seen. */
const ahead = '600px 0px'

export interface Block<Row> {
  /** Place of its first row in the list. */
  from: number
  rows: readonly Row[]
  /** It is there only while it is near the visible part. */
  comesAndGoes: boolean
}

type Tell = (isNear: boolean, height: number) => void
interface Watch {
  follow(body: Element, tell: Tell): void
  leave(body: Element): void
  /** As the first drawn ones have it. */
  rowHeight: Ref<number>
}
const watchKey: InjectionKey<Watch> = Symbol('blocks of rows')

/**
 * Draws of a long list only what is near the visible part. Blocks of rows are bodies of their own within the table, and
 * the browser tells which of them come near. Paper gets `all` rows, also those of other pages.
 */
export function useRowBlocks<Row>(
  rows: () => readonly Row[],
  all: () => readonly Row[],
  table: () => ComponentPublicInstance | null,
) {
  const isLong = computed(() => rows().length > drawnAtOnce)
  const printing = usePaper(() => table()?.$.update())
  const blocks = computed<Block<Row>[]>(() => {
    if (printing.value || !isLong.value)
      return [{ from: 0, rows: printing.value ? all() : rows(), comesAndGoes: false }]
    return Array.from({ length: Math.ceil(rows().length / rowsInBlock) }, (_, i) => {
      const from = i * rowsInBlock
      return { from, rows: rows().slice(from, from + rowsInBlock), comesAndGoes: true }
    })
  })

  const followed = new Map<Element, Tell>()
  let observer: IntersectionObserver | undefined
  function look(entries: IntersectionObserverEntry[]) {
    // after a jump first what is looked at, then what lies around it
    const inOrder = [...entries].sort((a, b) => offCentre(a) - offCentre(b))
    for (const { target, isIntersecting, boundingClientRect } of inOrder)
      followed.get(target)?.(isIntersecting, boundingClientRect.height)
  }
  provide(watchKey, {
    rowHeight: shallowRef(52),
    follow(body, tell) {
      observer ??= new IntersectionObserver(look, { root: body.closest('.v-table__wrapper'), rootMargin: ahead })
      followed.set(body, tell)
      observer.observe(body)
    },
    leave(body) {
      observer?.unobserve(body)
      followed.delete(body)
    },
  })

  return { blocks, isLong }
}

/** How many rows of this block are drawn, and how high the place of the others is. */
export function useBlock(block: () => Block<unknown>, body: Readonly<Ref<HTMLElement | null>>) {
  const { follow, leave, rowHeight } = inject(watchKey)!
  const drawn = shallowRef(!block().comesAndGoes ? Infinity : block().from < firstRows ? rowsInBlock : 0)
  const height = shallowRef<number>()
  let takeBack = () => {}
  function grow() {
    if (drawn.value >= rowsInBlock) return
    takeBack = inItsFrame(() => {
      const next = drawn.value + rowsInFrame
      drawn.value = next < block().rows.length ? next : rowsInBlock
      grow()
    })
  }
  function clear(wholeHeight: number) {
    if (!drawn.value) return
    takeBack = inItsFrame(() => {
      if (drawn.value === rowsInBlock) height.value = wholeHeight
      drawn.value = 0
    })
  }
  onMounted(() => {
    if (!block().comesAndGoes) return
    const element = body.value!
    if (!block().from) rowHeight.value = element.offsetHeight / block().rows.length
    follow(element, (isNear, wholeHeight) => {
      takeBack()
      if (isNear) grow()
      // where somebody writes, nothing goes
      else if (!element.contains(document.activeElement)) clear(wholeHeight)
    })
    onBeforeUnmount(() => {
      takeBack()
      leave(element)
    })
  })

  const rest = computed(() => {
    const { length } = block().rows
    const missing = Math.max(0, length - drawn.value)
    return missing && (missing / length) * (height.value ?? rowHeight.value * length)
  })
  return { drawn, rest }
}

const offCentre = ({ boundingClientRect: block, rootBounds }: IntersectionObserverEntry) =>
  Math.abs(block.top + block.bottom - (rootBounds ? rootBounds.top + rootBounds.bottom : 0))
