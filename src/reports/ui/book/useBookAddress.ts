import { computed, watch } from 'vue'
import { useRouter } from 'vue-router'
import { currentRoute } from '../../../platform/browser.ts'
import { same } from '../../../platform/data.ts'
import type { Filters } from '../../../widgets/data/filters.ts'
import { addressOf, filtersAt } from '../../data/bookAddress.ts'
import { usualFilters } from '../filters/offered.ts'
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
  const here = () => Object.fromEntries(Object.entries(currentRoute().query).filter(isFilter))
  let told: unknown = here()

  watch(here, address => {
    if (currentRoute().name !== page || same(address, told)) return
    told = address
    follow(filtersAt(address, names, usual))
  })

  const periodOf = ({ dateFrom, dateTo }: Record<string, unknown>) => `${String(dateFrom)} ${String(dateTo)}`
  const queryOf = (filters: Filters) => ({
    ...Object.fromEntries(Object.entries(currentRoute().query).filter(each => !isFilter(each))),
    ...addressOf(filters, names, usual),
  })
  return {
    began: filtersAt(here(), names, usual),
    tell(filters: Filters): void {
      const query = queryOf(filters)
      told = addressOf(filters, names, usual)
      if (!same(query, currentRoute().query)) void router.replace({ query })
    },
    /** Goes on to a part of the period, from which the browser leads back. */
    open(filters: Filters): void {
      const query = queryOf(filters)
      void router.push({ query, state: { openedPeriod: periodOf(query) } })
    },
    /** Whether the step before shows a longer period. */
    isOpened: computed(() => {
      const { query } = currentRoute()
      return (history.state as { openedPeriod?: string } | null)?.openedPeriod === periodOf(query)
    }),
  }
}
