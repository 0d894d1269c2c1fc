import type { LineString, Polygon, Position } from 'geojson'
import { cutByLine, cutWidth, type Land, oturf } from '../../core/data/geometry/index.ts'
import { landOf } from '../../core/data/geometry/shapes.ts'
import { round } from '../../core/data/numbers.ts'
import { same } from '../../platform/data.ts'
import type { Field } from './fieldRecords.ts'
import { measuredHectares, storedHectares } from './outlineCheck.ts'
import { mayBeOtherLand } from './sizeChange.ts'

type Listed = Readonly<Pick<Field, '_id' | 'polygon' | 'size'>>

/** A field with the outline that is its own once a border is drawn, and its hectares. */
export interface DrawnApart<F> {
  field: F
  polygon: Land
  size: number
}

/** Twelve fields on two sides of a line. */
const MOST_CHOICES = 4096

/**
 * Fields that were made in the list of their block all have the outline of that. A line across it is the border between them:
 * which of them is on which side, their hectares tell. None are named where a side would be left to nobody.
 */
export function drawnApart<F extends Listed>(
  { polygon: block, size = 0 }: F,
  fields: Iterable<F>,
  parts: readonly Land[],
): DrawnApart<F>[] {
  if (!block || !size || !mayBeOtherLand(storedHectares(block), size)) return []
  const listed = [...fields].filter(({ polygon, size }) => size && same(polygon, block))
  const choices = parts.length ** listed.length
  if (choices > MOST_CHOICES) return []
  const measured = parts.map(storedHectares)
  let [best, least]: [F[][], number] = [[], Infinity]
  for (let choice = 0; choice < choices; choice++) {
    const sideOf = (i: number) => Math.floor(choice / parts.length ** i) % parts.length
    const sides = parts.map((_, side) => listed.filter((_, i) => sideOf(i) === side))
    const off = sides.reduce((sum, side, i) => sum + Math.abs(measured[i]! - hectaresOf(side)), 0)
    if (off < least && sides.every(({ length }) => length)) [best, least] = [sides, off]
  }
  // a border gives hectares from one side to the other, and adds none
  const used = hectaresOf(listed) / measured.reduce((sum, side) => sum + side, 0)
  const areBorneOut = best.every((side, i) => measuredHectares(parts[i]!, hectaresOf(side)) === hectaresOf(side))
  return best.flatMap((side, i) => {
    const share = areBorneOut ? 1 : (measured[i]! * used) / hectaresOf(side)
    return side.map(field => ({ field, polygon: parts[i]!, size: round(field.size! * share, 4) }))
  })
}

const hectaresOf = (fields: readonly Listed[]) => fields.reduce((sum, { size = 0 }) => sum + size, 0)

/**
 * A block may lie on both sides of a road, or bend so that a line crosses it twice: each piece belongs to the side of the line on
 * which it lies, as that would go on beyond its ends. Where all are on one side, the line is the border between the pieces.
 */
export function partsAlong(pieces: readonly Polygon[], line: LineString): readonly Land[] {
  if (pieces.length < 3) return pieces
  const { coordinates: corners } = line
  const endless = [beyond(corners), ...corners, beyond([...corners].reverse())]
  const sides = cutByLine(countryAround(corners[0]!), { type: 'LineString', coordinates: endless })
  const besideLine = oturf.buffer(line, 2 * cutWidth, { units: 'meters' })
  const placed = pieces.map(piece => {
    // what the line itself has cut off may reach across it farther on
    const beside = oturf.intersect(piece, besideLine) ?? piece
    const shares = sides.map(side => oturf.area(oturf.intersect(beside, side)))
    return { piece, side: shares.indexOf(Math.max(...shares)) }
  })
  const parts = sides
    .map((_, i) => placed.filter(({ side }) => side === i))
    .filter(({ length }) => length)
    .map(onSide => landOf(onSide.map(({ piece }) => piece.coordinates)))
  return parts.length > 1 ? parts : pieces
}

/** Degrees that no block is wide. */
const FAR = 0.5

const countryAround = ([x = 0, y = 0]: Position): Polygon => {
  const [west, south, east, north] = [x - FAR, y - FAR, x + FAR, y + FAR]
  return { type: 'Polygon', coordinates: [[[west, south], [east, south], [east, north], [west, north], [west, south]]] } // prettier-ignore
}

/** Where a line that begins at the first corner has come from. A finger that taps twice sets two corners side by side. */
function beyond([first = [], ...others]: readonly Position[]): Position {
  const next = others.find(corner => oturf.distance(corner, first) > 0.05) ?? others.at(-1) ?? first
  const [[x = 0, y = 0], [nextX = 0, nextY = 0]] = [first, next]
  const times = (4 * FAR) / Math.max(Math.abs(x - nextX), Math.abs(y - nextY))
  return [x + (x - nextX) * times, y + (y - nextY) * times]
}
