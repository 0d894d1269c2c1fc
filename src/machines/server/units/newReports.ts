import { readInTurns, series, writeSeries } from '../../../platform/server.ts'
import { type Machine, Machines } from '../../data/machineRecords.ts'
import { carriedSince } from './carrier.ts'
import { Positions } from './positions.ts'

/** Since when a unit's reports wait for a look. It is stored with them, as no unit tells again what was taken from it. */
const Waiting = series('waiting', { since: 1 })

/** The earliest report of each unit since somebody last looked. */
let news = new Map<string, number>()

export function noticed(unit: string, time: number): void {
  if (time >= (news.get(unit) ?? Infinity)) return
  news.set(unit, time)
  if (time < (Waiting.latest(unit)?.since ?? Infinity)) void Waiting.add(unit, { time: 0, since: time })
}

/** What is taken goes on waiting until it `wasSeen`, also through a restart. */
export function takeNews(): ReadonlyMap<string, number> {
  // only what is written down shows whether it is new
  writeSeries()
  const taken = news
  news = new Map()
  return taken
}

/** What has come since it was taken still waits. */
export const wasSeen = (unit: string, now = Date.now()): void =>
  void Waiting.add(unit, { time: 0, since: news.get(unit) ?? now })

/** After a start all machines are looked at, from where somebody last looked. */
export async function recallNews(now = Date.now()): Promise<void> {
  const all = Machines.find({}, { fields: { tracker_id: 1, tracker_history: 1 } })
  for await (const { tracker_id, tracker_history = [] } of readInTurns(all))
    for (const unit of [tracker_id, ...tracker_history.map(earlier => earlier.tracker_id)])
      if (unit) noticed(unit, Waiting.latest(unit)?.since ?? now)
}

/** What the farm has written down already needs no look. */
export function forgetNews(unit: string): void {
  writeSeries()
  news.delete(unit)
  wasSeen(unit)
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
