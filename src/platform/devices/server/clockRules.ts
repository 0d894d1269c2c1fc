// How far a device's clock is ahead, by what the device tells. Many show local time and call it UTC.
//
// What a device tells may come late, but never early: a time that is still to come shows that the clock is ahead, at least by
// so much. It may be the fault of this one message, so at first only such times are set right. When the device says the same
// two minutes later, or of several times at once, its clock is believed to be ahead, and older times, which could be right, are
// told by it too. A clock that is less far ahead than before is found in the same way.
//
// For example a station shows local time in summer. At 10:00 it tells of "12:00", which is taken for 10:00. At 10:03 it tells
// of "12:03". From then on two hours are taken off all its times: "9:30" had to wait since 7:30.

const MINUTE = 60_000
const HOUR = 60 * MINUTE
/** A clock may be so much ahead without harm: what it tells keeps its time, so that a repeat falls on the same one. */
const MOST_AHEAD = 5 * MINUTE
/** No zone is further ahead of UTC: a clock that is has lost its time, and soon finds it again. */
const FARTHEST_ZONE = 14 * HOUR + MOST_AHEAD

/** How far ahead a time was when it was told. */
interface Lead {
  ahead: number
  at: number
}

/** What is known of a device's clock. */
export interface Clock {
  /** Milliseconds that are taken off all its times. */
  shift: number
  /** When last it told anything. */
  heard?: number
  /** The last time that was still to come, and what is taken off such times alone. */
  doubted?: { time: number; ahead: number }
  /** What was taken off the doubted time before this one. */
  formerlyDoubted?: number
  /** Since when its newest times have been equally far ahead. */
  steady?: Lead
  /** Of the load that is arriving the newest time so far, and whether the one told before it was newer still. */
  arriving?: Lead & { isOlder: boolean }
  /** The newest time of a load that has arrived. */
  newestOfLoad?: Lead | undefined
}

/** What is known of a clock once its device has told these times. */
export function clockAfter(before: Clock, times: readonly number[], now: number): Clock {
  const shift = isSetRight(before, times, now) ? 0 : before.shift
  const clock: Clock = { ...withoutPastDoubt(before, now), shift, heard: now }
  const newest = times.reduce((last, time) => Math.max(last, time))
  // a repeat says nothing new
  if (newest === clock.doubted?.time) return clock

  const ahead = newest - now
  const lead = { ahead, at: now }
  const steady = clock.steady && isAlike(clock.steady.ahead, ahead) ? clock.steady : lead
  const next = { ...clock, steady, ...loadsAfter(clock, lead) }
  const isSaidAgain = [steady, next.newestOfLoad].some(
    known => known && isAlike(known.ahead, ahead) && now - known.at >= 2 * MINUTE,
  )
  const isSaidTwice = isSaidAgain || times.some(time => isToCome(clock, time, now) && newest - time > MINUTE / 2)
  const isOtherwise = Math.abs(ahead - shift) > MOST_AHEAD
  if (isOtherwise && isSaidTwice && ahead < FARTHEST_ZONE) return { ...next, shift: exact(ahead) }

  const { doubted, formerlyDoubted } = clock
  if (!isToCome(clock, newest, now) || isToldBy(doubted?.ahead, ahead)) return next
  return {
    ...next,
    doubted: { time: newest, ahead: isToldBy(formerlyDoubted, ahead) ? formerlyDoubted! : exact(ahead) },
  }
}

/** Milliseconds to take off a time that was told just now. */
export function aheadOf(clock: Clock, time: number, now: number): number {
  const { shift, doubted } = clock
  return doubted && (time === doubted.time || isToCome(clock, time, now)) ? doubted.ahead : shift
}

/** Whether a time can't have been yet, whatever is known of the clock. */
const isToCome = ({ shift }: Clock, time: number, now: number) => time - now - shift > MOST_AHEAD

/** Once a doubted time has come, it is a time as any other. */
function withoutPastDoubt(clock: Clock, now: number): Clock {
  const { doubted, ...others } = clock
  return doubted && doubted.time <= now ? { ...others, formerlyDoubted: doubted.ahead } : clock
}

/**
 * After a silence a device tells what it measured in it. Where its times fall into the silence as they are, but before it once the
 * shift is taken off, the clock has been set right.
 */
function isSetRight({ shift, heard }: Clock, times: readonly number[], now: number): boolean {
  if (!shift || heard === undefined || now - heard < MOST_AHEAD) return false
  const oldest = times.reduce((first, time) => Math.min(first, time))
  return oldest > heard && oldest <= now && oldest - shift < heard - MOST_AHEAD
}

const isAlike = (one: number, other: number) => Math.abs(one - other) < MINUTE / 2

/**
 * Some devices keep what they measure and send a load of it now and then, one by one. Only the newest of a load speaks of the
 * present. By a clock that is an hour ahead, loads of three are 40, 50 and 60 minutes ahead, then 40, 50 and 60 again: before
 * each fall stands the newest.
 */
function loadsAfter({ arriving, newestOfLoad }: Clock, lead: Lead): Pick<Clock, 'arriving' | 'newestOfLoad'> {
  const isOlder = !!arriving && arriving.ahead - lead.ahead >= MINUTE / 2
  const isOver = isOlder && !arriving.isOlder && !(newestOfLoad && isAlike(arriving.ahead, newestOfLoad.ahead))
  return {
    arriving: !arriving || isOlder || lead.ahead > arriving.ahead ? { ...lead, isOlder } : arriving,
    newestOfLoad: isOver ? arriving : newestOfLoad,
  }
}

/** Whether a time is told by a clock that is so far ahead: it has waited for less than an hour, or is told again. */
const isToldBy = (clockAhead: number | undefined, ahead: number) =>
  clockAhead !== undefined && ahead - clockAhead <= MOST_AHEAD && clockAhead - ahead < HOUR

/** Whole hours, where somebody has set the clock to another zone or summer has ended. */
function exact(ahead: number): number {
  const hours = Math.round(ahead / HOUR) * HOUR
  return Math.max(0, Math.abs(ahead - hours) <= MOST_AHEAD ? hours : Math.round(ahead))
}
