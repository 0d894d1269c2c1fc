import { writeSeries } from '../../../platform/server.ts'
import { type Machine, Machines } from '../../data/machineRecords.ts'
import { carriedSince } from './carrier.ts'
import { Positions } from './positions.ts'

/** The earliest report of each unit since somebody last looked. */
let news = new Map<string, number>()

export function noticed(unit: string, time: number): void {
  const earliest = news.get(unit)
  if (earliest === undefined || time < earliest) news.set(unit, time)
}

export function takeNews(): ReadonlyMap<string, number> {
  // only what is written down shows whether it is new
  writeSeries()
  const taken = news
  news = new Map()
  return taken
}

/** What the farm has written down already needs no look. */
export function forgetNews(unit: string): void {
  writeSeries()
  news.delete(unit)
}

// what a unit told before it was named in a machine is news of that machine
Machines.after.insert.push(machine => noticedIn(machine))
Machines.after.update.push((machine, before) => {
  if (machine.tracker_id !== before.tracker_id) noticedIn(machine)
})
function noticedIn(machine: Machine): void {
  const { tracker_id: unit } = machine
  const first = unit ? Positions.begins(unit, carriedSince(machine).getTime()) : undefined
  if (first !== undefined) noticed(unit, first)
}
