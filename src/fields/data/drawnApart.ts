import type { LineString, Polygon, Position } from 'geojson'
import { cutByLine, cutWidth, type Land, oturf } from '../../core/data/geometry/index.ts'
import { landOf } from '../../core/data/geometry/shapes.ts'
import { round } from '../../core/data/numbers.ts'
import { same } from '../../platform/data.ts'
import { freeLand } from './countedTwice.ts'
import type { Field } from './fieldRecords.ts'
import { borneOut, measuredHectares, storedHectares } from './outlineCheck.ts'
import { boxed, sharedHectares } from './sharedLand.ts'
import { mayBeOtherLand } from './sizeChange.ts'

type Listed = Readonly<Pick<Field, '_id' | 'polygon' | 'size' | 'land_area'>>

/** A field with the outline that is its own once a border is drawn, and its hectares. */
export interface DrawnApart<F> {
  field: F
  polygon: Land
  size: number
}

/** Twelve fields on two sides of a line. */
const MOST_CHOICES = 4096
/** Where a drawn field lies is known, so that its own hectares tell its side before those of all on it do. */
const DRAWN = 10

/**
 * Fields that were made in the list of their block all have the outline of that, also over drawn ones whose land they have taken.
 * A line across it is the border between them: which of them is on which side, their hectares tell. None are named where land
 * would be left to nobody.
 */
export function drawnApart<F extends Listed>(asked: F, fields: Iterable<F>, parts: readonly Land[]): DrawnApart<F>[] {
  const { polygon: land, size = 0 } = asked
  if (!land || !size || !mayBeOtherLand(storedHectares(land), size)) return []
  // what an outline bears out is all of one field
  const isShared = measuredHectares(land, size) !== size
  const there = [...fields].filter(
    field => field.size && (same(field.polygon, land) || (isShared && areOnOneBlock(field, asked))),
  )
  const within = (block: Land) => there.filter(({ polygon }) => polygon && liesIn(polygon, block))
  const listed = within(land)
  if (listed.length > 1) return onSides(listed, land, parts).drawn

  // one that was drawn, and has given land away, leaves all beyond the line to whoever has taken it
  const taker = there.find(({ polygon }) => polygon && !same(polygon, land) && liesIn(land, polygon))?.polygon
  if (!taker) return []
  const ways = parts.flatMap(part => {
    const rest = freeLand(taker, [{ polygon: part }])
    return rest ? onSides(within(taker), taker, [part, rest]) : []
  })
  return ways.sort((one, other) => one.off - other.off)[0]?.drawn ?? []
}

const areOnOneBlock = ({ land_area: one }: Listed, { land_area: other }: Listed) =>
  !!one?.ZKOD && one.ZKOD === other?.ZKOD && one.CTVEREC === other.CTVEREC

const liesIn = (land: Land, other: Land) =>
  same(land, other) || sharedHectares(boxed(land), boxed(other)) >= storedHectares(land) * (1 - borneOut)

/** The fields of a block on those sides that fit their hectares best, and by how many these are `off`. */
function onSides<F extends Listed>(fields: readonly F[], block: Land, parts: readonly Land[]) {
  const choices = parts.length ** fields.length
  if (choices > MOST_CHOICES) return { off: Infinity, drawn: [] }
  const measured = parts.map(storedHectares)
  const plots = fields.map(field => plotOf(field, block, parts))
  let [best, least]: [(typeof plots)[], number] = [[], Infinity]
  for (let choice = 0; choice < choices; choice++) {
    const sideOf = (i: number) => Math.floor(choice / parts.length ** i) % parts.length
    const sides = parts.map((_, side) => plots.filter((_, i) => sideOf(i) === side))
    const apart = plots.reduce((sum, { offs }, i) => sum + (offs[sideOf(i)] ?? 0), 0)
    const off = sides.reduce((sum, side, i) => sum + Math.abs(measured[i]! - hectaresOf(side)), apart * DRAWN)
    if (off < least && sides.every(({ length }) => length)) [best, least] = [sides, off]
  }
  const drawn = best.flatMap((side, i) => {
    const isListed = side.some(({ isDrawn }) => !isDrawn)
    return side.map(({ field, lands }) => {
      const polygon = lands[i] ?? parts[i]!
      // as long as one of them has no border yet, all on its side share that
      const together = isListed ? side : side.filter(other => same(other.field.polygon, field.polygon))
      return { field, polygon, whole: isListed ? parts[i]! : polygon, hectares: hectaresOf(together) }
    })
  })
  type Drawn = (typeof drawn)[number]
  const measuredOf = ({ field, whole, hectares }: Drawn) => (storedHectares(whole) * field.size!) / hectares
  // a border gives hectares from one side to the other, and adds none
  const used = hectaresOf(fields) / drawn.reduce((sum, each) => sum + measuredOf(each), 0)
  // nor does it leave any to nobody
  if (used > 1 + borneOut) return { off: Infinity, drawn: [] }
  const areBorneOut = drawn.every(({ whole, hectares }) => measuredHectares(whole, hectares) === hectares)
  const sizeOf = (each: Drawn) => round(areBorneOut ? each.field.size! : measuredOf(each) * used, 4)
  return { off: least, drawn: drawn.map(each => ({ field: each.field, polygon: each.polygon, size: sizeOf(each) })) }
}

/** What a field has on each side, and by how many hectares it is `off` there. Without an outline of its own it may be anywhere. */
function plotOf<F extends Listed>(field: F, block: Land, parts: readonly Land[]) {
  const { polygon, size = 0 } = field
  if (!polygon || same(polygon, block)) return { field, size, isDrawn: false, lands: parts, offs: [] }
  const lands = parts.map(part =>
    freeLand(
      polygon,
      parts.filter(other => other !== part).map(polygon => ({ polygon })),
    ),
  )
  const offs = lands.map(land => Math.abs(size - (land ? storedHectares(land) : 0)))
  return { field, size, isDrawn: true, lands, offs }
}

const hectaresOf = (fields: readonly Pick<Field, 'size'>[]) => fields.reduce((sum, { size = 0 }) => sum + size, 0)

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
