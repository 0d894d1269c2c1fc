import type { LineString, Polygon, Position } from 'geojson'
import { cutByLine, cutWidth, type Land, oturf } from '../../core/data/geometry/index.ts'
import { landOf } from '../../core/data/geometry/shapes.ts'
import { round } from '../../core/data/numbers.ts'
import { same } from '../../platform/data.ts'
import { freeLand } from './countedTwice.ts'
import type { Field } from './fieldRecords.ts'
import { borneOut, measuredHectares, storedHectares } from './outlineCheck.ts'
import { areOnOneBlock } from './pastLand.ts'
import { boxed, sharedHectares } from './sharedLand.ts'
import { mayBeOtherLand } from './sizeChange.ts'

// Fields that were made in the list of their soil block all have the outline of that, and each only some of its hectares. A line
// across the block is the border between them. Nobody says which field lies on which side: their hectares tell.
//
// For example a block of 40 ha has the fields A with 12 ha, B with 19 and C with 9. A line leaves 28 ha in the west and 12 in the
// east, so B and C lie in the west, and A in the east. A has an outline of its own from now on; B and C share that of the west
// until there is a line between them, too. Had A 14 ha and B 17, it would get the 12 that are there, and they the 28.

type FieldOfBlock = Readonly<Pick<Field, '_id' | 'polygon' | 'size' | 'land_area'>>

/** A field with the outline that is its own once a border is drawn, and its hectares. */
export interface DrawnApart<F> {
  field: F
  polygon: Land
  size: number
}

/** The fields on both sides of a border, and how badly their hectares fit these sides. */
interface Border<F> {
  drawn: DrawnApart<F>[]
  off: number
}

/**
 * The fields between which a line is the border, as they are once it is drawn; `parts` are what it leaves of the outline of the
 * `asked` one. None are named where land would be left to nobody.
 */
export function drawnApart<F extends FieldOfBlock>(
  asked: F,
  fields: Iterable<F>,
  parts: readonly Land[],
): DrawnApart<F>[] {
  const { polygon: outline, size = 0 } = asked
  if (!outline || !size || !mayBeOtherLand(storedHectares(outline), size)) return []
  const onBlock = besideOnBlock(asked, fields)
  const fieldsIn = (land: Land) => onBlock.filter(({ polygon }) => polygon && liesIn(polygon, land))
  const sharing = fieldsIn(outline)
  if (sharing.length > 1) return borderBetween(sharing, outline, parts)?.drawn ?? []

  // a drawn field that has given land to one from the list keeps one part, and all the rest of the block is beyond the line
  const block = onBlock.find(({ polygon }) => polygon && !same(polygon, outline) && liesIn(outline, polygon))?.polygon
  if (!block) return []
  const borders = parts.flatMap(part => {
    const rest = freeLand(block, [{ polygon: part }])
    return (rest && borderBetween(fieldsIn(block), block, [part, rest])) ?? []
  })
  return leastOff(borders)?.drawn ?? []
}

/** The other fields that lie on a field's land as long as there is no border between them. */
export const notDrawnApart = <F extends FieldOfBlock>(asked: F, fields: Iterable<F>): F[] =>
  besideOnBlock(asked, fields).filter(
    ({ _id, polygon }) =>
      _id !== asked._id &&
      !!polygon &&
      !!asked.polygon &&
      (liesIn(polygon, asked.polygon) || liesIn(asked.polygon, polygon)),
  )

/** The fields that may lie on a field's outline too, and itself. */
function besideOnBlock<F extends FieldOfBlock>(asked: F, fields: Iterable<F>): F[] {
  const { polygon: outline, size = 0 } = asked
  if (!outline) return []
  // an outline that bears out the hectares is all of this one field
  const isShared = measuredHectares(outline, size) !== size
  return [...fields].filter(
    field => field.size && (same(field.polygon, outline) || (isShared && areOnOneBlock(field, asked))),
  )
}

const liesIn = (land: Land, other: Land) =>
  same(land, other) || sharedHectares(boxed(land), boxed(other)) >= storedHectares(land) * (1 - borneOut)

const leastOff = <T extends { off: number }>(all: readonly T[]): T | undefined =>
  [...all].sort((one, other) => one.off - other.off)[0]

/** Ways to place fields that are tried: twelve fields on two sides have as many. */
const MOST_WAYS = 4096

/** The border whose sides fit the hectares of the fields best; nothing where it would leave land to nobody. */
function borderBetween<F extends FieldOfBlock>(
  fields: readonly F[],
  block: Land,
  parts: readonly Land[],
): Border<F> | undefined {
  if (parts.length ** fields.length > MOST_WAYS) return undefined
  const sides = parts.map(land => ({ land, hectares: storedHectares(land) }))
  const ways = waysToPlace(fields.map(field => placesOf(field, block, sides, fields)))
  const possible = ways.filter(way => sides.every(side => way.some(place => place.side === side)))
  const best = leastOff(possible.map(way => ({ way, off: offBy(way, sides) })))
  if (!best) return undefined

  const placed = sides.flatMap(side => best.way.filter(place => place.side === side))
  const sizes = sizesOf(placed)
  const drawn = sizes?.map((size, i) => ({ field: placed[i]!.field, polygon: placed[i]!.outline, size }))
  return drawn && { drawn, off: best.off }
}

interface Side {
  land: Land
  hectares: number
}

/** A field on one side of the line, with the outline that it would have there. */
interface Place<F> {
  field: F
  /** Hectares that the field has had so far. */
  size: number
  side: Side
  outline: Land
  /** It was drawn before. One that has only the outline of its block may lie anywhere in that. */
  isDrawn: boolean
  /** By how many hectares a drawn field's own land on this side differs from its `size`. */
  off: number
}

function placesOf<F extends FieldOfBlock>(
  field: F,
  block: Land,
  sides: readonly Side[],
  fields: readonly F[],
): Place<F>[] {
  const { polygon, size = 0 } = field
  if (!polygon || same(polygon, block))
    return sides.map(side => ({ field, size, side, outline: side.land, isDrawn: false, off: 0 }))
  const isShared = fields.some(other => other !== field && same(other.polygon, polygon))
  return sides.flatMap(side => {
    const beyond = sides.filter(other => other !== side).map(({ land }) => ({ polygon: land }))
    const own = freeLand(polygon, beyond)
    if (!own) return []
    const more = storedHectares(own) - size
    // what others have of the same outline is theirs
    const off = isShared ? Math.max(0, -more) : Math.abs(more)
    return { field, size, side, outline: own, isDrawn: true, off }
  })
}

/** All ways to give each field one of its places. */
const waysToPlace = <F>(fields: readonly Place<F>[][]): Place<F>[][] =>
  fields.reduce<Place<F>[][]>((ways, places) => places.flatMap(place => ways.map(way => [...way, place])), [[]])

/** Where a drawn field lies is known: a hectare by which its own land is off counts as much as so many of a whole side. */
const WEIGHT_OF_DRAWN = 10

/** How badly the hectares of the fields fit the sides on which they are placed. */
function offBy(way: readonly Place<unknown>[], sides: readonly Side[]): number {
  const ofDrawn = way.reduce((sum, { off }) => sum + off, 0)
  return sides.reduce(
    (sum, side) => sum + Math.abs(side.hectares - hectaresOf(way.filter(place => place.side === side))),
    ofDrawn * WEIGHT_OF_DRAWN,
  )
}

const hectaresOf = (places: readonly Place<unknown>[]) => places.reduce((sum, { size }) => sum + size, 0)

/** The hectares of each field once the border is drawn; nothing where the fields had more than all land that they get. */
function sizesOf(placed: readonly Place<FieldOfBlock>[]): number[] | undefined {
  const lands = placed.map(place => commonLandOf(place, placed))
  const measured = placed.map(({ size }, i) => (storedHectares(lands[i]!.land) * size) / lands[i]!.hectares)
  // how much of their land the fields have had: a border gives hectares from one side to the other, and adds none
  const used = hectaresOf(placed) / measured.reduce((sum, size) => sum + size, 0)
  if (used > 1 + borneOut) return undefined
  const areBorneOut = lands.every(({ land, hectares }) => measuredHectares(land, hectares) === hectares)
  return placed.map(({ size }, i) => round(areBorneOut ? size : measured[i]! * used, 4))
}

/** The land that a field has in common with others, or alone, and the hectares that all of them have had. */
function commonLandOf({ side, field, outline }: Place<FieldOfBlock>, placed: readonly Place<FieldOfBlock>[]) {
  const there = placed.filter(place => place.side === side)
  // as long as one of them has no border yet, all on its side share that
  if (!there.every(({ isDrawn }) => isDrawn)) return { land: side.land, hectares: hectaresOf(there) }
  return { land: outline, hectares: hectaresOf(there.filter(other => same(other.field.polygon, field.polygon))) }
}

/**
 * A block may lie on both sides of a road, or bend so that a line crosses it twice: each piece belongs to the side of the line on
 * which it lies, as that would go on beyond its ends. Where all are on one side, the line is the border between the pieces.
 */
export function partsAlong(pieces: readonly Polygon[], line: LineString): readonly Land[] {
  if (pieces.length < 3) return pieces
  const { coordinates: corners } = line
  const endless = [farBefore(corners), ...corners, farBefore([...corners].reverse())]
  const sides = cutByLine(countryAround(corners[0]!), { type: 'LineString', coordinates: endless })
  const besideLine = oturf.buffer(line, 2 * cutWidth, { units: 'meters' })
  const placed = pieces.map(piece => {
    // what the line itself has cut off may reach across it farther on
    const beside = oturf.intersect(piece, besideLine) ?? piece
    const squareMetres = sides.map(side => oturf.area(oturf.intersect(beside, side)))
    return { piece, side: squareMetres.indexOf(Math.max(...squareMetres)) }
  })
  const parts = sides
    .map((_, i) => placed.filter(({ side }) => side === i))
    .filter(({ length }) => length)
    .map(onSide => landOf(onSide.map(({ piece }) => piece.coordinates)))
  return parts.length > 1 ? parts : pieces
}

/** Degrees that no block is wide. */
const FAR_DEGREES = 0.5

const countryAround = ([x = 0, y = 0]: Position): Polygon => {
  const [west, south, east, north] = [x - FAR_DEGREES, y - FAR_DEGREES, x + FAR_DEGREES, y + FAR_DEGREES]
  return { type: 'Polygon', coordinates: [[[west, south], [east, south], [east, north], [west, north], [west, south]]] } // prettier-ignore
}

/** A finger that taps twice sets two corners side by side: nearer ones don't tell where a line comes from. */
const LEAST_STEP_KM = 0.05

/** A place outside the country around a line, from which that would have come straight to its first corner. */
function farBefore([first = [], ...others]: readonly Position[]): Position {
  const next = others.find(corner => oturf.distance(corner, first) > LEAST_STEP_KM) ?? others.at(-1) ?? first
  const [[x = 0, y = 0], [nextX = 0, nextY = 0]] = [first, next]
  const times = (4 * FAR_DEGREES) / Math.max(Math.abs(x - nextX), Math.abs(y - nextY))
  return [x + (x - nextX) * times, y + (y - nextY) * times]
}
