import type { TimelineActivity } from '../../store/overview.ts'

/** A machine or an implement with what it did in the period. */
export interface GraphRow {
  _id: string
  name: string
  /** By kinds of work: milliseconds, hectares and metres. Nothing until they have come. */
  statistics?:
    Readonly<Record<string, { totalDuration: number; totalCoveredArea: number; totalDistance: number }>> | undefined
  activities?: readonly TimelineActivity[]
}

/** Whose graph it is: a press on a name leads to its page. */
export type GraphKind = 'machines' | 'implements'

/** A place on an axis, in percent of its length. */
export interface Mark {
  at: number
  text: string
}
