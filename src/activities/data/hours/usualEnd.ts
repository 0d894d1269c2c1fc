import type { Day } from '../../../core/data/dates.ts'
import { endAfter, toMinute } from '../workTime.ts'
import { type Hours, isOfEarlierDay, isTold, lasts, lastToldOf } from './lengthTold.ts'
import { beforeLater } from './makeRoom.ts'
import { endOnDay, lastPause, latest } from './pauses.ts'

/**
 * When work of this length has ended that was done by now, or on an earlier day: beside the other works of the same person,
 * since nobody does two at once. On an earlier day it was done after `since`, and after what was told of that day before, if there
 * is room for it.
 */
export function usualEndOfWork(works: readonly Hours[], by: Date | Day, minutes: number, since = new Date(0)): Date {
  const others = works.filter(lasts)
  if (typeof by === 'string') return endOnDay(others, by, minutes, latest(since, lastToldOf(by, others)?.to_date))
  const now = toMinute(by)
  const end = lastPause(others.filter(isTold), now, minutes, now)
  const work = end && { from_date: endAfter(end, -minutes), to_date: end, length_told: by }
  const isRoomMade = work && !!beforeLater(work, [work, ...others.filter(other => !isOfEarlierDay(other))])
  return (isRoomMade ? end : lastPause(others, now, minutes, now)) ?? now
}
