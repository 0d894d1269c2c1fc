import type { Polyline as AnyLine, Polygon as PolygonLayer } from 'leaflet'
import type { Place } from '../../core/data/geometry/index.ts'
import { AreaLayer } from './areaLayer.ts'
import { ArrowLine, type Arrow } from './arrowLine.ts'
import { Handles } from './handles.ts'
import type { Map as EngineMap } from './map.ts'
import { tellMouse } from './mouse.ts'
import { MVCArray, MVCObject } from './mvc.ts'
import { LatLng, latLng, type LatLngOrPlace } from './positions.ts'
import { dragWhole } from './shapeDrag.ts'

type Path = MVCArray<LatLng>
type PathLike = readonly LatLngOrPlace[] | MVCArray<LatLngOrPlace>
type LineLayer = AnyLine | PolygonLayer
type Options = google.maps.PolygonOptions & google.maps.PolylineOptions

/** What areas and lines have in common: paths that can be watched, and how they are drawn. */
export abstract class Shape extends MVCObject {
  protected layer: LineLayer | null = null
  /** As they were given, until somebody asks for paths to watch or change: most shapes are only looked at. */
  private given: readonly (readonly LatLngOrPlace[])[] | null = [[]]
  private paths: MVCArray<Path> | null = null
  private watched: (() => void)[] = []
  private handles: Handles | null = null
  private stale = false
  private shownOn: EngineMap | null = null

  constructor(options?: Options | null) {
    super()
    if (!options) return
    const { map, paths, path, ...others } = options
    // nobody watches it yet
    Object.assign(this, others)
    this.setOptions({ map, paths, path })
  }

  protected abstract makeLayer(): LineLayer
  abstract get closed(): boolean

  setOptions({ map, paths, path, ...others }: Options): void {
    this.setValues(others)
    if (paths) this.setPaths(paths as readonly LatLngOrPlace[])
    else if (path) this.setPath(path as readonly LatLngOrPlace[])
    // on the map only when all the rest is known
    if (map !== undefined) this.setMap(map)
  }

  getMap(): EngineMap | null {
    return (this.get('map') as EngineMap | undefined) ?? null
  }

  setMap(map: google.maps.Map | EngineMap | null): void {
    if (map !== this.getMap()) this.set('map', map)
  }

  getPaths(): MVCArray<Path> {
    if (this.paths) return this.paths
    this.paths = new MVCArray((this.given?.length ? this.given : [[]]).map(pathOf))
    this.given = null
    this.watchPaths(this.paths)
    return this.paths
  }

  getPath(): Path {
    return this.getPaths().getAt(0)
  }

  setPaths(paths: readonly LatLngOrPlace[] | readonly PathLike[] | MVCArray<Path>): void {
    // paths of the map's own stay the same ones, as others may be watching them
    const isShared = paths instanceof MVCArray && paths.getAt(0) instanceof MVCArray
    const rings = isShared ? [] : ringsOf(paths as readonly LatLngOrPlace[])
    const isPlain = !isShared && rings.every(ring => Array.isArray(ring))
    this.unwatch()
    this.given = isPlain ? rings.map(ring => [...(ring as readonly LatLngOrPlace[])]) : null
    this.paths = isShared ? paths : isPlain ? null : new MVCArray(rings.map(pathOf))
    if (this.paths) this.watchPaths(this.paths)
    this.refresh()
  }

  setPath(path: PathLike): void {
    this.setPaths([path])
  }

  getVisible(): boolean {
    return this.get('visible') !== false
  }

  setVisible(visible: boolean): void {
    this.set('visible', visible)
  }

  getEditable(): boolean {
    return !!this.get('editable')
  }

  setEditable(editable: boolean): void {
    this.set('editable', editable)
  }

  getDraggable(): boolean {
    return !!this.get('draggable')
  }

  setDraggable(draggable: boolean): void {
    this.set('draggable', draggable)
  }

  get zIndexOrder(): number {
    return Number(this.get('zIndex') ?? 0)
  }

  bringToFront(): void {
    this.layer?.bringToFront()
  }

  bringToBack(): void {
    this.layer?.bringToBack()
  }

  /** Shows the shape with these corners, while one of them is being dragged; without any, as its paths are. */
  preview(corners: readonly (readonly google.maps.LatLngLiteral[])[] = this.corners()): void {
    this.layer?.setLatLngs(corners as google.maps.LatLngLiteral[][])
  }

  protected override changed(key: string): void {
    if (key === 'map' || key === 'visible') return this.place()
    if (key === 'zIndex') this.shownOn?.stack(this)
    if (key === 'editable') this.showHandles()
    if (this.layer) this.layer.setStyle(this.style())
  }

  protected style() {
    const value = <T>(key: string, without: T) => (this.get(key) as T | undefined | null) ?? without
    const interactive = value('clickable', true)
    return {
      color: value('strokeColor', '#000000'),
      opacity: value('strokeOpacity', 1),
      weight: value('strokeWeight', 3),
      fillColor: value('fillColor', '#000000'),
      fillOpacity: value('fillOpacity', 0.25),
      fill: this.closed,
      interactive,
      bubblingMouseEvents: false,
    }
  }

  private place(): void {
    const map = this.getVisible() ? this.getMap() : null
    if (map === this.shownOn) return
    this.handles?.remove()
    this.handles = null
    this.layer?.remove()
    this.layer = null
    this.shownOn?.forget(this)
    this.shownOn = map
    if (!map) return
    const layer = this.makeLayer()
    this.layer = layer
    tellMouse(layer, this)
    layer.on('mousedown', down => this.getDraggable() && dragWhole(this, map, down))
    layer.addTo(map.leaflet)
    map.stack(this)
    this.showHandles()
  }

  private showHandles(): void {
    const map = this.getMap()
    const wanted = this.layer && map && this.getEditable()
    if (!wanted) {
      this.handles?.remove()
      this.handles = null
    } else this.handles ??= new Handles(this, map)
  }

  private unwatch(): void {
    for (const stop of this.watched.splice(0)) stop()
  }

  private watchPaths(paths: MVCArray<Path>): void {
    this.unwatch()
    const rings = paths.getArray().map(path => path.watch(() => this.refresh()))
    const whole = paths.watch(() => {
      this.watchPaths(paths)
      this.refresh()
    })
    this.watched = [whole, ...rings]
  }

  /** Several corners change in a row, as when a shape is replaced: it is drawn once. */
  private refresh(): void {
    if (this.stale || !this.layer) return
    this.stale = true
    queueMicrotask(() => {
      this.stale = false
      this.layer?.setLatLngs(this.corners())
      this.handles?.refresh()
    })
  }

  protected corners(): google.maps.LatLngLiteral[][] {
    const rings =
      this.given ??
      this.getPaths()
        .getArray()
        .map(path => path.getArray())
    // a long track is not copied for nothing
    const isPlain = (ring: readonly LatLngOrPlace[]): ring is Place[] => !ring.some(place => place instanceof LatLng)
    return rings.map(ring => (isPlain(ring) ? ring : ring.map(place => latLng(place).toJSON())))
  }
}

export class Polygon extends Shape {
  /** `fillColor` may be a pattern of a canvas, which the map service doesn't know. */
  static readonly takesPatterns = true

  override get closed(): boolean {
    return true
  }

  protected override makeLayer(): LineLayer {
    return new AreaLayer(this.corners(), this.style())
  }
}

export class Polyline extends Shape {
  /** `paths` makes one line of many pieces, which the map service can't. */
  static readonly takesPaths = true

  override get closed(): boolean {
    return false
  }

  protected override makeLayer(): LineLayer {
    return new ArrowLine(this.corners(), { ...this.style(), arrows: (this.get('icons') as Arrow[] | undefined) ?? [] })
  }
}

const ringsOf = (paths: readonly LatLngOrPlace[] | readonly PathLike[] | MVCArray<LatLngOrPlace>): PathLike[] => {
  const list = 'getArray' in paths ? paths.getArray() : paths
  const isRing = (member: unknown) => Array.isArray(member) || member instanceof MVCArray
  return isRing(list[0]) ? (list as PathLike[]) : [list as readonly LatLngOrPlace[]]
}

function pathOf(path: PathLike): Path {
  // a path of the map's own stays the same one, as others may be watching it
  if (path instanceof MVCArray)
    return path.getArray().every(place => place instanceof LatLng) ? (path as Path) : pathOf(path.getArray())
  return new MVCArray(path.map(latLng))
}
