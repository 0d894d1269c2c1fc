/**
 * Turns a value from 0 to 1 into a colour: the layer picks one of three scales, and the result is
 * mixed linearly from the two neighbouring stops.
 */
export type Colour = readonly [red: number, green: number, blue: number]

const green: readonly Colour[] = [
  [165, 0, 38],
  [244, 109, 67],
  [254, 224, 139],
  [166, 217, 106],
  [0, 104, 55],
]
const water: readonly Colour[] = [
  [140, 81, 10],
  [223, 194, 125],
  [199, 234, 229],
  [67, 147, 195],
  [5, 48, 97],
]
const trueColours: readonly Colour[] = [
  [138, 110, 82],
  [124, 122, 78],
  [82, 108, 52],
  [44, 80, 36],
]

/** Layers that tell of water. */
export const WATER: ReadonlySet<string> = new Set(['NDWI', 'NDMI', 'CWC'])
const scaleOf = (layer: string) => (layer === 'RGB' ? trueColours : WATER.has(layer) ? water : green)

/** The colour of a value from 0 to 1. */
export function colourOf(layer: string, value: number): Colour {
  const scale = scaleOf(layer)
  // With five stops, 0.6 gives place 2.4: 40% of the way from the third to the fourth.
  const place = value * (scale.length - 1)
  const from = scale[Math.floor(place)]!
  // At value 1 no further stop follows, so the last is used twice.
  const to = scale[Math.min(scale.length - 1, Math.floor(place) + 1)]!
  return from.map((part, i) => Math.round(part + (to[i]! - part) * (place % 1))) as unknown as Colour
}
