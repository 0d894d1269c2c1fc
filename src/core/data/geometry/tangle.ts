import type { Paths64 } from 'clipper2-ts'

type Axis = 'x' | 'y'

/** No land crosses itself so often, and to work out what such a tangle covers would keep everybody waiting. */
const mostCrossings = 20_000
/** Nor do its sides pass so many corners whichever way one looks, as the teeth of a comb do, which takes as long. */
const mostPassed = 3_000_000
/** Nor do so many of its sides begin at one corner, as those of a fan do: each would be compared with each. */
const mostCompared = 20_000_000
/** So many take no time. */
const fewPassed = 100_000

/** Where the corners lie along an axis, the lowest first. */
function heightsOf(paths: Paths64, axis: Axis): Float64Array {
  const heights = new Float64Array(cornersOf(paths))
  let i = 0
  for (const path of paths) for (const corner of path) heights[i++] = corner[axis]
  return heights.sort()
}
export const cornersOf = (paths: Paths64) => paths.reduce((sum, path) => sum + path.length, 0)

/** How many corners all sides pass, seen along an axis: a side along the other one passes none. */
function passed(paths: Paths64, axis: Axis, heights = heightsOf(paths, axis)): number {
  const before = (place: number) => {
    let [from, to] = [0, heights.length]
    while (from < to) {
      const middle = (from + to) >> 1
      if (heights[middle]! < place) from = middle + 1
      else to = middle
    }
    return from
  }
  let sum = 0
  for (const path of paths) {
    let last = before(path.at(-1)?.[axis] ?? 0)
    for (const corner of path) {
      const next = before(corner[axis])
      sum += Math.abs(next - last)
      last = next
    }
  }
  return sum
}

/** A corner that only its own sides meet takes as long as so many sides that pass one. */
const passedForCorner = 50
/** Where sides cross, new corners come out, which are worked with and stored as well. */
const cornersForCrossing = 3

/** How long it takes to work with these outlines, in corners of plain ones. */
export function effortFor(paths: Paths64): number {
  const way = quickestWay(paths)
  return cornersOf(paths) + way.passed / passedForCorner + crossingsOf(paths, way.axis) * cornersForCrossing
}

/**
 * Land is worked out from the south to the north, with a look at every side that passes a corner. Where these are many, as
 * along a brook to the east, it is far quicker from the west to the east.
 */
function quickestWay(paths: Paths64): { axis: Axis; passed: number } {
  const [across, along] = [passed(paths, 'x'), passed(paths, 'y')]
  return { axis: along > fewPassed && across < along ? 'x' : 'y', passed: Math.min(across, along) }
}
export const isQuickerAcross = (paths: Paths64): boolean =>
  cornersOf(paths) ** 2 > fewPassed && quickestWay(paths).axis === 'x'

/** Whether outlines may have land in common, which most of a farm have not. */
export const areNear = (one: Paths64, other: Paths64): boolean =>
  (['x', 'y'] as const).every(axis => {
    const [[from, to], [otherFrom, otherTo]] = [reachOf(one, axis), reachOf(other, axis)]
    return from <= otherTo && otherFrom <= to
  })

function reachOf(paths: Paths64, axis: Axis): [from: number, to: number] {
  let [from, to] = [Infinity, -Infinity]
  for (const path of paths)
    for (const corner of path) {
      from = Math.min(from, corner[axis])
      to = Math.max(to, corner[axis])
    }
  return [from, to]
}

/** Whether the sides of these outlines, taken together, are too entangled to be worked with. */
export function isTangle(paths: Paths64): boolean {
  // most land has so few sides that they could all cross each other
  if (cornersOf(paths) ** 2 / 2 < mostCrossings) return false
  const way = quickestWay(paths)
  return (way.passed > mostPassed && isComb(paths)) || crossingsOf(paths, way.axis) > mostCrossings
}

/** Corners at one height count once, as they are passed at once: a straight border measured to the decimetre has thousands. */
const isComb = (paths: Paths64): boolean =>
  (['x', 'y'] as const).every(axis => passed(paths, axis, once(heightsOf(paths, axis))) > mostPassed)
const once = (heights: Float64Array) => heights.filter((height, i) => height !== heights[i - 1])

/** How often sides cross or lie on each other; those of a tangle are not counted to the end. */
function crossingsOf(paths: Paths64, axis: Axis): number {
  const sides = sidesOf(paths, axis)
  let [crossings, compared] = [0, 0]
  for (let i = 0; i < sides.length; i++) {
    const side = sides[i]!
    for (let j = i + 1; j < sides.length && sides[j]!.from < side.to; j++) {
      if (cross(side, sides[j]!)) crossings++
      if (crossings > mostCrossings || ++compared > mostCompared) return Infinity
    }
  }
  return crossings
}

type Side = ReturnType<typeof sidesOf>[number]
const sidesOf = (paths: Paths64, axis: Axis) =>
  paths
    .flatMap(path =>
      path.map((end, i) => {
        const start = path.at(i - 1)!
        return { start, end, from: Math.min(start[axis], end[axis]), to: Math.max(start[axis], end[axis]) }
      }),
    )
    .sort((one, other) => one.from - other.from)

/** On which side of the first one's line a point lies. */
const turn = ({ start, end }: Side, { x, y }: Side['start']) =>
  (end.x - start.x) * (y - start.y) - (end.y - start.y) * (x - start.x)
const cross = (a: Side, b: Side): boolean => {
  const [start, end] = [turn(a, b.start), turn(a, b.end)]
  return start || end ? start * end < 0 && turn(b, a.start) * turn(b, a.end) < 0 : areOnEachOther(a, b)
}

/** Of two sides on one line: they share more than a corner. */
const areOnEachOther = (a: Side, b: Side) =>
  (['x', 'y'] as const).some(
    axis =>
      Math.max(Math.min(a.start[axis], a.end[axis]), Math.min(b.start[axis], b.end[axis])) <
      Math.min(Math.max(a.start[axis], a.end[axis]), Math.max(b.start[axis], b.end[axis])),
  )
