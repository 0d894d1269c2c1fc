import { hectares, type Land, oturf, partsOf } from '../../core/data/geometry/index.ts'
import { Fields } from '../../fields/data/fields.ts'
import { currentLand } from '../../fields/data/validity.ts'
import { answer } from '../../platform/server.ts'
import { getLandBelow } from '../data/landBelow.ts'

/** Hectares. Neighbours that were drawn by hand overlap by a metre or so along their edge. */
const LEAST = 0.05
/** Of a new field that is hardly larger than that. */
const LEAST_SHARE = 0.1
/** What is less would be told as no hectares at all. */
const TOLD = 0.005

answer(getLandBelow, outline => {
  const least = Math.max(TOLD, Math.min(LEAST, hectares(outline) * LEAST_SHARE))
  const box = boxOf(outline)
  return Fields.find(currentLand())
    .frozen()
    .flatMap(({ name, polygon }) => {
      if (!polygon || !meet(box, boxOf(polygon))) return []
      const both = hectares(oturf.intersect(outline, polygon)?.geometry)
      return both >= least ? [{ name, hectares: both }] : []
    })
    .sort((one, other) => other.hectares - one.hectares)
})

type Box = readonly [west: number, south: number, east: number, north: number]

function boxOf(land: Land): Box {
  let [west, south, east, north] = [Infinity, Infinity, -Infinity, -Infinity]
  for (const { coordinates } of partsOf(land))
    for (const [lng = 0, lat = 0] of coordinates[0] ?? []) {
      ;[west, east] = [Math.min(west, lng), Math.max(east, lng)]
      ;[south, north] = [Math.min(south, lat), Math.max(north, lat)]
    }
  return [west, south, east, north]
}

const meet = (one: Box, other: Box): boolean =>
  one[0] < other[2] && other[0] < one[2] && one[1] < other[3] && other[1] < one[3]
