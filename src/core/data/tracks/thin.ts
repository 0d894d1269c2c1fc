import type { Place } from '../geometry/positions.ts'

/** The angle in degrees at `c` on the way from `a` to `b`: 180 is straight on. Not a number where `c` is one of them. */
export function computeAngle(a: Place, b: Place, c: Place): number {
  const [toA, toB, across] = [apart(c, a), apart(c, b), apart(a, b)]
  const cosine = (toA ** 2 + toB ** 2 - across ** 2) / (2 * toA * toB)
  // rounding carries a straight run just over 1
  return (Math.acos(Math.min(1, Math.max(-1, cosine))) * 180) / Math.PI
}

const apart = (one: Place, other: Place) => Math.hypot(one.lng - other.lng, one.lat - other.lat)

/** Keeps every bend of more than `angle` degrees, and of straight runs as many points as a map draws with ease. */
export function sampleTrack<T extends Place>(track: readonly T[], angle = 10): T[] {
  const [first, last] = [track[0], track.at(-1)]
  if (!first || !last) return []
  const step = Math.min(10, Math.max(1, Math.round(track.length / (2000 / 1.5))))
  const between = track.slice(1, -1).flatMap((point, i) => {
    const isBend = computeAngle(track[i]!, track[i + 2]!, point) < 180 - angle
    return isBend || (i + 1) % step === 0 ? [{ ...point }] : []
  })
  return [first, ...between, last]
}

export function sampleTracks<T extends Place>(tracks: readonly (readonly T[])[], angle = 10): T[][] {
  return tracks.map(track => sampleTrack(track, angle))
}

/** `sampleTrack` for lines that will be widened. */
export function compressLine<T extends Place>(line: readonly T[], angle = 30): T[] {
  return sampleTrack(line, angle)
}
