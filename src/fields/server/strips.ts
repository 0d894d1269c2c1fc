import { difference, intersect } from '../../core/data/geometry/clip.ts'
import { isTangled, type Land, oturf, partsOf } from '../../core/data/geometry/index.ts'
import { type AnyGeometry, linesOf } from '../../core/data/geometry/shapes.ts'
import { widen } from '../../core/data/geometry/widen.ts'
import { type FieldBuffer, setStripCheck } from '../data/buffers.ts'

type Strip = Pick<FieldBuffer, 'polygon' | 'polyline' | 'width'>

/** Metres between a field and its strip: a hand on the map is no more exact. */
const besideField = 5
/** Metres that a strip goes on beyond its field, as a line along a brook does. */
const beyondField = 50
/** Pieces that are looked at one by one: a person draws one line, or a few. */
const mostAstray = 50
const metresInDegree = 111_200

/** What a drawn line and an outline cover, each piece by itself. */
function piecesOf({ polygon, polyline, width }: Strip): Land[] {
  const lines = linesOf(polyline).map(coordinates => widen({ type: 'LineString', coordinates }, width / 2))
  return [...partsOf(polygon), ...lines]
}

/** So many metres off, the fine bends of a border hardly matter, and to widen them all takes long. */
function around(land: Land, metres: number): Land {
  const tolerance = metres / 5 / metresInDegree
  return widen(oturf.simplify(land, { tolerance, highQuality: true }), metres)
}

/** Every piece begins at the field and stays with it. Where the strip has been before it may remain. */
export function liesAlong(land: Land, strip: Strip, before?: Strip): boolean {
  if (isTangled(land, strip.polygon, { type: 'Polygon', coordinates: linesOf(strip.polyline) })) return false
  const pieces = piecesOf(strip)
  const kept = before ? [before.polygon, widen(before.polyline, Math.max(before.width, strip.width) / 2)] : []
  const beside = [around(land, besideField), ...kept]
  // what the map has cut to the field can be in any number of pieces
  const isBeside = (covered: AnyGeometry) => !difference(covered, ...beside).coordinates.length
  const astray = isBeside(strip.polygon) ? pieces.slice(partsOf(strip.polygon).length) : pieces
  if (astray.length > mostAstray) return false
  const near = [around(land, beyondField), ...kept]
  return astray.every(
    piece =>
      beside.some(place => intersect(piece, place).coordinates.length) &&
      !difference(piece, ...near).coordinates.length,
  )
}
setStripCheck(liesAlong)
