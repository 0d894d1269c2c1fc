import { addDays, dayOf, localInstant, startOfDay, writeDate } from '../../../core/data/dates.ts'
import { type MachineTrack, timesOf } from '../../store/tracks/track.ts'

const HOUR = 3_600_000
/** Pixels; shorter hours could not be pressed. */
const HOUR_WIDTH = 16
/** Hours between two marks. */
const STEPS = [1, 2, 3, 6, 12]
const MOST_MARKS = 8

/** Where the tracks stand on a common line of time, in percent of its length; a line for each machine. */
export function timelineOf(tracks: readonly MachineTrack[]) {
  const times = tracks.map(track => ({ track, ...timesOf(track) }))
  const start = Math.floor(Math.min(...times.map(({ from }) => from.getTime())) / HOUR) * HOUR
  const end = Math.ceil((Math.max(...times.map(({ to }) => to.getTime())) + 1) / HOUR) * HOUR
  const percent = (length: number) => (100 * length) / (end - start)

  const lines = [...new Set(tracks.map(({ machine_id = '' }) => machine_id))].map(machineId => ({
    machineId,
    bars: times
      .filter(({ track }) => (track.machine_id ?? '') === machineId)
      .map(({ track, from, to }) => ({
        track,
        from,
        to,
        at: percent(from.getTime() - start),
        share: percent(to.getTime() - from.getTime()),
        minutes: Math.floor((to.getTime() - from.getTime()) / 60_000),
      })),
  }))

  const marks = [...new Set([start, ...marksBetween(start, end)])].map((time, i, all) => {
    const date = new Date(time)
    // the day on which it begins is told, whatever the hour
    const isDay = !i || startOfDay(date).getTime() === time
    const share = percent((all[i + 1] ?? end) - time)
    return { at: percent(time - start), share, text: writeDate(date, isDay ? 'dd.MM.' : 'HH:mm') }
  })
  return { lines, marks, width: ((end - start) / HOUR) * HOUR_WIDTH }
}

/** Round hours of the local clock; of a long time the days alone. */
function marksBetween(start: number, end: number): number[] {
  const hours = (end - start) / HOUR
  const step = STEPS.find(step => hours / step <= MOST_MARKS) ?? 24
  const marks: number[] = []
  for (let day = startOfDay(new Date(start)); day.getTime() < end; day = addDays(day, 1))
    for (let hour = 0; hour < 24; hour += step) {
      // a day on which the clock changes has another length
      const time = localInstant(dayOf(day), `${String(hour).padStart(2, '0')}:00`).getTime()
      if (time >= start && time < end) marks.push(time)
    }
  return marks
}
