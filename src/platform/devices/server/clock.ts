import { collection } from '../../documents/collection.ts'
import { record, text, whole } from '../../schema/schema.ts'

const MINUTE = 60_000
const HOUR = 60 * MINUTE
/** A clock may be so much ahead without harm: what it tells keeps its time, so that a repeat falls on the same one. */
const MOST_AHEAD = 5 * MINUTE

/** Milliseconds by which devices' clocks are ahead. What waits in a device is told by the same clock, also after a restart. */
const Clocks = collection('Orvana.DeviceClocks', record({ _id: text().optional(), ahead: whole() }))

interface Clock {
  /** What is taken off all that it tells. */
  shift: number
  /** How far ahead it was when last it was seen to differ from before. */
  since?: { ahead: number; at: number }
}
const clocks = new Map<string, Clock>()

/**
 * Milliseconds to take off all times of a message, by its newest. Who tells local time as UTC is whole hours ahead, and of
 * a message that had to wait only its hour is known, so whole hours are taken off until the device speaks of the present.
 */
export function clockAhead(device: string, newest: number, now = Date.now()): number {
  const clock = clocks.get(device) ?? { shift: Clocks.findOne(device)?.ahead ?? 0 }
  clocks.set(device, clock)
  const ahead = newest - now
  const isNow = isPresent(clock, ahead, now)
  if (ahead - clock.shift > MOST_AHEAD) set(device, clock, Math.ceil((ahead - MOST_AHEAD) / HOUR) * HOUR)
  else if (clock.shift && isNow && clock.shift - ahead > MOST_AHEAD) set(device, clock, exact(ahead))
  return clock.shift
}

/** What had to wait comes faster than it was measured; who speaks of the present stays as far ahead as he was. */
function isPresent(clock: Clock, ahead: number, now: number): boolean {
  const { since } = clock
  if (since && Math.abs(ahead - since.ahead) < MINUTE / 2) return now - since.at >= 2 * MINUTE
  clock.since = { ahead, at: now }
  return false
}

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
