import { collection } from '../../documents/collection.ts'
import { record, text, whole } from '../../schema/schema.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
/** Messages within this time are one telling: of what has waited, and of now. */
const AT_ONCE = MINUTE / 3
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
  /** How far ahead it is by what comes now, since that began to come, and by the first of it. */
  latest?: { ahead: number; at: number; first: number }
  /** The last time that can't have been yet, and what is taken off such times alone. */
  doubted?: { time: number; ahead: number }
}
const clocks = new Map<string, Clock>()

/** Milliseconds to take off the time of a message. */
export const clockAhead = (device: string, time: number, now = Date.now()): number =>
  clocksAhead(device, [time], now)(time)

/**
 * The same for each time of a list. One that can't have been yet is taken to be now. Only when a second one says the same is
 * the clock believed to be ahead, and older times, which could be right, are told by it too.
 */
export function clocksAhead(device: string, times: readonly number[], now = Date.now()): (time: number) => number {
  const clock = clocks.get(device) ?? { shift: Clocks.findOne(device)?.ahead ?? 0 }
  clocks.set(device, clock)
  // from then on it is a time as any other
  if (clock.doubted && clock.doubted.time <= now) delete clock.doubted
  const isAhead = (time: number) => time - now - clock.shift > MOST_AHEAD
  const newest = times.reduce((last, time) => Math.max(last, time))
  // a repeat says nothing new
  if (newest !== clock.doubted?.time) {
    const ahead = newest - now
    const isNow = isPresent(clock, ahead, now)
    // beside what has waited, a time that can't have been yet proves little
    const isAlone = Math.abs(clock.latest!.first - ahead) < MINUTE / 2
    const isSaidTwice = (isNow && isAlone) || times.some(time => isAhead(time) && newest - time > MINUTE / 2)
    const isBelieved = isAhead(newest)
      ? isSaidTwice && ahead < FARTHEST_ZONE
      : isNow && clock.shift > 0 && clock.shift - ahead > MOST_AHEAD
    if (isBelieved) set(device, clock, exact(ahead))
    else if (isAhead(newest) && !isLike(clock.doubted, ahead)) clock.doubted = { time: newest, ahead: exact(ahead) }
  }
  const { shift, doubted } = clock
  return time => (doubted && (time === doubted.time || isAhead(time)) ? doubted.ahead : shift)
}

/**
 * What had to wait comes faster than it was measured; who speaks of the present stays as far ahead as he was. Of what comes
 * at once the newest time counts, as the others have waited.
 */
function isPresent(clock: Clock, ahead: number, now: number): boolean {
  const { latest } = clock
  const isSteady = (at: number) => !!clock.since && Math.abs(at - clock.since.ahead) < MINUTE / 2
  if (latest && now - latest.at < AT_ONCE) latest.ahead = Math.max(latest.ahead, ahead)
  else {
    if (latest && !isSteady(latest.ahead)) clock.since = latest
    clock.latest = { ahead, at: now, first: ahead }
  }
  return isSteady(ahead) && now - clock.since!.at >= 2 * MINUTE
}

/** What had to wait for less than an hour, or was told again, is by the same clock. */
const isLike = (doubted: Clock['doubted'], ahead: number) =>
  !!doubted && ahead - doubted.ahead <= MOST_AHEAD && doubted.ahead - ahead < HOUR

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
