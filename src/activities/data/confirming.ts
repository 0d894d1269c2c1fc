import { only, same } from '../../platform/data.ts'
import type { Activity } from './activityRecords.ts'
import type { Work } from './bothChanged.ts'
import { isOther, SAID } from './meantOfPlan.ts'
import { hasMadeRoom } from './timeOfWork.ts'
import { unchangedByOthers } from './unchangedByOthers.ts'

const PEOPLE_AND_TIME = ['driver_id', 'from_date', 'to_date'] as const

const HELPERS_AND_NOTE = ['coworkers', 'implements', 'note'] as const

/** What somebody sees of a work who says that it is right. Notes and prices may be others by then. */
export const seenInWork = (work: Activity): Work => only(work, [...SAID, ...PEOPLE_AND_TIME, 'fuel'])
/** What goes with a work that is deleted. Hundreds may be at once, and with the outlines of their land they would be too long to send. */
export const lostWithWork = (work: Activity): Work => ({
  ...seenInWork(work),
  ...only(work, HELPERS_AND_NOTE),
  land_areas: work.land_areas?.map(area => only(area, ['land_area_id', 'covered_area'])) ?? null,
})

/** Refuses what was meant for a work as somebody had `seen` it, if a colleague has changed that. */
export function mustBeAsSeen(stored: Activity, seen: Work): void {
  const fuelOf = ({ fuel }: Work) => only(fuel as Activity['fuel'], ['consumed', 'unit'])
  const isMoved = hasMadeRoom(stored, seen)
  const changed = [
    ...SAID.filter(isOther(stored, seen)),
    ...PEOPLE_AND_TIME.filter(
      field => !same(stored[field] ?? null, seen[field] ?? null) && !(isMoved && field !== 'driver_id'),
    ),
    ...HELPERS_AND_NOTE.filter(field => field in seen && !same(stored[field] || [], seen[field] || [])),
    ...(same(fuelOf(stored), fuelOf(seen)) ? [] : ['fuel']),
  ]
  if (changed.length) unchangedByOthers(stored, only(seen, changed), seen)
}
