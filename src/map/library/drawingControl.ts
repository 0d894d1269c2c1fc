import { EagriGeometry, type Place } from '../../core/data/geometry/index.ts'
import { BaseControl } from './baseControl.ts'
import { snapCorners } from './cornerSnap.ts'
import type { DrawingEvent, DrawingManager, DrawingOptions, DrawnKind, DrawnOverlay } from './drawingManager.ts'
import { maps } from './maps.ts'

/** A finished drawing, and how the user has called it. */
export interface DrawnObject extends DrawingEvent {
  object_name?: string
  object_type?: string
}

const look = {
  strokeColor: '#009900',
  strokeOpacity: 0.8,
  strokeWeight: 2,
  fillColor: '#8ac926',
  fillOpacity: 0.5,
  draggable: false,
  geodesic: true,
  snapable: true,
  editable: true,
  zIndex: 1000,
}

const isFinger = ({ domEvent }: google.maps.PolyMouseEvent) => (domEvent as PointerEvent).pointerType === 'touch'

/** What the user draws on the map to be saved: fields, objects of his own, and a field worked out from tracks. */
export class DrawingControl extends BaseControl {
  readonly markers = new Map<string, google.maps.Marker>()
  polygon: google.maps.Polygon | null = null
  drawingManager: DrawingManager | null = null
  drawnObjects: DrawnObject[] = []

  renderMarker(key: string, label: string, title: string, position: Place): void {
    this.removeMarker(key)
    this.markers.set(key, this.map.addMarker({ label, title, position }))
  }

  removeMarker(key: string): void {
    const marker = this.markers.get(key)
    if (marker) this.map.removeMarker(marker)
    this.markers.delete(key)
  }

  removeAllMarkers(): void {
    for (const key of [...this.markers.keys()]) this.removeMarker(key)
  }

  renderPolygon(paths: Place[][], onChange?: (polygon: google.maps.Polygon) => void): void {
    this.removePolygon()
    const polygon = this.map.addPolygon({ ...look, paths: EagriGeometry.checkDirection(paths) })
    this.polygon = polygon
    this.joinNeighbours(polygon)
    if (!onChange) return
    for (const path of polygon.getPaths().getArray())
      for (const change of ['set_at', 'insert_at', 'remove_at']) path.addListener(change, () => onChange(polygon))
  }

  removePolygon(): void {
    if (this.polygon) this.map.removePolygon(this.polygon)
    this.polygon = null
  }

  enableDrawing(
    kinds?: DrawnKind[],
    startingKind: DrawnKind | null = null,
    onComplete?: (drawn: DrawnObject) => void,
    options: Partial<DrawingOptions> = {},
  ): void {
    this.disableDrawing()
    const complete = (drawn: DrawingEvent) => {
      this.keep(drawn)
      onComplete?.(drawn)
    }
    this.drawingManager = this.map.getDrawingManager(kinds, startingKind, complete, options)
    this.drawingManager.setMap(this.map.map)
  }

  /** A shape that is finished, now or before its owner came back to it. */
  keep(drawn: DrawnObject): void {
    this.drawnObjects.push(drawn)
    this.map.registerMapObject(drawn.overlay, false)
    this.joinNeighbours(drawn.overlay)
  }

  /** Neighbours are drawn in one go: the next shape begins at the corners of the last one, which snap where they are moved. */
  private joinNeighbours(shape: DrawnOverlay): void {
    if ('getPath' in shape) snapCorners(this.map.map, shape)
    shape.addListener('click', (event: google.maps.PolyMouseEvent) => {
      if (!this.map.takesClicks) return
      const isGrip = event.vertex !== undefined || event.edge !== undefined
      // a finger rests on what it is about to pull
      if (isGrip && isFinger(event) && this.drawingManager?.mayBegin) return
      // a corner is meant exactly, however far from it the finger lies
      if (event.vertex === undefined) this.map.passClick(event)
      else maps.event.trigger(this.map.map, 'click', { latLng: event.latLng })
    })
  }

  /** Shapes that are drawn stay. */
  disableDrawing(): void {
    if (this.drawingManager) this.map.removeObjects([this.drawingManager])
    this.drawingManager = null
  }

  /** Whoever saves has drawn all that he wanted. False while a shape has too few corners. */
  complete = (): boolean => this.drawingManager?.complete() ?? true

  /** What was drawn, or has at least its first corner, would be lost with the page. */
  get holdsWork(): boolean {
    return this.drawnObjects.length > 0 || !!this.drawingManager?.isBegun
  }

  /** Of the shape that is not closed yet. */
  get corners(): Place[] {
    return this.drawingManager?.corners ?? []
  }
  set corners(corners: readonly Place[]) {
    if (this.drawingManager) this.drawingManager.corners = corners
  }

  /** As if it had just been drawn. */
  putPolygon(paths: Place[][]): google.maps.Polygon {
    const overlay = this.map.addPolygon({ ...look, paths })
    this.keep({ type: 'polygon', overlay })
    return overlay
  }

  getDrawnObjects(): DrawnObject[] {
    return this.drawnObjects
  }

  setObjectName(name: string): void {
    for (const drawn of this.drawnObjects) drawn.object_name = name
  }

  setObjectType(type: string): void {
    for (const drawn of this.drawnObjects) drawn.object_type = type
  }

  override clear(): void {
    this.disableDrawing()
    this.removeAllDrawingManagerObjects()
    this.removeAllMarkers()
    this.removePolygon()
  }

  removeAllDrawingManagerObjects(): void {
    this.map.removeObjects(this.drawnObjects.map(({ overlay }) => overlay))
    this.drawnObjects = []
  }
}
