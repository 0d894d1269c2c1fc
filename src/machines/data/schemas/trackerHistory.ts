import { date, list, record, text } from '../../../platform/data.ts'

/** Which unit was in a machine, or which chip on an implement, and when; the last one may be there still. */
export const TrackerHistory = list(
  record({
    tracker_id: text().label('Tracker'),
    from: date().label('Platné od'),
    to: date().optional().label('Platné do'),
  }).period('from', 'to'),
)
