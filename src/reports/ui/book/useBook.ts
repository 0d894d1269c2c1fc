import { computed, reactive, ref } from 'vue'
import { type Asked, useAnswer } from '../../../platform/browser.ts'
import type { FilterName } from '../../../widgets/data/filterList.ts'
import type { Filters } from '../../../widgets/data/filters.ts'
import type { ExportRows } from '../../../widgets/data/sheets.ts'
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
  /** How much there is to show; an answer that is a list knows that itself. */
  count?(answer: Answer): number
  /** What the book will hold, while it holds nothing. */
  emptyHelp?: string
  exports?: readonly {
    /** Begins the name of the file. */
    file: string
    label?: string
    data(answer: Answer, filters: Filters): string | ExportRows
  }[]
}

export interface Book<Answer> {
  readonly kind: BookKind<Answer>
  /** Of what is shown. */
  readonly filters: Filters
  /** Nothing after a question that failed: no rows may stand under another period's name. */
  readonly answer: Answer | undefined
  readonly count: number
  readonly state: Asked
  search(filters: Filters): void
  retry(): void
}

/**
 * A record book is its question, its exports and its table:
 * `const book = useBook({ name: 'base_report', filters: ['date'], ask: filters => Api.getReport.call(asked(filters)), … })`, then
 * `<ReportPage v-slot="{ answer }" :book="book"><BookTable :rows="answer" … /></ReportPage>`
 */
export function useBook<Answer>(kind: BookKind<Answer>): Book<Answer> {
  const filters = ref<Filters>()
  const asked = useAnswer(() => {
    const chosen = filters.value
    return chosen && kind.ask(chosen).then(found => ({ found, chosen }))
  })
  const shown = computed(() => (asked.state.failure ? undefined : asked.value))
  const answer = computed(() => shown.value?.found)
  const count = computed(() => {
    if (answer.value === undefined) return 0
    return kind.count?.(answer.value) ?? (Array.isArray(answer.value) ? answer.value.length : 1)
  })
  return reactive({
    kind,
    // rows and sums stand under their own period until those of the next have come
    filters: computed(() => shown.value?.chosen ?? filters.value ?? {}),
    answer,
    count,
    state: computed(() => asked.state),
    search: (chosen: Filters) => (filters.value = chosen),
    retry: asked.ask,
  })
}
