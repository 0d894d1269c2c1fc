import { collection } from '../../documents/collection.ts'
import { record, text, whole } from '../../schema/schema.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
/** A clock may be so much ahead without harm: what it tells keeps its time, so that a repeat falls on the same one. */
const MOST_AHEAD = 5 * MINUTE
/** No zone is further ahead of UTC: a clock that is has lost its time, and soon finds it again. */
const FARTHEST_ZONE = 14 * HOUR + MOST_AHEAD

/** Milliseconds by which devices' clocks are ahead. What waits in a device is told by the same clock, also after a restart. */
const Clocks = collection('Orvana.DeviceClocks', record({ _id: text().optional(), ahead: whole() }))

interface Clock {
  /** What is taken off all that it tells. */
  shift: number
  /** How far ahead it was when last it was seen to differ from before. */
  since?: { ahead: number; at: number }
  /** The same by what was sent last, up to half a minute older, and by the newest of what was sent together before. */
  last?: { ahead: number; at: number; isOlder?: boolean | undefined }
  newest?: { ahead: number; at: number }
  /** When last it told anything. */
  heard?: number
  /** How far ahead times were that could not have been yet. */
  lately?: number
  /** The last time that can't have been yet, and what is taken off such times alone. */
  doubted?: { time: number; ahead: number }
}
const clocks = new Map<string, Clock>()

/** Milliseconds to take off the time of a message. */
export const clockAhead = (device: string, time: number, now = Date.now()): number =>
  clocksAhead(device, [time], now)(time)

/** For whoever sees by what is told that the clock shows the right time again. */
export function clockIsRight(device: string): void {
  const clock = clocks.get(device)
  if (clock) set(device, clock, 0)
}

/**
 * The same for each time of a list. One that can't have been yet is taken to be now. Only when a second one says the same is
 * the clock believed to be ahead, and older times, which could be right, are told by it too.
 */
export function clocksAhead(device: string, times: readonly number[], now = Date.now()): (time: number) => number {
  const clock = clocks.get(device) ?? { shift: Clocks.findOne(device)?.ahead ?? 0 }
  clocks.set(device, clock)
  // from then on it is a time as any other
  if (clock.doubted && clock.doubted.time <= now) {
    clock.lately = clock.doubted.ahead
    delete clock.doubted
  }
  if (isSetRight(clock, times, now)) set(device, clock, 0)
  clock.heard = now
  const isAhead = (time: number) => time - now - clock.shift > MOST_AHEAD
  const newest = times.reduce((last, time) => Math.max(last, time))
  // a repeat says nothing new
  if (newest !== clock.doubted?.time) {
    const ahead = newest - now
    const [isStill, isLast] = [isSteady(clock, ahead, now), isNewest(clock, ahead, now)]
    const isSaidTwice = isStill || times.some(time => isAhead(time) && newest - time > MINUTE / 2)
    const isBelieved = isAhead(newest)
      ? (isSaidTwice || isLast) && ahead < FARTHEST_ZONE
      : (isStill || isLast) && clock.shift > 0 && clock.shift - ahead > MOST_AHEAD
    if (isBelieved) set(device, clock, exact(ahead))
    else if (isAhead(newest) && !isLike(clock.doubted?.ahead, ahead))
      clock.doubted = { time: newest, ahead: isLike(clock.lately, ahead) ? clock.lately! : exact(ahead) }
  }
  const { shift, doubted } = clock
  return time => (doubted && (time === doubted.time || isAhead(time)) ? doubted.ahead : shift)
}

/** What comes after a silence was measured in it. By a clock that has been set right that is so, by the former one it isn't. */
function isSetRight({ shift, heard }: Clock, times: readonly number[], now: number): boolean {
  if (!shift || heard === undefined || now - heard < MOST_AHEAD) return false
  const oldest = times.reduce((first, time) => Math.min(first, time))
  return oldest > heard && oldest <= now && oldest - shift < heard - MOST_AHEAD
}

const isAlike = (one: number, other: number) => Math.abs(one - other) < MINUTE / 2

/** What had to wait comes faster than it was measured; who speaks of the present stays as far ahead as he was. */
function isSteady(clock: Clock, ahead: number, now: number): boolean {
  const { since } = clock
  if (since && isAlike(ahead, since.ahead)) return now - since.at >= 2 * MINUTE
  clock.since = { ahead, at: now }
  return false
}

/** Whoever sends now and then what he has kept speaks of the present with the newest of it, each time as far ahead. */
function isNewest(clock: Clock, ahead: number, now: number): boolean {
  const { last, newest } = clock
  const isOlder = last && last.ahead - ahead >= MINUTE / 2
  if (isOlder && !last.isOlder && !(newest && isAlike(last.ahead, newest.ahead))) clock.newest = last
  if (!last || isOlder || ahead > last.ahead) clock.last = { ahead, at: now, isOlder }
  return !!clock.newest && isAlike(ahead, clock.newest.ahead) && now - clock.newest.at >= 2 * MINUTE
}

/** What had to wait for less than an hour, or was told again, is by the same clock. */
const isLike = (doubted: number | undefined, ahead: number) =>
  doubted !== undefined && ahead - doubted <= MOST_AHEAD && doubted - ahead < HOUR

/** Somebody has set the clock, or summer has ended. */
function exact(ahead: number): number {
  const hours = Math.round(ahead / HOUR) * HOUR
  return Math.max(0, Math.abs(ahead - hours) <= MOST_AHEAD ? hours : Math.round(ahead))
}

function set(device: string, clock: Clock, shift: number): void {
  clock.shift = shift
  if (shift) Clocks.update({ _id: device }, { $set: { ahead: shift } }, { upsert: true })
  else Clocks.remove(device)
}
