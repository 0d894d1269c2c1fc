import { date, free, record, text, whole } from '../../../platform/data.ts'
import type { TrackerRecord } from './currentTrackers.ts'

/** How far the watch over a GPS unit has come in a window; its id is the unit's. */
export const MachinesGuardingSchema = record({
  _id: text().optional(),
  user_id: text().optional(),
  company_id: text().optional().label('Společnost'),
  created: date()
    .default(() => new Date())
    .label('Vytvořeno'),
  last_update: date()
    .optional()
    .onSave(() => new Date())
    .label('Naposledy upraveno'),
  key: text().optional(),
  sent_at: date().optional(),
  sending_count: whole().optional(),
  /** Where the machine stood when the window began. */
  initialization_record: free<TrackerRecord>().optional(),
})
