/*
 * Reads just enough of the chosen files to show how parcel names will read. The archives are gone
 * through in order, and the first that holds a .shp gives the answer: its .dbf supplies the first
 * rows, and its other parts help to tell the letters. Without a .dbf the names are empty, but
 * whether the layer is national is still told.
 */
import { unzipSync } from 'fflate'
import { nameIn, type ParcelTemplate } from '../../data/shapefileImport.ts'
import { firstRows, isNational, lettersOf } from '../../data/shapefileLook.ts'
import { asArchives } from './archives.ts'

export interface Preview {
  /** Of its first fields. */
  names: string[]
  isNational: boolean
}
const SHOWN = 5

/** How the names in the chosen files will read; undefined where there is no shapefile. */
export async function previewOf(
  files: readonly File[],
  encoding: string,
  template: ParcelTemplate,
): Promise<Preview | undefined> {
  for (const archive of await asArchives(files)) {
    const found = unzipSync(new Uint8Array(await archive.arrayBuffer()), {
      filter: ({ name }) => /\.(shp|dbf|cpg)$/i.test(name) && !name.includes('__MACOSX'),
    })
    // Names are lower-cased, so that FIELDS.SHP and fields.dbf still meet when the ending is
    // swapped below.
    const byName = new Map(Object.entries(found).map(([name, data]) => [name.toLowerCase(), data]))
    const layer = [...byName.keys()].find(name => name.endsWith('.shp'))
    if (!layer) continue
    const [shp, dbf, cpg] = ['shp', 'dbf', 'cpg'].map(ending => byName.get(layer.replace(/shp$/, ending)))
    const letters = new TextDecoder(encoding === 'auto' ? lettersOf({ shp: shp!, dbf, cpg }) : encoding)
    const rows = dbf ? firstRows(dbf, SHOWN, bytes => letters.decode(bytes)) : []
    return { names: rows.flatMap(row => nameIn(row, template) ?? []), isNational: isNational({ shp: shp! }) }
  }
  return undefined
}
