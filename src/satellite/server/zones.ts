import type { MultiPolygon, Polygon, Position } from 'geojson'
import { metresPerDegree } from '../../core/data/geometry/ellipsoid.ts'
import { type Land, oturf } from '../../core/data/geometry/index.ts'
import { boxOf } from '../data/box.ts'

export type Zone = Polygon | MultiPolygon
type Value = (longitude: number, latitude: number) => number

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
  const { north, south, east, west } = boxOf(land)
  const [perEast, perNorth] = metresPerDegree((north + south) / 2)
  const [across, along] = [(east - west) * perEast, (north - south) * perNorth]
  const cell = Math.max(smallest, Math.max(across, along) / mostCells)
  const [columns, rows] = [Math.max(1, Math.ceil(across / cell)), Math.max(1, Math.ceil(along / cell))]
  return { columns, rows, west, north, width: (east - west) / columns, height: (north - south) / rows }
}

/** Which zone a place belongs to, from 0 for the poorest; each zone has about as much of the box as the others. */
export function zonesOf(land: Land, value: Value, count: number): { grid: Grid; zoneAt: Value } {
  const grid = gridOver(land)
  const { columns, rows, west, north, width, height } = grid
  const at = (column: number, row: number) => value(west + (column + 0.5) * width, north - (row + 0.5) * height)
  const values = Array.from({ length: columns * rows }, (_, i) => at(i % columns, Math.floor(i / columns)))
  const sorted = values.toSorted((one, other) => one - other)
  const limits = Array.from({ length: count - 1 }, (_, i) => sorted[Math.floor((sorted.length * (i + 1)) / count)]!)
  const within = (place: number, end: number) => Math.min(end - 1, Math.max(0, Math.floor(place)))
  return {
    grid,
    zoneAt(longitude, latitude) {
      const [column, row] = [within((longitude - west) / width, columns), within((north - latitude) / height, rows)]
      const found = values[row * columns + column]!
      return limits.filter(limit => found >= limit).length
    },
  }
}

/** The land of each zone, cut out along the field's own outline. */
export function zoneOutlines(land: Land, value: Value, count: number): Zone[] {
  const { grid, zoneAt } = zonesOf(land, value, count)
  const { columns, rows, west, north, width, height } = grid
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
      strips[zones[start]!]!.push({ type: 'Polygon', coordinates: [corners] })
    }
  }
  return strips.map(
    zone => oturf.intersect(oturf.unionAll(zone), land)?.geometry ?? { type: 'Polygon', coordinates: [] },
  )
}
