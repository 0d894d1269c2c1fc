import type { LineString, Polygon } from 'geojson'
import { shallowRef } from 'vue'
import {
  cutByLine,
  cutLineFault,
  JstsFieldHelpers,
  type Land,
  oturf,
  partsOf,
  type Place,
  TurfHelpers,
} from '../../core/data/geometry/index.ts'
import { preciseNumber } from '../../core/data/formatting.ts'
import { smallestField } from '../../fields/data/outlineCheck.ts'
import { BaseControl } from './baseControl.ts'
import { BufferMapManager } from './bufferMapManager.ts'
import { type MapObject, orv_getGeoJson, orv_getParts } from './extensions.ts'
import { GoogleGeoJson, shapesIn } from './googleGeoJson.ts'
import type { LatLng } from './maps.ts'
import { type FieldGeometry, ringsIn } from './rings.ts'
import { type PathLike } from './smartObject.ts'
import { type PolygonEditor, type PolylineEditor, SmartPolygon, SmartPolyline } from './smartShapes.ts'
import { textMarkerFactory } from './textIcons.ts'

const fieldLook = {
  strokeColor: '#BADA55',
  strokeOpacity: 0.8,
  strokeWeight: 2,
  fillColor: '#C0FFEE',
  fillOpacity: 0.1,
}
const cutLook = {
  strokeColor: '#ff3428',
  strokeOpacity: 0.8,
  strokeWeight: 2,
  fillColor: '#ff3428',
  fillOpacity: 0.35,
}
const backgroundLook = {
  strokeColor: '#FFFFFF',
  strokeOpacity: 0.8,
  strokeWeight: 2,
  fillColor: '#FFFFFF',
  fillOpacity: 0.35,
  snapable: true,
}
const holeSize = 0.00005
/** A new hole is some hundred pixels high there. */
const HOLE_ZOOM = 20

/** Changes the outline of one field, or divides it. What comes out is saved by the screen. */
export class FieldEditControl extends BaseControl {
  polysnapper: PolygonEditor | null = null
  path: PathLike[] = []
  polygon: Land | null = null
  /** Of each path the number of its part. */
  private parts: number[] = []
  cutline: PolylineEditor | null = null
  bufferManager: BufferMapManager | null = null
  newPolygonsGeoJson: Polygon[] | null = null
  /** The line between the new polygons, if they were cut by one. */
  newPolygonsLine: LineString | null = null
  newPolygonsMarkers: google.maps.Marker[] = []
  background: google.maps.Polygon[] = []
  private readonly holeClick = shallowRef<google.maps.MapsEventListener | null>(null)

  /** `outline` is the field's rings; those of all parts of a field are edited together, so that none is lost. */
  editField(
    outline: FieldGeometry,
    _shapes?: readonly MapObject[],
    onChange?: (polygon: google.maps.Polygon) => void,
    polygon?: Land,
  ): void {
    this.polysnapper?.disable()
    this.path = ringsIn(outline)
    this.polygon = polygon ?? null
    this.parts = polygon
      ? partsOf(polygon).flatMap(({ coordinates }, part) => coordinates.map(() => part))
      : this.path.map(() => 0)
    this.polysnapper = SmartPolygon({
      map: this.map.map,
      path: this.path,
      polystyle: { ...fieldLook, parts: this.parts },
      threshold: 5,
      // hectares are told while the corner is still moving
      onVertexDrag: changed => onChange?.(changed),
      onChange: changed => {
        onChange?.(changed)
        const line = this.cutline?.polyline()
        if (line) this.cutField(line)
      },
    })
    this.polysnapper.enable()
  }

  getPaths(): LatLng[][] {
    const paths = this.polysnapper?.polygon()?.getPaths().getArray() ?? []
    return paths.map(path => [...path.getArray()])
  }

  /** The edited outline with all its parts and holes, as it is stored. */
  getEditedPolygon(): Land | null {
    const edited = this.polysnapper?.polygon()
    return edited ? orv_getGeoJson(edited) : null
  }

  setPaths(paths: PathLike[]): void {
    this.polysnapper?.setPath(paths)
    this.polysnapper?.updateMeasurementMarker()
  }

  disable(): void {
    this.unsetInsertHoleMode()
    this.polysnapper?.disable()
    this.map.removeObjects(this.background)
    this.background = []
  }

  override clear(): void {
    this.unsetFieldCutMode()
    this.unsetFieldCutShapeMode()
    this.disable()
  }

  /**
   * The next click into the field cuts a small square out of it, whose corners are then moved like any other: the map comes
   * so close that each can be held by itself.
   */
  setInsertHoleMode(): void {
    this.unsetInsertHoleMode()
    // a hole is often made for what stands in the field and has a pin there
    this.map.takeClicks(this, true)
    this.holeClick.value = this.map.onMap('click', ({ latLng }: google.maps.MapMouseEvent) => {
      const edited = this.polysnapper?.polygon()
      const part = latLng && edited ? orv_getParts(edited).findIndex(land => isInside(latLng, land)) : -1
      if (!latLng || part < 0) return
      this.unsetInsertHoleMode()
      this.parts.push(part)
      this.polysnapper?.addPath(squareAround(latLng))
      this.map.setCenter(latLng)
      this.map.setZoom(Math.max(HOLE_ZOOM, this.map.getZoom()))
    })
    this.map.setOptions({ draggableCursor: 'crosshair' })
  }

  unsetInsertHoleMode(): void {
    this.map.takeClicks(this, false)
    this.holeClick.value?.remove()
    this.holeClick.value = null
    this.map.setOptions({ draggableCursor: null })
  }

  /** Reactive. */
  isInsertingHole(): boolean {
    return !!this.holeClick.value
  }

  setFieldCutMode(): void {
    this.unsetInsertHoleMode()
    this.unsetFieldCutMode()
    const cut = (line: google.maps.Polyline) => this.cutField(line)
    this.cutline = SmartPolyline({
      map: this.map.map,
      polystyle: cutLook,
      threshold: 5,
      // a neighbour that reaches over the border would draw the line's end into the field
      snapsTo: place => this.mayEndCut(place),
      hideLabel: true,
      onChange: cut,
      onVertexDrag: cut,
    })
    this.cutline.enable()
    // a finger that misses the line's end would move the border
    this.polysnapper?.polygon()?.setEditable(false)
    // the parts tell their own hectares
    this.polysnapper?.hideLabel(true)
  }

  unsetFieldCutMode(): void {
    this.cutline?.disable()
    this.cutline = null
    this.polysnapper?.polygon()?.setEditable(true)
    this.polysnapper?.hideLabel(false)
    this.forgetPieces()
  }

  setFieldCutShapeMode(): void {
    const land = this.getEditedPolygon() ?? this.polygon
    if (!land) return
    this.unsetInsertHoleMode()
    this.unsetFieldCutShapeMode()
    this.bufferManager = new BufferMapManager(this.map.map, land, undefined, undefined, 'shape')
  }

  /** Metres; the rest of the field comes first among the pieces, then the strip along its border. */
  changeFieldShapeCutWidth(width: number): void {
    const manager = this.bufferManager
    if (!manager) return
    // without a strip there are still the parts that the field has had before
    this.newPolygonsGeoJson = null
    if (!(width > 0)) return
    manager.changeBufferWidth('new', width)
    const rest = this.transformMultiPolygonToPolygonArray(manager.getResultingPolygon())
    const strip = this.transformMultiPolygonToPolygonArray(manager.getBuffer('new')?.polygon)
    if (rest.length && strip.length) this.newPolygonsGeoJson = withoutSlivers([...rest, ...strip])
  }

  unsetFieldCutShapeMode(): void {
    this.forgetPieces()
    this.bufferManager?.clearMap()
    this.bufferManager = null
  }

  getNewPolygons(): Polygon[] | null {
    return this.newPolygonsGeoJson
  }

  transformMultiPolygonToPolygonArray(geometry: Land | null | undefined): Polygon[] {
    return partsOf(geometry)
  }

  renderEagriLandAreaBackground(geoJson: Land): void {
    this.map.removeObjects(this.background)
    const options = { ...backgroundLook, map: this.map.map, clickable: false }
    this.background = shapesIn(GoogleGeoJson(geoJson, options)) as google.maps.Polygon[]
    for (const polygon of this.background) this.map.registerMapObject(polygon)
    this.map.updateSnapablePoints()
  }

  private mayEndCut(place: LatLng): boolean {
    const land = this.getEditedPolygon()
    const end = [place.lng(), place.lat()]
    return !land || !cutLineFault(land, { type: 'LineString', coordinates: [end, end] })
  }

  private cutField(polyline: google.maps.Polyline): void {
    const land = this.getEditedPolygon()
    const line: LineString = JstsFieldHelpers.getGeoJsonFromPath(polyline.getPath())
    // while the line is being drawn the pieces of its last good shape stay
    if (!land || cutLineFault(land, line)) return
    this.showPieces(withoutSlivers(cutByLine(land, line), land))
    this.newPolygonsLine = line
  }

  private showPieces(pieces: Polygon[]): void {
    this.newPolygonsGeoJson = pieces
    const places = pieces.map(piece => {
      const [lng = 0, lat = 0] = oturf.centerOfMass(piece).geometry.coordinates
      return { lat, lng }
    })
    const north = Math.max(...places.map(({ lat }) => lat))
    pieces.forEach((piece, i) => {
      const [place, text] = [places[i]!, preciseNumber(TurfHelpers.area(piece))]
      // halves of a narrow field are hardly a finger apart: the hectares of one stand on its middle, the others' below
      const isBelow = place.lat < north
      const marker = textMarkerFactory(text, 'ha', place, { fill: 'red' }, isBelow, this.newPolygonsMarkers[i])
      if (this.newPolygonsMarkers[i]) return
      marker.setOptions({ clickable: false, zIndex: 10 })
      marker.setMap(this.map.map)
      this.map.registerMapObject(marker, false)
      this.newPolygonsMarkers[i] = marker
    })
    this.map.removeObjects(this.newPolygonsMarkers.splice(pieces.length))
  }

  private forgetPieces(): void {
    this.map.removeObjects(this.newPolygonsMarkers.splice(0))
    this.newPolygonsGeoJson = null
    this.newPolygonsLine = null
  }
}

const isInside = (place: LatLng, land: Land) =>
  oturf.booleanPointInPolygon([place.lng(), place.lat()], land, { ignoreBoundary: true })

/**
 * In a bend of the border a strip or a line cuts off a few square metres, which are no field: they stay with what they touch, be it
 * across the line, which has a width of its own in the `land`.
 */
function withoutSlivers(pieces: Polygon[], land?: Land): Polygon[] {
  const fields = pieces.filter(piece => TurfHelpers.area(piece) >= smallestField)
  if (fields.length === pieces.length) return pieces
  const cuts = land ? partsOf(oturf.difference(land, oturf.unionAll(pieces))) : []
  for (const sliver of pieces.filter(piece => !fields.includes(piece))) {
    const beside = cuts.filter(cut => partsOf(oturf.union(cut, sliver)).length === 1)
    const joined = fields.map(field => partsOf(oturf.unionAll([field, sliver, ...beside])))
    const touched = joined.findIndex(parts => parts.length === 1)
    if (touched < 0) fields.push(sliver)
    else fields[touched] = joined[touched]![0]!
  }
  return fields
}

function squareAround(place: LatLng): Place[] {
  const [north, south] = [place.lat() + holeSize, place.lat() - holeSize]
  const [west, east] = [place.lng() - holeSize, place.lng() + holeSize]
  return [
    { lat: north, lng: west },
    { lat: north, lng: east },
    { lat: south, lng: east },
    { lat: south, lng: west },
  ]
}
