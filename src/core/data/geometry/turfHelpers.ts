/*
 * Offers the geometry functions as one object; most are passed on unchanged, while area rounds its
 * result and createPolygonFromPoints converts its input.
 */
import { findFieldLabelPosition } from './centre.ts'
import { splitPolygon } from './cut.ts'
import { hectares } from './ellipsoid.ts'
import { convex } from './hull.ts'
import { type Place } from './positions.ts'
import { isClockwise, isClockwiseLatLngLit } from './rings.ts'
import type { AnyGeometry } from './shapes.ts'

/** Decimals of a stored area: a square metre. */
const areaStoreDigits = 4

export const TurfHelpers = {
  /** Hectares, rounded as they are stored. */
  area(land: AnyGeometry, digits = areaStoreDigits): number {
    // With four digits 1.23456 ha becomes 12345.6, then 12346, and comes out as 1.2346.
    return Math.round(hectares(land) * 10 ** digits) / 10 ** digits
  },

  // GeoJSON wants the longitude first, hence the swap.
  createPolygonFromPoints(points: readonly Place[], concavity?: number) {
    return convex({ type: 'MultiPoint', coordinates: points.map(({ lat, lng }) => [lng, lat]) }, { concavity })
  },

  splitPolygon,

  isClockwise,
  isClockwiseLatLngLit,

  findFieldLabelPosition,
}
