import { difference, intersect } from '../../core/data/geometry/clip.ts'
import { isTangled, type Land, partsOf } from '../../core/data/geometry/index.ts'
import { type AnyGeometry, linesOf } from '../../core/data/geometry/shapes.ts'
import { widen } from '../../core/data/geometry/widen.ts'
import { type FieldBuffer, setStripCheck } from '../data/buffers.ts'

type Strip = Pick<FieldBuffer, 'polygon' | 'polyline' | 'width'>

/** Metres between a field and its strip: a hand on the map is no more exact. */
const besideField = 5
/** Metres that a strip goes on beyond its field, as a line along a brook does. */
const beyondField = 50

/** What a drawn line and an outline cover, each piece by itself. */
function piecesOf({ polygon, polyline, width }: Strip): Land[] {
  const lines = linesOf(polyline).map(coordinates => widen({ type: 'LineString', coordinates }, width / 2))
  return [...partsOf(polygon), ...lines]
}

/** Every piece begins at the field and stays with it. Where the strip has been before it may remain. */
export function liesAlong(land: Land, strip: Strip, before?: Strip): boolean {
  if (isTangled(land, strip.polygon, { type: 'Polygon', coordinates: linesOf(strip.polyline) })) return false
  const pieces = piecesOf(strip)
  const kept = before ? piecesOf({ ...before, width: Math.max(before.width, strip.width) }) : []
  const within = (metres: number): AnyGeometry[] => [widen(land, metres), ...kept]
  const [beside, around] = [within(besideField), within(beyondField)]
  return pieces.every(
    piece =>
      beside.some(place => intersect(piece, place).coordinates.length) &&
      !difference(piece, ...around).coordinates.length,
  )
}
setStripCheck(liesAlong)
