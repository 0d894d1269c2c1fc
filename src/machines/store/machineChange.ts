import { toDate } from '../../core/data/dates.ts'
import type { MachinesApi } from '../data/machines.ts'

export type MachineSave = Parameters<typeof MachinesApi.submitMachine.call>[0]
/** As a form holds it: numbers may still be texts, and a record from the list has more than can be saved. */
export type EditedMachine = Readonly<Record<string, unknown>> & { _id?: string }

const AS_GIVEN = [
  'name',
  'registration',
  'tracker_id',
  'enable_activities',
  'note',
  'only_transports',
  'type',
  'guard',
  'outdoor_parking',
  'company_branch_id',
  'department_id',
  'refueling_machine_pairing_key',
  'custom_attributes',
  'default_driver_id',
  'speed_categories',
  'theme',
  'before',
]
const NUMBERS = [
  'scout_min_activity_time',
  'scout_min_transport_time',
  'scout_completed_threshold',
  'new_activity_break_time',
  'new_track_break_time',
  'show_notice_offline_time',
]

/**
 * What is sent of an edited machine. What the server is not told of stays as it is, so a form may hand over the changed
 * fields alone; only a new machine gets what it lacks.
 */
export function machineChange(item: EditedMachine): MachineSave {
  const sent: Record<string, unknown> = item._id ? { _id: item._id } : {}
  const take = (key: string, told: (value: unknown) => unknown) => {
    if (item._id && item[key] === undefined) return
    const value = told(item[key])
    // what is no number says nothing that could be stored
    if (value !== undefined && !Number.isNaN(value)) sent[key] = value
  }
  for (const key of AS_GIVEN) take(key, value => value)
  const isEmptied = (value: unknown) => !!item._id && (value === null || value === '')
  for (const key of NUMBERS) take(key, value => (isEmptied(value) ? null : Number.parseFloat(String(value))))
  take('track_arrow_spacing', value => (isEmptied(value) ? null : Number.parseInt(String(value), 10)))
  take('default_implement_id', value => value || '')
  take('default_implement_type', value => value || 'soft')
  take('default_driver_type', value => value ?? 'soft')
  // a date that was emptied must go, or its notices would go on
  take('inspection_due_date', value => toDate(value as Date | string) ?? null)
  return sent
}
