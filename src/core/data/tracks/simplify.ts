import type { Place } from '../geometry/positions.ts'

/** `tolerance` in degrees; without `hightQuality` points closer than it are dropped first, which is faster. */
type Options = { tolerance?: number; hightQuality?: boolean }

/** The records that the shape of a track rests on, after Douglas and Peucker. */
export function cleverSampleTrack<T extends Place>(track: readonly T[], options: Options = {}): T[] {
  const { tolerance = 0.00001, hightQuality = true } = options
  const points = hightQuality ? track : apart(track, tolerance)
  const last = points.length - 1
  const kept = new Set([0, last])
  // a list of its own: a call for each half would go too deep on a long track
  const stretches: [number, number][] = [[0, last]]
  for (let stretch = stretches.pop(); stretch; stretch = stretches.pop()) {
    const [start, end] = stretch
    let [farthest, most] = [0, tolerance]
    for (let i = start + 1; i < end; i++) {
      const away = distance(points[i]!, points[start]!, points[end]!)
      if (away > most) [farthest, most] = [i, away]
    }
    if (!farthest) continue
    kept.add(farthest)
    stretches.push([start, farthest], [farthest, end])
  }
  return points.filter((_, i) => kept.has(i))
}

export function cleverSampleTracks<T extends Place>(tracks: readonly (readonly T[])[], options?: Options): T[][] {
  return tracks.map(track => cleverSampleTrack(track, options))
}

function apart<T extends Place>(track: readonly T[], tolerance: number): T[] {
  const points: T[] = []
  for (const point of track) {
    const before = points.at(-1)
    if (!before || distance(point, before, before) > tolerance) points.push(point)
  }
  const last = track.at(-1)
  return last && points.at(-1) !== last ? [...points, last] : points
}

/** From a point to the stretch between two others, in degrees. */
function distance(point: Place, from: Place, to: Place): number {
  const [dx, dy] = [to.lat - from.lat, to.lng - from.lng]
  const [px, py] = [point.lat - from.lat, point.lng - from.lng]
  const along = dx || dy ? Math.min(1, Math.max(0, (px * dx + py * dy) / (dx ** 2 + dy ** 2))) : 0
  return Math.hypot(px - along * dx, py - along * dy)
}
