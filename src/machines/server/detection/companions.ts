import { CurrentActiveConnections } from '../../data/bluetooth.ts'
import type { Machine } from '../../data/machineRecords.ts'
import { TrackersEvents } from '../../data/trackersEvents.ts'
import { bearer } from '../units/chips.ts'

const HOUR = 3_600_000
/** Of the work; who was there for less only came to say something. */
const LEAST_SHARE = 0.25

export interface Companions {
  people: string[]
  implements: string[]
}

/** Whose chips the machine's unit heard from one moment to another, those that were there longest first. */
export function companionsOf(machine: Machine, from: number, to: number): Companions {
  const { _id: machine_id, company_id } = machine
  const events = TrackersEvents.find(
    {
      machine_id,
      date: { $gte: new Date(from - 12 * HOUR), $lte: new Date(to) },
      event: { $in: ['connected', 'disconnected'] },
    },
    { sort: { date: 1 } },
  ).frozen()
  const there = new Map<string, number>()
  const add = (chip: string, begun: number, ended: number) =>
    there.set(chip, (there.get(chip) ?? 0) + Math.max(0, Math.min(ended, to) - Math.max(begun, from)))

  const since = new Map<string, number>()
  for (const { event, device_mac: chip = '', date } of events) {
    if (event === 'connected') since.set(chip, date.getTime())
    else {
      // it may have come before the earliest event that was asked for
      add(chip, since.get(chip) ?? from, date.getTime())
      since.delete(chip)
    }
  }
  for (const { device_mac: chip, connected } of CurrentActiveConnections.find({ machine_id }).frozen())
    if (connected.getTime() <= to && !since.has(chip)) since.set(chip, connected.getTime())
  for (const [chip, begun] of since) add(chip, begun, to)

  const longest = [...there].filter(([, time]) => time >= (to - from) * LEAST_SHARE).sort(([, a], [, b]) => b - a)
  const bearers = longest.map(([chip]) => bearer(chip, { company_id }))
  return {
    people: bearers.flatMap(({ holder_id }) => holder_id ?? []),
    implements: bearers.flatMap(({ implement_id }) => implement_id ?? []),
  }
}
