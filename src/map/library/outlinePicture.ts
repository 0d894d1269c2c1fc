/*
 * Turns outlines given in longitude and latitude into an SVG picture, coloured by crop. All
 * outlines are fitted together into the wanted size, which keeps their relative places, and the
 * resulting paths are then wrapped into an image address.
 */
import type { Position } from 'geojson'
import { CropColors } from '../../core/data/cropColours.ts'
import { svgAddress } from './textIcons.ts'

interface Outline {
  coordinates: Position[][]
  crop_id?: string | number | null | undefined
}

/** Outlines as an SVG draws them; `size` is "200x200". */
export function outlinePaths(
  outlines: readonly Outline[],
  size: string,
): { d: string; fill: string; stroke: string }[] {
  const [width, height] = sizeOf(size)
  const positions = outlines.flatMap(({ coordinates }) => coordinates.flat())
  const longitudes = positions.map(([x = 0]) => x)
  const latitudes = positions.map(([, y = 0]) => y)
  const [west, east] = extent(longitudes)
  const [south, north] = extent(latitudes)
  // a degree of longitude is shorter, the farther north the more
  const narrow = Math.cos((((south + north) / 2) * Math.PI) / 180)
  // For "200x200" the margin is 24 pixels on each side, which leaves 152 for the drawing.
  const margin = Math.min(width, height) * 0.12
  // The smaller scale serves both directions, so the shape fits without distortion. At latitude
  // 60, a box 0.02 degrees wide and high counts as 0.01 wide; the scales are 15200 and 7600, and
  // with 7600 it becomes 76 by 152 pixels. The lower bound of 1e-9 avoids division by zero for an
  // outline without width or height.
  const scale = Math.min(
    (width - 2 * margin) / Math.max((east - west) * narrow, 1e-9),
    (height - 2 * margin) / Math.max(north - south, 1e-9),
  )
  const [middleX, middleY] = [(west + east) / 2, (south + north) / 2]
  // The middle of the box lands in the middle of the picture. Latitude is subtracted, as it grows
  // northwards while y in an SVG grows downwards.
  const point = ([x = 0, y = 0]: Position) =>
    `${(width / 2 + (x - middleX) * narrow * scale).toFixed(1)} ${(height / 2 - (y - middleY) * scale).toFixed(1)}`
  return outlines.map(({ coordinates, crop_id }) => {
    const { fillColor, strokeColor } = CropColors.getFieldColorByCropId(crop_id)
    // Every ring becomes a closed piece of one path, so the even-odd rule in outlinePicture leaves
    // holes unfilled.
    const d = coordinates.map(ring => `M${ring.map(point).join('L')}Z`).join('')
    return { d, fill: `#${fillColor}`, stroke: `#${strokeColor}` }
  })
}

/** A picture of outlines that needs no map service. */
export function outlinePicture(outlines: readonly Outline[], size: string): string {
  const [width, height] = sizeOf(size)
  const paths = outlinePaths(outlines, size).map(
    ({ d, fill, stroke }) => `<path d="${d}" fill="${fill}" stroke="${stroke}"/>`,
  )
  return svgAddress(
    `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="0 0 ${width} ${height}">` +
      `<rect width="100%" height="100%" fill="#e4e2d4"/>` +
      `<g fill-rule="evenodd" fill-opacity="0.7" stroke-width="2" stroke-linejoin="round">${paths.join('')}</g></svg>`,
  )
}

function sizeOf(size: string): [width: number, height: number] {
  // A missing height falls back to 200: "300" gives 300 by 200.
  const [width = 200, height = 200] = size.split('x').map(Number)
  return [width, height]
}

/**
 * Reducing avoids spreading a long border into call arguments, whose number is limited. An empty
 * list gives infinite bounds, which do no harm, as there is then no point to place.
 */
const extent = (values: number[]): [number, number] =>
  values.reduce(([least, most], value) => [Math.min(least, value), Math.max(most, value)], [Infinity, -Infinity])
