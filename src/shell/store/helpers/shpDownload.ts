import type { Geometry } from 'geojson'
import { phone } from '../../../platform/browser.ts'
import { latinise } from '../../../platform/data.ts'
import { kindOf, zippedShapefile } from '../../../core/data/geometry/shapefile.ts'

const FOLDER = 'orvana-export-parcely'
const NAMES = { 1: 'bod', 3: 'linie', 5: 'parcela' } as const

/** One parcel as a shapefile, for other programs and for the terminals of tractors. */
export function shpDownload(name: string, area: number, geometry: Geometry): Promise<void> {
  const path = `${FOLDER}/${NAMES[kindOf(geometry)]}`
  const zip = zippedShapefile(path, [{ geometry, properties: { name, area } }])
  // several are told apart in the folder of downloads
  const file = [FOLDER, ...(latinise(name).match(/[a-z0-9]+/gi) ?? [])].join('-')
  return phone.saveAndOpen(new Blob([zip as Uint8Array<ArrayBuffer>], { type: 'application/zip' }), `${file}.zip`)
}
