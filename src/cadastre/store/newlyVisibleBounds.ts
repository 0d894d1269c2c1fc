/*
 * Cuts the previous view out of the new one, leaving at most four rectangles that don't overlap.
 */
import type { Bounds } from '../data/mapSquares.ts'

/** What a view shows that the one before it didn't. */
export function uncovered(view: Bounds, before?: Bounds): Bounds[] {
  if (!before) return [view]
  const [west, east] = [Math.max(view.west, before.west), Math.min(view.east, before.east)]
  const [south, north] = [Math.max(view.south, before.south), Math.min(view.north, before.north)]
  // Views that merely touch share no area.
  if (west >= east || south >= north) return [view]
  const around = [
    { ...view, east: west },
    { ...view, west: east },
    { west, east, south: view.south, north: south },
    { west, east, south: north, north: view.north },
  ]
  // With 10–20 after 7–17 from west to east, only 17–20 remains.
  return around.filter(part => part.west < part.east && part.south < part.north)
}
