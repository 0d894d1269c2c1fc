import type { Geometry } from 'geojson'
import { phone } from '../../../platform/browser.ts'
import { kindOf, zippedShapefile } from '../../../core/data/geometry/shapefile.ts'

const FOLDER = 'orvana-export-parcely'
const NAMES = { 1: 'bod', 3: 'linie', 5: 'parcela' } as const

/** One parcel as a shapefile, for other programs and for the terminals of tractors. */
export function shpDownload(name: string, area: number, geometry: Geometry): Promise<void> {
  const path = `${FOLDER}/${NAMES[kindOf(geometry)]}`
  const zip = zippedShapefile(path, [{ geometry, properties: { name, area } }])
  return phone.saveAndOpen(new Blob([zip as Uint8Array<ArrayBuffer>], { type: 'application/zip' }), `${FOLDER}.zip`)
}
