import { unzipSync } from 'fflate'
import type { Geometry, Position } from 'geojson'
import { orProj4 } from '../../core/data/geometry/national.ts'
import { Failure } from '../../platform/data.ts'
import { isNational, lettersOf } from '../data/shapefileLook.ts'

export interface Shape {
  geometry: Geometry | null | undefined
  properties: Readonly<Record<string, unknown>>
}
interface Reader {
  /** A row without land has none. */
  parseShp(shp: Uint8Array): (Geometry | null)[]
  parseDbf(dbf: Uint8Array, encoding: string): Record<string, unknown>[]
}
const reader: string = 'shpjs' // it brings no types

/** Unpacked; a small archive can hold far more. */
const LARGEST = 200 * 2 ** 20

/**
 * The shapes of all layers of an archive with their rows. In what coordinates they are is told by the numbers themselves:
 * what programs write of it is often wrong.
 */
export async function readShapefile(zip: Uint8Array, encoding: string): Promise<Shape[]> {
  const { parseShp, parseDbf } = (await import(reader)) as Reader
  let size = 0
  let holdsArchives = false
  let files: Record<string, Uint8Array>
  try {
    files = unzipSync(zip, {
      filter({ name, originalSize }) {
        holdsArchives ||= /\.zip$/i.test(name)
        if (!/\.(shp|dbf|cpg)$/i.test(name) || name.includes('__MACOSX')) return false
        size += originalSize
        if (size > LARGEST) throw new Failure(413, 'common.fileTooLarge')
        return true
      },
    })
  } catch (fault) {
    throw fault instanceof Failure ? fault : new Failure(501, 'fields.import.noShapefile')
  }
  const byName = new Map(Object.entries(files).map(([name, data]) => [name.toLowerCase(), data]))
  const layers = [...byName.keys()].filter(name => name.endsWith('.shp'))
  if (!layers.length) throw new Failure(501, holdsArchives ? 'fields.import.archives' : 'fields.import.noShapefile')
  return layers.flatMap(layer => {
    const [shp, dbf, cpg] = ['shp', 'dbf', 'cpg'].map(ending => byName.get(layer.replace(/shp$/, ending)))
    const files = { shp: shp!, dbf, cpg }
    try {
      const rows = dbf ? parseDbf(dbf, encoding === 'auto' ? lettersOf(files) : encoding) : []
      const isGrid = isNational(files)
      const outlines = parseShp(files.shp)
      // of a file that was cut off, the rows are there whose land is missing: each is told
      return Array.from({ length: Math.max(outlines.length, rows.length) }, (_, i) => {
        const geometry = outlines[i]
        return { geometry: geometry && isGrid ? inDegrees(geometry) : geometry, properties: rows[i] ?? {} }
      })
    } catch (fault) {
      console.warn(`The shapefile ${layer} can't be read:`, fault)
      throw new Failure(501, 'fields.import.broken')
    }
  })
}

/** The southing is the larger of the two everywhere in the country, so any order and sign of the pair can be told. */
function fromNational([one = NaN, other = NaN]: Position): Position {
  const [a, b] = [Math.abs(one), Math.abs(other)]
  const { lat, lng } = orProj4.jstskToWgs84(Math.max(a, b), Math.min(a, b))
  return [lng, lat]
}

/** The frame that the file gives around each outline stays behind, as it is in metres. */
function inDegrees({ bbox: _, ...geometry }: Geometry): Geometry {
  if (geometry.type === 'Polygon')
    return { ...geometry, coordinates: geometry.coordinates.map(ring => ring.map(fromNational)) }
  if (geometry.type === 'MultiPolygon')
    return { ...geometry, coordinates: geometry.coordinates.map(part => part.map(ring => ring.map(fromNational))) }
  return geometry
}
