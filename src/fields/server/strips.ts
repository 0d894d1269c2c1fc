import type { Position } from 'geojson'
import { metresPerDegree } from '../../core/data/geometry/ellipsoid.ts'
import { isTangled, type Land, Tangled } from '../../core/data/geometry/index.ts'
import { type AnyGeometry, linesOf, polygonsOf } from '../../core/data/geometry/shapes.ts'
import { Failure } from '../../platform/data.ts'
import { type FieldBuffer, setStripCheck } from '../data/buffers.ts'
import { mustBeCutSoon } from '../data/stripsPassedOn.ts'

type Strip = Pick<FieldBuffer, 'polygon' | 'polyline' | 'width'>

/** Metres between a field and its strip: a hand on the map is no more exact. */
const besideField = 5
/** Metres that a strip goes on beyond its field, as a line along a brook does. */
const beyondField = 50
/**
 * Everybody waits while a strip is compared with its field, and both may have ten thousand corners in any shape: so many
 * places, in so many of its pieces, tell where it lies.
 */
const mostPlaces = 200
const mostPieces = 20

/** So many places of a line, from one end to the other. */
function placesAlong(line: readonly Position[], count: number): Position[] {
  return Array.from({ length: count }, (_, i) => {
    const at = (i * (line.length - 1)) / (count - 1)
    const [[x = 0, y = 0], [nextX = 0, nextY = 0]] = [line[Math.floor(at)]!, line[Math.ceil(at)]!]
    return [x + (at % 1) * (nextX - x), y + (at % 1) * (nextY - y)]
  })
}

/** Metres from a place to a line, or to land, on which there are none. */
function metresTo(shape: AnyGeometry): (place: Position) => number {
  const rings = polygonsOf(shape).flat()
  const sides = [...rings, ...linesOf(shape)].flatMap(line =>
    line.map(([x = 0, y = 0], i) => {
      // the map leaves its rings open
      const [fromX = x, fromY = y] = line[i - 1] ?? (rings.length ? line.at(-1)! : [])
      return { x, y, alongX: fromX - x, alongY: fromY - y }
    }),
  )
  return ([longitude = 0, latitude = 0]) => {
    const [east, north] = metresPerDegree(latitude)
    let nearest = Infinity
    let isInside = false
    for (const side of sides) {
      const [x, y] = [(side.x - longitude) * east, (side.y - latitude) * north]
      const [alongX, alongY] = [side.alongX * east, side.alongY * north]
      const share = -(x * alongX + y * alongY) / (alongX ** 2 + alongY ** 2) || 0
      const within = Math.min(1, Math.max(0, share))
      nearest = Math.min(nearest, (x + within * alongX) ** 2 + (y + within * alongY) ** 2)
      // around the place runs what has an odd number of sides to its east
      if (y > 0 !== y + alongY > 0 && x - (y * alongX) / alongY > 0) isInside = !isInside
    }
    return rings.length && isInside ? 0 : Math.sqrt(nearest)
  }
}

/** Every piece begins at the field and stays with it. Where the strip has been before it may remain. */
function liesAlong(land: Land, strip: Strip, before?: Strip): boolean {
  // whoever divides the field cuts its strips as well
  if (strip.polygon && isTangled(land, strip.polygon)) throw new Tangled()
  const all = [...polygonsOf(strip.polygon).flatMap(([outline = []]) => [outline]), ...linesOf(strip.polyline)]
  const pieces = all.filter((_, i) => i % Math.ceil(all.length / mostPieces) === 0)
  const beside = besideField + Math.max(strip.width, before?.width ?? 0) / 2
  const distances = [land, before?.polygon, before?.polyline].map(metresTo)
  return pieces.every(piece => {
    const places = placesAlong(piece, Math.floor(mostPlaces / pieces.length))
    const metres = places.map(place => Math.min(...distances.map(from => from(place))))
    return Math.min(...metres) <= beside && Math.max(...metres) <= beyondField
  })
}

setStripCheck((field, strip, before) => {
  if (field.polygon && !liesAlong(field.polygon, strip, before)) throw new Failure(501, 'fields.buffer.elsewhere')
  mustBeCutSoon([field], [field.polygon], strip)
})
