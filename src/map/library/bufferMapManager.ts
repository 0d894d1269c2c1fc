/*
 * Keeps the strips cut from a field, draws them, and draws what remains. Records live in `buffers`
 * by id, each with its stored geometry and its Google shapes. A change of line, width or type goes
 * through redraw, which computes the strip, draws it, and then computes the rest and reports its
 * area. Adding, showing, hiding or removing strips does not renew the rest; the caller does that
 * with renderResultingPolygon. Shapes are registered with the map's owner where there is one, and
 * removed through it.
 */
import type { LineString, Position } from 'geojson'
import { hectares, JstsFieldHelpers, type Land, partsOf } from '../../core/data/geometry/index.ts'
import type { MapObject } from './extensions.ts'
import { GoogleGeoJson, shapesIn } from './googleGeoJson.ts'
import { maps } from './maps.ts'
import { ownerOf } from './mapOwners.ts'

export type BufferType = 'line' | 'shape'
export interface BufferRecord {
  _id?: string
  type: BufferType
  /** Metres. */
  width: number
  active: boolean
  /** The line that a strip follows, to be edited, and as it is stored. */
  gmPolyline?: google.maps.Polyline
  polyline?: LineString
  polygon?: Land | null
  gmPolygon?: google.maps.Polygon[]
}

const NEW = 'new'
/**
 * setOptions leaves unnamed options alone, so this must name the fill and zIndex that `chosen`
 * changes, or a strip could not return to its plain look. The order upwards is 999 plain, 1001
 * chosen, 1200 the rest, 1201 the line.
 */
const plain = { strokeColor: '#5555dd', fillColor: '#444444', zIndex: 999 }
const chosen = { fillColor: '#5555dd', zIndex: 1001 }
const stripLook = {
  ...plain,
  strokeOpacity: 0.8,
  strokeWeight: 2,
  fillOpacity: 0.5,
  draggable: false,
  geodesic: true,
}
const lineLook = {
  strokeColor: '#FF0000',
  strokeOpacity: 1,
  strokeWeight: 2,
  editable: true,
  draggable: true,
  geodesic: true,
  zIndex: 1201,
}
const restLook = { strokeColor: '#EEEEEE', zIndex: 1200 }
const lineChanges = ['set_at', 'insert_at', 'remove_at']

/** Strips that are left out of a field, and the field that remains. The strip being drawn is "new" until it is saved. */
export class BufferMapManager {
  readonly map: google.maps.Map
  readonly fieldPolygon: Land
  buffers: Record<string, BufferRecord> = {}
  activeBufferId = NEW
  resultPolygon: google.maps.Polygon[] | null = null
  bufferClickedCallback: ((id: string) => void) | undefined
  onAreaChanged: ((hectares: number) => void) | undefined

  constructor(
    map: google.maps.Map,
    fieldPolygon: Land,
    bufferClickedCallback?: (id: string) => void,
    onAreaChanged?: (hectares: number) => void,
    type: BufferType = 'line',
  ) {
    this.map = map
    this.fieldPolygon = fieldPolygon
    this.addBuffer(NEW, type === 'shape' ? this.createEmptyShapeBuffer() : this.createEmptyBuffer())
    this.redraw(NEW)
    this.activateBuffer(NEW)
    // Set after the first drawing and activation, so neither handler is called from within the
    // constructor.
    this.bufferClickedCallback = bufferClickedCallback
    this.onAreaChanged = onAreaChanged
  }

  createEmptyBuffer(): BufferRecord {
    return { active: true, type: 'line', width: 5 }
  }

  createEmptyShapeBuffer(): BufferRecord {
    return { active: true, type: 'shape', width: 5 }
  }

  addBuffers(records: readonly (BufferRecord & { _id: string })[]): void {
    for (const record of records) this.addBuffer(record._id, record)
  }

  addBuffer(id: string, record: BufferRecord): void {
    // The shapes of the replaced record must leave the map now, as nothing here would refer to
    // them afterwards.
    if (this.buffers[id]) this.removeBuffer(id)
    // The copy is shallow: new values set here do not reach the caller's record, but the Google
    // shapes are shared.
    this.buffers[id] = { ...record }
  }

  getBuffer(id: string): BufferRecord | undefined {
    return this.buffers[id]
  }

  renderBuffers(): void {
    for (const id of Object.keys(this.buffers)) this.renderBuffer(id)
  }

  renderBuffer(id: string): void {
    const buffer = this.buffers[id]
    if (!buffer?.polygon) return
    this.take(buffer.gmPolygon)
    buffer.gmPolygon = this.draw(buffer.polygon, { ...stripLook, ...(id === this.activeBufferId && chosen) })
    for (const polygon of buffer.gmPolygon) polygon.addListener('click', this.pressing(id))
    // A stored strip gets its editable line at its first drawing; until then updateBuffer leaves
    // its stored polygon as it is. GeoJSON's [lng, lat] is turned into named fields.
    if (buffer.type === 'line' && !buffer.gmPolyline) {
      const path = buffer.polyline?.coordinates.map(([lng = 0, lat = 0]) => ({ lat, lng })) ?? []
      buffer.gmPolyline = new maps.Polyline({ ...lineLook, path })
      ownerOf(this.map)?.registerMapObject(buffer.gmPolyline)
      this.followLine(id, buffer.gmPolyline)
    }
    // A strip switched to 'shape' keeps its line, only hidden, so switching back finds the same
    // path.
    buffer.gmPolyline?.setMap(buffer.type === 'line' && buffer.active ? this.map : null)
    // draw puts polygons on the map at once, so those of an inactive strip are taken off again.
    if (!buffer.active) for (const polygon of buffer.gmPolygon) polygon.setMap(null)
  }

  showBuffer(id: string): void {
    this.switchBuffer(id, true)
  }

  hideBuffer(id: string): void {
    this.switchBuffer(id, false)
  }

  removeBuffer(id: string): void {
    const buffer = this.buffers[id]
    if (!buffer) return
    this.take([...(buffer.gmPolygon ?? []), ...(buffer.gmPolyline ? [buffer.gmPolyline] : [])])
    delete this.buffers[id]
  }

  updateBuffer(id: string): BufferRecord | undefined {
    const buffer = this.buffers[id]
    // A shape strip follows the field's own outline and needs no line. Its width is passed as
    // negative: 5 becomes -5.
    if (buffer?.type === 'shape')
      buffer.polygon = JstsFieldHelpers.getBufferGeoJsonFromFieldShape(this.fieldPolygon, -buffer.width)
    else if (buffer?.gmPolyline) {
      const path = buffer.gmPolyline.getPath()
      buffer.polygon = JstsFieldHelpers.getBufferGeoJsonFromLinePath(path, buffer.width, this.fieldPolygon)
      buffer.polyline = JstsFieldHelpers.getGeoJsonFromPath(path)
    }
    return buffer
  }

  changeBufferWidth(id: string, width: number): void {
    const buffer = this.buffers[id]
    // NaN, infinity or text leaves the strip and its drawing untouched.
    if (!buffer || typeof width !== 'number' || !Number.isFinite(width)) return
    buffer.width = width
    this.redraw(id)
  }

  changeBufferType(id: string, type: BufferType): void {
    const buffer = this.buffers[id]
    if (!buffer || typeof type !== 'string') return
    buffer.type = type
    this.redraw(id)
  }

  createNewBufferFromPolyline(polyline: google.maps.Polyline, width = 5): void {
    // The width of the current new strip goes before the argument: with 8 there and 5 given, the
    // strip gets 8. It has to be read before addBuffer replaces that record.
    const record = { ...this.createEmptyBuffer(), width: this.buffers[NEW]?.width || width, gmPolyline: polyline }
    this.addBuffer(NEW, record)
    this.activeBufferId = NEW
    ownerOf(this.map)?.registerMapObject(polyline)
    polyline.setOptions(lineLook)
    this.followLine(NEW, polyline)
    this.redraw(NEW)
  }

  saveNewBufferAsId(id: string): void {
    const saved = this.buffers[NEW]
    if (!saved) return
    // Deleted by hand, not with removeBuffer: the saved record still uses these shapes, and
    // addBuffer below would take them off the map if it found them under "new".
    delete this.buffers[NEW]
    this.buffers[id] = { ...saved, _id: id }
    this.addBuffer(NEW, this.createEmptyBuffer())
    this.activeBufferId = NEW
    // The line's listeners still name "new"; following it again makes later edits redraw the saved
    // strip.
    if (saved.gmPolyline) this.followLine(id, saved.gmPolyline)
    this.redraw(id)
  }

  activateBuffer(id: string): void {
    this.activeBufferId = id
    for (const [other, { gmPolygon = [] }] of Object.entries(this.buffers))
      for (const polygon of gmPolygon) polygon.setOptions(other === id ? { ...plain, ...chosen } : plain)
    if (!this.buffers[id]) console.error('Nepodařilo se aktivovat buffer')
    this.bufferClickedCallback?.(id)
  }

  /** The field without its active strips. A field with holes has strips of several parts; they are cut out as well. */
  getResultingPolygon(): Land {
    return JstsFieldHelpers.calculateFieldGeometryWithoutBuffers3(this.fieldPolygon, this.buffers)
  }

  renderResultingPolygon(): void {
    // Computed before the old drawing goes, so an error in the calculation leaves that drawing in
    // place.
    const rest = this.getResultingPolygon()
    this.removeResultPolygon()
    this.resultPolygon = this.draw(rest, restLook)
    this.onAreaChanged?.(hectares(rest))
  }

  removeResultPolygon(): void {
    this.take(this.resultPolygon)
    this.resultPolygon = null
  }

  clearMap(): void {
    for (const id of Object.keys(this.buffers)) this.removeBuffer(id)
    this.removeResultPolygon()
  }

  getBufferPolygonCoords(id: string): Position[][] {
    // Rings of all parts in one flat list: two parts, one of them with a hole, give three rings,
    // and the division into parts is lost.
    return partsOf(this.buffers[id]?.polygon).flatMap(({ coordinates }) => coordinates)
  }

  getBufferPolylineCoords(id: string): Position[] {
    return this.buffers[id]?.polyline?.coordinates ?? []
  }

  private redraw(id: string): void {
    // The order matters: renderBuffer draws the polygon that updateBuffer has set, and the rest is
    // cut with the same records.
    this.updateBuffer(id)
    this.renderBuffer(id)
    this.renderResultingPolygon()
  }

  private switchBuffer(id: string, active: boolean): void {
    const buffer = this.buffers[id]
    if (!buffer) return
    buffer.active = active
    const map = active ? this.map : null
    for (const polygon of buffer.gmPolygon ?? []) polygon.setMap(map)
    if (buffer.type === 'line') buffer.gmPolyline?.setMap(map)
  }

  private draw(land: Land, look: object): google.maps.Polygon[] {
    const polygons = shapesIn(GoogleGeoJson(land, { ...look, map: this.map })) as google.maps.Polygon[]
    for (const polygon of polygons) ownerOf(this.map)?.registerMapObject(polygon)
    return polygons
  }

  private take(objects: readonly MapObject[] | null | undefined): void {
    if (!objects?.length) return
    const owner = ownerOf(this.map)
    if (owner) owner.removeObjects(objects)
    else for (const object of objects) object.setMap(null)
  }

  /** Each line is followed once, also when its strip has got another id. */
  private followLine(id: string, line: google.maps.Polyline): void {
    const path = line.getPath()
    // The listeners sit on the path object, so a line that is given another path must be followed
    // again.
    for (const change of lineChanges) maps.event.clearListeners(path, change)
    for (const event of ['dragend', 'click']) maps.event.clearListeners(line, event)
    for (const change of lineChanges) path.addListener(change, () => this.redraw(id))
    line.addListener('dragend', () => this.redraw(id))
    line.addListener('click', this.pressing(id))
  }

  /** A new line may begin on an old one. */
  private pressing(id: string) {
    const owner = ownerOf(this.map)
    // Whether the map takes clicks is asked at each click, not when the listener is made.
    return (event: google.maps.MapMouseEvent) => (owner?.takesClicks ? owner.passClick(event) : this.activateBuffer(id))
  }
}
