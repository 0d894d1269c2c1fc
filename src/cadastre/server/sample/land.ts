import type { Polygon, Position } from 'geojson'
import { orProj4 } from '../../../core/data/geometry/index.ts'

/** Metres east and north of the village green. */
type MetresFromGreen = readonly [east: number, north: number]
/** Corners in their order; never hollow, so that a line cuts it in two. */
type Land = readonly MetresFromGreen[]

export type Use = 'field' | 'meadow' | 'forest' | 'water' | 'way' | 'building' | 'garden'
export interface Piece {
  land: Land
  use: Use
  /** Pieces of one lot were a single parcel once, and a house is sold with its garden. */
  lot: number
}

/** The same numbers at every run. */
export function chances(seed: number): () => number {
  let state = seed
  return () => (state = (state * 48_271) % 2_147_483_647) / 2_147_483_647
}

const middleOf = (land: Land): MetresFromGreen => [
  land.reduce((sum, [east]) => sum + east, 0) / land.length,
  land.reduce((sum, [, north]) => sum + north, 0) / land.length,
]

const squareMetres = (land: Land): number =>
  Math.abs(land.reduce((sum, [x, y], i) => sum + x * land.at(i - 1)![1] - y * land.at(i - 1)![0], 0)) / 2

/** What lies up to so many metres in a direction, and what lies beyond. Both get the very same corners on the cut. */
function cut(land: Land, [x, y]: MetresFromGreen, far: number): [Land, Land] {
  const beyond = ([east, north]: MetresFromGreen) => east * x + north * y - far
  const [near, rest]: [MetresFromGreen[], MetresFromGreen[]] = [[], []]
  land.forEach((corner, i) => {
    const next = land[(i + 1) % land.length]!
    const [here, there] = [beyond(corner), beyond(next)]
    ;(here <= 0 ? near : rest).push(corner)
    if (here <= 0 === there <= 0) return
    const share = here / (here - there)
    const met: MetresFromGreen = [corner[0] + (next[0] - corner[0]) * share, corner[1] + (next[1] - corner[1]) * share]
    near.push(met)
    rest.push(met)
  })
  return [near, rest]
}

interface Extent {
  direction: MetresFromGreen
  from: number
  length: number
}
function extent(land: Land, direction: MetresFromGreen): Extent {
  const along = land.map(([x, y]) => x * direction[0] + y * direction[1])
  const from = Math.min(...along)
  return { direction, from, length: Math.max(...along) - from }
}

/** Along the longest edge and across it, the longer way first. */
function extents(land: Land): [Extent, Extent] {
  const edges = land.map(([x, y], i) => [x - land.at(i - 1)![0], y - land.at(i - 1)![1]] as const)
  const [x, y] = edges.reduce((best, edge) => (Math.hypot(...edge) > Math.hypot(...best) ? edge : best))
  const length = Math.hypot(x, y)
  const [one, other] = [extent(land, [x / length, y / length]), extent(land, [-y / length, x / length])]
  return one.length > other.length ? [one, other] : [other, one]
}

const turned = ([x, y]: MetresFromGreen, angle: number): MetresFromGreen => [
  x * Math.cos(angle) - y * Math.sin(angle),
  x * Math.sin(angle) + y * Math.cos(angle),
]

/** A patch has its middle, width and height. */
const inPatch = ([x, y]: MetresFromGreen, [east, north, width, height]: readonly [number, number, number, number]) =>
  Math.hypot((x - east) / (width / 2), (y - north) / (height / 2)) < 1

const village = [0, 0, 620, 430] as const
const woods = [
  [-1250, -930, 760, 520],
  [1180, 930, 620, 430],
] as const
const pond = [-560, 430, 420, 280] as const
const wetLand = [-300, 350, 2600, 190] as const

function useOf(land: Land, chance: () => number): Use {
  const middle = middleOf(land)
  if (woods.some(wood => inPatch(middle, wood))) return 'forest'
  if (inPatch(middle, pond)) return 'water'
  return inPatch(middle, wetLand) || chance() < 0.08 ? 'meadow' : 'field'
}

/**
 * Divides land until nothing is left over: by ways into lots, lots into the strips that heirs once got, and between the
 * houses into building plots with gardens.
 */
export function divided(whole: Land, seed: number, widthOfStrips: number): Piece[] {
  const chance = chances(seed)
  const pieces: Piece[] = []
  let lots = 0

  function divide(land: Land): void {
    const size = squareMetres(land)
    const isBuiltUp = size < 160_000 && [middleOf(land), ...land].some(place => inPatch(place, village))
    if (size < (isBuiltUp ? 9000 : 70_000 + chance() * 90_000)) return isBuiltUp ? plots(land) : strips(land)
    const { direction, from, length } = extent(land, turned(extents(land)[0].direction, (chance() - 0.5) * 0.6))
    const at = from + length * (0.4 + chance() * 0.2)
    if (size < 300_000 && !isBuiltUp) return cut(land, direction, at).forEach(divide)
    const [near, rest] = cut(land, direction, at)
    const [way, far] = cut(rest, direction, at + 5)
    pieces.push({ land: way, use: 'way', lot: ++lots })
    divide(near)
    divide(far)
  }

  /** Side by side across the lot. */
  function sliced(land: Land, width: () => number): Land[] {
    const [, { direction, from, length }] = extents(land)
    const slices: Land[] = []
    let left = land
    for (let at = from + width(); at < from + length - width() / 2; at += width()) {
      const [slice, rest] = cut(left, direction, at)
      slices.push(slice)
      left = rest
    }
    return [...slices, left]
  }

  function strips(land: Land): void {
    const use = useOf(land, chance)
    const lot = ++lots
    const width = use === 'forest' || use === 'water' ? 150 : widthOfStrips
    for (const strip of sliced(land, () => width * (0.5 + chance()))) pieces.push({ land: strip, use, lot })
  }

  function plots(land: Land): void {
    for (const plot of sliced(land, () => 20 + chance() * 10)) {
      const [{ direction, from, length }] = extents(plot)
      const [house, garden] = cut(plot, direction, from + Math.min(length / 2, 14 + chance() * 8))
      const lot = ++lots
      pieces.push({ land: house, use: 'building', lot }, { land: garden, use: 'garden', lot })
    }
  }

  divide(whole)
  return pieces.filter(({ land }) => land.length > 2 && squareMetres(land) > 1)
}

/** Straight lines stay straight, so what shares an edge here does so on the map. */
export function onMap(green: MetresFromGreen): (land: Land) => Polygon {
  const placeAt = (east: number, north: number) => orProj4.jstskToWgs84(green[1] + north, green[0] + east)
  const [middle, east, north] = [placeAt(0, 0), placeAt(1000, 0), placeAt(0, 1000)]
  const along = (axis: 'lng' | 'lat', [x, y]: MetresFromGreen) => {
    const value = middle[axis] + ((east[axis] - middle[axis]) * x + (north[axis] - middle[axis]) * y) / 1000
    return Math.round(value * 1e8) / 1e8
  }
  return land => {
    const ring = land.map((place): Position => [along('lng', place), along('lat', place)])
    return { type: 'Polygon', coordinates: [[...ring, ring[0]!]] }
  }
}
