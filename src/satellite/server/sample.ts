import { addDays, dayOf, startOfDay } from '../../core/data/dates.ts'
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

/** Shows fields that grow from March to their harvest, with better and poorer places that stay from year to year. */
export const sampleSatellite: Satellite = {
  clearDays(from, to) {
    const days: Date[] = []
    // it passes every fifth day, and clouds hide two passes out of three
    for (let day = startOfDay('2015-07-04'); day <= to; day = addDays(day, 5))
      if (day >= from && chance(`clouds ${dayOf(day)}`) < 0.36) days.push(day)
    return days
  },

  index(fieldId, layer, day) {
    const [first, second, third] = ['a', 'b', 'c'].map(wave => chance(fieldId + wave) * 2 * Math.PI) as [
      number,
      number,
      number,
    ]
    const yearDay = (day.getTime() - new Date(day.getFullYear(), 0, 1).getTime()) / 86_400_000
    const growth = Math.exp(-(((yearDay - 150) / 55) ** 2))
    const soil = chance(layer) * 0.1
    return (longitude, latitude) => {
      const [east, north] = [longitude / metre, latitude / metre]
      const pattern =
        0.5 * Math.sin(east / 130 + first) +
        0.3 * Math.sin(north / 70 + second) +
        0.2 * Math.sin((east + north) / 35 + third)
      return Math.min(1, Math.max(0, 0.15 + soil + 0.55 * growth + 0.18 * pattern))
    }
  },
}
