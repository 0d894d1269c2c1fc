/*
 * Shifts every corner by the distance between the mouse and where it was pressed, showing a
 * preview on the way and writing the paths only on release.
 */
import type { LeafletMouseEvent } from 'leaflet'
import { event } from './events.ts'
import type { Map as EngineMap } from './map.ts'
import { LatLng } from './positions.ts'
import type { Shape } from './shapes.ts'

/** Moves a whole shape with the mouse until its button is released. */
export function dragWhole(shape: Shape, map: EngineMap, { latlng: start }: LeafletMouseEvent): void {
  const { leaflet } = map
  const paths = shape.getPaths().getArray()
  const corners = paths.map(path => path.getArray().map(place => place.toJSON()))
  let moved: typeof corners | undefined
  leaflet.dragging.disable()
  const move = ({ latlng }: LeafletMouseEvent) => {
    if (!moved) event.trigger(shape, 'dragstart')
    // Measured from the start and applied to the original corners, so rounding doesn't add up from
    // move to move.
    const [north, east] = [latlng.lat - start.lat, latlng.lng - start.lng]
    moved = corners.map(ring => ring.map(({ lat, lng }) => ({ lat: lat + north, lng: lng + east })))
    shape.preview(moved)
    event.trigger(shape, 'drag')
  }
  const release = () => {
    leaflet.off('mousemove', move)
    window.removeEventListener('mouseup', release)
    map.applyDragging()
    // A press without movement triggers neither `dragstart` nor `dragend`, and leaves the paths
    // alone.
    if (!moved) return
    moved.forEach((ring, p) => ring.forEach((place, i) => paths[p]!.setAt(i, new LatLng(place))))
    event.trigger(shape, 'dragend')
  }
  leaflet.on('mousemove', move)
  // On the window, so that a release outside the map ends the drag too.
  window.addEventListener('mouseup', release)
}
