/*
 * Builds a map overlay that stretches an HTML element over geographic bounds. Each draw turns two
 * opposite corners into pixels, and the caller puts the overlay on a map with setMap.
 */
import { type LatLng, maps } from './maps.ts'

/** An element that keeps to a box of the map. `drawn` is called whenever the box has moved or changed its size. */
export function boxOverlay(
  bounds: google.maps.LatLngBounds,
  content: HTMLElement,
  drawn?: (toPixels: (place: LatLng) => google.maps.Point | null) => void,
): google.maps.OverlayView {
  const overlay = new maps.OverlayView()
  overlay.onAdd = () => void overlay.getPanes()?.overlayLayer.append(content)
  overlay.onRemove = () => content.remove()
  overlay.draw = () => {
    const projection = overlay.getProjection() as google.maps.MapCanvasProjection | null
    const southWest = projection?.fromLatLngToDivPixel(bounds.getSouthWest())
    const northEast = projection?.fromLatLngToDivPixel(bounds.getNorthEast())
    if (!projection || !southWest || !northEast) return
    // Pixels grow downwards, so the top comes from the north: with south-west (100, 300) and
    // north-east (180, 250) the box is 80 wide and 50 high.
    Object.assign(content.style, {
      position: 'absolute',
      left: `${southWest.x}px`,
      top: `${northEast.y}px`,
      width: `${northEast.x - southWest.x}px`,
      height: `${southWest.y - northEast.y}px`,
    })
    drawn?.(place => {
      const point = projection.fromLatLngToDivPixel(place)
      return point && new maps.Point(point.x - southWest.x, point.y - northEast.y)
    })
  }
  return overlay
}
