/*
 * Draws the user's points, lines and polygons with an information window each, and lets one of
 * them be edited at a time. addCustomObject returns a function that starts a change; from then on
 * the shape's listeners note in `editedObjectData` what was moved, and getEditedCustomObject
 * writes it into the record. stopEditing ends the change and puts back the stored geometry if the
 * shape is still among `customObjects`. Whoever keeps the new geometry must therefore take it, or
 * remove the shape, before stopping.
 */
import type { LineString, Point, Polygon, Position } from 'geojson'
import { type Place, TurfHelpers } from '../../core/data/geometry/index.ts'
import { toLocaleFixed } from '../../core/data/numbers.ts'
import { BaseControl } from './baseControl.ts'
import { snapCorners } from './cornerSnap.ts'
import { dotIcon, ringIcon } from './dotIcon.ts'
import { button, element } from './elements.ts'
import { GoogleGeoJson, type MapShape } from './googleGeoJson.ts'
import { type LatLng, maps } from './maps.ts'

export interface CustomObject {
  _id?: string
  name?: string
  custom_object_type_id?: string
  type?: { name?: string } | null
  polygon: Point | LineString | Polygon
  /** The same positions: one for a point, a list for a line, rings for a polygon. */
  geometry?: Place[] | Place[][]
}

const line = {
  strokeColor: '#6991fd',
  strokeOpacity: 0.8,
  strokeWeight: 3,
  draggable: false,
  geodesic: true,
  zIndex: 3,
}
const COLOUR = '#3C6BFE'
const lookOf = {
  Polygon: () => ({ ...line, fillColor: '#6991fd', fillOpacity: 0.5, snapable: true }),
  LineString: () => line,
  Point: () => ({ icon: dotIcon(COLOUR) }),
}

/** The user's own objects on the map, and the change of one of them at a time. */
export class CustomObjectsControl extends BaseControl {
  customObjects: MapShape[] = []
  editedObject: MapShape | null = null
  editedCustomObject: CustomObject | null = null
  /** The place or path that the user has changed last. */
  editedObjectData: LatLng | google.maps.MVCArray<LatLng> | null = null
  /** Told of each change of its shape. */
  onShape: (() => void) | null = null
  private editing: google.maps.MapsEventListener[] = []
  private stored: Pick<CustomObject, 'polygon' | 'geometry'> | null = null

  /** Who is given neither handler may look only. What comes back begins a change, with another shape if one is given. */
  addCustomObject(
    record: CustomObject,
    onEdit?: (record: CustomObject) => void,
    onRemove?: (remove: () => void) => void,
  ): ((polygon?: CustomObject['polygon']) => void) | undefined {
    const shape = this.draw(record)
    // Made empty because the buttons in its content need `edit` and `remove`, which themselves
    // close this window.
    const window = this.map.createInfoWindow('')
    const edit =
      onEdit &&
      ((polygon?: CustomObject['polygon']) => {
        window.close()
        // The handler hears of it before startEditing, so the record still has its old geometry
        // then, even if another polygon was given.
        onEdit(record)
        this.startEditing(shape, record, polygon)
      })
    const remove = () => {
      window.close()
      this.remove(shape)
    }
    // The extra arrow function keeps whatever the button may pass to its handler from being taken
    // for a polygon.
    window.setContent(contentOf(record, edit && (() => edit()), onRemove && (() => onRemove(remove))))
    this.map.attach(shape, window)
    shape.addListener('click', (event: google.maps.MapMouseEvent) => {
      // While any object is edited no window opens, so a second change cannot be started from one.
      if (this.map.takesPress(event) || this.editedObject || !event.latLng) return
      window.setPosition(event.latLng)
      window.open({ map: this.map.map })
    })
    return edit
  }

  /** What is on its way stays as it is. */
  hold(held: boolean): void {
    setEditable(this.editedObject, !held)
  }

  /** The edited record with the shape that it has on the map now. */
  getEditedCustomObject(): CustomObject | null {
    const record = this.editedCustomObject
    const data = this.editedObjectData
    // With nothing moved yet the record goes back as it is, including a polygon that was given at
    // the start.
    if (!record || !data) return record
    // Only a path has getArray; a moved marker leaves a single LatLng.
    if (!('getArray' in data)) {
      record.polygon = { type: 'Point', coordinates: [data.lng(), data.lat()] }
      record.geometry = [data.toJSON()]
      return record
    }
    const places = data.getArray().map(place => place.toJSON())
    if (record.polygon.type === 'LineString') {
      record.polygon = { type: 'LineString', coordinates: places.map(positionOf) }
      record.geometry = places
      return record
    }
    const [first, last] = [places[0], places.at(-1)]
    // A Google path does not repeat its first corner, but a GeoJSON ring must end where it begins:
    // three corners become four positions. A ring that is already closed gets nothing more.
    if (first && last && (first.lat !== last.lat || first.lng !== last.lng)) places.push({ ...first })
    record.polygon = { type: 'Polygon', coordinates: [places.map(positionOf)] }
    record.geometry = [places]
    return record
  }

  stopEditing(): void {
    const { editedObject: shape, editedCustomObject: record } = this
    // splice(0) empties the list and returns what was in it, so a second call finds no listeners.
    for (const listener of this.editing.splice(0)) listener.remove()
    setEditable(shape, false)
    this.editedObject = null
    this.editedCustomObject = null
    this.editedObjectData = null
    // what was not saved goes back to where it is stored
    if (shape && record && this.stored && this.customObjects.includes(shape)) {
      // Assigned into the same object, because the window's handlers hold this very record. A
      // shape that was removed before does not come here, and its record keeps the changes.
      Object.assign(record, this.stored)
      restore(shape, record)
    }
    this.stored = null
  }

  removeEditedCustomObject(): void {
    // Only takes the shape away; the change itself lasts until stopEditing.
    if (this.editedObject) this.remove(this.editedObject)
  }

  /** One of the objects, or what was drawn to become one. */
  remove(shape: MapShape): void {
    this.map.removeObjects([shape])
    this.customObjects = this.customObjects.filter(other => other !== shape)
  }

  removeAll(): void {
    // Has to come first: with the shape still listed, the unsaved record gets its stored geometry
    // back.
    this.stopEditing()
    this.map.removeObjects(this.customObjects)
    this.customObjects = []
  }

  override clear(): void {
    this.removeAll()
  }

  getBounds({ polygon }: CustomObject): google.maps.LatLngBounds {
    const bounds = new maps.LatLngBounds()
    const { type, coordinates } = polygon
    // Brings the three kinds to one list of positions: a point is wrapped, and the rings of a
    // polygon are joined, so five and four positions give nine.
    const positions = type === 'Point' ? [coordinates] : type === 'LineString' ? coordinates : coordinates.flat()
    for (const [lng = 0, lat = 0] of positions) bounds.extend({ lat, lng })
    return bounds
  }

  private draw(record: CustomObject): MapShape {
    const options = { ...lookOf[record.polygon.type](), map: this.map.map }
    const shape = GoogleGeoJson(record.polygon, options) as MapShape
    this.map.registerMapObject(shape, false)
    // Markers have no getPath, so only lines and polygons get snapping corners.
    if ('getPath' in shape) snapCorners(this.map.map, shape)
    this.customObjects.push(shape)
    return shape
  }

  private changed(data: LatLng | google.maps.MVCArray<LatLng> | null): void {
    this.editedObjectData = data
    this.onShape?.()
  }

  private startEditing(shape: MapShape, record: CustomObject, polygon?: CustomObject['polygon']): void {
    // Ends the change of another object first, which also resets that one.
    this.stopEditing()
    this.editedObject = shape
    this.editedCustomObject = record
    // References are enough, since getEditedCustomObject assigns new geometry and leaves the old
    // objects unchanged.
    this.stored = { polygon: record.polygon, geometry: record.geometry }
    // Must come before the listeners below: restore gives the shape other path objects, and
    // listeners on the earlier ones would hear nothing.
    if (polygon) restore(shape, Object.assign(record, { polygon }))
    setEditable(shape, true)
    if ('getPosition' in shape) {
      this.editing = [shape.addListener('dragend', () => this.changed(shape.getPosition() ?? null))]
      return
    }
    const paths = 'getPaths' in shape ? shape.getPaths().getArray() : [shape.getPath()]
    this.editing = paths.flatMap(path =>
      ['set_at', 'insert_at', 'remove_at'].map(change => path.addListener(change, () => this.changed(path))),
    )
  }
}

const positionOf = ({ lat, lng }: Place): Position => [lng, lat]

function setEditable(shape: MapShape | null, on: boolean): void {
  if (!shape) return
  if ('getPosition' in shape) shape.setOptions({ draggable: on, icon: on ? ringIcon(COLOUR) : dotIcon(COLOUR) })
  else shape.setEditable(on)
}

function restore(shape: MapShape, { polygon }: CustomObject): void {
  // This shape is on no map; it only turns GeoJSON into the positions or paths that the visible
  // one takes over.
  const stored = GoogleGeoJson(polygon) as MapShape
  if ('getPosition' in shape) shape.setPosition((stored as google.maps.Marker).getPosition())
  else if ('getPaths' in shape) shape.setPaths((stored as google.maps.Polygon).getPaths())
  else shape.setPath((stored as google.maps.Polyline).getPath())
}

function contentOf({ name, type, polygon }: CustomObject, edit?: () => void, remove?: () => void): HTMLElement {
  const area = polygon.type === 'Polygon' && TurfHelpers.area(polygon)
  // For other kinds both stay undefined and the line below is left out. [15.75, 49.6] is shown as
  // "49.6N, 15.75E".
  const [lng, lat] = polygon.type === 'Point' ? polygon.coordinates : []
  return element(
    'div',
    { className: 'orv-map-window' },
    element('h3', {}, name, type?.name && element('small', {}, ` (${type.name})`)),
    area ? element('p', {}, `${toLocaleFixed(area, 2)} ha`) : null,
    polygon.type === 'Point' && element('p', {}, `Souřadnice: ${lat}N, ${lng}E`),
    edit && button('Upravit vlastní objekt', edit),
    remove && button('Smazat vlastní objekt', remove),
  )
}
