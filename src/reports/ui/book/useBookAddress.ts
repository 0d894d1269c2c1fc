import { computed, watch } from 'vue'
import { type HistoryState, useRouter } from 'vue-router'
import { currentRoute } from '../../../platform/browser.ts'
import { copy, same } from '../../../platform/data.ts'
import { feedback } from '../../../widgets/offers.ts'
import type { Filters } from '../../../widgets/data/filters.ts'
import { addressOf, filtersAt, tooLongIn } from '../../data/bookAddress.ts'
import { usualFilters } from '../filters/bookFilters.ts'
import type { BookKind } from './useBook.ts'

/**
 * The address of a book tells its filters, so that the browser's back, a reload and a sent link lead to the same book.
 * `follow` gets those that a step of the browser has led to.
 */
export function useBookAddress(
  { filters: names, defaultValues }: Pick<BookKind<never>, 'filters' | 'defaultValues'>,
  follow: (filters: Filters) => void,
) {
  const router = useRouter()
  const page = currentRoute().name
  const usual = usualFilters(names, defaultValues)
  const isFilter = ([name]: [string, unknown]) => name in usual
  /** A printed book may have its days in its path. */
  const daysInPath = () => {
    const { from, to } = currentRoute().params
    return from && to ? { dateFrom: String(from), dateTo: String(to) } : {}
  }
  const here = () => ({ ...daysInPath(), ...Object.fromEntries(Object.entries(currentRoute().query).filter(isFilter)) })
  let told: unknown = here()

  /** What is too long for the address stays with the step of the browser, so that back and a reload find it. */
  function read(address: ReturnType<typeof here>): Filters {
    const filters = filtersAt(address, names, usual)
    const { tooLong = {} } = (history.state ?? {}) as { tooLong?: Filters }
    if (tooLongIn(address, { ...tooLong, ...filters }, names).length) feedback('reports.linkTooLong', 8000)
    return { ...tooLong, ...filters }
  }

  watch(here, address => {
    if (currentRoute().name !== page || same(address, told)) return
    told = address
    follow(read(address))
  })

  const periodOf = ({ dateFrom, dateTo }: Record<string, unknown>) => `${String(dateFrom)} ${String(dateTo)}`
  const queryOf = (filters: Filters) => ({
    ...Object.fromEntries(Object.entries(currentRoute().query).filter(each => !isFilter(each))),
    ...addressOf(filters, names, usual),
  })
  const tooLongOf = (filters: Filters) => {
    const address = addressOf(filters, names, usual)
    const read = filtersAt(address, names, usual)
    return copy(Object.fromEntries(Object.keys(address).flatMap(key => (key in read ? [] : [[key, filters[key]]]))))
  }
  return {
    began: read(here()),
    tell(filters: Filters): void {
      const query = queryOf(filters)
      told = addressOf(filters, names, usual)
      // the router adds what else the step knows
      const state = { tooLong: tooLongOf(filters) } as HistoryState
      if (!same(query, currentRoute().query)) void router.replace({ query, state })
      else history.replaceState({ ...history.state, ...state }, '')
    },
    /** Goes on to a part of the period, from which the browser leads back. */
    open(filters: Filters): void {
      const query = queryOf(filters)
      void router.push({ query, state: { openedPeriod: periodOf(query), tooLong: tooLongOf(filters) } as HistoryState })
    },
    /** Whether the step before shows a longer period. */
    isOpened: computed(() => {
      const { query } = currentRoute()
      return (history.state as { openedPeriod?: string } | null)?.openedPeriod === periodOf(query)
    }),
  }
}
