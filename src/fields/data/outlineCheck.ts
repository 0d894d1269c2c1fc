import type { MultiPolygon, Polygon } from 'geojson'
import { hectares } from '../../core/data/geometry/ellipsoid.ts'
import { fixLinearRing } from '../../core/data/geometry/rings.ts'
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
  const found = fault(outline)
  if (found) throw new Failure(501, found)
  return outline
}

/** As areas are stored: to a square metre. */
export const storedHectares = (outline: Land): number => Math.round(hectares(outline) * 10_000) / 10_000

/** The registry measures its own way and rounds to ares; who is off by more than this has mistyped. */
const borneOut = 0.05

/** The hectares given, if the outline bears them out; else those that it has. */
export function hectaresOf(outline: Land, given: number | null | undefined): number {
  const measured = storedHectares(outline)
  return given && Math.abs(given - measured) <= measured * borneOut ? given : measured
}
