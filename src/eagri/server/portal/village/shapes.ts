import { Clipper, Clipper64, ClipType, EndType, FillRule, JoinType, type Path64, type Paths64 } from 'clipper2-ts'

/** Metres in the national grid, east and north. */
export type GridPoint = readonly [east: number, north: number]
export type Ring = readonly GridPoint[]
/** An outline with its holes. */
export type OutlineWithHoles = readonly Ring[]

/** The same numbers at every run, so that a changed rule shows in the village and nothing else does. */
export function chances(seed: number): () => number {
  let state = seed
  return () => {
    state = (state + 0x6d2b79f5) | 0
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
}

export const distance = ([a, b]: GridPoint, [c, d]: GridPoint): number => Math.hypot(a - c, b - d)

/** Centimetres, as the registry gives outlines. */
const fine = 100
const path = (ring: Ring): Path64 => ring.map(([x, y]) => ({ x: Math.round(x * fine), y: Math.round(y * fine) }))
const ring = (found: Path64): GridPoint[] => found.map(({ x, y }) => [x / fine, y / fine])

function combined(how: ClipType, subject: Paths64, clip: Paths64): Paths64 {
  const work = new Clipper64()
  work.addSubject(subject)
  work.addClip(clip)
  const found: Paths64 = []
  work.execute(how, FillRule.NonZero, found)
  return found
}

export const squareMetres = (rings: OutlineWithHoles): number =>
  Math.abs(Clipper.areaPaths(rings.map(path))) / fine ** 2

/** What is left of the land, each part with its holes. */
export function without(land: Ring, taken: readonly Ring[]): OutlineWithHoles[] {
  const found = combined(ClipType.Difference, [positive(path(land))], taken.map(path).map(positive))
  const holes = found.filter(each => Clipper.area(each) < 0)
  return found
    .filter(each => Clipper.area(each) > 0)
    .map(outline => [outline, ...holes.filter(hole => holds(ring(outline), ring(hole)[0]!))].map(ring))
}

export function shared(part: OutlineWithHoles, land: Ring): number {
  const found = combined(ClipType.Intersection, part.map(path), [positive(path(land))])
  return Math.abs(Clipper.areaPaths(found)) / fine ** 2
}

const positive = (each: Path64): Path64 => (Clipper.area(each) < 0 ? each.toReversed() : each)

/** The line as a strip of land. */
export function strip(line: Ring, width: number): Ring[] {
  return Clipper.inflatePaths([path(line)], (width / 2) * fine, JoinType.Round, EndType.Round, 2, 20).map(ring)
}

export function holds(outline: Ring, [x, y]: GridPoint): boolean {
  let inside = false
  let [beforeX, beforeY] = outline.at(-1)!
  for (const [nextX, nextY] of outline) {
    if (nextY > y !== beforeY > y && x < ((beforeX - nextX) * (y - nextY)) / (beforeY - nextY) + nextX) inside = !inside
    ;[beforeX, beforeY] = [nextX, nextY]
  }
  return inside
}

/** A rounded patch: a pond, a grove, the houses of a village. */
export function patch(middle: GridPoint, width: number, height: number, chance: () => number): Ring {
  const waves = [2, 3, 5].map(count => [count, chance() * 7, 0.16 / count] as const)
  return Array.from({ length: 28 }, (_, i) => {
    const angle = (i / 28) * 2 * Math.PI
    const far = 1 + waves.reduce((sum, [count, turn, much]) => sum + much * Math.sin(count * angle + turn), 0)
    return [middle[0] + (width / 2) * far * Math.cos(angle), middle[1] + (height / 2) * far * Math.sin(angle)]
  })
}

/** A boundary between two corners, as ploughs have worn it: neighbours get the very same one. Without its last corner. */
export function worn(from: GridPoint, to: GridPoint): GridPoint[] {
  const turned = from[0] > to[0] || (from[0] === to[0] && from[1] > to[1])
  const [start, end] = turned ? [to, from] : [from, to]
  const chance = chances(Math.round(start[0] * 31 + start[1] * 17 + end[0] * 7 + end[1]))
  const points = [...bent(start, end, chance, 3), end]
  return (turned ? points.reverse() : points).slice(0, -1)
}

function bent(from: GridPoint, to: GridPoint, chance: () => number, times: number): GridPoint[] {
  const length = distance(from, to)
  if (!times || length < 45) return [from]
  const aside = (chance() - 0.5) * 0.16
  const middle: GridPoint = [
    (from[0] + to[0]) / 2 + (to[1] - from[1]) * aside,
    (from[1] + to[1]) / 2 - (to[0] - from[0]) * aside,
  ]
  return [...bent(from, middle, chance, times - 1), ...bent(middle, to, chance, times - 1)]
}

/** The land that lies nearer to each place than to any other. */
export function nearest(places: readonly GridPoint[], reach: number): GridPoint[][] {
  const corners: GridPoint[] = []
  // the same corner, computed for three neighbours, differs in its last digits
  const same = (corner: GridPoint): GridPoint => {
    const known = corners.find(each => distance(each, corner) < 1)
    if (!known) corners.push(corner)
    return known ?? corner
  }
  return places.map((place, i) => {
    const [x, y] = place
    let land: GridPoint[] = [
      [x - reach, y - reach],
      [x + reach, y - reach],
      [x + reach, y + reach],
      [x - reach, y + reach],
    ]
    for (const [j, other] of places.entries()) if (i !== j) land = nearerTo(land, place, other)
    const snapped = land.map(same)
    return snapped.filter((corner, k) => corner !== snapped.at(k - 1))
  })
}

function nearerTo(land: readonly GridPoint[], place: GridPoint, other: GridPoint): GridPoint[] {
  const [dx, dy] = [other[0] - place[0], other[1] - place[1]]
  const limit = (other[0] ** 2 + other[1] ** 2 - place[0] ** 2 - place[1] ** 2) / 2
  const beyond = ([x, y]: GridPoint) => x * dx + y * dy - limit
  return land.flatMap((corner, i) => {
    const next = land[(i + 1) % land.length]!
    const [here, there] = [beyond(corner), beyond(next)]
    const kept = here <= 0 ? [corner] : []
    if (here <= 0 === there <= 0) return kept
    const share = here / (here - there)
    return [
      ...kept,
      [corner[0] + (next[0] - corner[0]) * share, corner[1] + (next[1] - corner[1]) * share] satisfies GridPoint,
    ]
  })
}
