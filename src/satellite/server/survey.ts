import type { Land } from '../../core/data/geometry/index.ts'
import { boxOf } from '../data/box.ts'
import { bordersOn } from './parallels.ts'
import type { Picture } from './png.ts'

export interface Survey {
  /** The share of the field that could be seen, from 0 to 1. */
  known: number
  /** What each band shows on average where the field could be seen. */
  means: number[]
}

/** What a picture that fills the box around a field tells of the field itself. */
export function surveyOf(land: Land, { width, height, bands, pixels }: Picture): Survey {
  const { east, west } = boxOf(land)
  const sums = Array.from({ length: bands }, () => 0)
  let [whole, known] = [0, 0]
  for (const [y, borders] of bordersOn(land, height).entries()) {
    const places = borders.map(longitude => ((longitude - west) / (east - west)) * width)
    for (let i = 0; i + 1 < places.length; i += 2) {
      const [from, to] = [Math.max(0, places[i]!), Math.min(width, places[i + 1]!)]
      for (let x = Math.floor(from); x < to; x++) {
        const share = Math.min(to, x + 1) - Math.max(from, x)
        const pixel = pixels.subarray((y * width + x) * bands, (y * width + x + 1) * bands)
        whole += share
        if (!pixel.some(Boolean)) continue
        known += share
        for (let band = 0; band < bands; band++) sums[band]! += share * pixel[band]!
      }
    }
  }
  return { known: whole && known / whole, means: sums.map(all => (known ? all / known : 0)) }
}
