import {
  type ComponentPublicInstance,
  computed,
  type ObjectDirective,
  onBeforeUnmount,
  onMounted,
  shallowRef,
  watch,
} from 'vue'

const rowsInBlock = 25
/** So many rows are simply drawn. */
const drawnAtOnce = 100

interface Block<Row> {
  index: number
  /** None while the block is out of sight: it then only keeps its place. */
  rows?: readonly Row[]
  height?: number
}

/**
 * Draws of a long list only what is near the visible part. Blocks of rows are bodies of their own within the table, and
 * the browser tells which of them come near. Paper gets all of them.
 */
export function useRowBlocks<Row>(rows: () => readonly Row[], table: () => ComponentPublicInstance | null) {
  const isLong = computed(() => rows().length > drawnAtOnce)
  const near = shallowRef<ReadonlySet<number>>(new Set([0, 1]))
  const printing = shallowRef(false)
  const heights = new Map<number, number>()
  let usualHeight = 52 * rowsInBlock
  let observer: IntersectionObserver | undefined

  function seen(entries: IntersectionObserverEntry[]) {
    const now = new Set(near.value)
    for (const { target, isIntersecting, boundingClientRect } of entries) {
      const index = Number((target as HTMLElement).dataset.block)
      if (isIntersecting) now.add(index)
      else if (now.delete(index) && boundingClientRect.height) {
        usualHeight = boundingClientRect.height
        heights.set(index, usualHeight)
      }
    }
    near.value = now
  }

  /** v-block="isLong" on the body of a block. */
  const vBlock: ObjectDirective<HTMLElement, boolean> = {
    mounted(body, { value }) {
      if (!value) return
      observer ??= new IntersectionObserver(seen, { root: body.closest('.v-table__wrapper'), rootMargin: '1000px 0px' })
      observer.observe(body)
    },
    beforeUnmount: body => observer?.unobserve(body),
  }
  const forget = () => {
    observer?.disconnect()
    observer = undefined
  }
  watch(isLong, forget)
  watch(rows, () => heights.clear(), { flush: 'sync' })

  const blocks = computed<Block<Row>[]>(() => {
    const all = rows()
    if (!isLong.value || printing.value) return [{ index: 0, rows: all }]
    return Array.from({ length: Math.ceil(all.length / rowsInBlock) }, (_, index) => {
      const from = index * rowsInBlock
      if (near.value.has(index)) return { index, rows: all.slice(from, from + rowsInBlock) }
      const share = Math.min(1, (all.length - from) / rowsInBlock)
      return { index, height: heights.get(index) ?? usualHeight * share }
    })
  })

  // the page is put on paper before a queued drawing would have its turn
  const print = (event: Event) => {
    printing.value = event.type === 'beforeprint'
    if (isLong.value) table()?.$.update()
  }
  onMounted(() => {
    addEventListener('beforeprint', print)
    addEventListener('afterprint', print)
  })
  onBeforeUnmount(() => {
    removeEventListener('beforeprint', print)
    removeEventListener('afterprint', print)
    forget()
  })

  return { blocks, isLong, vBlock }
}
