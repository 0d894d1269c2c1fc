import type { Position } from 'geojson'
import type { Land } from '../../core/data/geometry/index.ts'
import { ORTHOPHOTO_TILES } from '../data/tileServices.ts'
import { worldX, worldY } from '../engine/world.ts'

/** Land in its colours, such as those of its use; without them in grey. */
export interface AerialLand {
  polygon: Land
  color?: string | undefined
  outlineColor?: string | undefined
}

/** One photograph, and where it lies in the picture. */
interface Tile {
  address: string
  x: number
  y: number
  size: number
}
interface Shape {
  /** As SVG draws it; holes stay open. */
  path: string
  fill: string
  stroke: string
}
export interface AerialView {
  tiles: Tile[]
  shapes: Shape[]
}

/** Whoever shows the photographs names who took them. */
export const PHOTOGRAPHS_BY = '© ČÚZK'
/** The photographs are taken no closer. */
const CLOSEST = 19

const ringsOf = ({ type, coordinates }: Land): Position[][] => (type === 'Polygon' ? coordinates : coordinates.flat())

type PicturePoint = [x: number, y: number]

function placed(ring: Position[]): PicturePoint[] {
  return ring.flatMap(([lng, lat]): PicturePoint[] => {
    if (Number.isFinite(lng) && Number.isFinite(lat)) return [[worldX(lng!), worldY(lat!)]]
    console.warn('wrong geometry omitted', lat, lng)
    return []
  })
}

/**
 * Land on aerial photographs, in a picture of `width` times `height`: as close as all of it is seen, and then `zoomOut`
 * levels farther away.
 */
export function aerialView(land: readonly AerialLand[], width: number, height: number, zoomOut = 0.4): AerialView {
  const drawn = land.map(each => ({ ...each, rings: ringsOf(each.polygon).map(placed) }))
  const places = drawn.flatMap(({ rings }) => rings.flat())
  if (!places.length) return { tiles: [], shapes: [] }

  const [west, east] = extent(places.map(([x]) => x))
  const [north, south] = extent(places.map(([, y]) => y))
  const fitting = Math.log2(Math.min(width / (east - west), height / (south - north)))
  const zoom = Math.min(fitting - zoomOut, CLOSEST)
  const scale = 2 ** zoom
  const left = ((west + east) / 2) * scale - width / 2
  const top = ((north + south) / 2) * scale - height / 2

  const shapes = drawn.map(({ rings, color = '#eeeeee', outlineColor = '#bbbbbb' }) => ({
    path: rings.map(ring => `M${ring.map(([x, y]) => short(x * scale - left, y * scale - top)).join('L')}Z`).join(''),
    fill: color,
    stroke: outlineColor,
  }))
  return { tiles: tilesOf(Math.round(zoom), zoom, { left, top, width, height }), shapes }
}

/** The photographs of a whole level that the picture shows, drawn as large as its own level asks. */
function tilesOf(level: number, zoom: number, view: { left: number; top: number; width: number; height: number }) {
  const size = 256 * 2 ** (zoom - level)
  const upTo = (from: number, length: number) => {
    const first = Math.floor(from / size)
    return Array.from({ length: Math.ceil((from + length) / size) - first }, (_, i) => first + i)
  }
  return upTo(view.top, view.height).flatMap(row =>
    upTo(view.left, view.width).map(column => ({
      address: `${ORTHOPHOTO_TILES}/${level}/${row}/${column}`,
      x: column * size - view.left,
      y: row * size - view.top,
      size,
    })),
  )
}

const short = (x: number, y: number) => `${x.toFixed(1)} ${y.toFixed(1)}`
const extent = (values: number[]): [number, number] =>
  values.reduce(([least, most], value) => [Math.min(least, value), Math.max(most, value)], [Infinity, -Infinity])
