import { strToU8, zipSync } from 'fflate'
import type { Polygon, Position } from 'geojson'
import { oturf } from '../../../core/data/geometry/index.ts'

export interface Shape {
  outline: Polygon
  /** A row of the table; all shapes have the same columns. */
  values: Record<string, number>
}

const POLYGON = 5
const WGS84 =
  'GEOGCS["GCS_WGS_1984",DATUM["D_WGS_1984",SPHEROID["WGS_1984",6378137,298.257223563]],' +
  'PRIMEM["Greenwich",0],UNIT["Degree",0.017453292519943295]]'

/** A zipped shapefile, as the terminals of spreaders read it. */
export function shapefile(name: string, shapes: readonly Shape[]): Uint8Array {
  const records = shapes.map(({ outline }) => polygonRecord(outline))
  const box = boxOf(shapes.flatMap(({ outline }) => outline.coordinates.flat()))
  let place = 100
  const index = records.map((record, i) => {
    const entry = Buffer.alloc(8)
    entry.writeInt32BE(place / 2, 0)
    entry.writeInt32BE(record.length / 2, 4)
    place += record.length + 8
    return { entry, head: numbered(i + 1, record.length) }
  })
  const shp = Buffer.concat([header(place, box), ...records.flatMap((record, i) => [index[i]!.head, record])])
  const shx = Buffer.concat([header(100 + index.length * 8, box), ...index.map(({ entry }) => entry)])
  const table = dbf(shapes.map(({ values }) => values))
  return zipSync({
    [`${name}.shp`]: shp,
    [`${name}.shx`]: shx,
    [`${name}.dbf`]: table,
    [`${name}.prj`]: strToU8(WGS84),
  })
}

function numbered(number: number, length: number): Buffer {
  const head = Buffer.alloc(8)
  head.writeInt32BE(number, 0)
  head.writeInt32BE(length / 2, 4) // lengths count in words of 16 bits
  return head
}

function header(length: number, box: readonly number[]): Buffer {
  const head = Buffer.alloc(100)
  head.writeInt32BE(9994, 0)
  head.writeInt32BE(length / 2, 24)
  head.writeInt32LE(1000, 28)
  head.writeInt32LE(POLYGON, 32)
  box.forEach((value, i) => head.writeDoubleLE(value, 36 + i * 8))
  return head
}

function polygonRecord(outline: Polygon): Buffer {
  // here outlines run clockwise and holes the other way round
  const rings = (oturf.rewind(outline, { reverse: true }) as Polygon).coordinates
  const points = rings.flat()
  const record = Buffer.alloc(44 + rings.length * 4 + points.length * 16)
  record.writeInt32LE(POLYGON, 0)
  boxOf(points).forEach((value, i) => record.writeDoubleLE(value, 4 + i * 8))
  record.writeInt32LE(rings.length, 36)
  record.writeInt32LE(points.length, 40)
  let [at, first] = [44, 0]
  for (const ring of rings) {
    at = record.writeInt32LE(first, at)
    first += ring.length
  }
  for (const [x = 0, y = 0] of points) at = record.writeDoubleLE(y, record.writeDoubleLE(x, at))
  return record
}

function boxOf(points: readonly Position[]): [number, number, number, number] {
  const [xs, ys] = [points.map(([x = 0]) => x), points.map(([, y = 0]) => y)]
  return [Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)]
}

/** Numbers of 18 digits, three of them after the point. */
function dbf(rows: readonly Record<string, number>[]): Buffer {
  const columns = Object.keys(rows[0] ?? {})
  const [headLength, rowLength] = [33 + columns.length * 32, 1 + columns.length * 18]
  const head = Buffer.alloc(headLength)
  const now = new Date()
  head.set([3, now.getFullYear() - 1900, now.getMonth() + 1, now.getDate()])
  head.writeUInt32LE(rows.length, 4)
  head.writeUInt16LE(headLength, 8)
  head.writeUInt16LE(rowLength, 10)
  columns.forEach((column, i) => {
    const at = 32 + i * 32
    head.write(`${column.slice(0, 10)}`, at, 'latin1')
    head.write('N', at + 11, 'latin1')
    head.set([18, 3], at + 16)
  })
  head[headLength - 1] = 0x0d
  const lines = rows.map(row => ` ${columns.map(column => row[column]!.toFixed(3).padStart(18)).join('')}`)
  return Buffer.concat([head, Buffer.from(`${lines.join('')}\x1a`, 'latin1')])
}
