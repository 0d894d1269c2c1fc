/*
 * Writes features as a zipped shapefile, wholly in memory. The first feature settles the kind of
 * shape; each geometry is then split into lines and packed into a binary record. The records fill
 * the shp file one after another, while the shx file gets the place and length of each. The
 * properties become a table of fixed-width columns, and the coordinate system goes in as text. Row
 * and record belong together by their position alone, so both have to be built from the features
 * in the same order.
 */
import { strToU8, zipSync } from 'fflate'
import type { Geometry, Position } from 'geojson'
import { isClockwise } from './rings.ts'

export interface Feature {
  geometry: Geometry
  /** A row of the table; all features have the same columns. */
  properties: Readonly<Record<string, string | number>>
}

const POINT = 1
const LINE = 3
const POLYGON = 5
export type ShapeKind = typeof POINT | typeof LINE | typeof POLYGON

const WGS84 =
  'GEOGCS["GCS_WGS_1984",DATUM["D_WGS_1984",SPHEROID["WGS_1984",6378137,298.257223563]],' +
  'PRIMEM["Greenwich",0],UNIT["Degree",0.017453292519943295]]'

/** A shapefile as programs for maps and the terminals of tractors read it: its four files in one archive. */
export function zippedShapefile(path: string, features: readonly Feature[]): Uint8Array {
  // One file holds one kind of shape, so the features must all be of the first one's kind. An
  // empty list throws here.
  const kind = kindOf(features[0]!.geometry)
  const records = features.map(({ geometry }) => record(kind, partsOf(geometry)))
  const box = boxOf(features.flatMap(({ geometry }) => partsOf(geometry).flat()))
  const shp = bytes(100 + records.reduce((length, { byteLength }) => length + byteLength + 8, 0))
  const shx = bytes(100 + records.length * 8)
  for (const file of [shp, shx]) writeHeader(file, kind, box)

  // The first record starts at byte 100, written as 50 words. A point's content takes 20 bytes, or
  // 10 words, and its record head 8 more, so the second record starts at byte 128, written as 64.
  let place = 100
  records.forEach((content, i) => {
    const words = content.byteLength / 2
    shx.setInt32(100 + i * 8, place / 2)
    shx.setInt32(104 + i * 8, words)
    shp.setInt32(place, i + 1)
    shp.setInt32(place + 4, words)
    arrayOf(shp).set(arrayOf(content), place + 8)
    place += content.byteLength + 8
  })
  return zipSync({
    [`${path}.shp`]: arrayOf(shp),
    [`${path}.shx`]: arrayOf(shx),
    [`${path}.dbf`]: table(features.map(({ properties }) => properties)),
    [`${path}.prj`]: strToU8(WGS84),
  })
}

const bytes = (length: number) => new DataView(new ArrayBuffer(length))
const arrayOf = (view: DataView) => new Uint8Array(view.buffer)

export function kindOf({ type }: Geometry): ShapeKind {
  if (type.endsWith('Point')) return POINT
  return type.endsWith('LineString') ? LINE : POLYGON
}

/** The lines that a shape is made of. Outlines run clockwise here, and holes the other way round. */
function partsOf(geometry: Geometry): Position[][] {
  switch (geometry.type) {
    case 'Point':
      return [[geometry.coordinates]]
    case 'LineString':
      return [geometry.coordinates]
    case 'MultiLineString':
      return geometry.coordinates
    case 'Polygon':
      return turned(geometry.coordinates)
    case 'MultiPolygon':
      return geometry.coordinates.flatMap(turned)
    // A MultiPoint ends here too, although kindOf counts it as a point: a point record has room
    // for one position.
    default:
      throw new Error(`A shapefile holds no ${geometry.type}`)
  }
}

/**
 * A ring that runs the wrong way is reversed in a copy, so the caller's geometry stays as it was.
 */
const turned = (rings: Position[][]) =>
  rings.map((ring, i) => (isClockwise(ring) === (i === 0) ? ring : [...ring].reverse()))

function boxOf(points: readonly Position[]): number[] {
  const [xs, ys] = [points.map(([x = 0]) => x), points.map(([, y = 0]) => y)]
  // Reduced pair by pair, since spreading a very long list into Math.min can exceed the limit on
  // arguments.
  const least = (values: number[]) => values.reduce((a, b) => Math.min(a, b), Infinity)
  const most = (values: number[]) => values.reduce((a, b) => Math.max(a, b), -Infinity)
  return [least(xs), least(ys), most(xs), most(ys)]
}

/** Lengths count in words of 16 bits, and the two ends of a number change their order on the way through the file. */
function writeHeader(file: DataView, kind: ShapeKind, box: readonly number[]): void {
  file.setInt32(0, 9994)
  file.setInt32(24, file.byteLength / 2)
  file.setInt32(28, 1000, true)
  file.setInt32(32, kind, true)
  box.forEach((value, i) => file.setFloat64(36 + i * 8, value, true))
}

function record(kind: ShapeKind, parts: readonly Position[][]): DataView {
  const points = parts.flat()
  const writePoints = (file: DataView, from: number) =>
    points.forEach(([x = 0, y = 0], i) => {
      file.setFloat64(from + i * 16, x, true)
      file.setFloat64(from + 8 + i * 16, y, true)
    })
  // Before the points of a line or polygon stand the kind (4 bytes), the box (32), two counts (8)
  // and 4 bytes for each part. An outline and a hole of 5 points each start their points at byte
  // 52 and make a record of 212 bytes.
  const pointsFrom = kind === POINT ? 4 : 44 + parts.length * 4
  const file = bytes(pointsFrom + points.length * 16)
  file.setInt32(0, kind, true)
  writePoints(file, pointsFrom)
  if (kind === POINT) return file
  boxOf(points).forEach((value, i) => file.setFloat64(4 + i * 8, value, true))
  file.setInt32(36, parts.length, true)
  file.setInt32(40, points.length, true)
  // Each part is given by the index of its first point: two rings of 5 points get 0 and 5.
  let first = 0
  parts.forEach((part, i) => {
    file.setInt32(44 + i * 4, first, true)
    first += part.length
  })
  return file
}

const WIDTH = { text: 254, number: 18 }
const DECIMALS = 3

/** Readers don't agree on the letters of these tables, so texts go without diacritics. */
const plain = (text: string) =>
  text
    .normalize('NFD')
    .replace(/\p{M}/gu, '')
    .replace(/[^ -~]/g, '?')

/**
 * The first row decides the names, order and types of the columns for all rows.
 */
function table(rows: readonly Feature['properties'][]): Uint8Array {
  const columns = Object.entries(rows[0] ?? {}).map(([name, value]) => {
    const isNumber = typeof value === 'number'
    return { name, isNumber, width: isNumber ? WIDTH.number : WIDTH.text }
  })
  const head = bytes(33 + columns.length * 32)
  const now = new Date()
  arrayOf(head).set([3, now.getFullYear() - 1900, now.getMonth() + 1, now.getDate()])
  head.setUint32(4, rows.length, true)
  head.setUint16(8, head.byteLength, true)
  // The 1 is for the mark that opens each row, the space put before its cells below. Without it
  // readers would lose step from row to row.
  head.setUint16(10, 1 + columns.reduce((sum, { width }) => sum + width, 0), true)
  columns.forEach(({ name, isNumber, width }, i) => {
    const at = 32 + i * 32
    arrayOf(head).set(strToU8(plain(name).slice(0, 8)), at)
    arrayOf(head).set(strToU8(isNumber ? 'N' : 'C'), at + 11)
    arrayOf(head).set([width, isNumber ? DECIMALS : 0], at + 16)
  })
  head.setUint8(head.byteLength - 1, 0x0d)
  // Every cell must fill its width exactly, as rows have no separators. Cutting by characters is
  // enough because plain leaves one byte for each. A missing number is written as 0.000, a missing
  // text as spaces.
  const cell = (row: Feature['properties'], { name, isNumber, width }: (typeof columns)[number]) => {
    const value = row[name] ?? ''
    return isNumber
      ? Number(value).toFixed(DECIMALS).padStart(width)
      : plain(String(value)).slice(0, width).padEnd(width)
  }
  const lines = rows.map(row => ` ${columns.map(column => cell(row, column)).join('')}`)
  const body = strToU8(`${lines.join('')}\x1a`)
  const file = new Uint8Array(head.byteLength + body.length)
  file.set(arrayOf(head))
  file.set(body, head.byteLength)
  return file
}
