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
import { areNear, cornersOf, effortFor, isQuickerAcross, isTangle } from './tangle.ts'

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

export const difference = (land: AnyGeometry, ...cutOut: AnyGeometry[]): Land =>
  compare(ClipType.Difference, land, ...cutOut)
export const intersect = (one: AnyGeometry, other: AnyGeometry): Land => compare(ClipType.Intersection, one, other)
export const exclusive = (one: AnyGeometry, other: AnyGeometry): Land => compare(ClipType.Xor, one, other)

/** Each outline may be sound, and two of them together a tangle that nobody can wait for. */
export class Tangled extends Error {
  readonly error = 'validation-error'
  readonly reason = 'common.outline.tangled'
  constructor() {
    super('The outlines are too entangled to be worked with')
  }
}

const ringsOf = (land: AnyGeometry): Paths64 => polygonsOf(land).flat().map(pathOf)
/** A field and its parts have fewer corners. With more, already to look for their crossings would take long. */
const mostCorners = 30_000
export function isTangled(...lands: AnyGeometry[]): boolean {
  const rings = lands.flatMap(ringsOf)
  return cornersOf(rings) > mostCorners || isTangle(rings)
}
export const effortOf = (...lands: AnyGeometry[]): number => effortFor(lands.flatMap(ringsOf))

function compare(how: ClipType, land: AnyGeometry, ...others: AnyGeometry[]): Land {
  const rings = ringsOf(land)
  // many that lie beside each other are no tangle
  for (const other of others.map(ringsOf))
    if (areNear(rings, other) && isTangle([...rings, ...other])) throw new Tangled()
  return combine(how, pathsOf(land), others.flatMap(pathsOf))
}

/** What strips cover of a field. Those of a day's work are a tangle by nature, so it is asked where nobody else waits. */
export const coveredLand = (strips: readonly AnyGeometry[], field: AnyGeometry): Land =>
  combine(ClipType.Intersection, strips.flatMap(pathsOf), pathsOf(field))

export function combine(how: ClipType, subject: Paths64, clip: Paths64 = []): Land {
  const paths = run(how, subject, clip).filter(path => Math.abs(Clipper.area(path)) >= leastArea)
  const outlines = paths.filter(path => Clipper.area(path) > 0)
  if (outlines.length === paths.length) return landOf(outlines.map(path => [ringOf(path)]))
  if (outlines.length === 1) return landOf([[...outlines, ...paths.filter(path => path !== outlines[0])].map(ringOf)])
  // only now it matters which hole lies in which outline, and the simple shapes that are left tell it quickly
  const tree = new PolyTree64()
  const isAcross = isQuickerAcross(paths)
  clipper(isAcross ? across(paths) : paths, []).execute(ClipType.Union, FillRule.NonZero, tree)
  return landOf(polygonsIn(tree).map(rings => (isAcross ? across(rings) : rings).map(ringOf)))
}

function run(how: ClipType, subject: Paths64, clip: Paths64): Paths64 {
  const paths: Paths64 = []
  const isAcross = isQuickerAcross([...subject, ...clip])
  const [one, other] = isAcross ? [across(subject), across(clip)] : [subject, clip]
  clipper(one, other).execute(how, FillRule.NonZero, paths)
  return isAcross ? across(paths) : paths
}

/** With north and east exchanged; outlines still run the same way round. */
const across = (paths: Paths64): Paths64 => paths.map(path => path.map(({ x, y }) => ({ x: y, y: x })).reverse())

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
  for (const place of positions) {
    const x = Math.round(place[0]! * perDegree) - middle.x
    const y = Math.round(place[1]! * perDegree) - middle.y
    if (Number.isFinite(x + y)) path.push({ x, y })
  }
  return path
}

export const latitudeOf = (y: number) => (y + middle.y) / perDegree

function polygonsIn(tree: PolyPath64): Paths64[] {
  return childrenOf(tree).flatMap(outline => {
    const holes = childrenOf(outline)
    return [[outline, ...holes].map(({ poly }) => poly ?? []), ...holes.flatMap(polygonsIn)]
  })
}

const childrenOf = (path: PolyPath64) => Array.from({ length: path.count }, (_, i) => path.child(i))

function ringOf(path: Path64): Position[] {
  const ring = path.map(({ x, y }): Position => [(x + middle.x) / perDegree, latitudeOf(y)])
  return ring[0] ? [...ring, [...ring[0]]] : ring
}
