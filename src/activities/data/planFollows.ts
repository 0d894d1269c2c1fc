import { dayOf } from '../../core/data/dates.ts'
import { same } from '../../platform/data.ts'
import type { Activity } from './activityRecords.ts'
import type { ActivityDraft } from './activities.ts'

interface Doers {
  driver_id?: string | null | undefined
  coworkers?: readonly string[] | null | undefined
}

/** Those who are named as doing a work. */
export const doersOf = ({ driver_id, coworkers }: Doers): string[] =>
  driver_id ? [...new Set([driver_id, ...(coworkers ?? [])])] : []

/** A plan that was given to whoever does it, and due on the day that it begins, stays so when these change. */
export function planFollows(plan: Activity, change: ActivityDraft): Pick<ActivityDraft, 'assignees' | 'deadline'> {
  if (plan.done !== false) return {}
  const [former, now] = [doersOf(plan), doersOf({ ...plan, ...change })]
  const { from_date } = change
  const isDueAtFirst = !!from_date && !!plan.deadline && dayOf(plan.deadline) === dayOf(plan.from_date)
  return {
    ...(former.length && now.length && same(former, plan.assignees) && { assignees: now }),
    ...(isDueAtFirst && { deadline: from_date }),
  }
}
