import { addDays, dayOf, startOfDay } from '../../core/data/dates.ts'
import { boxOf, pixelsOf } from '../data/box.ts'
import { colourOf } from './colours.ts'
import { BANDS } from './kinds.ts'
import { png } from './png.ts'
import type { Satellite } from './service.ts'

/** A number from 0 to 1 that is always the same for a text. */
function chance(text: string): number {
  let hash = 2_166_136_261
  for (let i = 0; i < text.length; i++) hash = Math.imul(hash ^ text.charCodeAt(i), 16_777_619)
  // neighbouring texts would give neighbouring numbers
  hash = Math.imul(hash ^ (hash >>> 15), 2_246_822_519)
  return ((hash ^ (hash >>> 13)) >>> 0) / 2 ** 32
}

/** Degrees of latitude in a metre; to the east a little less would do, which nobody sees in a pattern. */
const metre = 1 / 111_200

const waves = ['a', 'b', 'c'].map(wave => chance(wave) * 2 * Math.PI) as [number, number, number]

/** How strong an index is at places on a day, from 0 to 1. */
function strengthOf(layer: string, day: Date): (longitude: number, latitude: number) => number {
  const yearDay = (day.getTime() - new Date(day.getFullYear(), 0, 1).getTime()) / 86_400_000
  const growth = Math.exp(-(((yearDay - 150) / 55) ** 2))
  const soil = chance(layer) * 0.1
  return (longitude, latitude) => {
    const [east, north] = [longitude / metre, latitude / metre]
    const pattern =
      0.5 * Math.sin(east / 130 + waves[0]) +
      0.3 * Math.sin(north / 70 + waves[1]) +
      0.2 * Math.sin((east + north) / 35 + waves[2])
    return Math.min(1, Math.max(0, 0.15 + soil + 0.55 * growth + 0.18 * pattern))
  }
}

/** Shows fields that grow from March to their harvest, with better and poorer places that stay from year to year. */
export const sampleSatellite: Satellite = {
  kinds: ['indices', 'photo', 'modelled'],

  async clearDays(_land, from, to) {
    const days: string[] = []
    // it passes every fifth day, and clouds hide two passes out of three
    for (let date = startOfDay('2015-07-04'); dayOf(date) <= to; date = addDays(date, 5))
      if (dayOf(date) >= from && chance(`clouds ${dayOf(date)}`) < 0.36) days.push(dayOf(date))
    return { clear: days, open: [] }
  },

  async picture(land, day, kind) {
    const box = boxOf(land)
    const { width, height } = pixelsOf(box)
    const strengths = BANDS[kind].map(layer => strengthOf(layer, startOfDay(day)))
    const pixels = new Uint8Array(width * height * 4)
    for (let i = 0; i < width * height; i++) {
      const longitude = box.west + (((i % width) + 0.5) / width) * (box.east - box.west)
      const latitude = box.north - ((Math.floor(i / width) + 0.5) / height) * (box.north - box.south)
      const values = strengths.map(strength => strength(longitude, latitude))
      pixels.set(kind === 'photo' ? [...colourOf('RGB', values[0]!), 255] : values.map(value => 1 + 254 * value), i * 4)
    }
    return png(width, height, pixels)
  },
}
