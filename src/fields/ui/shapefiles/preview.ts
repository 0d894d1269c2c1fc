import { unzipSync } from 'fflate'
import { type ParcelTemplate, saidIn } from '../../data/shapefileImport.ts'
import { firstRows, isNational, lettersOf } from '../../data/shapefileLook.ts'
import { asArchives } from './archives.ts'

export interface Preview {
  /** Of its first fields. */
  names: string[]
  isNational: boolean
}
const SHOWN = 5

/** How the names in the chosen files will read; undefined where there is none. */
export async function previewOf(
  files: readonly File[],
  encoding: string,
  template: ParcelTemplate,
): Promise<Preview | undefined> {
  for (const archive of await asArchives(files)) {
    const found = unzipSync(new Uint8Array(await archive.arrayBuffer()), {
      filter: ({ name }) => /\.(shp|dbf|cpg)$/i.test(name) && !name.includes('__MACOSX'),
    })
    const byName = new Map(Object.entries(found).map(([name, data]) => [name.toLowerCase(), data]))
    const layer = [...byName.keys()].find(name => name.endsWith('.shp') && byName.has(name.replace(/shp$/, 'dbf')))
    if (!layer) continue
    const [shp, dbf, cpg] = ['shp', 'dbf', 'cpg'].map(ending => byName.get(layer.replace(/shp$/, ending)))
    const letters = new TextDecoder(encoding === 'auto' ? lettersOf({ shp: shp!, dbf, cpg }) : encoding)
    const rows = firstRows(dbf!, SHOWN, bytes => letters.decode(bytes))
    return { names: rows.flatMap(row => saidIn(row, template, 'name') ?? []), isNational: isNational({ shp: shp! }) }
  }
  return undefined
}
