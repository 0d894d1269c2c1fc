/*
 * Offers buttons for drawing a polygon or a line and reports the size of the result through
 * callbacks. A finished shape arrives in the `overlaycomplete` listener, replaces the previous one
 * of its kind and is then followed, so that reshaping it reports again. Finished shapes are also
 * collected in a list, from which they are all taken off the map together.
 */
import { type DrawingEvent, DrawingManager } from './drawingManager.ts'
import { type MapObject, orv_getArea } from './extensions.ts'
import { type LatLng, maps } from './maps.ts'

type Told = (value: number) => void

/**
 * `editable` gives the handles that change a path, and those changes trigger new reports.
 */
const look = { fillColor: '#D70000', strokeColor: '#D70000', strokeWeight: 3, editable: true, zIndex: 2000 }

/** Draws areas and lines to be measured; of each kind the last one stays and can be reshaped. */
export class MeasureDrawingManager {
  readonly map: google.maps.Map
  drawingManager: DrawingManager | null = null
  bufferPolygon: google.maps.Polygon | null = null
  currentPolyline: google.maps.Polyline | null = null
  private shapes: MapObject[] = []

  constructor(map: google.maps.Map, onArea?: Told, onLength?: Told) {
    this.map = map
    this.init(onArea, onLength)
  }

  /** Hectares go to the first callback, metres to the second. */
  init(onArea?: Told, onLength?: Told): void {
    // On a repeated call the old drawing tool leaves the map, so its buttons do not appear twice.
    // Shapes already drawn stay and keep reporting to the callbacks they started with.
    this.drawingManager?.setMap(null)
    this.drawingManager = new DrawingManager({
      drawingMode: null,
      drawingControl: true,
      drawingControlOptions: {
        position: maps.ControlPosition.BOTTOM_CENTER,
        drawingModes: ['polygon', 'polyline'],
      },
      polygonOptions: look,
      polylineOptions: look,
    })
    this.drawingManager.setMap(this.map)
    this.drawingManager.addListener('overlaycomplete', (event: DrawingEvent) => {
      this.shapes.push(event.overlay)
      if (event.type === 'polygon') {
        const polygon = event.overlay as google.maps.Polygon
        // The replaced polygon is hidden at once but stays listed in `shapes` until the next
        // removal.
        this.bufferPolygon?.setMap(null)
        this.bufferPolygon = polygon
        follow(polygon.getPath(), () => onArea?.(orv_getArea(polygon)))
      } else {
        const { spherical } = maps.geometry
        const polyline = event.overlay as google.maps.Polyline
        this.currentPolyline?.setMap(null)
        this.currentPolyline = polyline
        follow(polyline.getPath(), () => onLength?.(spherical.computeLength(polyline.getPath())))
      }
    })
  }

  removeCurrentMeasurements(): void {
    for (const shape of [this.bufferPolygon, this.currentPolyline]) {
      if (!shape) continue
      // The path is an object of its own with its own listeners, so clearing those of the shape
      // alone would leave the ones set by `follow`.
      maps.event.clearInstanceListeners(shape.getPath())
      maps.event.clearInstanceListeners(shape)
    }
    this.bufferPolygon = null
    this.currentPolyline = null
    for (const shape of this.shapes.splice(0)) shape.setMap(null)
  }
}

/**
 * Reports once straight away, because the shape is complete before anyone listens, and then
 * whenever a corner is moved, inserted or removed.
 */
function follow(path: google.maps.MVCArray<LatLng>, tell: () => void): void {
  for (const change of ['set_at', 'insert_at', 'remove_at']) path.addListener(change, tell)
  tell()
}
