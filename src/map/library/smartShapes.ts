/*
 * Builds the editors of areas and of lines by giving SmartObject the parts in which the two
 * differ: how a shape is made, where its corners are kept and what is measured on it. SmartObject
 * calls these functions back, also with a passing preview while a corner is dragged and with null
 * when the editing ends. Each factory holds one label in a closure, which follows those calls. The
 * options object is shared with the editor, so the label functions read the hideLabel that the
 * editor sets.
 */
import { toLocaleFixed } from '../../core/data/numbers.ts'
import { orv_getArea, orv_getBounds } from './extensions.ts'
import { type LatLng, maps } from './maps.ts'
import { ownerOf } from './mapOwners.ts'
import { type EditorOptions, type PathLike, SmartObject } from './smartObject.ts'
import { textIcon } from './textIcons.ts'

export type PolygonEditor = SmartObject<google.maps.Polygon>
export type PolylineEditor = SmartObject<google.maps.Polyline>

/** An editor of areas, which tells their hectares. */
export function SmartPolygon(options: EditorOptions<google.maps.Polygon>): PolygonEditor {
  if (!mapIsGiven(options)) return undefined as never
  const label = measureLabel(options.map, 'ha', 0)
  return new SmartObject(options, {
    createMapObject: given => new maps.Polygon(given),
    register: shape => ownerOf(options.map)?.registerMapObject(shape),
    unregister: shape => ownerOf(options.map)?.removeObjects([shape]),
    // These are the live rings, not copies: the editor listens to them and writes snapped corners
    // back into them.
    pathsOf: shape => shape.getPaths().getArray(),
    setPaths: (shape, path) => shape.setPaths(ringsOf(path).map(openRing)),
    updateMeasurementMarker(shape) {
      const bounds = shape && orv_getBounds(shape)
      // Null, given when the editing ends, and empty bounds both take the label off the map.
      label(
        !options.hideLabel && bounds && !bounds.isEmpty()
          ? { value: orv_getArea(shape), place: bounds.getCenter() }
          : null,
      )
    },
  })
}

/** An editor of lines, which tells their length. */
export function SmartPolyline(options: EditorOptions<google.maps.Polyline>): PolylineEditor {
  if (!mapIsGiven(options)) return undefined as never
  // The plate is 22 pixels high, so an anchor 40 below its top lifts it 18 above the last corner.
  const label = measureLabel(options.map, 'm', 40)
  return new SmartObject(options, {
    createMapObject: given => new maps.Polyline(given),
    register: shape => ownerOf(options.map)?.registerMapObject(shape, false),
    unregister: shape => ownerOf(options.map)?.removeObjects([shape]),
    pathsOf: shape => [shape.getPath()],
    setPaths: (shape, path) => shape.setPath(ringsOf(path)[0] ?? []),
    updateMeasurementMarker(shape) {
      if (options.hideLabel) return
      const path = shape?.getPath()
      const last = path?.getLength() ? path.getAt(path.getLength() - 1) : null
      label(path && last ? { value: maps.geometry.spherical.computeLength(path), place: last } : null)
    },
  })
}

function mapIsGiven({ map }: { map?: google.maps.Map }): boolean {
  if (!map) console.error('We need to know the map')
  return !!map
}

/**
 * An empty path becomes one empty ring.
 */
const ringsOf = (path: PathLike | PathLike[]): PathLike[] => (Array.isArray(path[0]) ? path : [path]) as PathLike[]

/** A corner that stood twice, as the first and the last of its ring, would leave its double behind when it is moved. */
function openRing(ring: PathLike): PathLike {
  const [first, last] = [ring[0], ring.at(-1)]
  // A, B, C, A becomes A, B, C; a ring of three entries or fewer stays as it is.
  return ring.length > 3 && first && last && new maps.LatLng(first).equals(last) ? ring.slice(0, -1) : ring
}

/** One label for each editor: made when there is something to measure, moved on every change, gone with the editing. */
function measureLabel(map: google.maps.Map, unit: string, anchorY: number) {
  let marker: google.maps.Marker | null = null
  return (measured: { value: number; place: LatLng } | null) => {
    if (!measured) {
      marker?.setMap(null)
      marker = null
      return
    }
    marker ??= new maps.Marker({ clickable: false, zIndex: 1 })
    marker.setIcon(textIcon(toLocaleFixed(measured.value, 3), unit, {}, anchorY))
    marker.setPosition(measured.place)
    if (!marker.getMap()) marker.setMap(map)
  }
}
