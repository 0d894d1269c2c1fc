import type { Land } from '../../core/data/geometry/index.ts'
import type { Colour } from './colours.ts'
import { boxOf, sidesOf } from '../data/box.ts'
import { bordersOn } from './parallels.ts'
import { png } from './png.ts'

/** Pixels on the longer side. */
const longest = 400

/** Colours the field, and leaves clear what lies around it and what has no colour. */
export function drawField(land: Land, colourAt: (longitude: number, latitude: number) => Colour | undefined): Buffer {
  const box = boxOf(land)
  const { north, south, east, west } = box
  const [across, along] = sidesOf(box)
  const scale = longest / Math.max(across, along, 1)
  const width = Math.max(1, Math.round(across * scale))
  const height = Math.max(1, Math.round(along * scale))
  const pixels = new Uint8Array(width * height * 4)
  for (const [y, borders] of bordersOn(land, height).entries()) {
    const latitude = north - ((y + 0.5) / height) * (north - south)
    let crossed = 0
    for (let x = 0; x < width; x++) {
      const longitude = west + ((x + 0.5) / width) * (east - west)
      while (crossed < borders.length && borders[crossed]! < longitude) crossed++
      const colour = crossed % 2 ? colourAt(longitude, latitude) : undefined
      if (colour) pixels.set([...colour, 255], (y * width + x) * 4)
    }
  }
  return png(width, height, pixels)
}
