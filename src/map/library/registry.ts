import { type MapObject, orv_mapObjects } from './extensions.ts'

type Place = google.maps.LatLng

/** Everything that was put on a map, so that a page can take all of it off again. */
export class Registry {
  /** With each object, whether its place moves the view. */
  private readonly objects = new Map<MapObject, boolean>()

  add(object: MapObject, countsForBounds: boolean): void {
    this.objects.set(object, countsForBounds)
  }

  all(): MapObject[] {
    return [...this.objects.keys()]
  }

  remove(objects: readonly MapObject[]): void {
    for (const object of objects) {
      this.objects.delete(object)
      object.setMap(null)
      for (const companion of orv_mapObjects(object)) companion.setMap(null)
    }
  }

  placesForBounds(): Place[] {
    return this.all().flatMap(object => (this.objects.get(object) ? cornersOf(object) : []))
  }

  /** Corners that the editors snap to. */
  snapablePlaces(): Place[] {
    return this.all().flatMap(object => (valueOf(object, 'snapable') === true ? cornersOf(object) : []))
  }
}

const valueOf = (object: MapObject, key: string): unknown =>
  'get' in object ? (object as unknown as google.maps.MVCObject).get(key) : undefined

function cornersOf(object: MapObject): Place[] {
  if ('getPaths' in object) {
    const paths = (object as google.maps.Polygon).getPaths().getArray()
    return paths.flatMap(path => path.getArray())
  }
  if ('getPath' in object) return (object as google.maps.Polyline).getPath().getArray()
  const position = 'getPosition' in object && (object as google.maps.Marker).getPosition()
  return position ? [position] : []
}
