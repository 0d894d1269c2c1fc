import type { MultiPolygon, Polygon, Position } from 'geojson'
import { hectares } from '../../core/data/geometry/ellipsoid.ts'
import { fixLinearRing } from '../../core/data/geometry/rings.ts'
import { isGlobalVersion } from '../../core/data/instance.ts'
import { copy, Failure } from '../../platform/data.ts'

export type Land = Polygon | MultiPolygon

/** The geometry library is large, so only the server brings it; the browser's trial run takes any outline. */
let fault: (outline: Land) => string | undefined = () => undefined
export function setOutlineCheck(check: typeof fault): void {
  fault = check
}

/** The outline with its rings closed. What is no land is refused: too few points, no area, sides that cross. */
export function soundOutline<L extends Land>(drawn: L): L {
  const outline = fixLinearRing(copy(drawn))
  const found = misplaced(outline) ?? fault(outline)
  if (found) throw new Failure(501, found)
  return outline
}

/** The country with some fifty kilometres around it, as farms by the border work land on both sides. */
const reach = { west: 11.4, south: 48.1, east: 19.6, north: 51.5 }
/** Hectares; the largest soil blocks have a few hundred. */
export const largestField = 2000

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

/** The registry measures its own way and rounds to ares; who is off by more than this has mistyped. */
export const borneOut = 0.05

type Given = number | null | undefined

/** The hectares given, if the outline bears them out; else those that it has. Without one they are what a field can have. */
export function hectaresOf(outline: Land, given: Given): number
export function hectaresOf<G extends Given>(outline: Land | undefined, given: G): G | number
export function hectaresOf(outline: Land | undefined, given: Given): Given {
  if (!outline) {
    if ((given ?? 0) > largestField) throw new Failure(501, 'fields.list.sizeTooLarge')
    return given
  }
  const measured = storedHectares(outline)
  return given && Math.abs(given - measured) <= measured * borneOut ? given : measured
}

/** The same for fields that share the outline of their soil block: each may have less of it, and none has more. */
export function hectaresWithin<G extends Given>(outline: Land | undefined, given: G): G | number {
  return !outline || (given && given > storedHectares(outline)) ? hectaresOf(outline, given) : given
}
