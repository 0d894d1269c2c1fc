/*
 * Shows a polygon filled with diagonal stripes, in one of two ways chosen when it is made. If the
 * Polygon class in use accepts canvas patterns, the stripes are a repeated tile given as its fill
 * colour; otherwise an SVG drawing is laid over the map. Both ways offer the same two calls, show
 * and setMap, so the class itself only keeps the current look and passes it on whole at each
 * change.
 */
import type { LatLngOrPlace } from '../engine/positions.ts'
import { boxOverlay } from './boxOverlay.ts'
import type { MapObject } from './extensions.ts'
import { type LatLng, maps } from './maps.ts'

type Rings = LatLng[][]
interface Look {
  fill: string
  stroke: string
  zIndex: number
  fillOpacity: number
}
/**
 * show always receives the complete look, so an implementation need not remember earlier values.
 */
interface Drawn extends MapObject {
  show(look: Look): void
}

const PITCH = 7
const HATCHING = 0.6

/** A polygon hatched in a colour. The first ring is its border, others are holes. */
export class PolyLineFill {
  readonly id: string
  private readonly look: Look
  private readonly drawn: Drawn

  constructor(
    id: string,
    paths: LatLngOrPlace[][],
    map: google.maps.Map,
    fill = '',
    stroke = '#000',
    zIndex = 1,
    fillOpacity = 1,
  ) {
    this.id = id
    this.look = { fill, stroke, zIndex, fillOpacity }
    // Both ways of drawing work with LatLng objects, while callers may also give plain places.
    const rings = paths.map(ring => ring.map(place => new maps.LatLng(place)))
    this.drawn = 'takesPatterns' in maps.Polygon ? withPattern(rings) : withSvg(id, rings)
    // The look is set before the map, so the polygon does not appear unstyled first.
    this.drawn.show(this.look)
    this.drawn.setMap(map)
  }

  setMap(map: google.maps.Map | null): void {
    this.drawn.setMap(map)
  }

  getFill = (): string => this.look.fill
  setFill = (fill: string): void => this.change({ fill })
  getFillOpacity = (): number => this.look.fillOpacity
  setFillOpacity = (fillOpacity: number): void => this.change({ fillOpacity })
  getZIndex = (): number => this.look.zIndex
  setZIndex = (zIndex: number): void => this.change({ zIndex })

  private change(change: Partial<Look>): void {
    // Object.assign changes the kept look and returns it, so setFill alone still passes on the
    // present height and opacity.
    this.drawn.show(Object.assign(this.look, change))
  }
}

/** Each colour's hatching is made once. */
const patterns = new Map<string, CanvasPattern>()

/**
 * Patterns are shared between polygons by fill and stroke together. The tile's side is 7 × √2 ≈
 * 9.9, rounded to 10, which puts the stripes about 7 pixels apart measured across them.
 */
function hatching(fill: string, stroke: string): CanvasPattern {
  const known = patterns.get(fill + stroke)
  if (known) return known
  // the diagonal of the tile lies along the border
  const side = Math.round(PITCH * Math.SQRT2)
  const tile = document.createElement('canvas')
  tile.width = tile.height = side
  const pencil = tile.getContext('2d')!
  pencil.globalAlpha = HATCHING
  pencil.fillStyle = fill
  pencil.fillRect(0, 0, side, side)
  pencil.globalAlpha = 1
  pencil.strokeStyle = stroke
  pencil.lineWidth = 1.5
  // The middle line runs from corner to corner. The other two only touch the remaining corners,
  // where they supply the half of a stripe that belongs to the neighbouring tile; without them the
  // stripes would have notches. Ends lie a pixel outside so that they are cut off cleanly.
  for (const shift of [-side, 0, side]) {
    pencil.moveTo(shift - 1, side + 1)
    pencil.lineTo(shift + side + 1, -1)
  }
  pencil.stroke()
  const pattern = pencil.createPattern(tile, 'repeat')!
  patterns.set(fill + stroke, pattern)
  return pattern
}

/** Among the other shapes of the map, which draws thousands of them at once. */
function withPattern(paths: Rings): Drawn {
  const polygon = new maps.Polygon({ paths, clickable: false, strokeWeight: 3 })
  return {
    setMap: map => polygon.setMap(map),
    show({ fill, stroke, zIndex, fillOpacity }) {
      // The cast hides a CanvasPattern behind the string type; only a Polygon with takesPatterns
      // gets here. An empty fill gives red hatching with a black border.
      const fillColor = hatching(fill || 'red', stroke) as unknown as string
      polygon.setOptions({ strokeColor: fill || '#000', fillColor, fillOpacity, zIndex })
    },
  }
}

const svgNamespace = 'http://www.w3.org/2000/svg'

/**
 * The namespace is needed: document.createElement would make unknown HTML elements that draw
 * nothing.
 */
function svg(tag: string, values: Record<string, string | number>, ...content: Element[]): SVGElement {
  const made = document.createElementNS(svgNamespace, tag)
  for (const [key, value] of Object.entries(values)) made.setAttribute(key, String(value))
  made.append(...content)
  return made
}

/** For the map service, whose shapes know plain colours only. */
function withSvg(id: string, paths: Rings): Drawn {
  const size = { width: PITCH, height: PITCH }
  // The tile's outline is 28 long and starts along the top, so dashes of 7,7 draw top and bottom
  // and leave out the sides. Turned by 45 degrees, these become the stripes.
  const rect = svg('rect', { id: `rectFill${id}`, ...size, 'stroke-dasharray': '7,7', 'fill-opacity': HATCHING })
  const units = { patternUnits: 'userSpaceOnUse', patternTransform: 'rotate(-45)' }
  const pattern = svg('pattern', { id: `lineFill${id}`, ...units, ...size }, rect)
  // The pattern is found by its id within the whole page, so ids must differ between polygons. The
  // evenodd rule cuts out holes whichever way their rings run.
  const path = svg('path', { fill: `url(#lineFill${id})`, 'fill-rule': 'evenodd', 'stroke-width': 3 })
  const drawing = { width: '100%', height: '100%', preserveAspectRatio: 'xMidYMid meet', overflow: 'visible' }
  const box = document.createElement('div')
  box.className = 'polygon'
  box.append(svg('svg', drawing, svg('defs', {}, pattern), path))
  const bounds = new maps.LatLngBounds()
  // Holes lie within the first ring, so it alone sets the box.
  for (const place of paths[0] ?? []) bounds.extend(place)
  const overlay = boxOverlay(bounds, box, toPixels => path.setAttribute('d', AdjustPoints(paths, toPixels)))
  return {
    setMap: map => overlay.setMap(map),
    show({ fill, stroke, zIndex, fillOpacity }) {
      rect.setAttribute('fill', fill || 'red')
      rect.setAttribute('stroke', stroke)
      path.setAttribute('stroke', fill || '#000')
      path.setAttribute('fill-opacity', String(fillOpacity))
      box.style.zIndex = String(zIndex)
    },
  }
}

/**
 * Corners at (0,0), (7,0) and (7,7) become "M0, 0 7, 0 7, 7z "; pairs after the first are read as
 * lines, and z closes the ring. A place without a pixel position leaves a blank.
 */
function AdjustPoints(paths: Rings, toPixels: (place: LatLng) => google.maps.Point | null): string {
  const rings = paths.map(ring =>
    ring
      .map(toPixels)
      .map(point => (point ? `${point.x}, ${point.y}` : ''))
      .join(' '),
  )
  return rings.map(points => `M${points}z `).join('')
}
