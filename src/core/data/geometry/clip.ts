import {
  Clipper,
  Clipper64,
  ClipType,
  FillRule,
  type Path64,
  type Paths64,
  type PolyPath64,
  PolyTree64,
} from 'clipper2-ts'
import type { Position } from 'geojson'
import { type AnyGeometry, type Land, landOf, polygonsOf } from './shapes.ts'

/**
 * Corners lie on a grid of 0.2 mm, on which joining and cutting is exact. It is counted from the middle of the country,
 * so that its numbers stay small integers, which are faster.
 */
export const perDegree = 5e8
const middle = { x: 15.5 * perDegree, y: 49.8 * perDegree }

/** Neighbours whose corners differ by rounding leave threads between them; nothing below 0.1 m² is land. */
const leastArea = 3e6

/**
 * The library counts the first land apart from the others: of an outline that crosses itself one part runs the other way
 * round, and would cancel out what it lies on.
 */
export function union(...lands: AnyGeometry[]): Land {
  const [first = [], ...others] = lands.map(pathsOf)
  return combine(ClipType.Union, first, others.flat())
}

export function difference(land: AnyGeometry, ...cutOut: AnyGeometry[]): Land {
  return combine(ClipType.Difference, pathsOf(land), cutOut.flatMap(pathsOf))
}

export function intersect(one: AnyGeometry, other: AnyGeometry): Land {
  return combine(ClipType.Intersection, pathsOf(one), pathsOf(other))
}

export function exclusive(one: AnyGeometry, other: AnyGeometry): Land {
  return combine(ClipType.Xor, pathsOf(one), pathsOf(other))
}

export function combine(how: ClipType, subject: Paths64, clip: Paths64 = []): Land {
  const paths = run(how, subject, clip).filter(path => Math.abs(Clipper.area(path)) >= leastArea)
  const outlines = paths.filter(path => Clipper.area(path) > 0)
  if (outlines.length === paths.length) return landOf(outlines.map(path => [ringOf(path)]))
  if (outlines.length === 1) return landOf([[...outlines, ...paths.filter(path => path !== outlines[0])].map(ringOf)])
  // only now it matters which hole lies in which outline, and the simple shapes that are left tell it quickly
  const tree = new PolyTree64()
  clipper(paths, []).execute(ClipType.Union, FillRule.NonZero, tree)
  return landOf(polygonsIn(tree))
}

function run(how: ClipType, subject: Paths64, clip: Paths64): Paths64 {
  const paths: Paths64 = []
  clipper(subject, clip).execute(how, FillRule.NonZero, paths)
  return paths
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
export function pathsOf(land: AnyGeometry): Paths64 {
  return polygonsOf(land).flatMap(([outline = [], ...holes]) => {
    const around = solid(outline)
    const cutOut = holes.flatMap(solid)
    // a hole may reach over the outline, and must not become land there
    return cutOut.length ? run(ClipType.Difference, around, cutOut) : around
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
  return childrenOf(tree).flatMap(outline => {
    const holes = childrenOf(outline)
    return [[outline, ...holes].map(({ poly }) => ringOf(poly ?? [])), ...holes.flatMap(polygonsIn)]
  })
}

const childrenOf = (path: PolyPath64) => Array.from({ length: path.count }, (_, i) => path.child(i))

function ringOf(path: Path64): Position[] {
  const ring = path.map(({ x, y }): Position => [(x + middle.x) / perDegree, latitudeOf(y)])
  return ring[0] ? [...ring, [...ring[0]]] : ring
}
