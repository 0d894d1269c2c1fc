import { EagriGeometry } from '../../../core/data/geometry/index.ts'
import type { Land } from '../../../core/data/geometry/shapes.ts'
import type { LandArea } from '../../../fields/data/schemas/fields.ts'

/** The outline that the registry gives with a block, in national coordinates. */
export function outlineIn(record: LandArea | undefined): Land | undefined {
  const wkt = record?.GEOMETRIE ?? record?.GEOMETRIEDPB
  return typeof wkt === 'string' ? EagriGeometry.jstskWktToWgs84GeoJson(wkt) : undefined
}
