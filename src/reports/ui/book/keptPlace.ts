import { type Ref, watch } from 'vue'

interface Place {
  page: number
  /** A long table scrolls by itself. */
  table: number
}

/** Whoever comes back from a field is where he was in the book. `keep` is called when a link may lead away. */
export function useKeptPlace(book: Readonly<Ref<HTMLElement | null>>, isThere: () => boolean) {
  const table = () => book.value?.querySelector('.list-table-long .v-table__wrapper')
  const step = () => (history.state ?? {}) as { placeInBook?: Place }
  const { placeInBook: place } = step()
  watch(
    isThere,
    () => {
      if (!place) return
      scrollTo(0, place.page)
      table()?.scrollTo(0, place.table)
    },
    { once: true, flush: 'post' },
  )
  return {
    keep(): void {
      const placeInBook: Place = { page: scrollY, table: table()?.scrollTop ?? 0 }
      history.replaceState({ ...step(), placeInBook }, '')
    },
  }
}
