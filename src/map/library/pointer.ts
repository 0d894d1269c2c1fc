import { type LatLng, maps } from './maps.ts'

/** The place under the pointer. The map itself tells of no moves over its shapes. */
export function placeUnder(map: google.maps.Map, event: MouseEvent): LatLng | null {
  const bounds = map.getBounds()
  if (!bounds) return null
  const { left, top, width, height } = map.getDiv().getBoundingClientRect()
  const { north, south, east, west } = bounds.toJSON()
  const lat = north + ((event.clientY - top) / height) * (south - north)
  return new maps.LatLng(lat, west + ((event.clientX - left) / width) * (east - west))
}

/** Follows the pointer over the map until the returned function is called. A finger is on it only to move it. */
export function followPointer(map: google.maps.Map, moved: (place: LatLng) => void): () => void {
  const follow = (event: PointerEvent) => {
    const place = event.pointerType === 'touch' ? null : placeUnder(map, event)
    if (place) moved(place)
  }
  const div = map.getDiv()
  div.addEventListener('pointermove', follow, true)
  return () => div.removeEventListener('pointermove', follow, true)
}
