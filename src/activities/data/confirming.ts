import { only, same } from '../../platform/data.ts'
import type { Activity } from './activityRecords.ts'
import type { Work } from './bothChanged.ts'
import { isOther, SAID } from './meantOfPlan.ts'
import { unchangedByOthers } from './unchangedByOthers.ts'

const PEOPLE_AND_TIME = ['driver_id', 'from_date', 'to_date'] as const

/** What somebody sees of a work who says that it is right. */
export const seenInWork = (work: Activity): Work => only(work, [...SAID, ...PEOPLE_AND_TIME, 'fuel'])

/** Nobody vouches for figures that a colleague has put in the place of those that he saw. Notes and prices are none of them. */
export function mustBeAsSeen(stored: Activity, seen: Work): void {
  const amountOf = ({ fuel }: Work) => only(fuel as Activity['fuel'], ['consumed', 'unit'])
  const others = [
    ...SAID.filter(isOther(stored, seen)),
    ...PEOPLE_AND_TIME.filter(field => !same(stored[field] ?? null, seen[field] ?? null)),
    ...(same(amountOf(stored), amountOf(seen)) ? [] : ['fuel']),
  ]
  if (others.length) unchangedByOthers(stored, only(seen, others), seen)
}
