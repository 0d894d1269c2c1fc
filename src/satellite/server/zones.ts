import type { MultiPolygon, Polygon, Position } from 'geojson'
import { coveredLand, isTangled, type Land } from '../../core/data/geometry/index.ts'
import { Failure } from '../../platform/data.ts'
import { boxOf, sidesOf } from '../data/box.ts'
import { sum } from '../data/doses.ts'
import { bordersOn } from './parallels.ts'

export type Zone = Polygon | MultiPolygon
/** Nothing where nobody knows, as under a cloud. */
export type Value = (longitude: number, latitude: number) => number | undefined

/** Metres; the satellite sees no smaller things. */
const smallest = 10
const mostCells = 120

interface Grid {
  columns: number
  rows: number
  west: number
  north: number
  width: number
  height: number
}

/** Squares of ten metres over the field, larger ones on land that would need too many. */
function gridOver(land: Land): Grid {
  const box = boxOf(land)
  const { north, south, east, west } = box
  const [across, along] = sidesOf(box)
  const cell = Math.max(smallest, Math.max(across, along) / mostCells)
  const [columns, rows] = [Math.max(1, Math.ceil(across / cell)), Math.max(1, Math.ceil(along / cell))]
  return { columns, rows, west, north, width: (east - west) / columns, height: (north - south) / rows }
}

/** Parallels on which a square is measured. */
const perSquare = 4

/** How much of each square is field; only compared with one another. */
function fieldIn(land: Land, { columns, rows, west, width }: Grid): number[] {
  const shares = Array.from({ length: columns * rows }, () => 0)
  for (const [line, borders] of bordersOn(land, rows * perSquare).entries()) {
    const first = Math.floor(line / perSquare) * columns
    const places = borders.map(longitude => (longitude - west) / width)
    for (let i = 0; i + 1 < places.length; i += 2) {
      const [from, to] = [places[i]!, places[i + 1]!]
      for (let column = Math.max(0, Math.floor(from)); column < Math.min(to, columns); column++)
        shares[first + column]! += Math.min(to, column + 1) - Math.max(from, column)
    }
  }
  return shares
}

/** The values from which on the second and each further zone begins. */
function limitsOf(values: readonly (number | undefined)[], shares: readonly number[], count: number): number[] {
  const limits: number[] = []
  const known = [...values.keys()].filter(square => values[square] !== undefined)
  const whole = sum(known.map(square => shares[square]!))
  let passed = 0
  for (const square of known.sort((one, other) => values[one]! - values[other]!)) {
    const share = shares[square]!
    const isNext = passed > 0 && passed + share / 2 > (whole * (limits.length + 1)) / count
    if (share && isNext && limits.length < count - 1) limits.push(values[square]!)
    passed += share
  }
  return limits
}

/**
 * Which zone a place belongs to, from 0 for the poorest; each zone has about as much of the field as the others. What
 * nobody knows belongs to none.
 */
export function zonesOf(land: Land, value: Value, count: number): { grid: Grid; zoneAt: Value } {
  const grid = gridOver(land)
  const { columns, rows, west, north, width, height } = grid
  const at = (column: number, row: number) => value(west + (column + 0.5) * width, north - (row + 0.5) * height)
  const values = Array.from({ length: columns * rows }, (_, i) => at(i % columns, Math.floor(i / columns)))
  const limits = limitsOf(values, fieldIn(land, grid), count)
  const within = (place: number, end: number) => Math.min(end - 1, Math.max(0, Math.floor(place)))
  return {
    grid,
    zoneAt(longitude, latitude) {
      const [column, row] = [within((longitude - west) / width, columns), within((north - latitude) / height, rows)]
      const found = values[row * columns + column]
      return found === undefined ? undefined : limits.filter(limit => found >= limit).length
    },
  }
}

/** The land of each zone, cut out along the field's own outline. */
export function zoneOutlines(land: Land, value: Value, count: number): Zone[] {
  const { grid, zoneAt } = zonesOf(land, value, count)
  const { columns, rows, west, north, width, height } = grid
  const east = west + columns * width
  const lines = Array.from({ length: rows }, (_, row) => north - row * height).map(y => [
    [west, y],
    [east, y],
  ])
  if (isTangled(land, { type: 'Polygon', coordinates: lines })) throw new Failure(501, 'common.outline.tangled')
  const strips: Polygon[][] = Array.from({ length: count }, () => [])
  for (let row = 0; row < rows; row++) {
    const [top, bottom] = [north - row * height, north - (row + 1) * height]
    const zones = Array.from({ length: columns }, (_, x) => zoneAt(west + (x + 0.5) * width, (top + bottom) / 2))
    for (let start = 0, end = 1; start < columns; start = end, end++) {
      while (end < columns && zones[end] === zones[start]) end++
      const [left, right] = [west + start * width, west + end * width]
      const corners: Position[] = [
        [left, bottom],
        [right, bottom],
        [right, top],
        [left, top],
        [left, bottom],
      ]
      strips[zones[start] ?? -1]?.push({ type: 'Polygon', coordinates: [corners] })
    }
  }
  return strips.map(zone => coveredLand(zone, land))
}
