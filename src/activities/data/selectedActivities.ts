import { chosen } from '../../core/data/schemas/defs.ts'
import { as, flag, list, method, record, text } from '../../platform/data.ts'
import { Activities, type Activity } from './activityRecords.ts'
import { SEE_ACTIVITIES } from './rights.ts'

// Whoever selects a whole list has seen few of its records: what has become of the others only the server knows.

/** Which of these works have ended, and so can be merged. */
export const getClosed = method('Orvana_Activities_GetClosed', {
  args: [record({ ids: list(text()).max(1000) })],
  may: SEE_ACTIVITIES,
  on: 'server',
  gives: as<string[]>(),
})

/**
 * Which of these proposals a colleague has confirmed since they were selected: they are no longer meant. Whoever has thrown away
 * none himself asks for those that are `gone` too, also of the `works` that he has selected beside them.
 */
export const getTakenOver = method('Orvana_Activities_GetTakenOver', {
  args: [record({ ids: list(text()).max(1000), gone: flag().optional(), works: list(text()).max(1000).optional() })],
  may: SEE_ACTIVITIES,
  on: 'server',
  gives: as<string[]>(),
})

/** What these works say, in the fields that many of them can be given at once. */
export const getSaid = method('Orvana_Activities_GetSaid', {
  args: [record({ ids: chosen() })],
  may: SEE_ACTIVITIES,
  on: 'server',
  gives: as<Said[]>(),
})
export type Said = Partial<Activity> & { _id: string }

/** Which of these works are plans, as the page knows them before it asks whether they may go. */
export function plansAmong(ids: readonly string[]): { plans?: string[] } {
  const plans = ids.filter(id => Activities.findOne(id)?.done === false)
  return plans.length ? { plans } : {}
}
