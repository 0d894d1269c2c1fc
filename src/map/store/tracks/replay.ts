import type { Place } from '../../../core/data/geometry/index.ts'
import type { LoggerRecord } from '../../../machines/data/loggerRecords.ts'

export type ReplayRecord = LoggerRecord & Place

export const timeOf = ({ local_date }: Pick<ReplayRecord, 'local_date'>): number => new Date(local_date).getTime()

/** How many of the points, which are in order, were reported until then. */
function countUntil(points: readonly ReplayRecord[], time: number): number {
  let [low, high] = [0, points.length]
  while (low < high) {
    const middle = (low + high) >> 1
    if (timeOf(points[middle]!) <= time) low = middle + 1
    else high = middle
  }
  return low
}

/** Where a machine was at the time; nowhere before its first point and after its last. */
export function pointAt(points: readonly ReplayRecord[], time: number): ReplayRecord | undefined {
  const last = points.at(-1)
  return last && timeOf(last) >= time ? points[countUntil(points, time) - 1] : undefined
}

/** All machines' points in the order in which they were reported. */
export const inOrder = (ways: Iterable<readonly ReplayRecord[]>): ReplayRecord[] =>
  [...ways].flat().sort((one, other) => timeOf(one) - timeOf(other))
