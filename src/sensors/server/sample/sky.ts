const HOUR = 3_600_000
const DAY = 24 * HOUR

/** From 0 to 1, always the same for the same whole number. */
function chance(kind: number, at: number): number {
  let hash = Math.imul(at ^ (kind * 0x9e3779b1), 0x85ebca6b)
  hash = Math.imul(hash ^ (hash >>> 15), 0xc2b2ae35)
  return ((hash ^ (hash >>> 13)) >>> 0) / 2 ** 32
}

/** From 0 to 1, and never far from what it was a moment before. */
export function drift(kind: number, time: number, length: number): number {
  const place = time / length
  const from = Math.floor(place)
  const share = (1 - Math.cos((place - from) * Math.PI)) / 2
  return chance(kind, from) * (1 - share) + chance(kind, from + 1) * share
}

const tens = [1, 10, 100] as const
/** The sample farm's stations say a million values when it is filled. */
export const round = (value: number, places: 0 | 1 | 2): number => Math.round(value * tens[places]) / tens[places]

export interface Sky {
  /** °C */
  temperature: number
  /** % */
  humidity: number
  /** Pascals. */
  pressure: number
  /** km/h */
  wind: number
  gust: number
  /** Degrees. */
  bearing: number
  /** Millimetres that fall in an hour. */
  rainInHour: number
  isWet: boolean
}

/** The weather over Horní Lhota at any time, past or to come. */
export function skyAt(time: number): Sky {
  const date = new Date(time)
  const dayOfYear = (time - new Date(date.getFullYear(), 0, 1).getTime()) / DAY
  const season = -Math.cos(((dayOfYear - 18) / 365) * 2 * Math.PI)
  const hour = date.getHours() + date.getMinutes() / 60
  const low = drift(1, time, 3 * DAY)
  const showers = drift(2, time, 5 * HOUR)
  // rain comes with low pressure, and in summer in showers
  const rain = low < 0.45 && showers > 0.68 ? ((showers - 0.68) / 0.32) * (1.4 + 2.6 * Math.max(0, season)) : 0
  const warmth = Math.cos(((hour - 15) / 24) * 2 * Math.PI) * (3 + 2.5 * season) * (rain ? 0.3 : 0.4 + low * 0.8)
  const temperature = 8.6 + 10.2 * season + (drift(3, time, 4 * DAY) - 0.5) * 11 + warmth
  const humidity = Math.min(100, Math.max(28, 78 - 9 * season - warmth * 4.5 + (rain ? 22 : 0) + (0.5 - low) * 18))
  const wind = 2 + 21 * drift(4, time, 9 * HOUR) ** 2
  return {
    temperature: round(temperature, 1),
    humidity: round(humidity, 0),
    pressure: Math.round(97_300 + (low - 0.5) * 4200 + (drift(5, time, 8 * HOUR) - 0.5) * 300),
    wind: round(wind, 1),
    gust: round(wind * (1.35 + drift(6, time, HOUR) * 0.6), 1),
    bearing: Math.round(180 + drift(7, time, 14 * HOUR) * 180) % 360,
    rainInHour: round(rain, 2),
    isWet: rain > 0 || humidity > 93,
  }
}
