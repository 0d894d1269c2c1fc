/*
 * Makes the lines that machines drive along and finds the place at a given distance on them.
 * Positions in degrees are laid on a flat plane in metres, the geometry is worked out there, and
 * the results are turned back into degrees. road and fieldWay both end in wayOf, which measures
 * the points, and placeAt relies on these measures.
 */
import type { Polygon, Position } from 'geojson'
import { oturf, partsOf } from '../../../core/data/geometry/index.ts'

/** A way with the metres from its beginning to each of its points. */
export interface Way {
  points: readonly Position[]
  /**
   * One entry for each point, never decreasing; placeAt searches by halves and needs this order.
   */
  metres: readonly number[]
  length: number
}

type Point = readonly [x: number, y: number]
const DEGREE = 111_250

/** Metres to the east and north of a place, turned so that a direction lies level, and back again. */
function plane([lng0 = 0, lat0 = 0]: Position, turn = 0) {
  // A degree of longitude shrinks towards the poles: at 49.6° north it is about 72,100 m.
  const east = DEGREE * Math.cos((lat0 * Math.PI) / 180)
  const [cos, sin] = [Math.cos(turn), Math.sin(turn)]
  return {
    flat([lng = 0, lat = 0]: Position): Point {
      const [x, y] = [(lng - lng0) * east, (lat - lat0) * DEGREE]
      return [x * cos + y * sin, y * cos - x * sin]
    },
    position: ([x, y]: Point): Position => [lng0 + (x * cos - y * sin) / east, lat0 + (x * sin + y * cos) / DEGREE],
  }
}

export function wayOf(points: readonly Position[]): Way {
  const { flat } = plane(points[0] ?? [0, 0])
  const metres = [0]
  // The slice shifts the index by one, so points[i] is the point before this one and metres[i] its
  // distance.
  points.slice(1).forEach((to, i) => {
    const [[ax, ay], [bx, by]] = [flat(points[i]!), flat(to)]
    metres.push(metres[i]! + Math.hypot(bx - ax, by - ay))
  })
  return { points, metres, length: metres.at(-1) ?? 0 }
}

export function placeAt({ points, metres, length }: Way, distance: number): Position {
  // A distance before the beginning or past the end gives the first or the last point.
  const gone = Math.min(length, Math.max(0, distance))
  let [low, high] = [0, metres.length - 1]
  while (low < high - 1) {
    const middle = (low + high) >> 1
    if (metres[middle]! <= gone) low = middle
    else high = middle
  }
  const [from = [0, 0], to = from] = [points[low], points[high]]
  // With metres 0, 100 and 300, a distance of 150 lies between the last two, at a share of 50 /
  // 200 = 0.25. Where both points coincide the divisor would be 0, so 1 is taken.
  const share = (gone - metres[low]!) / (metres[high]! - metres[low]! || 1)
  return from.map((value, axis) => value + ((to[axis] ?? value) - value) * share)
}

/** From one place to another as a country road goes: in a bend, and the same way back. */
export function road(from: Position, to: Position): Way {
  // The bend is worked out from west to east in both directions, then reversed for the way back,
  // so both rides share one line.
  const isBack = (from[0] ?? 0) > (to[0] ?? 0)
  const { flat, position } = plane(isBack ? to : from)
  const [x, y] = flat(isBack ? from : to)
  const points = Array.from({ length: 25 }, (_, i): Position => {
    const share = i / 24
    // Nothing at either end and 0.15 of the distance halfway: a road over 1000 m bends 150 m
    // aside.
    const aside = 0.6 * share * (1 - share)
    return position([x * share - y * aside, y * share + x * aside])
  })
  return wayOf(isBack ? points.reverse() : points)
}

/** How a field is worked: once around, then up and down along its longest side, with turns on the headland. */
export function fieldWay(land: Polygon, width: number): Way {
  const around = largestInside(land, width / 2)
  // For a width of 6 m the round runs 3 m from the edge and the passes end 9 m from it, which
  // leaves room for turns that swing out 3 m.
  const inner = largestInside(land, width * 1.5)
  // In a field too narrow for the round, the boundary itself is driven.
  const [outline = []] = around?.coordinates ?? land.coordinates
  const passes = inner ? upAndDown(inner.coordinates[0] ?? [], width) : []
  return wayOf([...outline, ...passes])
}

function largestInside(land: Polygon, edge: number): Polygon | undefined {
  // Shrinking can cut a field at a narrow place; the largest piece is kept. Nothing is left of a
  // field narrower than twice the edge.
  const left = oturf.buffer(land, -edge, { units: 'meters' })
  return left ? partsOf(left).sort((one, other) => oturf.area(other) - oturf.area(one))[0] : undefined
}

function upAndDown(ring: readonly Position[], width: number): Position[] {
  const start = ring[0] ?? [0, 0]
  const level = plane(start)
  const sides = ring.slice(1).map((to, i) => [level.flat(ring[i]!), level.flat(to)] as const)
  const [[ax, ay], [bx, by]] = sides.reduce((longest, side) => (lengthOf(side) > lengthOf(longest) ? side : longest))
  // Turned by the angle of the longest side, the passes become lines of constant y.
  const { flat, position } = plane(start, Math.atan2(by - ay, bx - ax))

  const corners = ring.map(flat)
  const heights = corners.map(([, y]) => y)
  const way: Position[] = []
  let forth = true
  for (let y = Math.min(...heights) + width / 2; y < Math.max(...heights); y += width) {
    const pass = longestRun(corners, y)
    if (!pass) continue
    const [begin, end] = forth ? pass : [pass[1], pass[0]]
    way.push(position([begin, y]), position([end, y]))
    // half a circle over to the next pass
    for (const angle of [-60, -30, 0, 30, 60]) {
      const radians = (angle * Math.PI) / 180
      const out = (Math.cos(radians) * width) / 2
      // With a width of 6 m the five points rise from 0.4 to 5.6 m above this pass and swing out 3
      // m at the middle; the next pass lies at 6 m.
      way.push(position([end + (forth ? out : -out), y + ((Math.sin(radians) + 1) * width) / 2]))
    }
    forth = !forth
  }
  return way
}

const lengthOf = ([[ax, ay], [bx, by]]: readonly [Point, Point]) => Math.hypot(bx - ax, by - ay)

/** Where a level line lies inside the outline for longest. */
function longestRun(corners: readonly Point[], y: number): [number, number] | undefined {
  const crossed = corners
    .slice(1)
    .flatMap(([bx, by], i) => {
      const [ax, ay] = corners[i]!
      // A corner exactly at y counts as below, so an outline passing through it is crossed once,
      // and a level side never leads to a division by 0.
      return ay > y === by > y ? [] : [ax + ((y - ay) / (by - ay)) * (bx - ax)]
    })
    .sort((one, other) => one - other)
  let longest: [number, number] | undefined
  // Crossings alternate between entering and leaving: 0, 40, 60 and 150 give runs of 40 and 90,
  // and the gap from 40 to 60 lies outside.
  for (let i = 0; i + 1 < crossed.length; i += 2) {
    const [from, to] = [crossed[i]!, crossed[i + 1]!]
    if (!longest || to - from > longest[1] - longest[0]) longest = [from, to]
  }
  return longest
}
