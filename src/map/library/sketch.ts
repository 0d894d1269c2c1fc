import type { Place } from '../../core/data/geometry/index.ts'
import type { DrawnKind } from './drawingManager.ts'
import { type LatLng, maps } from './maps.ts'
import { ownerOf } from './mapOwners.ts'
import { followPointer } from './pointer.ts'
import { snapReach } from './snapping.ts'

const look = { strokeColor: '#ff3428', strokeWeight: 3, fillColor: '#ff3428', fillOpacity: 0.2 }
/** Metres within which a corner takes the place of a neighbour's that a mouse points at. */
const snapDistance = 5

/** A shape while its corners are being clicked together. A double click or a click on the first corner ends it. */
export class Sketch {
  private readonly map: google.maps.Map
  readonly kind: DrawnKind
  private readonly finished: (places: LatLng[]) => void
  private readonly changed: () => void
  private places: LatLng[] = []
  private readonly shape: google.maps.Polygon | google.maps.Polyline
  private readonly start: google.maps.Marker
  private listeners: google.maps.MapsEventListener[] = []
  private stopFollowing = () => {}

  constructor(map: google.maps.Map, kind: DrawnKind, finished: (places: LatLng[]) => void, changed: () => void) {
    this.map = map
    this.kind = kind
    this.finished = finished
    this.changed = changed
    const options = { ...look, map, clickable: false, zIndex: 3000 }
    this.shape = kind === 'polygon' ? new maps.Polygon(options) : new maps.Polyline(options)
    const icon = { path: maps.SymbolPath.CIRCLE, scale: 9, strokeColor: '#ff3428', fillColor: 'white', fillOpacity: 1 }
    this.start = new maps.Marker({ icon, zIndex: 3001 })
    this.goOn()
  }

  /** From now on a click on the map is its next corner. */
  goOn(): void {
    this.rest()
    const { map } = this
    this.listeners = [
      map.addListener('click', ({ latLng }: google.maps.MapMouseEvent) => latLng && this.add(latLng)),
      map.addListener('dblclick', () => this.finish()),
      this.start.addListener('click', () => this.finish()),
    ]
    this.stopFollowing = followPointer(map, place => this.show([...this.places, this.snapped(place)]))
    map.setOptions({ draggableCursor: 'crosshair', disableDoubleClickZoom: true })
  }

  /** Stays as it is, and leaves the clicks to the map. */
  rest(): void {
    this.stopFollowing()
    for (const listener of this.listeners.splice(0)) listener.remove()
    // without the side that has led to the pointer
    this.show(this.places)
    this.map.setOptions({ draggableCursor: null, disableDoubleClickZoom: false })
  }

  get length(): number {
    return this.places.length
  }

  /** Its corners so far. */
  get corners(): Place[] {
    return this.places.map(place => place.toJSON())
  }
  /** Goes on with a shape that was begun before. */
  set corners(corners: readonly Place[]) {
    this.places = corners.map(corner => new maps.LatLng(corner))
    this.update()
  }

  get isComplete(): boolean {
    return this.places.length >= (this.kind === 'polygon' ? 3 : 2)
  }

  undo(): void {
    this.places.pop()
    this.update()
  }

  finish(): void {
    if (!this.isComplete) return
    const places = this.places.splice(0)
    this.update()
    this.finished(places)
  }

  end(): void {
    this.rest()
    this.shape.setMap(null)
    this.start.setMap(null)
  }

  private add(latLng: LatLng): void {
    const place = this.snapped(latLng)
    if (this.kind === 'marker') return this.finished([latLng])
    if (this.places.at(-1)?.equals(place)) return // the second half of a double click
    // where it shares its first corner with a finished shape, that one's grip lies over its start
    if (this.kind === 'polygon' && this.places[0]?.equals(place)) return this.finish()
    this.places.push(place)
    this.update()
  }

  private update(): void {
    this.show(this.places)
    const [first] = this.places
    if (first) this.start.setPosition(first)
    this.start.setMap(first && this.kind === 'polygon' ? this.map : null)
    this.changed()
  }

  private show(places: LatLng[]): void {
    this.shape.setPath(this.places.length ? places : [])
  }

  private snapped(place: LatLng): LatLng {
    const owner = ownerOf(this.map)
    const snaps = owner?.getMeasurementsControl().isSnapEnabled()
    return (snaps && owner?.getSnapPoint(place, snapReach(this.map, place, snapDistance))) || place
  }
}
