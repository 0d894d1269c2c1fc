import { only, same } from '../../platform/data.ts'
import type { Activity } from './activityRecords.ts'
import type { Work } from './bothChanged.ts'
import { isOther, SAID } from './meantOfPlan.ts'
import { unchangedByOthers } from './unchangedByOthers.ts'

const PEOPLE_AND_TIME = ['driver_id', 'from_date', 'to_date'] as const

/** What somebody sees of a work who says that it is right. */
export const seenInWork = (work: Activity): Work => only(work, [...SAID, ...PEOPLE_AND_TIME, 'fuel'])

/** Refuses to confirm a work in which a colleague has changed what somebody saw. Notes and prices may be others by now. */
export function mustBeAsSeen(stored: Activity, seen: Work): void {
  const fuelOf = ({ fuel }: Work) => only(fuel as Activity['fuel'], ['consumed', 'unit'])
  const changed = [
    ...SAID.filter(isOther(stored, seen)),
    ...PEOPLE_AND_TIME.filter(field => !same(stored[field] ?? null, seen[field] ?? null)),
    ...(same(fuelOf(stored), fuelOf(seen)) ? [] : ['fuel']),
  ]
  if (changed.length) unchangedByOthers(stored, only(seen, changed), seen)
}
