import { type LatLngExpression, type Point, Polyline, type PolylineOptions } from 'leaflet'

/** A sign that is repeated along a line; only arrows that point forward are in use. */
export interface Arrow {
  icon?: { scale?: number; strokeColor?: string; fillColor?: string }
  offset?: string
  repeat?: string
}
type Options = PolylineOptions & { arrows: readonly Arrow[] }

interface Drawn {
  _renderer: { _ctx?: CanvasRenderingContext2D; _drawing?: boolean; _bounds: object; _updatePoly(layer: unknown): void }
  _parts: Point[][]
}

/** Pixels of the map within which one arrow stands at most: passes over a field lie close beside each other. */
const ROOM = 44
/** The line whose arrow stands in a room, until the whole view is drawn anew: a part of it that is must look the same. */
type Rooms = Map<number, object>
/** Each colour has its own, so that a track that lies over others shows where it leads. */
const rooms = new WeakMap<object, Map<string | undefined, Rooms>>()

function roomsOf(view: object, colour: string | undefined): Rooms {
  const colours = rooms.get(view) ?? new Map<string | undefined, Rooms>()
  rooms.set(view, colours)
  const taken = colours.get(colour) ?? new Map<number, object>()
  colours.set(colour, taken)
  return taken
}

/** A line with arrows along it. Leaflet draws none, so they are added to its canvas right after the line. */
export class ArrowLine extends Polyline {
  private readonly arrows: readonly Arrow[]

  constructor(corners: LatLngExpression[][], { arrows, ...options }: Options) {
    super(corners, options)
    this.arrows = arrows
  }

  _updatePath(): void {
    const { _renderer, _parts } = this as unknown as Drawn
    const { _ctx, _drawing, _bounds } = _renderer
    _renderer._updatePoly(this)
    if (!_drawing || !_ctx || !this.arrows.length) return
    const taken = roomsOf(_bounds, this.options.color)
    const mine = new Set<number>()
    const hasRoom = ({ x, y }: Pixel) => {
      const room = Math.floor(x / ROOM) * 100_000 + Math.floor(y / ROOM)
      if (mine.has(room) || (taken.get(room) ?? this) !== this) return false
      taken.set(room, this)
      mine.add(room)
      return true
    }
    for (const arrow of this.arrows) for (const part of _parts) drawArrows(_ctx, part, arrow, this.options, hasRoom)
  }
}

interface Pixel {
  x: number
  y: number
}

function drawArrows(
  ctx: CanvasRenderingContext2D,
  line: readonly Point[],
  { icon = {}, repeat = '0px' }: Arrow,
  { weight = 2, color = '#000' }: PolylineOptions,
  hasRoom: (place: Pixel) => boolean,
): void {
  const spacing = parseFloat(repeat)
  const size = Math.max(4, weight * 2) * (icon.scale ?? 1)
  const arrows = arrowsAlong(line, spacing, hasRoom)
  // most pieces of a track that changes its colour all the time have none
  if (!arrows.length) return
  ctx.globalAlpha = 1
  ctx.fillStyle = icon.fillColor ?? icon.strokeColor ?? color
  ctx.strokeStyle = 'rgb(35 32 27 / 0.7)'
  ctx.lineWidth = 1
  ctx.beginPath()
  for (const [place, dx, dy] of arrows) addArrow(ctx, place, dx * size, dy * size)
  ctx.fill()
  ctx.stroke()
}

/** Where arrows stand, with the line's direction there. */
function arrowsAlong(
  line: readonly Point[],
  spacing: number,
  hasRoom: (place: Pixel) => boolean,
): [place: Pixel, dx: number, dy: number][] {
  const found: [Pixel, number, number][] = []
  // counted from the end, where one always stands
  let left = 0
  for (let i = line.length - 1; i > 0; i--) {
    const [from, to] = [line[i - 1]!, line[i]!]
    const length = from.distanceTo(to)
    for (; left <= length && length > 0; left += spacing) {
      const share = left / length
      const place = { x: to.x + (from.x - to.x) * share, y: to.y + (from.y - to.y) * share }
      if (hasRoom(place)) found.push([place, (to.x - from.x) / length, (to.y - from.y) / length])
      if (!(spacing > 0)) return found
    }
    left -= length
  }
  return found
}

/** Its point is at the place; `dx` and `dy` are the line's direction, as long as the arrow is large. */
function addArrow(ctx: CanvasRenderingContext2D, { x, y }: Pixel, dx: number, dy: number): void {
  ctx.moveTo(x, y)
  ctx.lineTo(x - dx * 1.6 - dy * 0.8, y - dy * 1.6 + dx * 0.8)
  ctx.lineTo(x - dx * 1.6 + dy * 0.8, y - dy * 1.6 - dx * 0.8)
  ctx.closePath()
}
