import { formatDateShort } from '../../core/data/formatting.ts'
import { Fields } from '../../fields/data/fieldRecords.ts'
import { Failure, owned } from '../../platform/data.ts'
import type { Activity } from './activityRecords.ts'
import { nameOfField } from './fieldName.ts'

export const UNREADY = 'incorect_piece'
/** What a refusal to merge tells of the work that somebody has to finish first. */
export interface UnreadyPiece {
  _id: string
  isProposal: boolean
}

const NAMED = 2

/** Among many selected works nobody finds by himself the one that waits for something: "Klín, 15.12.2026: …". */
export function unready({ _id, land_areas = [], from_date, is_not_confirmed }: Activity, what: string): Failure {
  const fieldIds = land_areas.slice(0, NAMED).map(area => area.land_area_id)
  const fields = Fields.find(owned(fieldIds), { fields: { name: 1, land_area: 1 } }).map(nameOfField)
  const details: UnreadyPiece = { _id, isProposal: !!is_not_confirmed }
  return new Failure(UNREADY, `${[...fields, formatDateShort(from_date)].join(', ')}: ${what}`, details)
}
