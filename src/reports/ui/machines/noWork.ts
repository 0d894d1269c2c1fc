import { formatDate } from '../../../core/data/formatting.ts'
import type { Filters } from '../../../widgets/data/filters.ts'

type Part = 'noRecord1' | 'noRecord2' | 'noRecord3'

/** "Od 01.03.2026 do 31.03.2026 není …"; without a period there is nothing to say of it. */
export function noWork({ dateFrom, dateTo }: Filters, text: (part: Part) => string): string {
  if (!(dateFrom instanceof Date && dateTo instanceof Date)) return ''
  return [text('noRecord1'), formatDate(dateFrom), text('noRecord2'), formatDate(dateTo), text('noRecord3')].join(' ')
}
