import { date, flag, free, list, number, record, text } from '../../../platform/data.ts'

/** What is known of a piece of work while its machine's GPS unit still reports it; written by the detection alone. */
export const CurrentActivitiesSchema = record({
  /** The same as the activity's own. */
  _id: text().optional(),
  user_id: text().optional(),
  company_id: text().optional(),
  machine_id: text().optional(),
  driver_id: text().optional(),
  coworkers: list(text()).optional(),
  from_date: date().optional(),
  to_date: date().optional(),
  /** Begins with the second in which the record was made. */
  last_record_id: text().optional(),
  first_record: free<TrackTime>().optional(),
  last_record: free<TrackTime>().optional(),
  /** Hectares so far. */
  scout_covered_area: number().optional(),
  closed: flag().optional(),
  /** People and implements whose chips the unit sees. */
  connected: free<{ users?: { _id: string }[]; m_implements?: { _id: string }[] }>().optional(),
  implement_id: list(text()).optional(),
  land_area_ids: list(text()).optional(),
}).open()

export interface TrackTime {
  local_time?: Date | string
  local_date?: Date | string
}
