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

/** Among many selected works nobody finds by himself the one that is meant: "Klín, 15.12.2026: …". */
export function saidOf({ land_areas = [], from_date }: Activity, what: string): string {
  const fieldIds = land_areas.slice(0, NAMED).map(area => area.land_area_id)
  const fields = Fields.find(owned(fieldIds), { fields: { name: 1, land_area: 1 } }).map(nameOfField)
  return `${[...fields, formatDateShort(from_date)].join(', ')}: ${what}`
}

export function unready(work: Activity, what: string): Failure {
  const details: UnreadyPiece = { _id: work._id, isProposal: !!work.is_not_confirmed }
  return new Failure(UNREADY, saidOf(work, what), details)
}
