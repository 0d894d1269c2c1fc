/*
 * Draws the legends as SVG text of fixed width and the height asked for. A layer gets a smooth bar
 * coloured by `colourOf`, zones and nitrogen get stacked boxes from the shared palette, and
 * `sheet` frames either with a word above and below.
 */
import { t } from '../../platform/data.ts'
import { legendColors } from '../data/legendColors.ts'
import { shownRange } from '../data/shownRange.ts'
import { type Colour, colourOf, WATER } from './colours.ts'

const WIDTH = 76

/** Words above and below the colours say what a farmer looks for. */
const sheet = (height: number, [above, below]: readonly [string, string], colours: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" width="${WIDTH}" height="${height}" font-family="sans-serif" font-size="14" fill="#222">` +
  `<rect width="${WIDTH}" height="${height}" fill="#fff"/>${colours}<g font-weight="bold">` +
  `<text x="10" y="22">${above}</text><text x="10" y="${height - 11}">${below}</text></g></svg>`

/** A bar with the layer's colours and, where there is room, what was measured. */
export function legend(layer: string, height: number): string {
  const [least, most] = shownRange(layer)
  // The bar starts at 32 and leaves 34 below it for the lower word.
  const length = height - 66
  const stops = [0, 0.25, 0.5, 0.75, 1]
  // Offset 0 is the top and takes the greatest value's colour; offset 0.25 takes that of 0.75.
  const colours = stops.map(at => `<stop offset="${at}" stop-color="rgb(${colourOf(layer, 1 - at).join()})"/>`)
  const marks = (height < 200 ? [] : stops).map(at => {
    // adding 0 takes away the sign that rounding leaves before a zero
    const value = (Math.round((most - at * (most - least)) * 100) / 100 + 0).toLocaleString('cs-CZ')
    // At height 420 the bar spans 32 to 386 and the baselines run from 43 to 387, so the outer
    // numbers sit level with its ends.
    return `<text x="40" y="${43 + at * (length - 10)}">${value}</text>`
  })
  return sheet(
    height,
    WATER.has(layer)
      ? [t('satellite.legend.wet'), t('satellite.legend.dry')]
      : [t('satellite.legend.good'), t('satellite.legend.poor')],
    `<defs><linearGradient id="scale" x2="0" y2="1">${colours.join('')}</linearGradient></defs>` +
      `<rect x="10" y="32" width="24" height="${length}" fill="url(#scale)"/>${marks.join('')}`,
  )
}

function steps(colours: readonly Colour[], height: number): string {
  // Five colours at height 420 give boxes 70.8 high.
  const step = (height - 66) / colours.length
  const box = (colour: Colour, i: number) =>
    `<rect x="10" y="${32 + i * step}" width="56" height="${step}" fill="rgb(${colour.join()})" stroke="#8f8776"/>`
  return colours.map(box).join('')
}
/**
 * The palette is copied first, because `reverse` works in place and would also turn round the
 * nitrogen legend and the zone pictures.
 */
export const zonesLegend = (height: number): string =>
  sheet(
    height,
    [t('satellite.legend.good'), t('satellite.legend.poor')],
    steps([...legendColors[5]!].reverse(), height),
  )
/** Poor places get more. */
export const nitrogenLegend = (height: number): string =>
  sheet(height, [t('satellite.legend.more'), t('satellite.legend.less')], steps(legendColors[5]!, height))
