import { Clipper, Clipper64, ClipType, FillRule, type Path64, type Paths64, type PolyPath64, PolyTree64 } from 'clipper2-ts'
import type { Position } from 'geojson'
import { type Given, type Land, landOf, polygonsOf } from './shapes.ts'

/**
 * Corners lie on a grid of 0.2 mm, on which joining and cutting is exact. It is counted from the middle of the country,
 * so that its numbers stay small integers, which are faster.
 */
export const perDegree = 5e8
const middle = { x: 15.5 * perDegree, y: 49.8 * perDegree }

/** Neighbours whose corners differ by rounding leave threads between them; nothing below 0.1 m² is land. */
const leastArea = 3e6

export function union(...lands: Given[]): Land {
  return combine(ClipType.Union, lands.flatMap(pathsOf))
}

export function difference(land: Given, ...cutOut: Given[]): Land {
  return combine(ClipType.Difference, pathsOf(land), cutOut.flatMap(pathsOf))
}

export function intersect(one: Given, other: Given): Land {
  return combine(ClipType.Intersection, pathsOf(one), pathsOf(other))
}

export function exclusive(one: Given, other: Given): Land {
  return combine(ClipType.Xor, pathsOf(one), pathsOf(other))
}

export function combine(how: ClipType, subject: Paths64, clip: Paths64 = []): Land {
  const tree = new PolyTree64()
  clipper(subject, clip).execute(how, FillRule.NonZero, tree)
  return landOf(polygonsIn(tree))
}

function clipper(subject: Paths64, clip: Paths64): Clipper64 {
  const work = new Clipper64()
  // where corners in a row are kept, an outline that crosses itself there can keep the library busy for ever
  work.preserveCollinear = false
  work.addSubject(subject)
  work.addClip(clip)
  return work
}

/** Outlines run counter-clockwise, holes clockwise, whichever way they were drawn. */
export function pathsOf(land: Given): Paths64 {
  return polygonsOf(land).flatMap(([outline = [], ...holes]) => {
    const around = solid(outline)
    const cutOut = holes.flatMap(solid)
    // a hole may reach over the outline, and must not become land there
    if (!cutOut.length) return around
    const left: Paths64 = []
    clipper(around, cutOut).execute(ClipType.Difference, FillRule.NonZero, left)
    return left
  })
}

function solid(ring: Position[]): Paths64 {
  const path = pathOf(ring)
  if (path.length < 3) return []
  return [Clipper.area(path) < 0 ? path.reverse() : path]
}

/** Positions that are no numbers, as from a map object without a place, are left out. */
export function pathOf(positions: readonly Position[]): Path64 {
  const path: Path64 = []
  for (const [longitude = NaN, latitude = NaN] of positions) {
    const x = Math.round(longitude * perDegree) - middle.x
    const y = Math.round(latitude * perDegree) - middle.y
    if (Number.isFinite(x + y)) path.push({ x, y })
  }
  return path
}

export const latitudeOf = (y: number) => (y + middle.y) / perDegree

function polygonsIn(tree: PolyPath64): Position[][][] {
  const polygons: Position[][][] = []
  for (const outline of childrenOf(tree)) {
    const holes = childrenOf(outline)
    polygons.push([outline, ...holes].map(({ poly }) => ringOf(poly ?? [])))
    for (const hole of holes) polygons.push(...polygonsIn(hole))
  }
  return polygons
}

function childrenOf(path: PolyPath64): PolyPath64[] {
  const children = Array.from({ length: path.count }, (_, i) => path.child(i))
  return children.filter(({ poly }) => poly && Math.abs(Clipper.area(poly)) >= leastArea)
}

function ringOf(path: Path64): Position[] {
  const ring = path.map(({ x, y }): Position => [(x + middle.x) / perDegree, latitudeOf(y)])
  return ring[0] ? [...ring, [...ring[0]]] : ring
}
