import { addDays } from '../../../core/data/dates.ts'
import type { Track } from '../../../machines/data/tracks.ts'

/** The server gets its breath between two questions. */
const PAUSE = 100

export interface TracksQuestion {
  machine_id: readonly string[]
  from: Date
  to: Date
}

/** Each begins where the one before it ends, at the same time of the day, also where the clocks are changed. */
export function daysOf({ from, to }: Pick<TracksQuestion, 'from' | 'to'>): [from: Date, to: Date][] {
  const days: [Date, Date][] = []
  for (let start = from; start < to; start = addDays(from, days.length)) {
    const next = addDays(from, days.length + 1)
    days.push([start, next < to ? next : to])
  }
  return days
}

interface Loading {
  load(machineId: string, from: Date, to: Date): Promise<Track | undefined>
  /** Gets each machine's whole way, or as much of it as came before a failure or the end. */
  take(machineId: string, track: Track, failure?: unknown): void
  /** Percent. */
  tell(progress: number): void
  /** Nobody has cancelled it. */
  goesOn(): boolean
}

/** Loads where machines have driven, one machine after another and a day at a time. */
export async function loadPeriod(period: TracksQuestion, { load, take, tell, goesOn }: Loading): Promise<void> {
  const days = daysOf(period)
  const machines = period.machine_id
  for (const [i, machineId] of machines.entries()) {
    const track: Track = []
    const tellDays = (done: number) => tell((100 * (i * days.length + done)) / (machines.length * days.length))
    let failure: unknown
    for (const [done, [from, to]] of days.entries()) {
      if (!goesOn()) break
      try {
        for (const line of (await load(machineId, from, to)) ?? []) track.push(line)
      } catch (fault) {
        failure = fault
        break
      }
      await new Promise(resolve => setTimeout(resolve, PAUSE))
      tellDays(done + 1)
    }
    take(machineId, track, failure)
    if (!goesOn()) return
    tellDays(days.length)
  }
}
