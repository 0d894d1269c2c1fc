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

const WATER = new Set(['NDWI', 'NDMI', 'CWC'])
const scaleOf = (layer: string) => (layer === 'RGB' ? trueColours : WATER.has(layer) ? water : green)

/** The colour of a value from 0 to 1. */
export function colourOf(layer: string, value: number): Colour {
  const scale = scaleOf(layer)
  const place = value * (scale.length - 1)
  const from = scale[Math.floor(place)]!
  const to = scale[Math.min(scale.length - 1, Math.floor(place) + 1)]!
  return from.map((part, i) => Math.round(part + (to[i]! - part) * (place % 1))) as unknown as Colour
}

/** From the poorest zone to the best. */
export const ZONE_COLOURS: Record<number, readonly Colour[]> = {
  3: [
    [225, 30, 45],
    [241, 255, 186],
    [35, 155, 40],
  ],
  5: [
    [225, 30, 45],
    [255, 165, 40],
    [241, 255, 186],
    [55, 225, 60],
    [35, 155, 40],
  ],
}

const highest: Record<string, number> = { LAI: 6, CCC: 3, CWC: 0.4 }

/** A bar with the layer's colours and what they stand for. */
export function legend(layer: string): string {
  const top = highest[layer] ?? 1
  const stops = [0, 0.25, 0.5, 0.75, 1]
  const colours = stops.map(at => `<stop offset="${at}" stop-color="rgb(${colourOf(layer, 1 - at).join()})"/>`)
  const marks = stops.map(at => {
    const value = ((1 - at) * top).toLocaleString('cs-CZ', { maximumFractionDigits: 2 })
    return `<text x="36" y="${44 + at * 360}">${value}</text>`
  })
  return `<svg xmlns="http://www.w3.org/2000/svg" width="84" height="420" viewBox="0 0 84 420" font-family="sans-serif" font-size="13" fill="#222">
<defs><linearGradient id="scale" x2="0" y2="1">${colours.join('')}</linearGradient></defs>
<rect width="84" height="420" fill="#fff"/><text x="10" y="22" font-weight="bold">${layer}</text>
<rect x="10" y="40" width="18" height="360" fill="url(#scale)"/>${marks.join('')}</svg>`
}
