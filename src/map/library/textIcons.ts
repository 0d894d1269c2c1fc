import type { LatLngOrPlace } from '../engine/positions.ts'
import { maps } from './maps.ts'

const escapes: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' }
/** For texts inside markup, of pictures and of info windows alike. */
export const escapeMarkup = (text: string): string => text.replace(/[&<>"']/g, sign => escapes[sign]!)

/** Letters of one width, of which no machine takes those of a typewriter; quotes would end the attribute. */
export const PLATE_FONT = 'ui-monospace, Roboto Mono, Cascadia Mono, Menlo, Consolas, DejaVu Sans Mono, monospace'

/** The markup is encoded: a machine called "Traktor #3" would cut the address short. */
export const svgAddress = (markup: string): string => `data:image/svg+xml;utf-8, ${encodeURIComponent(markup)}`

export interface TextStyle {
  fill?: string
  fillOpacity?: number
}

/** A plate with a text and its unit; `above` hangs it below its point, so that the point stays above it. */
export function textIcon(text: string, unit: string, style: TextStyle = {}, anchorY = -10): google.maps.Icon {
  const width = Math.max(text.length * 8 + 15, 23) + (unit ? 18 : 0)
  const font = `font-family="${PLATE_FONT}" font-weight="600" fill="white"`
  const markup = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="22" viewBox="0 0 ${width} 22">
<rect width="${width}" height="22" fill="${style.fill ?? 'black'}" fill-opacity="${style.fillOpacity || 0.8}"/>
<text x="4" y="16" font-size="14" ${font}>${escapeMarkup(text)}</text>
<text x="${width - 20}" y="16" font-size="12" ${font}>${escapeMarkup(unit)}</text></svg>`
  return { url: svgAddress(markup), anchor: new maps.Point(Math.round(width / 2), anchorY) }
}

/** Puts a text at a place of the map; a marker to update is given the text and the place instead of a new one. */
export function textMarkerFactory(
  text = '',
  unit = 'ha',
  position?: LatLngOrPlace,
  style: TextStyle = { fill: 'red' },
  above = true,
  marker?: google.maps.Marker,
): google.maps.Marker {
  return placed(textIcon(text, unit, style, above ? -10 : 10), position, marker)
}

/** Arguments: size, name, code, square, crop, variety. Nothing is made of empty texts. */
export function fieldLabelMarkerFactory(
  fieldSize: string | number | undefined,
  fieldName: string | undefined,
  fieldCode: string | undefined,
  fieldSquare: string | undefined,
  cropName = '',
  cropVariety = '',
  position?: LatLngOrPlace,
  above = true,
  marker?: google.maps.Marker,
): google.maps.Marker | undefined {
  const lines = [
    { text: fieldName ?? '', size: 14 },
    { text: fieldCode && fieldSquare ? `${fieldCode} ${fieldSquare}` : '', size: 12 },
    { text: fieldSize ? `${fieldSize} ha` : '', size: 14 },
    { text: cropName, size: 12 },
    { text: cropVariety, size: 12 },
  ].filter(line => line.text)
  return lines.length ? placed(linesIcon(lines, above ? -10 : 10), position, marker) : undefined
}

function linesIcon(lines: { text: string; size: number }[], anchorY: number): google.maps.Icon {
  const width = Math.max(23, ...lines.map(({ text }) => lineWidth(text.length * 8)))
  const height = lines.reduce((sum, { size }) => sum + size + 3, 6)
  let baseline = 2
  const texts = lines.map(({ text, size }) => {
    baseline += size
    // letters a little wider than the plate reckons with would run out of a long one
    const squeezed =
      text.length > 20 && size > 12 ? ` textLength="${text.length * 8}" lengthAdjust="spacingAndGlyphs"` : ''
    const line = `<text x="4" y="${baseline}" font-size="${size}"${squeezed}>${escapeMarkup(text)}</text>`
    baseline += 3
    return line
  })
  const markup = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">
<rect width="${width}" height="${height}" rx="3" fill-opacity="0.5"/>
<g fill="white" font-weight="600" font-family="${PLATE_FONT}">${texts.join('')}</g></svg>`
  return { url: svgAddress(markup), anchor: new maps.Point(Math.round(width / 2), anchorY) }
}

/** Eight pixels a letter are more than a long line needs. */
const lineWidth = (letters: number) => letters + (letters < 200 ? 18 : letters < 300 ? 10 : -10)

function placed(
  icon: google.maps.Icon,
  position: LatLngOrPlace | undefined,
  marker?: google.maps.Marker,
): google.maps.Marker {
  if (!marker) return new maps.Marker({ icon, ...(position && { position }) })
  marker.setIcon(icon)
  if (position) marker.setPosition(position)
  return marker
}
