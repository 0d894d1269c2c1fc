import { type LatLng, maps } from './maps.ts'
import { ownerOf } from './mapOwners.ts'
import { snapReach } from './snapping.ts'

type Path = google.maps.MVCArray<LatLng>

interface Drag {
  path: number
  vertex?: number
  edge?: number
  /** Where the corner came from. It would snap back there until it has once been farther away. */
  home?: LatLng
  /** The map tells where the corner is, so that the pointer need not be followed. */
  isTold?: boolean
}

interface SnapOptions {
  map: google.maps.Map
  /** Of the shape whose corners are moved. */
  paths: () => Path[]
  /** Metres within which a corner snaps to what a mouse points at. */
  threshold: number
  /** Whether a corner may snap to the place; without it, to any. */
  snapsTo?: ((place: LatLng) => boolean) | undefined
  /** Shows the place that a corner would snap to. */
  marker?: google.maps.Marker | undefined
}

/** Corners that are set or moved by hand snap to those of the shapes around. */
export class CornerSnap {
  drag: Drag | null = null
  private readonly options: SnapOptions
  private readonly marker: google.maps.Marker

  constructor(options: SnapOptions) {
    this.options = options
    this.marker = options.marker ?? new maps.Marker({ icon: snapIcon(), clickable: false, zIndex: 2000 })
  }

  /** A corner is held from now on, or an edge that gets one. False where neither was pressed. */
  hold({ vertex, edge, path = 0 }: google.maps.PolyMouseEvent): boolean {
    if (vertex === undefined && edge === undefined) return false
    const home = vertex === undefined ? undefined : this.options.paths()[path]?.getAt(vertex)
    this.drag = { path, ...(vertex === undefined ? { edge: edge! } : { vertex }), ...(home && { home }) }
    return true
  }

  drop(): void {
    this.drag = null
    this.show(null)
  }

  /** Where the held corner snaps to from here. */
  placeOfHeld(position: LatLng): LatLng | null {
    const { drag } = this
    if (!drag) return null
    if (drag.home && maps.geometry.spherical.computeDistanceBetween(drag.home, position) > this.reachAt(position))
      delete drag.home
    const snapped = this.placeAt(position, drag.home)
    this.show(snapped)
    return snapped
  }

  placeAt(position: LatLng, except?: LatLng): LatLng | null {
    const { map, snapsTo } = this.options
    const owner = ownerOf(map)
    if (!owner?.getMeasurementsControl().isSnapEnabled()) return null
    const reach = this.reachAt(position)
    // under a finger there are many corners of the outline itself, which would collapse there
    const own = reach > this.options.threshold ? this.cornersBeside(position) : []
    const found = owner.getSnapPoint(position, reach, except ? [except, ...own] : own)
    return found && (snapsTo?.(found) ?? true) ? found : null
  }

  show(place: LatLng | null): void {
    if (place) this.marker.setPosition(place)
    if (!!place !== !!this.marker.getMap()) this.marker.setMap(place ? this.options.map : null)
  }

  private readonly reachAt = (place: LatLng) => snapReach(this.options.map, place, this.options.threshold)

  /** The shape's corners but for the one that is held, or was dropped here. */
  private cornersBeside(position: LatLng): LatLng[] {
    const { drag } = this
    const paths = this.options.paths().map(path => path.getArray())
    const held = drag?.vertex === undefined ? undefined : paths[drag.path]?.[drag.vertex]
    return paths.flat().filter(corner => !corner.equals(position) && !(held && corner.equals(held)))
  }
}

/** Corners of a finished shape are moved as those of one that is edited. */
export function snapCorners(map: google.maps.Map, shape: google.maps.Polygon | google.maps.Polyline): void {
  const paths = () => ('getPaths' in shape ? shape.getPaths().getArray() : [shape.getPath()])
  const snap = new CornerSnap({ map, paths, threshold: 5 })
  const drop = () => snap.drop()
  shape.addListener('mousedown', (event: google.maps.PolyMouseEvent) => {
    if (!snap.hold(event)) return
    for (const end of ['pointerup', 'pointercancel', 'pointerdown'])
      window.addEventListener(end, drop, { capture: true, once: true })
  })
  shape.set('snapTo', (place: LatLng) => snap.placeOfHeld(place))
}

const snapIcon = (): google.maps.Symbol => ({
  path: maps.SymbolPath.CIRCLE,
  scale: 9,
  strokeColor: '#ffffff',
  strokeWeight: 3,
  fillColor: '#41691c',
  fillOpacity: 0.9,
})
