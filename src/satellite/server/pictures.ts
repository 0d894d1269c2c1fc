import type { Position } from 'geojson'
import { metresPerDegree } from '../../core/data/geometry/ellipsoid.ts'
import { type Land, oturf, partsOf } from '../../core/data/geometry/index.ts'
import type { Colour } from './colours.ts'
import { boxOf } from '../data/box.ts'
import { png } from './png.ts'

/** Pixels on the longer side. */
const longest = 400

/** Colours the field and leaves what lies around it clear. */
export function drawField(land: Land, colourAt: (longitude: number, latitude: number) => Colour): Buffer {
  const { north, south, east, west } = boxOf(land)
  const [perEast, perNorth] = metresPerDegree((north + south) / 2)
  const [across, along] = [(east - west) * perEast, (north - south) * perNorth]
  const scale = longest / Math.max(across, along, 1)
  const width = Math.max(1, Math.round(across * scale))
  const height = Math.max(1, Math.round(along * scale))
  const pixels = new Uint8Array(width * height * 4)
  // corners that lie closer together than pixels would only cost time
  const tolerance = (north - south) / height / 4
  const rings = partsOf(oturf.simplify(land, { tolerance })).flatMap(part => part.coordinates)
  for (let y = 0; y < height; y++) {
    const latitude = north - ((y + 0.5) / height) * (north - south)
    const borders = rings.flatMap(ring => crossings(ring, latitude)).sort((a, b) => a - b)
    let crossed = 0
    for (let x = 0; x < width; x++) {
      const longitude = west + ((x + 0.5) / width) * (east - west)
      while (crossed < borders.length && borders[crossed]! < longitude) crossed++
      if (crossed % 2) pixels.set([...colourAt(longitude, latitude), 255], (y * width + x) * 4)
    }
  }
  return png(width, height, pixels)
}

/** Where a parallel crosses the ring; a hole's border counts like any other. */
function crossings(ring: readonly Position[], latitude: number): number[] {
  return ring.flatMap(([x = 0, y = 0], i) => {
    const [beforeX = 0, beforeY = 0] = ring.at(i - 1) ?? []
    return y > latitude === beforeY > latitude ? [] : [x + ((beforeX - x) * (latitude - y)) / (beforeY - y)]
  })
}
