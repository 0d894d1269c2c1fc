import { type LatLngExpression, type Point, Polyline, type PolylineOptions } from 'leaflet'

/** A sign that is repeated along a line; only arrows that point forward are in use. */
export interface Arrow {
  icon?: { scale?: number; strokeColor?: string; fillColor?: string }
  offset?: string
  repeat?: string
}
type Options = PolylineOptions & { arrows: readonly Arrow[] }

interface Drawn {
  _renderer: { _ctx?: CanvasRenderingContext2D; _drawing?: boolean; _updatePoly(layer: unknown): void }
  _parts: Point[][]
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
    _renderer._updatePoly(this)
    if (!_renderer._drawing || !_renderer._ctx) return
    for (const arrow of this.arrows) for (const part of _parts) drawArrows(_renderer._ctx, part, arrow, this.options)
  }
}

function drawArrows(
  ctx: CanvasRenderingContext2D,
  line: readonly Point[],
  { icon = {}, repeat = '0px' }: Arrow,
  { weight = 2, color = '#000' }: PolylineOptions,
): void {
  const spacing = parseFloat(repeat)
  const size = Math.max(4, weight * 2) * (icon.scale ?? 1)
  ctx.globalAlpha = 1
  ctx.fillStyle = icon.fillColor ?? icon.strokeColor ?? color
  ctx.strokeStyle = 'rgb(35 32 27 / 0.7)'
  ctx.lineWidth = 1
  const steps = line.slice(1).map((to, i) => ({ from: line[i]!, to, length: line[i]!.distanceTo(to) }))
  // counted from the end, where one always stands
  let left = 0
  for (const { from, to, length } of steps.reverse()) {
    for (; left <= length && length > 0; left += spacing) {
      const share = left / length
      drawArrow(ctx, to.x + (from.x - to.x) * share, to.y + (from.y - to.y) * share, from, to, size)
      if (!(spacing > 0)) return
    }
    left -= length
  }
}

function drawArrow(ctx: CanvasRenderingContext2D, x: number, y: number, from: Point, to: Point, size: number): void {
  ctx.save()
  ctx.translate(x, y)
  ctx.rotate(Math.atan2(to.y - from.y, to.x - from.x))
  ctx.beginPath()
  ctx.moveTo(0, 0)
  ctx.lineTo(-size * 1.6, size * 0.8)
  ctx.lineTo(-size * 1.6, -size * 0.8)
  ctx.closePath()
  ctx.fill()
  ctx.stroke()
  ctx.restore()
}
