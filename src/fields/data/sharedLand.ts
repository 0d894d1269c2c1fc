import { oturf } from '../../core/data/geometry/index.ts'
import type { Land } from '../../core/data/geometry/shapes.ts'
import { storedHectares } from './outlineCheck.ts'

type Box = [west: number, south: number, east: number, north: number]

/** An outline that is compared with many. */
export interface BoxedLand {
  polygon: Land
  box: Box
}

export const boxed = (polygon: Land): BoxedLand => ({ polygon, box: boxOf(polygon) })

/** Most fields lie elsewhere, which their corners tell far quicker than their outlines. */
export const meet = (one: Box, other: Box) =>
  one[0] <= other[2] && one[1] <= other[3] && one[2] >= other[0] && one[3] >= other[1]

/** The land that lies in both. */
export const sharedLand = (one: BoxedLand, other: BoxedLand): Land | undefined =>
  meet(one.box, other.box) ? oturf.intersect(one.polygon, other.polygon)?.geometry : undefined

/** Its hectares. */
export function sharedHectares(one: BoxedLand, other: BoxedLand): number {
  const shared = sharedLand(one, other)
  return shared ? storedHectares(shared) : 0
}

function boxOf({ type, coordinates }: Land): Box {
  const box: Box = [Infinity, Infinity, -Infinity, -Infinity]
  for (const [x = NaN, y = NaN] of type === 'Polygon' ? coordinates.flat() : coordinates.flat(2)) {
    if (x < box[0]) box[0] = x
    if (y < box[1]) box[1] = y
    if (x > box[2]) box[2] = x
    if (y > box[3]) box[3] = y
  }
  return box
}
