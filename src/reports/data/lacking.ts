import { chosen } from '../../core/data/schemas/defs.ts'
import { type Lack } from '../../activities/data/lacking.ts'
import { as, date, list, method, record, text } from '../../platform/data.ts'

/** A work that stands in a record book with gaps, or not at all. */
export interface LackingWork {
  activity_id: string
  fromDate: Date
  toDate: Date
  /** Names of its fields. */
  fields: string[]
  lacks: Lack[]
}

export const LackingApi = {
  /** Those of a period and of some kinds of work; the latest ones, and how many there are. */
  getLacking: method('Orvana_Reports_GetLackingWorks', {
    args: [
      record({
        types: list(text()),
        from: date().optional(),
        to: date().optional(),
        fieldIds: chosen().optional(),
      }),
    ],
    may: 'evidences.view',
    on: 'reader',
    gives: as<{ works: LackingWork[]; count: number }>(),
  }),
}
