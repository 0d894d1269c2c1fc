import { addDays } from '../../core/data/dates.ts'
import { ownedWhere, same } from '../../platform/data.ts'
import { Activities, type Activity, ActivityFilters } from '../data/activities.ts'
import { all, genFilterQuery } from '../data/filterQuery.ts'
import { asHoursOf } from '../data/hours/freeToMove.ts'
import { makeRoom } from '../data/hours/makeRoom.ts'
import { keepsBusy } from '../data/workTime.ts'

/** Whose time a work takes, if it does. */
const PEOPLE = ['driver_id', 'coworkers', 'is_not_confirmed', 'archived'] as const
/** And when. */
const TIME = [...PEOPLE, 'from_date', 'to_date', 'length_told', 'done', 'activity_type'] as const

const takesTime = (work: Activity) => work.done !== false && keepsBusy(work)
/**
 * Whether somebody tells of its time just now. What was joined was written before, and what a machine has found grows by itself: there
 * people only say what it was, and whose.
 */
function isToldNow(work: Activity, before?: Activity): boolean {
  const { archived, is_not_confirmed, proposed_by_scout: isFound, shifts } = work
  if (archived || is_not_confirmed || shifts) return false
  if (!before) return !isFound
  return (isFound ? PEOPLE : TIME).some(field => !same(work[field] ?? null, before[field] ?? null))
}

const worksAround = ({ _id, from_date, to_date }: Activity, person: string): Activity[] =>
  Activities.find(
    all(
      ownedWhere({ _id: { $ne: _id } }),
      genFilterQuery({
        activityPeople: [person],
        activityConfirmed: ActivityFilters.CONFIRMED,
        showTransportsFilter: true,
        from: addDays(from_date, -1),
        to: addDays(to_date, 1),
      }),
    ),
  )
    .fetch()
    .filter(takesTime)

/** Works that move for another one are not asked whether others are to move for them: they are in their places already. */
let isMoving = false

/** Two phones know nothing of each other, so whatever they write for one person finds its place here. */
function placeInDay(draft: Activity, before?: Activity): void {
  if (isMoving || !takesTime(draft) || !isToldNow(draft, before)) return
  isMoving = true
  try {
    for (const person of new Set([draft.driver_id, ...(draft.coworkers ?? [])])) {
      if (!person) continue
      const inDay = asHoursOf(person, draft)
      for (const { _id, from_date, to_date } of makeRoom(inDay(draft), worksAround(draft, person).map(inDay)))
        if (_id === draft._id) Object.assign(draft, { from_date, to_date })
        else Activities.update(_id, { $set: { from_date, to_date } })
    }
  } finally {
    isMoving = false
  }
}

Activities.before.insert.push(draft => placeInDay(draft))
Activities.before.update.push(placeInDay)
