/*
 * Packs the loose parts of shapefiles into one zip for each base name; all other files pass
 * through unchanged and come first in the result.
 */
import { zipSync } from 'fflate'
import { addUnder } from '../../../platform/data.ts'

/** A shapefile is several files. Those that were chosen loose are packed together by their name. */
export async function asArchives(files: readonly File[]): Promise<File[]> {
  const isPart = ({ name }: File) => /\.(shp|dbf|shx|prj|cpg)$/i.test(name)
  const layers = new Map<string, File[]>()
  for (const file of files.filter(isPart)) {
    // Only the last extension goes, so "north.shp" and "north.dbf" both land under "north"; upper
    // and lower case count as different names.
    const name = file.name.replace(/\.\w+$/, '')
    addUnder(layers, name, file)
  }
  const packed = [...layers].map(async ([name, parts]) => {
    const contents = await Promise.all(
      parts.map(async part => [part.name, new Uint8Array(await part.arrayBuffer())] as const),
    )
    const zip = zipSync(Object.fromEntries(contents))
    return new File([zip], `${name}.zip`, { type: 'application/zip' })
  })
  return [...files.filter(file => !isPart(file)), ...(await Promise.all(packed))]
}
