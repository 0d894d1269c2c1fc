import { collection } from '../../documents/collection.ts'
import { record, text, whole } from '../../schema/schema.ts'
import { aheadOf, type Clock, clockAfter } from './clockRules.ts'

/** Milliseconds by which devices' clocks are ahead. What waits in a device is told by the same clock, also after a restart. */
const Clocks = collection('Orvana.DeviceClocks', record({ _id: text().optional(), ahead: whole() }))

const clocks = new Map<string, Clock>()

/** Milliseconds to take off the time of a message. */
export const clockAhead = (device: string, time: number, now = Date.now()): number =>
  clocksAhead(device, [time], now)(time)

/** The same for each time of a list. */
export function clocksAhead(device: string, times: readonly number[], now = Date.now()): (time: number) => number {
  const before = clocks.get(device) ?? { shift: Clocks.findOne(device)?.ahead ?? 0 }
  const clock = clockAfter(before, times, now)
  keep(device, clock, before)
  return time => aheadOf(clock, time, now)
}

/** For whoever sees by what is told that the clock shows the right time again. */
export function clockIsRight(device: string): void {
  const clock = clocks.get(device)
  if (clock) keep(device, { ...clock, shift: 0 }, clock)
}

function keep(device: string, clock: Clock, before: Clock): void {
  clocks.set(device, clock)
  const { shift } = clock
  if (shift === before.shift) return
  if (shift) Clocks.update({ _id: device }, { $set: { ahead: shift } }, { upsert: true })
  else Clocks.remove(device)
}
