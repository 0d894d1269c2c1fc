import { boxOverlay } from './boxOverlay.ts'
import { maps } from './maps.ts'

const svgNamespace = 'http://www.w3.org/2000/svg'

function svg(tag: string, values: Record<string, string | number>, ...content: Element[]): SVGElement {
  const made = document.createElementNS(svgNamespace, tag)
  for (const [key, value] of Object.entries(values)) made.setAttribute(key, String(value))
  made.append(...content)
  return made
}

/** A polygon hatched in a colour, for land that lies under other shapes. The first ring is its border, others are holes. */
export class PolyLineFill {
  readonly id: string
  private readonly paths: google.maps.LatLng[][]
  private readonly overlay: google.maps.OverlayView
  private readonly box = document.createElement('div')
  private readonly rect: SVGElement
  private readonly path: SVGElement
  private values: { fill: string; zIndex: number; fillOpacity: number }

  constructor(
    id: string,
    paths: (google.maps.LatLng | google.maps.LatLngLiteral)[][],
    map: google.maps.Map,
    fill = '',
    stroke = '#000',
    zIndex = 1,
    fillOpacity = 1,
  ) {
    this.id = id
    this.paths = paths.map(ring => ring.map(place => new maps.LatLng(place)))
    this.values = { fill, zIndex, fillOpacity }
    this.rect = svg('rect', { id: `rectFill${id}`, width: 7, height: 7, stroke, 'stroke-dasharray': '7,7' })
    this.rect.setAttribute('fill-opacity', '0.6')
    const units = { patternUnits: 'userSpaceOnUse', patternTransform: 'rotate(-45)' }
    const pattern = svg('pattern', { id: `lineFill${id}`, ...units, width: 7, height: 7 }, this.rect)
    this.path = svg('path', { fill: `url(#lineFill${id})`, 'fill-rule': 'evenodd', 'stroke-width': 3 })
    const drawing = { width: '100%', height: '100%', preserveAspectRatio: 'xMidYMid meet', overflow: 'visible' }
    this.box.className = 'polygon'
    this.box.append(svg('svg', drawing, svg('defs', {}, pattern), this.path))
    this.setFill(fill)
    this.setFillOpacity(fillOpacity)
    this.setZIndex(zIndex)
    const bounds = new maps.LatLngBounds()
    for (const place of this.paths[0] ?? []) bounds.extend(place)
    this.overlay = boxOverlay(bounds, this.box, toPixels => this.path.setAttribute('d', this.AdjustPoints(toPixels)))
    this.overlay.setMap(map)
  }

  setMap(map: google.maps.Map | null): void {
    this.overlay.setMap(map)
  }

  getFill(): string {
    return this.values.fill
  }

  setFill(fill: string): void {
    this.values.fill = fill
    this.rect.setAttribute('fill', fill || 'red')
    this.path.setAttribute('stroke', fill || '#000')
  }

  getFillOpacity(): number {
    return this.values.fillOpacity
  }

  setFillOpacity(fillOpacity: number): void {
    this.values.fillOpacity = fillOpacity
    this.path.setAttribute('fill-opacity', String(fillOpacity))
  }

  getZIndex(): number {
    return this.values.zIndex
  }

  setZIndex(zIndex: number): void {
    this.values.zIndex = zIndex
    this.box.style.zIndex = String(zIndex)
  }

  private AdjustPoints(toPixels: (place: google.maps.LatLng) => google.maps.Point | null): string {
    const rings = this.paths.map(ring =>
      ring
        .map(toPixels)
        .map(point => (point ? `${point.x}, ${point.y}` : ''))
        .join(' '),
    )
    return rings.map(points => `M${points}z `).join('')
  }
}
