import type { Position } from 'geojson'
import { hectares } from '../../core/data/geometry/ellipsoid.ts'
import { fixLinearRing } from '../../core/data/geometry/rings.ts'
import type { Land } from '../../core/data/geometry/shapes.ts'
import { formatHectares } from '../../core/data/formatting.ts'
import { isGlobalVersion } from '../../core/data/instance.ts'
import { copy, Failure, t } from '../../platform/data.ts'
import { mayBeOtherLand } from './sizeChange.ts'

/** The geometry library is large, so only the server brings it; the browser's trial run takes any outline. */
let fault: (outline: Land) => string | undefined = () => undefined
export function setOutlineCheck(check: typeof fault): void {
  fault = check
}

/** The outline with its rings closed. What is no land is refused: too few points, no area, sides that cross. */
export const soundOutline = <L extends Land>(drawn: L): L => judgedOutline(drawn, fault)

/** The same where somebody has looked already what is wrong with it. */
export function judgedOutline<L extends Land>(drawn: L, look: typeof fault): L {
  const outline = fixLinearRing(copy(drawn))
  const found = misplaced(outline) ?? look(outline)
  if (found) throw new Failure(501, found)
  return outline
}

/** The country with some fifty kilometres around it, as farms by the border work land on both sides. */
const reach = { west: 11.4, south: 48.1, east: 19.6, north: 51.5 }
/** Hectares; the largest soil blocks have a few hundred. */
const largestField = 2000
/** Less would be shown as 0,00 ha. */
export const smallestField = 0.01
export function mustHaveLand(size: number | null | undefined): void {
  if (typeof size === 'number' && size < smallestField) throw new Failure(501, 'fields.list.sizeTooSmall')
}

/** What was drawn on a map zoomed out, or imported in other coordinates, would swallow the farm's sums and its map. */
function misplaced(outline: Land): string | undefined {
  if (!isGlobalVersion() && !positionsOf(outline).every(isWithinReach)) return 'fields.outline.farAway'
  return hectares(outline) > largestField ? 'fields.outline.tooLarge' : undefined
}
const isWithinReach = ([x = NaN, y = NaN]: Position) =>
  x >= reach.west && x <= reach.east && y >= reach.south && y <= reach.north

const positionsOf = ({ type, coordinates }: Land): Position[] =>
  type === 'Polygon' ? coordinates.flat() : coordinates.flat(2)

/** As areas are stored: to a square metre. */
export const storedHectares = (outline: Land): number => Math.round(hectares(outline) * 10_000) / 10_000

/**
 * Hectares of a field whose outline is drawn anew. One that was made in the list of its block has the outline of all the block
 * but fewer hectares, and keeps these until somebody draws where its own border is.
 */
export function drawnHectares<G extends number | null | undefined>(
  { polygon, size }: { polygon?: Land | undefined; size?: number | undefined },
  drawn: Land,
  measured: G,
): G | number {
  if (!polygon || !size) return measured
  const before = storedHectares(polygon)
  const isPart = size < before && mayBeOtherLand(before, size)
  return isPart && !mayBeOtherLand(before, storedHectares(drawn)) ? size : measured
}

/**
 * Hectares of a part that a field is divided into. A field made in the list of its block has the outline of all the block but
 * fewer hectares, and the part has as much of these as it has of the outline.
 */
export function hectaresOfPart(whole: { polygon?: Land | undefined; size?: number | undefined }, part: Land): number {
  const { polygon, size } = whole
  const measured = polygon ? hectares(polygon) : 0
  const used = size && mayBeOtherLand(measured, size) ? size / measured : 1
  return Math.round(hectares(part) * used * 10_000) / 10_000
}

/** The registry measures its own way and rounds to ares; who is off by more than this has mistyped. */
export const borneOut = 0.05

type Given = number | null | undefined

/** Hectares that may be told of this outline; half a hundredth is what rounding for the eye may add. */
function bornOutBy(outline: Land) {
  const measured = storedHectares(outline)
  const off = measured * borneOut
  return { measured, least: measured - off - 0.005, most: measured + off + 0.005 }
}

/** What a drawing program has measured, if the outline bears it out; else the hectares of the outline. */
export function measuredHectares(outline: Land, given: Given): number {
  const { measured, least, most } = bornOutBy(outline)
  return given && given >= least && given <= most ? given : measured
}

function refuse(
  key: string,
  given: number,
  { measured, least, most }: ReturnType<typeof bornOutBy>,
  names?: { name: string },
): never {
  const hectares = { given, measured, least: least + 0.005, most: most - 0.005 }
  throw new Failure(
    501,
    t(key, {
      ...names,
      ...Object.fromEntries(Object.entries(hectares).map(([name, size]) => [name, formatHectares(size)])),
    }),
  )
}

/**
 * The hectares that somebody has typed; without any those of the outline. What the outline doesn't bear out is refused:
 * stored otherwise than typed, it would be found by nobody. Without an outline they are what a field can have.
 */
export function hectaresOf<G extends Given>(outline: Land | undefined, given: G): G | number {
  if (!outline) {
    if ((given ?? 0) > largestField) throw new Failure(501, 'fields.list.sizeTooLarge')
    return given
  }
  const land = bornOutBy(outline)
  if (given && (given < land.least || given > land.most)) refuse('fields.outline.otherSize', given, land)
  return given || land.measured
}

/** The same for a list of fields that share the outline of their soil block: each may have less of it, and none has more. */
export function hectaresWithin<G extends Given>(outline: Land | undefined, given: G, name?: string): G | number {
  if (!outline) return hectaresOf(outline, given)
  const land = bornOutBy(outline)
  if (given && given > land.most)
    refuse('fields.outline.lessLand', given, land, { name: name || t('fields.list.unnamed') })
  return given
}
