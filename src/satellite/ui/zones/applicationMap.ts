import { unzipSync, zipSync } from 'fflate'
import type { Feature, Polygon } from 'geojson'
import { zippedShapefile } from '../../../core/data/geometry/shapefile.ts'

/**
 * The application map as terminals of spreaders take it: one folder with a shapefile, whose records are the zones' parts in
 * WGS 84. Some terminals read no compressed archives.
 */
export function applicationMapFile(fileName: string, features: readonly Feature<Polygon>[]): Uint8Array<ArrayBuffer> {
  const zones = features
    .filter(({ geometry }) => geometry.type === 'Polygon')
    .map(({ geometry, properties }) => ({ geometry, properties: properties as Record<string, number> }))
  const files = unzipSync(zippedShapefile(`${fileName}/${fileName}`, zones))
  return zipSync(files, { level: 0 })
}
