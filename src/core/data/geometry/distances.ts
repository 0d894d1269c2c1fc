import { distance } from '@turf/distance'
import { getCoord, getCoords } from '@turf/invariant'
import { toMercator } from '@turf/projection'
import type { Feature, LineString, Point, Position } from 'geojson'

type GivenPoint = Position | Point | Feature<Point>
type GivenLine = Position[] | LineString | Feature<LineString>

/** Kilometres from a point to the nearest place of a line; infinite for a line without a step. */
export function pointToLineDistance(point: GivenPoint, line: GivenLine): number {
  return nearestStep(point, line).distance
}

/** The same, negative for a point to the right of the line. */
export function pointToLineDistance3(point: GivenPoint, line: GivenLine): number {
  const { distance, from, to } = nearestStep(point, line)
  return from && to ? distance * side(getCoord(point), from, to) : distance
}

/** Kilometres to the endless straight line through the ends of the given one, negative to the right of it. */
export function pointToLineDistance2(point: GivenPoint, line: GivenLine): number {
  const [place, positions] = read(point, line)
  const [from, to] = [positions[0], positions.at(-1)]
  return from && to ? toStraight(place, from, to, false) * side(place, from, to) : Infinity
}

function read(point: GivenPoint, line: GivenLine): [Position, Position[]] {
  // callers may come with a map object that is gone
  if (!(point as unknown)) throw new Error('pt is required')
  if (!(line as unknown)) throw new Error('line is required')
  return [getCoord(point), Array.isArray(line) ? line : (getCoords(line) as Position[])]
}

function nearestStep(point: GivenPoint, line: GivenLine): { distance: number; from?: Position; to?: Position } {
  const [place, positions] = read(point, line)
  let nearest: ReturnType<typeof nearestStep> = { distance: Infinity }
  positions.slice(1).forEach((to, i) => {
    const from = positions[i] ?? to
    const away = toStraight(place, from, to, true)
    if (away < nearest.distance) nearest = { distance: away, from, to }
  })
  return nearest
}

function toStraight(place: Position, from: Position, to: Position, endsThere: boolean): number {
  const toEnd = distance(place, to)
  const toStart = distance(place, from)
  const length = distance(from, to)
  if (!toEnd || !toStart) return 0
  if (!length) return toStart
  // rounding may carry a cosine just over 1
  const cosine = (opposite: number, one: number, other: number) =>
    Math.min(1, Math.max(-1, (one ** 2 + other ** 2 - opposite ** 2) / (2 * one * other)))
  const atStart = cosine(toEnd, toStart, length)
  if (endsThere && atStart < 0) return toStart
  if (endsThere && cosine(toStart, toEnd, length) < 0) return toEnd
  return toStart * Math.sqrt(1 - atStart ** 2)
}

/** 1 to the left of the line, -1 to the right, 0 on it. */
function side(place: Position, from: Position, to: Position): number {
  const [[px = 0, py = 0], [ax = 0, ay = 0], [bx = 0, by = 0]] = [toMercator(place), toMercator(from), toMercator(to)]
  return Math.sign((bx - ax) * (py - ay) - (by - ay) * (px - ax))
}
