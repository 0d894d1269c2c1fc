import { cutToTracks, filterMalformerCoords, filterTrack, type TrackRecord } from '../../../core/data/tracks/index.ts'

type Moment = TrackRecord & { time: number }

/** Milliseconds of silence that end a drive, and the most that a unit may have between two reports on its way. */
const [SILENCE, SELDOM] = [20_000, 75_000]

/** A machine that is parked tells of itself now and then, which makes no drive. */
export function drives<T extends Moment>(points: readonly T[]): T[][] {
  const trusted = filterTrack(filterMalformerCoords(points))
  const isSilent = (pause: number, place: number) => pause > SILENCE && pause > 2 * usualPause(trusted, place)
  return cutToTracks(trusted, isSilent).filter(track => track.length > 1)
}

/** So many reports before and after one tell how often the unit reports there: phones change it within a day. */
const NEAR = 10

/** Phones report less often than GPS units, and drive all the same. What is as long one time in four is usual. */
function usualPause(points: readonly Moment[], place: number): number {
  const near = points.slice(Math.max(0, place - NEAR - 1), place + NEAR)
  const pauses = near.flatMap(({ time, speed }, i) => {
    const before = near[i - 1]
    const pause = before?.speed && speed ? time - before.time : Infinity
    return pause <= SELDOM ? [pause] : []
  })
  return pauses.sort((one, other) => one - other)[Math.floor(pauses.length * 0.75)] ?? 0
}
