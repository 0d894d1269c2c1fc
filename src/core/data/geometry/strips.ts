import type { Position } from 'geojson'
import { compressLine, computeAngle } from '../tracks/thin.ts'
import { difference, intersect, union } from './clip.ts'
import { hectares } from './ellipsoid.ts'
import { mapConversions, type MapPath, polygonCoordinatesToGeometry } from './positions.ts'
import { fixLinearRing } from './rings.ts'
import { type AnyGeometry, type Land, polygonsOf } from './shapes.ts'
import { widen } from './widen.ts'

/** Strips of a field that are left out of its cropped area, by their ids. */
export type Buffers = Record<string, { polygon?: AnyGeometry; active?: boolean }>

/**
 * Strips around lines and along borders, and what they leave of a field. What "width" means differs: around a track it
 * reaches to each side, around a drawn line it is the whole strip, and along a border it is negative to lie inside. A line that
 * was drawn along the border of its field, or beside it, has all of its strip on that.
 */
export const JstsFieldHelpers = {
  /** The width lies on each side of the line. */
  getBufferGeoJsonFromLineCoords: trackStrip,
  getBufferGeoJsonFromLinePath(path: MapPath, width = 3, field?: AnyGeometry) {
    const { coordinates } = mapConversions.getGeoJsonFromPath(path)
    const strip = lineStrip(coordinates, width)
    return (strip && field && stripInside(field, coordinates, width)) ?? strip
  },

  getBufferGeoJsonFromFieldShape: borderStrip,

  calculateFieldGeometryWithoutBuffers3: withoutBuffers,
  calculateFieldGeometryWithoutBuffers: (field: { polygon?: AnyGeometry }, buffers: Buffers, onlyActive?: boolean) =>
    polygonsOf(withoutBuffers(field.polygon, buffers, onlyActive)).flatMap(polygonCoordinatesToGeometry),

  union: (one: AnyGeometry, other: AnyGeometry): Land => union(one, other),

  compressLine,
  computeAngle,
  fixLinearRing,
  ...mapConversions,
}

function trackStrip(positions: readonly Position[], width = 3): Land {
  return widen({ type: 'LineString', coordinates: [...positions] }, width, 5)
}

export function lineStrip(positions: readonly Position[], width = 3): Land | null {
  return positions.length < 2 ? null : widen({ type: 'LineString', coordinates: [...positions] }, width / 2)
}

/** Metres by which a drawn line is compared with land. */
const HAIR = 0.5
/**
 * The strip along a brook that runs by the field: a line on its border would leave half of that to the neighbour. Nothing for
 * a line that goes through the field.
 */
function stripInside(field: AnyGeometry, coordinates: Position[], width: number): Land | undefined {
  const line = { type: 'LineString', coordinates } as const
  const on = (land: AnyGeometry) => hectares(intersect(land, widen(line, HAIR)))
  if (on(widen(field, -width / 2)) > on(field) / 2) return undefined
  const inside = intersect(field, widen(line, width))
  return hectares(inside) ? inside : undefined
}

/** A field narrower than two strips is all strip. */
function borderStrip(field: AnyGeometry, width = 3): Land {
  return difference(field, widen(field, width))
}

function withoutBuffers(field: AnyGeometry, buffers: Buffers, onlyActive = true): Land {
  const cutOut = Object.values(buffers).filter(({ active }) => active || !onlyActive)
  return difference(field, ...cutOut.map(({ polygon }) => polygon))
}
