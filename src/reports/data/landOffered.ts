import { chosen } from '../../core/data/schemas/defs.ts'
import { formatDateShort } from '../../core/data/formatting.ts'
import type { Field } from '../../fields/data/fieldRecords.ts'
import { as, type Choice, date, method, record, t } from '../../platform/data.ts'

export type OfferedField = Pick<Field, '_id' | 'name' | 'valid_to' | 'land_area'>

export const OfferedLandApi = {
  /** The land of a book's period, also what was sold or divided since, and the fields that are chosen already. */
  getLand: method('Orvana_Reports_GetLandOfPeriod', {
    args: [record({ from: date().optional(), to: date().optional(), chosen: chosen().optional() })],
    may: 'evidences.view',
    on: 'server',
    gives: as<OfferedField[]>(),
  }),
}

/**
 * A field is looked for by its name or by its block, which the rows of the books begin with. One that has ended says so: its
 * parts, or what it became a part of, may have its name.
 */
export function fieldChoice({ _id, name, valid_to, land_area }: OfferedField, now = new Date()): Choice {
  const block = [land_area?.CTVEREC, land_area?.ZKOD].filter(Boolean).join(' ')
  const until = valid_to && valid_to <= now && t('reports.filters.until', { day: formatDateShort(valid_to) })
  const known = until ? `${name || block} (${until})` : name || block
  return { label: name && block ? `${known} · ${block}` : known, value: _id }
}
