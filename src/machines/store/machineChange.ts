import { toDate } from '../../core/data/dates.ts'
import type { MachinesApi } from '../data/machines.ts'

export type MachineSave = Parameters<typeof MachinesApi.submitMachine.call>[0]
/** As a form holds it: numbers may still be texts, and a record from the list has more than can be saved. */
export type EditedMachine = Readonly<Record<string, unknown>> & { _id?: string }

/** What is sent for a value of the form; it `isEmptied` where a stored machine may have had one. */
type Sending = (value: unknown, isEmptied: boolean) => unknown
const asTyped: Sending = value => value
const asNumber: Sending = (value, isEmptied) => (isEmptied ? null : Number.parseFloat(String(value)))

/** All that a form may change, so that nothing new is forgotten here; none has the owner, or the machine's own chip. */
const sendings: Record<Exclude<keyof MachineSave, '_id' | 'user_id' | 'device_id'>, Sending> = {
  name: asTyped,
  registration: asTyped,
  tracker_id: asTyped,
  enable_activities: asTyped,
  note: asTyped,
  only_transports: asTyped,
  type: asTyped,
  guard: asTyped,
  outdoor_parking: asTyped,
  company_branch_id: asTyped,
  department_id: asTyped,
  refueling_machine_pairing_key: asTyped,
  custom_attributes: asTyped,
  default_driver_id: asTyped,
  speed_categories: asTyped,
  theme: asTyped,
  before: asTyped,
  scout_min_activity_time: asNumber,
  scout_min_transport_time: asNumber,
  scout_completed_threshold: asNumber,
  new_activity_break_time: asNumber,
  new_track_break_time: asNumber,
  show_notice_offline_time: asNumber,
  track_arrow_spacing: (value, isEmptied) => (isEmptied ? null : Number.parseInt(String(value), 10)),
  default_implement_id: value => value || '',
  default_implement_type: value => value || 'soft',
  default_driver_type: value => value ?? 'soft',
  // a date that was emptied must go, or its notices would go on
  inspection_due_date: value => toDate(value as Date | string) ?? null,
}

/**
 * What is sent of an edited machine. What the server is not told of stays as it is, so a form may hand over the changed
 * fields alone; only a new machine gets what it lacks.
 */
export function machineChange(item: EditedMachine): MachineSave {
  const sent: Record<string, unknown> = item._id ? { _id: item._id } : {}
  for (const [key, sending] of Object.entries(sendings)) {
    const typed = item[key]
    if (item._id && typed === undefined) continue
    const value = sending(typed, !!item._id && (typed === null || typed === ''))
    // what is no number says nothing that could be stored
    if (value !== undefined && !Number.isNaN(value)) sent[key] = value
  }
  return sent
}
