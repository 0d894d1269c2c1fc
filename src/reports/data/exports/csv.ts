import { formatDatesFromToShort } from '../../../core/data/formatting.ts'
import { t } from '../../../platform/data.ts'
import { csvCell } from '../../../widgets/data/sheets.ts'
import type { CropRow } from '../commonRows.ts'

// Other programs of farms and authorities read these files by the places of their cells, so these never move: a new one stands last.

/** A cell that stands in quotes even when its text is empty. */
export const quoted = (cell: string | number | null | undefined): string => csvCell(cell)

export const line = (cells: readonly string[]): string => `${cells.map(cell => `${cell};`).join('')}\n`
export const blanks = (count: number): string[] => Array.from({ length: count }, () => '')

/** The code of a field's land block. A field that lies on none goes by its name, unless a column of its own names it. */
export const codeIn = (
  { code, fieldName }: Pick<CropRow, 'code' | 'fieldName'>,
  isNamed = false,
): string | undefined => (isNamed ? code : code || fieldName)

/** The crop with all that were sown with it; nothing for one that stands alone. */
export const mixtureIn = ({ crop, crop_mixture, crops }: CropRow): string | undefined =>
  crop_mixture ? `${crop ?? ''}, ${crops.join(', ')}` : undefined

/** What grows there, in words. */
export function cropIn({ crop, isMeadow, isObject }: CropRow, none?: string): string | undefined {
  if (isObject) return t('reports.book.ownObject')
  return crop || (isMeadow ? t('reports.sequence.meadow') : none)
}

export const validityOf = ({ crop, crop_from, crop_to }: CropRow): string =>
  crop ? formatDatesFromToShort(crop_from, crop_to) : ''
