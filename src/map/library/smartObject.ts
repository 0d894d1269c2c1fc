import type { GripEvent } from '../engine/handles.ts'
import type { LatLngOrPlace } from '../engine/positions.ts'
import { CornerSnap } from './cornerSnap.ts'
import { orv_addMapObject } from './extensions.ts'
import { type LatLng, maps } from './maps.ts'
import { ownerOf } from './mapOwners.ts'
import { followPointer, placeUnder } from './pointer.ts'
import { removeCorners, watchVertices } from './vertices.ts'

export type PathLike = LatLngOrPlace[]
export type EditedShape = google.maps.Polygon | google.maps.Polyline

export interface EditorOptions<Shape extends EditedShape = EditedShape> {
  map: google.maps.Map
  /** The outline to reshape; without one a new shape is drawn by clicks. */
  path?: PathLike | PathLike[]
  /** Shows the place that a corner would snap to. */
  marker?: google.maps.Marker
  /** Metres within which a corner snaps to what a mouse points at. */
  threshold?: number
  /** Whether a corner may snap to the place; without it, to any. */
  snapsTo?: (place: LatLng) => boolean
  polystyle?: object
  onEnabled?: () => void
  onDisabled?: () => void
  onChange?: (shape: Shape) => void
  /** Called with how the shape would look while a corner or an edge is dragged. */
  onVertexDrag?: (preview: Shape) => void
  hideLabel?: boolean
}

/** What makes an editor one of areas or of lines. */
export interface EditorKind<Shape extends EditedShape> {
  createMapObject(options: object): Shape
  /** The shape joins those that its map keeps. */
  register?(shape: Shape): void
  unregister?(shape: Shape): void
  pathsOf(shape: Shape): google.maps.MVCArray<LatLng>[]
  setPaths(shape: Shape, paths: PathLike | PathLike[]): void
  updateMeasurementMarker?(shape: Shape | null): void
}

/** Reshapes or draws one shape on the map; its corners snap to those of the shapes around it. */
export class SmartObject<Shape extends EditedShape> {
  private readonly options: EditorOptions<Shape>
  private readonly kind: EditorKind<Shape>
  private readonly snap: CornerSnap
  private path?: PathLike | PathLike[]
  private shape: Shape | null = null
  private drawing = false
  private listeners: google.maps.MapsEventListener[] = []
  private clicks: google.maps.MapsEventListener[] = []
  private stopWatching: () => void = () => undefined

  constructor(options: EditorOptions<Shape>, kind: EditorKind<Shape>) {
    this.options = options
    this.kind = kind
    this.path = options.path
    const { map, marker, snapsTo, threshold = 20 } = options
    const paths = () => (this.shape ? kind.pathsOf(this.shape) : [])
    this.snap = new CornerSnap({ map, marker, snapsTo, threshold, paths })
  }

  enable(): void {
    if (this.drawing) this.disable()
    this.drawing = true
    const { map, polystyle } = this.options
    const shape = this.kind.createMapObject({
      ...polystyle,
      editable: true,
      geodesic: true,
      map,
      zIndex: 5,
      snapable: true,
      // where the map can, the corner jumps there while it is still held
      snapTo: (place: LatLng) => {
        if (this.snap.drag) this.snap.drag.isTold = true
        return this.snap.placeOfHeld(place)
      },
    })
    if (this.path) this.kind.setPaths(shape, this.path)
    this.shape = shape
    this.kind.register?.(shape)
    // who clears the map ends the editing too, with its label
    orv_addMapObject(shape, { setMap: () => this.disable() })
    this.updateMeasurementMarker()
    this.listen(shape)
    if (!this.path) this.focus()
    this.options.onEnabled?.()
  }

  disable(): void {
    if (!this.drawing) return
    this.kind.updateMeasurementMarker?.(null)
    this.drawing = false
    this.blur()
    this.stopFollowing()
    this.stopWatching()
    for (const listener of this.listeners.splice(0)) listener.remove()
    if (this.shape) {
      this.shape.setMap(null)
      this.kind.unregister?.(this.shape)
    }
    this.options.onDisabled?.()
  }

  setMap(map: google.maps.Map | null): void {
    if (!map) return this.disable()
    this.shape?.setMap(map)
    this.enable()
  }

  /** Clicks on the map add no more corners; those that are there can still be moved. */
  blur(): void {
    if (!this.clicks.length) return
    ownerOf(this.options.map)?.takeClicks(this, false)
    for (const listener of this.clicks.splice(0)) listener.remove()
    this.snap.show(null)
    this.options.map.setOptions({ draggableCursor: null, disableDoubleClickZoom: false })
  }

  focus(): void {
    const { shape } = this
    if (!shape || this.clicks.length) return
    const add = ({ latLng, vertex, edge }: google.maps.PolyMouseEvent) => {
      if (latLng && vertex === undefined && edge === undefined) this.addVertex(latLng)
    }
    // the shape lies over the map, and its next corner may lie inside it
    this.clicks = [this.options.map, shape].map(target => target.addListener('click', add))
    const stop = followPointer(this.options.map, place => !this.snap.drag && this.snap.show(this.snap.placeAt(place)))
    this.clicks.push({ remove: stop })
    ownerOf(this.options.map)?.takeClicks(this, true)
    this.options.map.setOptions({ draggableCursor: 'crosshair', disableDoubleClickZoom: true })
  }

  setPath(path: PathLike | PathLike[]): void {
    this.path = path
    if (!this.shape) return
    this.kind.setPaths(this.shape, path)
    this.followPaths(this.shape)
  }

  poly(): Shape | null {
    return this.shape
  }

  polygon(): Shape | null {
    return this.shape
  }

  polyline(): Shape | null {
    return this.shape
  }

  enabled(): boolean {
    return this.drawing
  }

  updateMeasurementMarker(): void {
    this.kind.updateMeasurementMarker?.(this.shape)
  }

  hideLabel(hidden: boolean): void {
    this.options.hideLabel = hidden
    if (this.drawing) this.updateMeasurementMarker()
  }

  /** One more ring of the shape, such as a hole. */
  addPath(path: PathLike): void {
    if (!this.shape || !('getPaths' in this.shape)) return
    this.shape.getPaths().push(new maps.MVCArray(path.map(place => new maps.LatLng(place))))
    this.followPaths(this.shape)
    this.changed()
  }

  private addVertex(latLng: LatLng): void {
    const path = this.shape && this.kind.pathsOf(this.shape)[0]
    path?.push(this.snap.placeAt(latLng) ?? latLng)
  }

  private changed(): void {
    if (!this.shape) return
    this.options.onChange?.(this.shape)
    this.updateMeasurementMarker()
  }

  private listen(shape: Shape): void {
    this.followPaths(shape)
    const pass = (event: google.maps.PolyMouseEvent) => {
      // the shape takes clicks only while it grows by them; a line that cuts it may bend inside it, or start at a corner
      const owner = ownerOf(this.options.map)
      const isGrip = event.vertex !== undefined || event.edge !== undefined
      if (!this.clicks.length && (!isGrip || owner?.takesClicks)) owner?.passClick(event)
    }
    this.listeners = [
      shape.addListener('click', pass),
      shape.addListener('rightclick', (event: GripEvent) => this.removeVertex(event)),
      shape.addListener('reshape', (paths: LatLng[][]) => this.tellPreview(paths)),
      shape.addListener('mousedown', (event: google.maps.PolyMouseEvent) => this.startFollowing(event)),
    ]
  }

  private followPaths(shape: Shape): void {
    this.stopWatching()
    // only what was moved by hand snaps: corners that are added come in their place already
    const snap = (dropped: LatLng, previous?: LatLng) => {
      const { drag } = this.snap
      return drag || previous ? this.snap.placeAt(dropped, drag ? drag.home : previous) : null
    }
    this.stopWatching = watchVertices(this.kind.pathsOf(shape), snap, () => {
      this.stopFollowing()
      this.changed()
    })
  }

  private removeVertex(event: GripEvent): void {
    if (!this.shape || !removeCorners(this.kind.pathsOf(this.shape), event)) return
    // the finger is still there, and may tremble
    this.stopFollowing()
    this.changed()
  }

  /** While a corner is dragged the map tells nothing, so the pointer itself is followed. */
  private startFollowing(event: google.maps.PolyMouseEvent): void {
    if (!this.snap.hold(event)) return
    window.addEventListener('pointermove', this.follow, true)
    // the map drops the corner a moment later, and only then the drag is over
    window.addEventListener('pointerup', this.release, true)
    window.addEventListener('pointercancel', this.giveUp, true)
    window.addEventListener('pointerdown', this.giveUp, true)
  }

  private readonly release = () => void setTimeout(() => this.stopFollowing(), 50)

  /** The phone has taken the finger away: what was told of the held corner no longer holds. */
  private readonly giveUp = () => {
    this.stopFollowing()
    this.changed()
  }

  private stopFollowing(): void {
    this.snap.drop()
    window.removeEventListener('pointermove', this.follow, true)
    window.removeEventListener('pointerup', this.release, true)
    window.removeEventListener('pointercancel', this.giveUp, true)
    window.removeEventListener('pointerdown', this.giveUp, true)
  }

  private readonly follow = (event: PointerEvent) => {
    const { shape } = this
    const { drag } = this.snap
    const position = drag && !drag.isTold && placeUnder(this.options.map, event)
    if (!position || !shape) return
    const place = this.snap.placeOfHeld(position) ?? position
    const paths = this.kind.pathsOf(shape).map(path => [...path.getArray()])
    if (drag.vertex !== undefined) paths[drag.path]?.splice(drag.vertex, 1, place)
    else paths[drag.path]?.splice(drag.edge! + 1, 0, place)
    this.tellPreview(paths)
  }

  /** What the shape would be with the held corner where it is now. */
  private tellPreview(paths: LatLng[][]): void {
    const preview = this.kind.createMapObject({ ...this.options.polystyle })
    this.kind.setPaths(preview, paths)
    this.kind.updateMeasurementMarker?.(preview)
    this.options.onVertexDrag?.(preview)
  }
}
