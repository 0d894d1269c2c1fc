import { computed, reactive, ref } from 'vue'
import { type Asked, useAnswer } from '../../../platform/browser.ts'
import { t } from '../../../platform/data.ts'
import type { FilterName } from '../../../widgets/data/filterList.ts'
import type { Filters } from '../../../widgets/data/filters.ts'
import type { ExportRows } from '../../../widgets/data/sheets.ts'
import { type BookTime, type Overview, together } from '../../data/overview.ts'
import type { BookName } from './books.ts'

/** What makes one record book differ from the others, but for its table. */
export interface BookKind<Answer> {
  name: BookName
  filters: readonly FilterName[]
  /** Saved filters are offered in books of the same name. */
  filterSetSubType: string
  customAttributesContext?: readonly string[]
  defaultValues?: Filters
  ask(filters: Filters): Promise<Answer>
  /** The same for a book that years make too long to be read: then it opens with its months. */
  open?(filters: Filters): Promise<Overview<Answer>>
  /** How much there is to show; an answer that is a list knows that itself. */
  count?(answer: Answer): number
  /** Kinds of work whose records may lack what the book has to tell. */
  lacking?: readonly string[]
  /** What the book will hold, while it holds nothing. */
  emptyHelp?: string
  exports?: readonly {
    /** Begins the name of the file. */
    file: string
    label?: string
    /** It holds no single works, so a long book has all of it at once. */
    isSum?: boolean
    /** An office takes it over as it is: nothing may stand in it but its rows. */
    isForm?: boolean
    /** What whoever saves the file has to know of it. */
    notice?(answer: Answer): string | undefined
    data(answer: Answer, filters: Filters): string | ExportRows
  }[]
}

export interface Book<Answer> {
  readonly kind: BookKind<Answer>
  /** Of what is shown. */
  readonly filters: Filters
  /** Nothing after a question that failed: no rows may stand under another period's name. */
  readonly answer: Answer | undefined
  /** In place of the works, where there are too many to read. */
  readonly months: readonly BookTime[] | undefined
  readonly count: number
  /** Why it is empty, or what will fill it. */
  readonly emptyHelp: string | undefined
  readonly state: Asked
  search(filters: Filters): void
  retry(): void
  /** With every work. */
  whole(): Promise<Answer>
}

/**
 * A record book is its question, its exports and its table:
 * `const book = useBook({ name: 'base_report', filters: ['date'], ask: filters => Api.getReport.call(asked(filters)), … })`, then
 * `<ReportPage v-slot="{ answer }" :book="book"><BookTable :rows="answer" … /></ReportPage>`. One that grows with the years has
 * `open` too, and `<BookWorks>` around its table.
 */
export function useBook<Answer>(kind: BookKind<Answer>): Book<Answer> {
  const filters = ref<Filters>()
  const asked = useAnswer(() => {
    const chosen = filters.value
    const opened = chosen && (kind.open?.(chosen) ?? kind.ask(chosen).then((answer): Overview<Answer> => ({ answer })))
    return opened?.then(found => ({ ...found, chosen }))
  })
  const shown = computed(() => (asked.state.failure ? undefined : asked.value))
  const answer = computed(() => shown.value?.answer)
  const months = computed(() => shown.value?.months)
  const count = computed(() => {
    if (months.value) return together(months.value).works
    if (answer.value === undefined) return 0
    return kind.count?.(answer.value) ?? (Array.isArray(answer.value) ? answer.value.length : 1)
  })
  const whole = async () => (months.value ? kind.ask(shown.value!.chosen!) : answer.value!)
  return reactive({
    kind,
    // rows and sums stand under their own period until those of the next have come
    filters: computed(() => shown.value?.chosen ?? filters.value ?? {}),
    answer,
    months,
    count,
    whole,
    emptyHelp: computed(() => (shown.value?.isForCustomers ? t('reports.book.forCustomers') : kind.emptyHelp)),
    state: computed(() => asked.state),
    search: (chosen: Filters) => (filters.value = chosen),
    retry: asked.ask,
  })
}
