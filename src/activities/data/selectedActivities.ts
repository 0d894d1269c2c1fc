import { chosen } from '../../core/data/schemas/defs.ts'
import { as, type Failure, flag, list, method, record, text } from '../../platform/data.ts'
import { Activities, type Activity } from './activityRecords.ts'
import type { Work } from './bothChanged.ts'
import { lostWithWork } from './confirming.ts'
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

/** These works as the page knows them before it asks whether they may go: what colleagues have made of them since isn't meant. */
export interface Known {
  plans?: string[]
  /** By their ids. Proposals are changed by the machines that are still at work. */
  before?: Record<string, Work>
}
export function knownOf(ids: readonly string[]): Known {
  const works = ids.flatMap(id => Activities.findOne(id) ?? [])
  const plans = works.flatMap(work => (work.done === false ? [work._id] : []))
  const told = works.filter(work => !work.is_not_confirmed)
  return {
    ...(plans.length && { plans }),
    ...(told.length && { before: Object.fromEntries(told.map(work => [work._id, lostWithWork(work)])) }),
  }
}

/** Whoever has been told what a colleague has changed, and does it once more, means the works as they are by now. */
export async function asKnown<T>(asked: Known, putAside: () => Promise<T>): Promise<T> {
  try {
    return await putAside()
  } catch (failure) {
    if ((failure as Partial<Failure>).error === 'common.changedMeanwhile') delete asked.before
    throw failure
  }
}
