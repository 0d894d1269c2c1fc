import { computed, type ComputedRef, type InjectionKey } from 'vue'
import { fieldQuestions } from '../../../fields/data/fieldQuestions.ts'
import { useAnswer } from '../../../platform/browser.ts'
import { t } from '../../../platform/data.ts'
import { ALL } from '../../../widgets/data/filterList.ts'
import type { ExportRows } from '../../../widgets/data/sheets.ts'
import { type Firm, FirmsApi } from '../../data/firms.ts'
import { line, quoted } from '../../data/exports/csv.ts'

/** Name, address and number, as far as they are known. */
export function firmTexts({ name, id, street, city, zip }: Firm): string[] {
  const town = [zip, city].filter(Boolean).join(' ')
  const number = id && `${t('packages.ui-reports.components.ReportCompaniesDetails.ICO')}: ${id}`
  return [name, street, town, number].flatMap(text => text || [])
}

/** Whose a record book is. `chosen` names a user of land; without one it is about all firms of the farm. */
export function useFirms(chosen: () => string | undefined): ComputedRef<readonly Firm[]> {
  const own = useAnswer(() => FirmsApi.getFirms.call())
  const isChosen = computed(() => !!chosen() && chosen() !== ALL)
  const customers = useAnswer(() => (isChosen.value ? fieldQuestions.getCustomersCid.call() : undefined))
  return computed(() => {
    const firms = own.value ?? []
    // without an answer nobody knows which of them is meant
    if (!isChosen.value || !customers.value?.length) return firms
    const number = customers.value.find(({ name }) => name === chosen())?.cid
    const byNumber = firms.filter(({ id }) => !!id && id === number)
    return byNumber.length ? byNumber : firms.filter(({ name }) => name === chosen())
  })
}

type Exported = string | ExportRows
/** An exported book says below its rows whose it is: programs that read it know the rows by their places. */
export function signed(data: Exported, firms: readonly Firm[]): Exported {
  const lines = firms.map(firmTexts).filter(texts => texts.length)
  if (!lines.length) return data
  return typeof data === 'string'
    ? `${data}\n${lines.map(texts => line(texts.map(quoted))).join('')}`
    : [...data, [], ...lines]
}
export const SIGN: InjectionKey<(data: Exported) => Exported> = Symbol('signed exports')
