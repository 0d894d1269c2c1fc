import { round } from '../../../core/data/numbers.ts'
import type { TelematicsSample } from '../../data/tracks.ts'

const MINUTE = 60_000
const STEP = 5
const MOST_LABELS = 5

/** The next multiple of five above the largest value, so that the line never touches the edge. */
export const topFor = (largest: number): number => STEP * Math.floor((Math.max(0, largest) + STEP) / STEP)

/** From zero by fives; of too many every second one goes, until they have room. */
export function labelsUpTo(top: number): number[] {
  let labels = Array.from({ length: top / STEP + 1 }, (_, i) => i * STEP)
  while (labels.length > MOST_LABELS) labels = labels.filter((_, i) => i % 2 === 0)
  return labels
}

/** The whole minutes after that of `from` and before `to`. */
export function minutesBetween(from: number, to: number): number[] {
  const minutes: number[] = []
  for (let time = (Math.floor(from / MINUTE) + 1) * MINUTE; time < to; time += MINUTE) minutes.push(time)
  return minutes
}

/** These stand at zero when they are not told; an engine that says nothing has only not been asked. */
const zeroWhenMissing = new Set(['speed', 'alt', 'accel'])

export function rowsOf(samples: readonly TelematicsSample[], type: string): [time: number, value: number | null][] {
  return samples
    .map((sample): [number, number | null] => {
      const value = Number.parseFloat(String(sample[type as keyof TelematicsSample]))
      const missing = zeroWhenMissing.has(type) ? 0 : null
      return [new Date(sample.time).getTime(), Number.isNaN(value) ? missing : round(value, 1)]
    })
    .sort(([one], [other]) => one - other)
}
