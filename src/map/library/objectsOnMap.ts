import { type MapObject, orv_mapObjects } from './extensions.ts'
import type { LatLng } from './maps.ts'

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

  placesForBounds(): LatLng[] {
    return corners(this.objects, (_, counts) => counts)
  }

  /** Corners that the editors snap to. */
  snapablePlaces(): LatLng[] {
    return corners(this.objects, object => valueOf(object, 'snapable') === true)
  }
}

const valueOf = (object: MapObject, key: string): unknown =>
  'get' in object ? (object as unknown as google.maps.MVCObject).get(key) : undefined

/** One list grows, as thousands of small ones would take their time. */
function corners(objects: ReadonlyMap<MapObject, boolean>, isMeant: (object: MapObject, counts: boolean) => boolean) {
  const places: LatLng[] = []
  const add = (path: google.maps.MVCArray<LatLng>) => {
    for (const place of path.getArray()) places.push(place)
  }
  for (const [object, counts] of objects) {
    if (!isMeant(object, counts)) continue
    if ('getPaths' in object) (object as google.maps.Polygon).getPaths().getArray().forEach(add)
    else if ('getPath' in object) add((object as google.maps.Polyline).getPath())
    else if ('getPosition' in object) {
      const position = (object as google.maps.Marker).getPosition()
      if (position) places.push(position)
    }
  }
  return places
}
