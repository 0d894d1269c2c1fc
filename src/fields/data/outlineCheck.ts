import type { MultiPolygon, Polygon } from 'geojson'
import { hectares } from '../../core/data/geometry/ellipsoid.ts'
import { Failure } from '../../platform/data.ts'

export type Land = Polygon | MultiPolygon

/** The geometry library is large, so only the server brings it; the browser's trial run takes any outline. */
let fault: (outline: Land) => string | undefined = () => undefined
export function setOutlineCheck(check: typeof fault): void {
  fault = check
}

/** Refuses what is no land: too few points, no area, sides that cross. */
export function mustBeLand(outline: Land): void {
  const found = fault(outline)
  if (found) throw new Failure(501, found)
}

/** As areas are stored: to a square metre. */
export const storedHectares = (outline: Land): number => Math.round(hectares(outline) * 10_000) / 10_000
