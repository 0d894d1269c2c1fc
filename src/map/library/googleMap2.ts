import type { Land, Place } from '../../core/data/geometry/index.ts'
import { polygonsOf } from '../../core/data/geometry/shapes.ts'
import type { LatLngOrPlace } from '../engine/positions.ts'
import type { BaseControl } from './baseControl.ts'
import { CenterControl } from './centerControl.ts'
import { type DrawingEvent, DrawingManager, type DrawingOptions, type DrawnKind } from './drawingManager.ts'
import { element } from './elements.ts'
import { type MapObject, orv_addMapObject } from './extensions.ts'
import { presentEdges } from './freePart.ts'
import { woundPaths } from './googleGeoJson.ts'
import { type LatLng, maps } from './maps.ts'
import { OrvanaMap, type ShowOptions } from './orvanaMap.ts'
import { CENTER_CZ, ZOOM_ALL_CZ } from './mapDefaults.ts'
import { placeUnder } from './pointer.ts'
import { Placing, SIDE_PANEL } from './mapPlacement.ts'
import { Registry } from './objectsOnMap.ts'
import { nearestPlace } from './snapping.ts'
import { OSM_TILES } from '../data/tileServices.ts'

/** A shape's options; `snapable` makes its corners places that editors snap to. */
export type ShapeOptions<Options> = Omit<Options, 'map'> & { snapable?: boolean; map?: unknown }

/** What a page may have switched, as it is on a map that nobody has touched. */
const untouched = {
  draggable: true,
  scrollwheel: true,
  disableDoubleClickZoom: false,
  keyboardShortcuts: true,
  zoomControl: true,
  mapTypeControl: true,
  fullscreenControl: false,
  streetViewControl: false,
  rotateControl: false,
  disableDefaultUI: false,
  clickableIcons: true,
  gestureHandling: 'greedy',
  styles: null,
  scaleControl: true,
  draggableCursor: null,
  draggingCursor: null,
  minZoom: null,
  maxZoom: null,
} satisfies google.maps.MapOptions

/** The one map of the page, what is drawn on it, and the view of it. */
export class GoogleMap2 extends OrvanaMap {
  readonly defaultOptions: google.maps.MapOptions
  readonly map: google.maps.Map
  readonly centerControl: CenterControl
  isShown = true
  /** In the order in which they were made. */
  readonly controls: BaseControl[] = []
  /** Tools that wait for clicks; as long as there is one, shapes hand every click on to the map. */
  private readonly tools = new Set<object>()
  bounds: google.maps.LatLngBounds
  snapablePoints: LatLng[] = []
  private readonly registry = new Registry()
  private readonly placing: Placing
  private readonly floating = new ResizeObserver(() => this.resize())
  private cssClasses: string[] = []
  /** Listeners and controls of the page that is shown; they go with it. */
  private ofPage: (() => void)[] = []

  constructor(container: HTMLElement) {
    super(container)
    this.defaultOptions = {
      controlSize: 32,
      center: CENTER_CZ,
      zoom: ZOOM_ALL_CZ,
      mapTypeId: maps.MapTypeId.HYBRID,
      mapTypeControlOptions: { mapTypeIds: [...Object.values(maps.MapTypeId), 'OSM', 'LPIS'] },
      ...untouched,
    }
    this.map = new maps.Map(container, this.defaultOptions)
    this.bounds = new maps.LatLngBounds()
    const corner = element('div')
    ;(corner as HTMLElement & { index?: number }).index = 1
    this.centerControl = new CenterControl(corner, this, CENTER_CZ)
    this.map.controls[maps.ControlPosition.LEFT_TOP]!.push(corner)
    this.map.mapTypes.set('OSM', osmTiles())
    this.placing = new Placing(container, () => this.resize())
    window.addEventListener('resize', () => {
      if (!this.isShown) return
      this.resize()
      this.updateSnapablePoints()
    })
  }

  get mapObjects(): MapObject[] {
    return this.registry.all()
  }

  setOptions(options: google.maps.MapOptions): void {
    this.map.setOptions(options)
  }

  show(options: ShowOptions = {}): void {
    const { center = CENTER_CZ, zoom = ZOOM_ALL_CZ, cssClass } = options
    if (center) this.setCenter(center)
    if (zoom !== null) this.setZoom(zoom)
    this.placing.show(options)
    if (cssClass) this.addCss(cssClass)
    if (center) this.map.panTo(center)
    this.isShown = true
  }

  /** Takes the map off the page, with the options, controls and listeners that the page gave it. */
  hide(): void {
    for (const undo of this.ofPage.splice(0)) undo()
    while (this.cssClasses.length) this.removeCss()
    this.map.setOptions(untouched)
    this.placing.hide()
    this.isShown = false
  }

  addCss(cssClass: string): void {
    this.cssClasses.push(cssClass)
    this.mapContainer.classList.add(cssClass)
  }

  removeCss(): void {
    const last = this.cssClasses.pop()
    if (last) this.mapContainer.classList.remove(last)
  }

  /** A listener of the map itself that lasts as long as the page. */
  onMap(eventName: string, handler: (...args: never[]) => void): google.maps.MapsEventListener {
    const listener = this.map.addListener(eventName, handler)
    this.ofPage.push(() => listener.remove())
    return listener
  }

  /** Puts an element among the map's own controls until the page is left, or until the returned function is called. */
  addControl(control: HTMLElement, position: google.maps.ControlPosition): () => void {
    const controls = this.map.controls[position]!
    controls.push(control)
    const remove = () => {
      const index = controls.getArray().indexOf(control)
      if (index >= 0) controls.removeAt(index)
    }
    this.ofPage.push(remove)
    return remove
  }

  setFullscreen(on: boolean, buttonId?: string): void {
    this.placing.setFullscreen(on, buttonId)
  }

  /** `pageClass` names the page whose panel it is; on a narrow window the panel lies over the map. */
  setSizeRightMenuOpened(pageClass: string): void {
    document.querySelector(`.${pageClass}`)?.classList.add('menu-right-opened')
    this.placing.setPanels({ right: window.innerWidth < 960 ? 0 : SIDE_PANEL })
  }

  setSizeRightMenuClosed(pageClass: string): void {
    document.querySelector(`.${pageClass}`)?.classList.remove('menu-right-opened')
    this.placing.setPanels({ right: 0 })
  }

  setSizeBottomPanelOpened(pageClass: string, compact = false): void {
    document.querySelector(`.${pageClass}`)?.classList.add('bottom-panel-opened')
    this.placing.setPanels({ bottom: compact ? '50%' : '300px' })
  }

  setSizeBottomPanelClosed(pageClass: string): void {
    document.querySelector(`.${pageClass}`)?.classList.remove('bottom-panel-opened')
    this.placing.setPanels({ bottom: '0px' })
  }

  resize(): void {
    maps.event.trigger(this.map, 'resize')
  }

  getCenter(): Place {
    return this.map.getCenter()?.toJSON() ?? CENTER_CZ
  }

  setCenter(position: LatLngOrPlace): void {
    this.map.setCenter(position)
  }

  getZoom(): number {
    return this.map.getZoom() ?? ZOOM_ALL_CZ
  }

  setZoom(zoom: number): void {
    this.map.setZoom(zoom)
  }

  setCenterCZ(): void {
    this.setCenter(CENTER_CZ)
  }

  setZoomCZ(): void {
    this.setZoom(ZOOM_ALL_CZ)
  }

  /** A small field would fill the window with a few blurred pixels. */
  zoomToField(): void {
    if (this.getZoom() > 18) this.setZoom(18)
  }

  registerMapObject(object: MapObject, countsForBounds = true): void {
    this.registry.add(object, countsForBounds)
  }

  getMapObjects(): MapObject[] {
    return this.registry.all()
  }

  removeObjects(objects: readonly MapObject[]): void {
    this.registry.remove(objects)
  }

  /** Leaves nothing of the page that is left: neither what the controls drew nor what it registered itself. */
  removeAllMapObjects(): void {
    for (const control of [...this.controls].reverse()) control.clear()
    this.registry.remove(this.registry.all())
    this.snapablePoints = []
  }

  extendBounds(position: LatLngOrPlace): void {
    this.bounds.extend(position)
  }

  resetBounds(fromObjects = true): void {
    this.bounds = new maps.LatLngBounds()
    if (fromObjects) this.updateBoundsFromMapObjects()
  }

  updateBoundsFromMapObjects(): void {
    for (const place of this.registry.placesForBounds()) this.bounds.extend(place)
  }

  fitBounds(bounds?: google.maps.LatLngBounds | null, fromObjects = true): void {
    if (bounds) return this.fitBesideCards(bounds)
    if (fromObjects) this.updateBoundsFromMapObjects()
    if (!this.bounds.isEmpty()) return this.fitBesideCards(this.bounds)
    this.setCenterCZ()
    this.setZoomCZ()
  }

  /**
   * Shows the whole of it beside cards and whatever else says that it `covers-map`, also when these grow or close before
   * the view is moved.
   */
  fitBesideCards(bounds: google.maps.LatLngBounds): void {
    maps.event.trigger(this.map, 'fitted')
    const floating = () => [...document.querySelectorAll('.floating-card .v-overlay__content, .covers-map')]
    this.floating.disconnect()
    for (const element of floating()) this.floating.observe(element)
    const boxOf = (element: Element) => element.getBoundingClientRect()
    this.map.fitBounds(
      bounds,
      presentEdges(() => [boxOf(this.mapContainer), ...floating().map(boxOf)]),
    )
  }

  updateSnapablePoints(): void {
    this.snapablePoints = this.registry.snapablePlaces()
  }

  /** The nearest place to snap to, closer than `threshold` metres; those in `except` do not count. */
  getSnapPoint(position: LatLngOrPlace, threshold: number, except?: readonly LatLng[]): LatLng | null {
    return nearestPlace(this.snapablePoints, new maps.LatLng(position), threshold, except)
  }

  setSnapListeners(shape: google.maps.Polygon | google.maps.Polyline): void {
    const paths = 'getPaths' in shape ? shape.getPaths().getArray() : [shape.getPath()]
    for (const path of paths)
      for (const change of ['set_at', 'insert_at', 'remove_at'])
        path.addListener(change, () => this.updateSnapablePoints())
  }

  addPolygon(options: ShapeOptions<google.maps.PolygonOptions>): google.maps.Polygon {
    const polygon = new maps.Polygon({ ...options, map: this.map })
    this.registerMapObject(polygon)
    return polygon
  }

  /** One map polygon also for land of several parts, so that it is coloured, hidden and edited as one. */
  addPolygonFromGeoJson(geoJson: Land, options: ShapeOptions<google.maps.PolygonOptions>): google.maps.Polygon {
    return this.addPolygon({ ...options, paths: woundPaths(polygonsOf(geoJson)) })
  }

  updatePolygon(polygon: google.maps.Polygon, options: google.maps.PolygonOptions): void {
    polygon.setOptions(options)
  }

  removePolygon(polygon: google.maps.Polygon): void {
    this.removeObjects([polygon])
  }

  addPolyline(options: ShapeOptions<google.maps.PolylineOptions>, countsForBounds = true): google.maps.Polyline {
    const polyline = new maps.Polyline({ ...options, map: this.map })
    this.registerMapObject(polyline, countsForBounds)
    return polyline
  }

  removePolyline(polyline: google.maps.Polyline): void {
    this.removeObjects([polyline])
  }

  addMarker(options: google.maps.MarkerOptions = {}): google.maps.Marker {
    const marker = new maps.Marker({ ...options, map: this.map })
    this.registerMapObject(marker, false)
    return marker
  }

  removeMarker(marker: google.maps.Marker): void {
    this.removeObjects([marker])
  }

  createInfoWindow(content: string | Element): google.maps.InfoWindow {
    return new maps.InfoWindow({ content })
  }

  takeClicks(tool: object, on: boolean): void {
    if (on) this.tools.add(tool)
    else this.tools.delete(tool)
  }

  /** Whether an outline is being drawn or changed; the map's page knows. */
  isDrawnOn = (): boolean => false

  get takesClicks(): boolean {
    return this.tools.size > 0
  }

  /**
   * Whether a press on a shape or a pin is meant for what is being drawn. A tool that waits for clicks gets it; without one
   * it has missed a corner, and must not open a window or set the map moving.
   */
  takesPress(event: google.maps.MapMouseEvent): boolean {
    const isAwaited = this.takesClicks
    if (isAwaited) this.passClick(event)
    return isAwaited || this.isDrawnOn()
  }

  /** A shape hands a click on to the map, where a tool waits for it. */
  passClick(event: google.maps.MapMouseEvent): void {
    // a label tells its own place, not where it was clicked
    const latLng = event.domEvent instanceof MouseEvent ? placeUnder(this.map, event.domEvent) : event.latLng
    const { domEvent } = event
    maps.event.trigger(this.map, 'click', { latLng, domEvent, stop: () => event.stop() })
  }

  /** The window of a shape closes when the shape leaves the map. */
  attach(shape: object, window: google.maps.InfoWindow): void {
    orv_addMapObject(shape, { setMap: () => window.close() })
  }

  private readonly keyed = new Map<string, google.maps.MapsEventListener>()

  /** The key stands for one listener: another one under the same key takes its place. */
  addListener(
    key: string,
    object: object,
    eventName: string,
    handler: (event: google.maps.MapMouseEvent, position: LatLng | null) => void,
  ): void {
    this.removeListener(key)
    const listener = maps.event.addListener(object, eventName, (event: google.maps.MapMouseEvent) =>
      handler(event, event.latLng),
    )
    this.keyed.set(key, listener)
  }

  removeListener(key: string): void {
    this.keyed.get(key)?.remove()
    this.keyed.delete(key)
  }

  getDrawingManager(
    modes: DrawnKind[] = ['marker', 'polygon', 'polyline'],
    mode: DrawnKind | null = null,
    onComplete?: (event: DrawingEvent) => void,
    extraOptions: Partial<DrawingOptions> = {},
  ): DrawingManager {
    const manager = new DrawingManager({
      drawingMode: mode,
      drawingControl: true,
      drawingControlOptions: { position: maps.ControlPosition.TOP_CENTER, drawingModes: modes },
      ...extraOptions,
    })
    this.registerMapObject(manager)
    if (onComplete) manager.addListener('overlaycomplete', onComplete)
    return manager
  }
}

function osmTiles(): google.maps.ImageMapType {
  const source = { attribution: '© OpenStreetMap' }
  return new maps.ImageMapType({
    ...source,
    name: 'OSM',
    tileSize: new maps.Size(256, 256),
    maxZoom: 18,
    getTileUrl: ({ x, y }, zoom) => `${OSM_TILES}/${zoom}/${x}/${y}.png`,
  })
}
