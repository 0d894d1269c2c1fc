import { computed, type ComputedRef, type InjectionKey } from 'vue'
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
  const name = computed(() => (chosen() === ALL ? undefined : chosen() || undefined))
  const firms = useAnswer(() => FirmsApi.getFirms.call(name.value))
  return computed(() => firms.value ?? [])
}

type Exported = string | ExportRows
/**
 * An exported book says below its rows which part of it that is, and whose: programs that read it know the rows by their places.
 */
export function signed(data: Exported, firms: readonly Firm[], part: readonly string[][] = []): Exported {
  const lines = [...part, ...firms.map(firmTexts)].filter(texts => texts.length)
  if (!lines.length) return data
  return typeof data === 'string'
    ? `${data}\n${lines.map(texts => line(texts.map(quoted))).join('')}`
    : [...data, [], ...lines]
}
export const SIGN: InjectionKey<(data: Exported) => Exported> = Symbol('signed exports')
