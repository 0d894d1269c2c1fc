import { computed, type ComputedRef } from 'vue'
import { formatDate } from '../../../core/data/formatting.ts'
import { t } from '../../../platform/data.ts'
import { type FilterName, filterList } from '../../../widgets/data/filterList.ts'
import { type Filters, selectedFilters } from '../../../widgets/data/filters.ts'
import { type Choices, filterText, useChoices } from '../../../widgets/offers.ts'
import { inOrder, usualFilters } from './bookFilters.ts'

/** "Plodiny", "Pšenice ozimá, Mák setý" */
export interface SaidFilter {
  name: FilterName
  label: string
  chosen: string
}

/** The period stands by itself, and names of fields leave nothing out. */
const toldApart: readonly FilterName[] = ['date', 'preset-dates', 'season', 'showFieldNames']
/** Their choices are names themselves. */
const byName: readonly FilterName[] = ['crops', 'customer', 'customers']

/** What a record book was narrowed to, in words: an inspector must see that a sheet is only a part of it. */
export function useSaidFilters(
  names: readonly FilterName[],
  defaultValues: Filters | undefined,
  filters: () => Filters,
  known: () => Choices,
): ComputedRef<SaidFilter[]> {
  const usual = usualFilters(names, defaultValues)
  const narrowing = computed(() => {
    const chosen = selectedFilters(filters(), usual)
    const isChosen = (name: FilterName) =>
      Object.keys(filterList[name].values).some(key => key in filters() && key in chosen)
    return inOrder(names).filter(name => !toldApart.includes(name) && isChosen(name))
  })
  const choicesOf = useChoices(
    () => narrowing.value,
    known,
    () => false,
  )
  function labelOf(name: FilterName, value: unknown): string {
    const choice = choicesOf(name).find(each => each.value === value)
    return choice?.label ?? (byName.includes(name) ? String(value) : t('widgets.filters.gone'))
  }
  function chosenOf(name: FilterName): string {
    const { input, values } = filterList[name]
    const [value] = Object.keys(values).map(key => filters()[key])
    if (input === 'products') return (value as { title: string }[]).map(({ title }) => title).join(', ')
    if (input === 'attributes')
      return Object.values(value as object)
        .map(String)
        .join(', ')
    return [value]
      .flat()
      .map(each => labelOf(name, each))
      .join(', ')
  }
  function said(name: FilterName): SaidFilter[] {
    const { input, values } = filterList[name]
    if (input !== 'days') return [{ name, label: filterText(name), chosen: chosenOf(name) }]
    // sown from a day, until another, or both
    return Object.keys(values).flatMap((key, end) => {
      const day = filters()[key] as Date | null
      return day ? { name, label: filterText(name, end), chosen: formatDate(day) } : []
    })
  }
  return computed(() => narrowing.value.flatMap(said))
}
