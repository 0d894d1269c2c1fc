import type { Place } from '../../core/data/geometry/index.ts'
import { t } from '../../platform/data.ts'
import { feedback } from '../../widgets/offers.ts'
import { element, icon } from './elements.ts'
import { type LatLng, maps } from './maps.ts'
import { ownerOf } from './mapOwners.ts'
import { Sketch } from './sketch.ts'

export type DrawnKind = 'marker' | 'polygon' | 'polyline'
export type DrawnOverlay = google.maps.Marker | google.maps.Polygon | google.maps.Polyline
export interface DrawingEvent {
  type: DrawnKind
  overlay: DrawnOverlay
}
export interface DrawingOptions {
  drawingMode: DrawnKind | null
  drawingControl: boolean
  drawingControlOptions: { position: google.maps.ControlPosition; drawingModes: DrawnKind[] }
  markerOptions?: google.maps.MarkerOptions
  polygonOptions?: google.maps.PolygonOptions
  polylineOptions?: google.maps.PolylineOptions
  /** The shape that is being drawn has another corner, or one less. */
  onCorner?: () => void
}

const titles = { marker: 'map.draw.marker', polygon: 'map.draw.polygon', polyline: 'map.draw.polyline' }

/**
 * The drawing tools among the map's own buttons. A finished shape is told as "overlaycomplete"; the tool stays on for
 * the next one.
 */
export class DrawingManager {
  private readonly options: DrawingOptions
  private map: google.maps.Map | null = null
  private mode: DrawnKind | null
  private sketch: Sketch | null = null
  private control: HTMLElement | null = null

  constructor(options: DrawingOptions) {
    this.options = options
    this.mode = options.drawingMode
  }

  addListener(name: 'overlaycomplete', handler: (event: DrawingEvent) => void): google.maps.MapsEventListener {
    return maps.event.addListener(this, name, handler)
  }

  getMap(): google.maps.Map | null {
    return this.map
  }

  setMap(map: google.maps.Map | null): void {
    this.stop()
    this.removeControl()
    this.map = map
    if (!map) return
    if (this.options.drawingControl) {
      this.control = element('div', { className: 'orv-map-tools' })
      map.controls[this.options.drawingControlOptions.position]!.push(this.control)
    }
    this.setDrawingMode(this.mode)
  }

  getDrawingMode(): DrawnKind | null {
    return this.mode
  }

  /** What is being drawn stays while the map is moved. Another tool ends it first, if it is a shape already. */
  setDrawingMode(mode: DrawnKind | null): void {
    const { map } = this
    if (mode && mode !== this.sketch?.kind) {
      if (this.complete()) this.stop()
      else {
        feedback('map.draw.unfinished')
        mode = this.sketch!.kind
      }
    }
    this.mode = mode
    if (map && mode) {
      if (this.sketch) this.sketch.goOn()
      else
        this.sketch = new Sketch(
          map,
          mode,
          places => this.finish(mode, places),
          () => this.showTools(),
        )
    } else this.sketch?.rest()
    if (map) ownerOf(map)?.takeClicks(this, !!mode)
    this.showTools()
  }

  /** Of the shape that is being drawn. */
  get corners(): Place[] {
    return this.sketch?.corners ?? []
  }
  set corners(corners: readonly Place[]) {
    if (this.sketch) this.sketch.corners = corners
  }

  /** A shape has its first corner and waits for more. */
  get isBegun(): boolean {
    return !!this.sketch?.length
  }

  /** The next click would be the first corner of a shape. */
  get mayBegin(): boolean {
    return !!this.mode && this.mode !== 'marker' && !this.isBegun
  }

  /** Ends the shape that is being drawn, as far as it is one. False while it has too few corners. */
  complete(): boolean {
    if (this.sketch?.isComplete) this.sketch.finish()
    return !this.sketch?.length
  }

  private stop(): void {
    this.sketch?.end()
    this.sketch = null
    if (this.map) ownerOf(this.map)?.takeClicks(this, false)
  }

  private finish(type: DrawnKind, places: LatLng[]): void {
    const { map } = this
    const { markerOptions, polygonOptions, polylineOptions } = this.options
    const overlay =
      type === 'marker'
        ? new maps.Marker({ ...markerOptions, map, position: places[0]! })
        : type === 'polygon'
          ? new maps.Polygon({ ...polygonOptions, map, paths: places })
          : new maps.Polyline({ ...polylineOptions, map, path: places })
    maps.event.trigger(this, 'overlaycomplete', { type, overlay } satisfies DrawingEvent)
  }

  private removeControl(): void {
    const controls = this.map?.controls[this.options.drawingControlOptions.position]
    const index = this.control ? (controls?.getArray().indexOf(this.control) ?? -1) : -1
    if (index >= 0) controls?.removeAt(index)
    this.control = null
  }

  private showTools(): void {
    this.options.onCorner?.()
    const { sketch, mode } = this
    const tool = (name: Parameters<typeof icon>[0], title: string, act: () => void, pressed?: boolean) => {
      const made = element('button', { type: 'button', className: 'orv-map-tool', title, onclick: act }, icon(name))
      made.setAttribute('aria-label', title)
      if (pressed !== undefined) made.setAttribute('aria-pressed', String(pressed))
      return made
    }
    const tools = this.options.drawingControlOptions.drawingModes.map(kind =>
      tool(kind, t(titles[kind]), () => this.setDrawingMode(kind), kind === mode),
    )
    tools.unshift(tool('move', t('map.draw.move'), () => this.setDrawingMode(null), !mode))
    // fingers have no double click, and everybody misses a corner now and then
    if (sketch?.length) tools.push(tool('undo', t('map.draw.undo'), () => sketch.undo()))
    if (sketch?.isComplete) tools.push(tool('done', t('map.draw.done'), () => sketch.finish()))
    this.control?.replaceChildren(...tools)
  }
}
