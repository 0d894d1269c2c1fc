/** Czech letters of a direction, and where the arrow points: the wind blows away from the direction it is named by. */
const directions = new Map([
  ['N', ['S', 180]],
  ['NE', ['SV', 225]],
  ['E', ['V', 270]],
  ['SE', ['JV', 315]],
  ['S', ['J', 0]],
  ['SW', ['JZ', 45]],
  ['W', ['Z', 90]],
  ['NW', ['SZ', 135]],
] as const)

type Direction = string | null | undefined
const known = (direction: Direction) => (directions as ReadonlyMap<unknown, readonly [string, number]>).get(direction)

/** "SV" for "NE"; nothing for a vane that has failed. */
export const windDirCs = (direction: Direction): string => known(direction)?.[0] ?? ''

/** Degrees, as text. */
export const windDirBearing = (direction: Direction): string => known(direction)?.[1].toString() ?? ''

/** km/h as m/s, to one decimal. */
export const kmh2ms = (speed: number): number => Math.round((speed / 3.6) * 10) / 10
