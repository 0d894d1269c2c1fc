// Runs in a process of its own: a few bytes can say of themselves that they hold more than any memory does.
import { unzipSync } from 'fflate'
import type { Geometry, Position } from 'geojson'
import { orProj4, outlineFault } from '../../core/data/geometry/index.ts'
import { fixLinearRing } from '../../core/data/geometry/rings.ts'
import type { Land } from '../../core/data/geometry/shapes.ts'
import { Failure } from '../../platform/data.ts'
import { isNational, type LayerFiles, lettersOf } from '../data/shapefileLook.ts'

export interface Shape {
  geometry: Land | null
  properties: Readonly<Record<string, unknown>>
  /** Why the outline is no land, as the key of a text. */
  fault?: string | undefined
}
interface Reader {
  /** A row without land has none. */
  parseShp(shp: Uint8Array): (Geometry | null)[]
  parseDbf(dbf: Uint8Array, encoding: string): Record<string, unknown>[]
}
const reader: string = 'shpjs' // it brings no types

/** Unpacked; a small archive can hold far more. */
const LARGEST = 200 * 2 ** 20
/** More than any farm has: the land of a whole region. */
const MOST_SHAPES = 100_000
/** What schemas take of an outline; to find that out of a longer one would hold up everybody. */
const MOST_CORNERS = 10_000

const tooMuch = () => new Failure(413, 'common.tooMuchAtOnce')

export async function readShapes({ zip, encoding }: { zip: Uint8Array; encoding: string }): Promise<Shape[]> {
  const files = unpacked(zip)
  const layers = [...files.keys()].filter(name => name.endsWith('.shp'))
  if (!layers.length) throw new Failure(501, 'fields.import.noShapefile')
  const { parseShp, parseDbf } = (await import(reader)) as Reader
  const shapes: Shape[] = []
  for (const layer of layers) {
    const [shp, dbf, cpg] = ['shp', 'dbf', 'cpg'].map(ending => files.get(layer.replace(/shp$/, ending)))
    const parts: LayerFiles = { shp: shp!, dbf, cpg }
    if (dbf) strikeOutMissing(dbf)
    try {
      const rows = dbf ? parseDbf(dbf, encoding === 'auto' ? lettersOf(parts) : encoding) : []
      const isGrid = isNational(parts)
      const outlines = parseShp(parts.shp)
      // of a file that was cut off, the rows are there whose land is missing: each is told
      for (let i = 0; i < Math.max(outlines.length, rows.length); i++)
        shapes.push({ ...landOf(outlines[i], isGrid), properties: rows[i] ?? {} })
    } catch (fault) {
      console.warn(`The shapefile ${JSON.stringify(layer)} can't be read:`, fault)
      throw new Failure(501, 'fields.import.broken')
    }
    if (shapes.length > MOST_SHAPES) throw tooMuch()
  }
  return shapes
}

/** The files of all layers by their names. */
function unpacked(zip: Uint8Array): Map<string, Uint8Array> {
  let size = 0
  let holdsArchives = false
  let files: Record<string, Uint8Array>
  try {
    files = unzipSync(zip, {
      filter({ name, originalSize }) {
        holdsArchives ||= /\.zip$/i.test(name)
        if (!/\.(shp|dbf|cpg)$/i.test(name) || name.includes('__MACOSX')) return false
        size += originalSize
        return size <= LARGEST
      },
    })
  } catch {
    throw new Failure(501, 'fields.import.noShapefile')
  }
  if (size > LARGEST) throw tooMuch()
  const names = Object.keys(files)
  if (holdsArchives && !names.some(name => /\.shp$/i.test(name))) throw new Failure(501, 'fields.import.archives')
  return new Map(names.map(name => [name.toLowerCase(), files[name]!]))
}

/** A table that was damaged may speak of rows that it hasn't, and the reader would make them all up. */
function strikeOutMissing(dbf: Uint8Array): void {
  const view = new DataView(dbf.buffer, dbf.byteOffset, dbf.byteLength)
  if (dbf.length < 32) return
  const [said, begin, length] = [view.getUint32(4, true), view.getUint16(8, true), view.getUint16(10, true)]
  // one more byte marks the end
  const there = length ? Math.max(0, Math.ceil((dbf.length - begin - 1) / length)) : 0
  view.setUint32(4, Math.min(said, there), true)
  if (Math.min(said, there) > MOST_SHAPES) throw tooMuch()
}

function landOf(outline: Geometry | null | undefined, isGrid: boolean): Pick<Shape, 'geometry' | 'fault'> {
  if (outline?.type !== 'Polygon' && outline?.type !== 'MultiPolygon')
    return { geometry: null, fault: 'fields.import.noLand' }
  const rings = outline.type === 'Polygon' ? outline.coordinates : outline.coordinates.flat()
  if (rings.reduce((sum, ring) => sum + ring.length, 0) > MOST_CORNERS)
    return { geometry: null, fault: 'fields.import.tooFine' }
  const geometry = fixLinearRing(isGrid ? inDegrees(outline) : outline)
  return { geometry, fault: outlineFault(geometry) }
}

/** The southing is the larger of the two everywhere in the country, so any order and sign of the pair can be told. */
function fromNational([one = NaN, other = NaN]: Position): Position {
  const [a, b] = [Math.abs(one), Math.abs(other)]
  const { lat, lng } = orProj4.jstskToWgs84(Math.max(a, b), Math.min(a, b))
  return [lng, lat]
}

/** The frame that the file gives around each outline stays behind, as it is in metres. */
function inDegrees({ bbox: _, ...land }: Land): Land {
  return land.type === 'Polygon'
    ? { ...land, coordinates: land.coordinates.map(ring => ring.map(fromNational)) }
    : { ...land, coordinates: land.coordinates.map(part => part.map(ring => ring.map(fromNational))) }
}
