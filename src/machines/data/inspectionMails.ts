import type { User } from '../../accounts/data/users.ts'
import { addDays, dayOf } from '../../core/data/dates.ts'

const USUAL_DAYS = 90

/** How long before an inspection somebody is mailed of it. */
export const daysAhead = ({ profile }: Pick<User, 'profile'>): number =>
  Math.abs(Number(profile?.machinesSettings?.inspectionDueDays) || USUAL_DAYS)

/** Mails go on one day: whoever enters an inspection after that gets none. */
export const isTooNear = (due: Date, person: Pick<User, 'profile'>, now = new Date()): boolean =>
  dayOf(due) <= dayOf(addDays(now, daysAhead(person)))
