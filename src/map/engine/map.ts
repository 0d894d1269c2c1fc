import { Canvas, DomUtil, Map as LeafletMap, type TileLayer } from 'leaflet'
import { t } from '../../platform/data.ts'
import { baseMaps } from './baseMaps.ts'
import { ownButtons } from './buttons.ts'
import { controlCorners } from './controls.ts'
import { event } from './events.ts'
import { mouseEvent, mouseEvents } from './mouse.ts'
import { MVCArray, MVCObject } from './mvc.ts'
import { LatLng, latLng, LatLngBounds, type LatLngOrPlace } from './positions.ts'
import type { Shape } from './shapes.ts'
import { type ImageMapType, tileLayer } from './tiles.ts'
import { projection } from './world.ts'

type Bounds = google.maps.LatLngBounds | google.maps.LatLngBoundsLiteral

/** Pixels left free around what is to be in view whole, and the least that they leave of the map. */
const [MARGIN, LEAST] = [24, 100]
const margins = { left: MARGIN, right: MARGIN, top: MARGIN, bottom: MARGIN }

/** Milliseconds that a notice stays. */
const NOTICE = 6000

/** Base maps by their ids. */
class MapTypes extends MVCObject {
  private readonly told: () => void

  constructor(told: () => void) {
    super()
    this.told = told
  }

  protected override changed(): void {
    this.told()
  }
}

/** The map itself: its view, its pictures and its buttons. */
export class Map extends MVCObject {
  readonly leaflet: LeafletMap
  readonly controls: MVCArray<HTMLElement>[]
  readonly overlayMapTypes = new MVCArray<ImageMapType | null>()
  readonly mapTypes = new MapTypes(() => this.showButtons())
  private readonly div: HTMLElement
  private readonly notice = document.createElement('div')
  private noticed: ReturnType<typeof setTimeout> | undefined
  private offline = false
  private readonly showButtons: () => void
  private base: TileLayer | null = null
  private overlays: (TileLayer | undefined)[] = []
  private shown: (ImageMapType | null)[] = []
  /** Shapes that lie above the others, the highest last. */
  private readonly raised = new Set<Shape>()
  /** No shape has ever lain higher. */
  private highest = 0
  /** The lowest height at which shapes wait for their place. */
  private lowest = Infinity
  /** What was to be in view whole: also when the map gets its size later or changes it, until the view is moved. */
  private wanted: { area: LatLngBounds; padding: google.maps.Padding } | null = null

  constructor(div: HTMLElement, options: google.maps.MapOptions = {}) {
    super()
    this.div = div
    const surface = document.createElement('div')
    surface.className = 'orv-surface'
    div.append(surface)
    this.leaflet = new LeafletMap(surface, {
      zoomControl: false,
      attributionControl: true,
      maxZoom: 21,
      minZoom: 5,
      doubleClickZoom: true,
      renderer: new Canvas({ padding: 0.1, tolerance: 3 }),
      center: [0, 0],
      zoom: 5,
    })
    this.leaflet.attributionControl.setPrefix(false)
    Object.assign(this.leaflet.createPane('drawnPane').style, { zIndex: 450, pointerEvents: 'none' })
    this.leaflet.getPane('drawnPane')!.classList.add('leaflet-zoom-hide')
    // over all pins: what is being changed is held first
    this.leaflet.createPane('gripsPane').style.zIndex = '610'
    this.raiseWindows()
    this.notice.className = 'orv-map-notice'
    this.notice.role = 'status'
    this.notice.hidden = true
    this.controls = controlCorners(div, this.notice)
    this.showButtons = ownButtons(this)
    for (const [id, type] of Object.entries(baseMaps())) this.mapTypes.set(id, type)
    this.overlayMapTypes.watch(() => this.showOverlays())
    this.tellEvents()
    this.setOptions(options)
    new ResizeObserver(() => this.fit()).observe(div)
  }

  setOptions({ center, zoom, mapTypeId, ...others }: google.maps.MapOptions): void {
    this.setValues(others)
    if (center) this.setCenter(center)
    if (typeof zoom === 'number') this.setZoom(zoom)
    if (mapTypeId) this.setMapTypeId(mapTypeId)
    this.applyDragging()
    const { doubleClickZoom, scrollWheelZoom, keyboard } = this.leaflet
    const still = this.get('gestureHandling') === 'none'
    switchTo(doubleClickZoom, !this.get('disableDoubleClickZoom') && !still)
    switchTo(scrollWheelZoom, this.get('scrollwheel') !== false && !still)
    switchTo(keyboard, this.get('keyboardShortcuts') !== false)
    this.leaflet.setMinZoom((this.get('minZoom') as number | null) ?? 5)
    this.leaflet.setMaxZoom((this.get('maxZoom') as number | null) ?? 21)
    const cursor = this.get('draggableCursor') as string | null | undefined
    this.div.style.setProperty('--map-cursor', cursor ?? '')
    this.div.classList.toggle('orv-cursor', !!cursor)
    this.showButtons()
  }

  applyDragging(): void {
    const still = this.get('gestureHandling') === 'none' || this.get('draggable') === false
    switchTo(this.leaflet.dragging, !still)
  }

  getDiv = () => this.div
  getProjection = () => projection

  getCenter(): LatLng {
    const { lat, lng } = this.leaflet.getCenter()
    return new LatLng(lat, lng)
  }

  setCenter(center: LatLngOrPlace): void {
    this.wanted = null
    this.leaflet.setView(latLng(center).toJSON(), this.leaflet.getZoom(), { animate: false })
  }

  getZoom = () => this.leaflet.getZoom()
  setZoom(zoom: number): void {
    // at once: a moving view would lose the centre that is set next
    this.leaflet.setZoom(zoom, { animate: false })
  }

  panTo(place: LatLngOrPlace): void {
    this.leaflet.panTo(latLng(place).toJSON())
  }

  panBy(x: number, y: number): void {
    this.leaflet.panBy([x, y])
  }

  getBounds(): LatLngBounds | undefined {
    if (!this.hasSize()) return undefined
    const bounds = this.leaflet.getBounds()
    return new LatLngBounds(bounds.getSouthWest(), bounds.getNorthEast())
  }

  fitBounds(bounds: Bounds, padding: google.maps.Padding = margins): void {
    const area = new LatLngBounds(bounds)
    if (area.isEmpty()) return
    this.wanted = { area, padding }
    if (!this.hasSize()) return
    const { south, west, north, east } = area.toJSON()
    const corners: [number, number][] = [
      [south, west],
      [north, east],
    ]
    const { left, right, top, bottom } = this.withRoom(padding)
    this.leaflet.fitBounds(corners, {
      paddingTopLeft: [left, top],
      paddingBottomRight: [right, bottom],
      maxZoom: 18,
      animate: false,
    })
    this.wanted = { area, padding }
  }

  getMapTypeId = () => this.get('mapTypeId') as string | undefined

  setMapTypeId(id: string): void {
    const type = this.mapTypes.get(id) as ImageMapType | undefined
    if (id === this.getMapTypeId() && this.base) return
    this.set('mapTypeId', id)
    this.base?.remove()
    this.base = type ? tileLayer(type, 0).addTo(this.leaflet) : null
    this.tellOffline(false)
    this.base?.on('tileerror', () => this.tellOffline(true)).on('tileload', () => this.tellOffline(false))
    this.showButtons()
  }

  /** Puts a shape at its height among the others, together with all that come at the same time. */
  stack(shape: Shape): void {
    const height = shape.zIndexOrder
    this.raised.delete(shape)
    if (height < 0) return shape.bringToBack()
    if (height > 0) this.raised.add(shape)
    shape.bringToFront()
    if (height >= this.highest) {
      this.highest = height
      return
    }
    if (this.lowest === Infinity) queueMicrotask(() => this.arrange())
    this.lowest = Math.min(this.lowest, height)
  }

  forget(shape: Shape): void {
    this.raised.delete(shape)
  }

  private arrange(): void {
    const moved = [...this.raised].filter(shape => shape.zIndexOrder >= this.lowest)
    this.lowest = Infinity
    moved.sort((one, other) => one.zIndexOrder - other.zIndexOrder)
    for (const shape of moved) shape.bringToFront()
  }

  protected override changed(key: string): void {
    if (key === 'mapTypeControlOptions') this.showButtons()
  }

  /** Windows lie over the map's own buttons, so they can't stand among its pictures; they only move with them. */
  private raiseWindows(): void {
    const { leaflet } = this
    const [pictures, windows] = [leaflet.getPane('mapPane')!, leaflet.createPane('windowsPane', leaflet.getContainer())]
    const follow = () => DomUtil.setPosition(windows, DomUtil.getPosition(pictures))
    leaflet.on('move', follow)
    leaflet.on('zoomanim', () => windows.classList.add('leaflet-zoom-anim'))
    leaflet.on('zoomend', () => windows.classList.remove('leaflet-zoom-anim'))
    follow()
  }

  private hasSize(): boolean {
    const { x, y } = this.leaflet.getSize()
    return x > 0 && y > 0
  }

  /** The window, a panel or the page has changed the map's size, or what lies over it. */
  private readonly fit = () => {
    this.leaflet.invalidateSize({ animate: false })
    if (this.wanted) this.fitBounds(this.wanted.area, this.wanted.padding)
  }

  /** A map that has become smaller since may have none left. */
  private withRoom(padding: google.maps.Padding): typeof margins {
    const { x, y } = this.leaflet.getSize()
    const wanted = { ...margins, ...padding }
    const { left, right, top, bottom } = wanted
    return x - left - right < LEAST || y - top - bottom < LEAST ? margins : wanted
  }

  private showOverlays(): void {
    const wanted = this.overlayMapTypes.getArray()
    // one more may be shown than the list still has
    for (let i = 0; i < Math.max(wanted.length, this.shown.length); i++) {
      const type = wanted[i] ?? null
      if (this.shown[i] === type) continue
      this.shown[i] = type
      this.overlays[i]?.remove()
      this.overlays[i] = type ? tileLayer(type, i + 1).addTo(this.leaflet) : undefined
      if (type) tellFailure(this.overlays[i]!, () => event.trigger(type, 'failed'))
    }
    this.shown.length = wanted.length
  }

  /** Said once, and not again before a picture has come: the notice lies over the fields. */
  private tellOffline(failed: boolean): void {
    if (failed === this.offline) return
    this.offline = failed
    this.notice.textContent = t('map.noPicture')
    this.notice.hidden = !failed
    clearTimeout(this.noticed)
    if (failed) this.noticed = setTimeout(() => (this.notice.hidden = true), NOTICE)
  }

  private tellEvents(): void {
    for (const [name, ours] of Object.entries(mouseEvents))
      this.leaflet.on(name as 'click', happened => event.trigger(this, ours, mouseEvent(happened)))
    const tell = (names: string, ...ours: string[]) =>
      this.leaflet.on(names, () => {
        for (const name of ours) event.trigger(this, name)
      })
    tell('dragstart', 'dragstart')
    tell('drag', 'drag')
    tell('dragend', 'dragend')
    tell('move resize', 'bounds_changed', 'center_changed')
    tell('zoomend', 'zoom_changed', 'bounds_changed')
    tell('moveend', 'idle')
    this.leaflet.on('movestart zoomstart', () => (this.wanted = null))
    event.addListener(this, 'resize', this.fit)
  }
}

/** Of a service that is down no picture of a view comes; one that is missing says nothing. Said once, until one comes. */
function tellFailure(tiles: TileLayer, tell: () => void): void {
  let [came, told] = [false, false]
  tiles.on('loading', () => (came = false))
  tiles.on('tileload', () => {
    came = true
    told = false
  })
  tiles.on('load', () => {
    if (came || told) return
    told = true
    tell()
  })
}

function switchTo(handler: { enable(): unknown; disable(): unknown }, on: boolean): void {
  if (on) handler.enable()
  else handler.disable()
}
