import { type Land, polygonsOf } from '../../core/data/geometry/shapes.ts'
import { Failure } from '../../platform/data.ts'

export interface Bounds {
  west: number
  south: number
  east: number
  north: number
}

export function boundsOf(land: Land): Bounds {
  const bounds = { west: Infinity, south: Infinity, east: -Infinity, north: -Infinity }
  for (const [longitude = NaN, latitude = NaN] of polygonsOf(land).flatMap(([outline = []]) => outline)) {
    bounds.west = Math.min(bounds.west, longitude)
    bounds.east = Math.max(bounds.east, longitude)
    bounds.south = Math.min(bounds.south, latitude)
    bounds.north = Math.max(bounds.north, latitude)
  }
  return bounds
}

/** Sides of map squares in degrees. Land is filed under its middle, in squares that are no smaller than itself. */
const sides = [0.005, 0.02, 0.08, 0.32, 1.28]
const MOST = 5000

/** The square that a shape is filed under, so that an index finds all that lies in a view. */
export function mapSquare({ west, south, east, north }: Bounds): string {
  const extent = Math.max(east - west, north - south)
  const size = sides.findIndex(side => side >= extent)
  const side = sides[size] ?? sides.at(-1)!
  return [size, Math.floor((west + east) / 2 / side), Math.floor((south + north) / 2 / side)].join()
}

/** All the squares whose shapes may reach into the bounds; these can lie half a square outside. */
export function squaresAround({ west, south, east, north }: Bounds): string[] {
  const squares: string[] = []
  sides.forEach((side, size) => {
    const steps = (from: number, to: number) => [Math.floor(from / side - 0.5), Math.floor(to / side + 0.5)] as const
    const [[left, right], [bottom, top]] = [steps(west, east), steps(south, north)]
    if (!((right - left + 1) * (top - bottom + 1) < MOST)) throw new Failure(400, 'cadastre.viewTooLarge')
    for (let x = left; x <= right; x++) for (let y = bottom; y <= top; y++) squares.push([size, x, y].join())
  })
  return squares
}
