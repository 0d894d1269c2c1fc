import { free, list, number, record, text } from '../../../platform/data.ts'

/** What a GPS unit reported of one moment. */
export interface TrackerRecord {
  lat?: number
  lng?: number
  point?: { type: 'Point'; coordinates: number[] }
  /** km/h, as a number or a text with a comma. */
  speed?: number | string
  /** When the server received it, or the unit's own time if it was sent late. */
  local_date?: Date | string
  local_time?: Date | string
  gps?: { status?: unknown; sat_count?: number }
}

/** A Bluetooth chip that a unit sees. */
export interface SeenChip {
  connected?: boolean
  /** The signal now, and the weakest so far. */
  sig?: number
  min_sig?: number
  last_sig?: Date
  connected_date?: Date
}

export const CurrentTrackersSchema = record({
  _id: text().optional(),
  /** The machine that it is in, whose farm alone may see it. */
  machine_id: text().optional(),
  user_id: text().optional(),
  company_id: text().optional(),
  tracker_id: text(),
  last_record: free<TrackerRecord>().optional(),
  last_position_record: free<TrackerRecord>().optional(),
  /** km/h that one stands for of the speeds that it tells. */
  speed_unit: number().optional(),
  /** By the chips' addresses. */
  aggs: free<Record<string, SeenChip>>().optional(),
  /** Who is at work with the machine now: whoever may see his own work alone sees its place for as long. */
  people: list(text()).optional(),
}).open()
