import { Clipper, ClipType, EndType, JoinType, type Paths64 } from 'clipper2-ts'
import type { Position } from 'geojson'
import { combine, latitudeOf, pathOf, pathsOf, perDegree, union } from './clip.ts'
import { metresPerDegree } from './ellipsoid.ts'
import { type AnyGeometry, type Land, linesOf, partsOf } from './shapes.ts'

/** A long line is widened piece by piece: the way around a whole day's track crosses itself all over. */
const stepsInPiece = 20
/** Widening happens on a plane in tenths of a millimetre. */
const perMetre = 10_000

/**
 * Everything within `metres` of the given points, lines and areas; a negative distance shrinks areas and leaves nothing
 * of the rest. `steps` are the corners in a quarter of a round end.
 */
export function widen(given: AnyGeometry, metres: number, steps = 8): Land {
  // joined first: an outline without area would grow where it should shrink
  const areas = partsOf(union(given)).flatMap(part => inflate(pathsOf(part), metres, steps, EndType.Polygon))
  const lines = metres > 0 ? linesOf(given).flatMap(line => widenLine(line, metres, steps)) : []
  return combine(ClipType.Union, [...areas, ...lines])
}

function widenLine(line: Position[], metres: number, steps: number): Paths64 {
  const path = pathOf(line)
  if (path.length === 1) return inflate([path], metres, steps, EndType.Round)
  const pieces: Paths64 = []
  for (let start = 0; start < path.length - 1; start += stepsInPiece)
    pieces.push(...inflate([path.slice(start, start + stepsInPiece + 1)], metres, steps, EndType.Round))
  return pieces
}

function inflate(paths: Paths64, metres: number, steps: number, ends: EndType): Paths64 {
  const start = paths[0]?.[0]
  if (!start || !Number.isFinite(metres)) return []
  const [east, north] = metresPerDegree(latitudeOf(start.y))
  const [eastward, northward] = [(east * perMetre) / perDegree, (north * perMetre) / perDegree]
  const plane = paths.map(path =>
    path.map(({ x, y }) => ({ x: Math.round((x - start.x) * eastward), y: Math.round((y - start.y) * northward) })),
  )
  const distance = metres * perMetre
  const roundness = Math.abs(distance) * (1 - Math.cos(Math.PI / 4 / steps))
  const widened = Clipper.inflatePaths(plane, distance, JoinType.Round, ends, 2, roundness)
  return widened.map(path =>
    path.map(({ x, y }) => ({ x: Math.round(x / eastward) + start.x, y: Math.round(y / northward) + start.y })),
  )
}
