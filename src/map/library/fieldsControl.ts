/*
 * Draws each field as one polygon with a label and keeps the polygon, its drawn look, the customer
 * flag and the click handler under the field's id, so that later calls need only the id.
 * `renderFieldPolygon` fills these maps, while `removeFieldPolygon` and `destroy` empty them
 * again. Colours and visibility change through `paint`, which touches the polygon but not the
 * stored look, and so the resets can go back to it. Clicks on a polygon and on its label end in
 * the same handler, which asks first whether a tool or the map takes them.
 */
import { ref } from 'vue'
import { CropColors } from '../../core/data/cropColours.ts'
import { EagriGeometry, type Land, type Place } from '../../core/data/geometry/index.ts'
import type { LatLngOrPlace } from '../engine/positions.ts'
import { BaseControl } from './baseControl.ts'
import { boxOverlay } from './boxOverlay.ts'
import { element } from './elements.ts'
import type { ExtGoogleMap } from './extGoogleMap.ts'
import type { LabelTexts } from './farm.ts'
import { FieldLabels, noName } from './fieldLabels.ts'
import { maps } from './maps.ts'
import { type FieldGeometry, ringsIn } from './rings.ts'

type FieldPolygon = google.maps.Polygon
type Look = google.maps.PolygonOptions & { snapable: boolean }

export interface FieldOptions extends LabelTexts {
  fieldId: string
  /**
   * Gives the outline and the place of the label; without it the outline comes from `geometry` and
   * there is no label.
   */
  geoJson?: Land
  geometry?: FieldGeometry
  /**
   * Read only by `renderFieldPolygonCropColored`, where its colour replaces any `fieldColors`.
   */
  cropId?: string | number | null
  /** Six hexadecimal digits each, without "#". */
  fieldColors?: { fillColor: string; strokeColor: string }
  /**
   * Shown in the info window, but only where `showFieldModal` is not given.
   */
  content?: string | Element
  preciseBounds?: boolean
  /** Opens the field's detail. */
  showFieldModal?: () => void
  /** The field lies on land of a customer. */
  customer?: boolean
  /** Off for a field whose layer is switched off. */
  visible?: boolean
}

/**
 * With "#", unlike `fieldColors`, because `paint` hands it to the polygon as it is.
 */
const grey = { fillColor: '#bdbdbd', strokeColor: '#8a8a8a' }
/** Above the neighbours, which would cover half of the border. */
const highlight = { strokeColor: '#ff6d00', strokeOpacity: 1, strokeWeight: 5, zIndex: 1 }
const blackBorder = { strokeColor: '#000000', strokeOpacity: 1, strokeWeight: 4 }

/** The farm's fields on the map: their colours, labels and what a click on them does. */
export class FieldsControl extends BaseControl {
  readonly disableUI: boolean
  /**
   * The polygons of `fieldPolygonsByIds` in the order of drawing. A removal puts a new array here,
   * so a reference kept from before goes stale.
   */
  fieldPolygons: FieldPolygon[] = []
  readonly fieldPolygonsByIds = new Map<string, FieldPolygon>()
  /** How each field was drawn: what every reset goes back to. */
  readonly fieldPolygonsOptions = new Map<string, Look>()
  /**
   * Holds false for the farm's own fields too, so its size is not the number of customers' fields.
   */
  readonly customerFieldsPolygons = new Map<string, boolean>()
  readonly imageLayer = new Map<string, google.maps.OverlayView>()
  readonly labels: FieldLabels
  propagateEventsToMap = false
  readonly infoWindow: google.maps.InfoWindow
  private readonly clickedLatLng = ref<Place | null>(null)
  private readonly legends = new Map<string, () => void>()
  /** What a click on each field and on its label does. */
  private readonly clicks = new Map<string, (event: google.maps.MapMouseEvent) => void>()

  constructor(map: ExtGoogleMap, disableUI = false) {
    super(map)
    this.disableUI = disableUI
    // The handler is looked up at the time of the click, because the label is made before its
    // handler is stored. With `disableUI` none is stored, and a click on the label does nothing.
    this.labels = new FieldLabels(
      map.map,
      (fieldId, event) => this.clicks.get(fieldId)?.(event),
      event => this.passes(event),
    )
    this.infoWindow = new maps.InfoWindow()
    this.infoWindow.addListener('closeclick', () => (this.clickedLatLng.value = null))
  }

  renderFieldPolygonCropColored(options: FieldOptions): FieldPolygon {
    return this.renderFieldPolygon({ ...options, fieldColors: CropColors.getFieldColorByCropId(options.cropId) })
  }

  /**
   * With `geoJson` the outline is drawn from it, and the rings of `geometry` serve only to extend
   * the bounds.
   */
  renderFieldPolygon(options: FieldOptions): FieldPolygon {
    const {
      fieldId,
      geoJson,
      customer,
      visible = true,
      fieldColors = { fillColor: 'bdbdbd', strokeColor: '8a8a8a' },
    } = options
    // a field that is drawn anew takes the place of what was there
    if (this.fieldPolygonsByIds.has(fieldId)) this.removeFieldPolygon(fieldId)
    const rings = EagriGeometry.checkDirection(ringsIn(options.geometry))
    // `visible` stays out of the stored look and is added only for drawing, as it changes
    // independently of the colours.
    const look: Look = {
      strokeColor: `#${fieldColors.strokeColor}`,
      strokeOpacity: 0.8,
      strokeWeight: 2,
      fillColor: `#${fieldColors.fillColor}`,
      fillOpacity: 0.5,
      draggable: false,
      geodesic: true,
      snapable: true,
    }
    this.fieldPolygonsOptions.set(fieldId, look)
    this.customerFieldsPolygons.set(fieldId, !!customer)
    const polygon = geoJson
      ? this.map.addPolygonFromGeoJson(geoJson, { ...look, visible })
      : this.map.addPolygon({ ...look, visible, paths: rings })
    // An empty name is replaced as well as a missing one. The layers choose afterwards, so the
    // substitute is also left out while names are switched off.
    const texts = { ...options, fieldName: options.fieldName || noName() }
    this.createFieldLabelMarker(fieldId, this.labels.visibleTexts(texts), geoJson)
    // Grouping waits for a timer, which cannot run before this method ends, so a hidden field's
    // label is marked in time.
    if (!visible) this.labels.setVisible([fieldId], false)
    if (!this.disableUI) {
      const click = (event: google.maps.MapMouseEvent) => this.click(event, options)
      polygon.addListener('click', click)
      this.clicks.set(fieldId, click)
    }
    // Rings of 40 and 10 corners extend the bounds 50 times with `preciseBounds`, otherwise once,
    // by the first corner of the first ring. A fitted view may then cut off part of a field at its
    // edge.
    for (const place of options.preciseBounds ? rings.flat() : (rings[0]?.slice(0, 1) ?? []))
      this.map.extendBounds(place)
    this.fieldPolygons.push(polygon)
    this.fieldPolygonsByIds.set(fieldId, polygon)
    return polygon
  }

  createFieldLabelMarker(fieldId: string, texts: LabelTexts, geoJson?: Land): google.maps.Marker | undefined {
    return this.labels.create(fieldId, texts, geoJson)
  }

  /**
   * The live map, not a copy: labels made or removed later show in it.
   */
  get fieldLabels(): ReadonlyMap<string, google.maps.Marker> {
    return this.labels.markers
  }

  /**
   * Regroups at once and cancels a regrouping that is still waiting.
   */
  _resetLabelMarkersClusterer(): void {
    this.labels.regroup()
  }

  async updateFieldLabel(fieldId: string, date: Date, names: boolean, labels: boolean): Promise<void> {
    await this.labels.update([fieldId], date, names, labels)
  }

  /**
   * The ids are copied before the first answer arrives, so a field drawn meanwhile is not in this
   * run. 450 fields are asked for in turns of 200, 200 and 50; with both switches off nothing is
   * asked and the grouping is taken down.
   */
  async updateFieldLabels(date: Date, names: boolean, labels: boolean): Promise<void> {
    await this.labels.updateAll([...this.fieldPolygonsByIds.keys()], date, names, labels)
  }

  /**
   * An id that is not drawn is passed over, so calling this twice does no harm.
   */
  removeFieldPolygon(fieldId: string): void {
    const polygon = this.fieldPolygonsByIds.get(fieldId)
    if (!polygon) return
    this.map.removePolygon(polygon)
    this.fieldPolygons = this.fieldPolygons.filter(other => other !== polygon)
    this.fieldPolygonsByIds.delete(fieldId)
    this.fieldPolygonsOptions.delete(fieldId)
    this.customerFieldsPolygons.delete(fieldId)
    this.clicks.delete(fieldId)
    this.labels.remove(fieldId)
  }

  /** Nothing of the fields stays on the map, which the next page will use. */
  destroy(): void {
    this.map.removeObjects(this.fieldPolygons)
    this.fieldPolygons = []
    const { fieldPolygonsByIds, fieldPolygonsOptions, customerFieldsPolygons, clicks } = this
    for (const kept of [fieldPolygonsByIds, fieldPolygonsOptions, customerFieldsPolygons, clicks]) kept.clear()
    // Also cancels a waiting regrouping, which would otherwise still run after the page is left.
    this.labels.clear()
    this.removeAllImageLayers()
    for (const remove of this.legends.values()) remove()
    this.legends.clear()
    this.closeInfoWindow()
    // Needed here because `closeclick` comes only from the user's click on the cross, not from
    // `close`.
    this.clickedLatLng.value = null
    this.propagateEventsToMap = false
  }

  override clear(): void {
    this.destroy()
  }

  hideAllFieldPolygons(): void {
    this.setVisible([...this.fieldPolygonsByIds.keys()], false)
  }

  showAllFieldPolygons(): void {
    this.setVisible([...this.fieldPolygonsByIds.keys()], true)
  }

  hideCustomerFieldsPolygon(): void {
    this.setVisible(this.customersFields(), false)
  }

  showCustomerFieldsPolygon(): void {
    this.setVisible(this.customersFields(), true)
  }

  enableFieldsEventsPropagation(): void {
    this.propagateEventsToMap = true
  }

  disableFieldsEventsPropagation(): void {
    this.propagateEventsToMap = false
  }

  /**
   * Set only by a click that opens the detail; one that opens the info window leaves it as it was.
   */
  getClickedLatLng(): Place | null {
    return this.clickedLatLng.value
  }

  openInfoWindow(position: LatLngOrPlace, content: string | Element): void {
    this.infoWindow.setContent(content)
    this.infoWindow.setPosition(position)
    this.infoWindow.open({ map: this.map.map })
  }

  closeInfoWindow(): void {
    this.infoWindow.close()
  }

  useStrokeColor(fieldId: string): void {
    this.paint(fieldId, highlight)
  }

  renderBlackBorder(fieldId: string): void {
    this.paint(fieldId, blackBorder)
  }

  /**
   * Opacity and border width stay, and so does the stored look, from which the reset methods bring
   * the colours back.
   */
  renderAllFieldsPolygonGreyColored(): void {
    for (const fieldId of this.fieldPolygonsByIds.keys()) this.paint(fieldId, grey)
  }

  /**
   * After `useStrokeColor` the border goes from width 5 back to 2 and `zIndex` from 1 to 0; a
   * field that was never raised is given no `zIndex`. Visibility is left alone, so a hidden field
   * stays hidden.
   */
  resetColorForFieldPolygon(fieldId: string): void {
    const look = this.fieldPolygonsOptions.get(fieldId)
    if (!look) return
    const { fillColor, strokeColor, fillOpacity, strokeOpacity, strokeWeight } = look
    this.paint(fieldId, {
      fillColor,
      strokeColor,
      fillOpacity,
      strokeOpacity,
      strokeWeight,
      ...(this.fieldPolygonsByIds.get(fieldId)?.get('zIndex') ? { zIndex: 0 } : {}),
    })
  }

  resetColorForAllFieldsPolygon(): void {
    for (const fieldId of this.fieldPolygonsByIds.keys()) this.resetColorForFieldPolygon(fieldId)
  }

  /**
   * The border stays. The label comes back with `resetFillOpacityForPolygon`, not with a reset of
   * the colours.
   */
  showOnlyFieldPolygonBoundaries(fieldId: string): void {
    this.paint(fieldId, { fillOpacity: 0 })
    this.labels.setVisible([fieldId], false)
  }

  resetFillOpacityForPolygon(fieldId: string): void {
    this.paint(fieldId, { fillOpacity: this.fieldPolygonsOptions.get(fieldId)?.fillOpacity ?? 0.5 })
    // The label follows the polygon: a field that is itself hidden must not get its label back.
    this.labels.setVisible([fieldId], this.fieldPolygonsByIds.get(fieldId)?.getVisible() ?? true)
  }

  resetFillOpacityOfAllFieldPolygons(): void {
    // Each call asks for a regrouping, but they share one timer, so the labels are grouped once
    // after the loop.
    for (const fieldId of this.fieldPolygonsByIds.keys()) this.resetFillOpacityForPolygon(fieldId)
  }

  /** `properties` are the sides of the box that the picture fills. */
  addImageLayer(fieldId: string, image: string, properties: google.maps.LatLngBoundsLiteral): void {
    // A field has one picture at most; the old one has to leave the map before its entry is
    // overwritten, or nothing could reach it any more.
    this.imageLayer.get(fieldId)?.setMap(null)
    // Enlarged pixels keep hard edges, and `max-width: none` stops a page's style for images from
    // narrowing the picture.
    const picture = element('img', { src: image, alt: '', style: 'image-rendering: pixelated; max-width: none' })
    const overlay = boxOverlay(new maps.LatLngBounds(properties), picture)
    overlay.setMap(this.map.map)
    this.imageLayer.set(fieldId, overlay)
  }

  removeAllImageLayers(): void {
    for (const overlay of this.imageLayer.values()) overlay.setMap(null)
    this.imageLayer.clear()
  }

  addLegend(legend: HTMLElement, id: string, position: google.maps.ControlPosition): void {
    // The same id at the same position is replaced; at another position it counts as a different
    // legend.
    this.removeLegend(id, position)
    legend.id = id
    this.legends.set(`${position} ${id}`, this.map.addControl(legend, position))
  }

  removeLegend(id: string, position: google.maps.ControlPosition): void {
    this.legends.get(`${position} ${id}`)?.()
    this.legends.delete(`${position} ${id}`)
  }

  removeLegends(position: google.maps.ControlPosition): void {
    for (const [key, remove] of this.legends) {
      // The space ends the number: position 1 must not match the key "11 crops", which begins with
      // "1" but not with "1 ".
      if (!key.startsWith(`${position} `)) continue
      remove()
      // Deleting the current entry does not disturb the loop over a Map.
      this.legends.delete(key)
    }
  }

  private click(event: google.maps.MapMouseEvent, { showFieldModal, content }: FieldOptions): void {
    if (this.passes(event)) return
    if (showFieldModal) {
      // Stored before the detail opens, so that `showFieldModal` can already read it through
      // `getClickedLatLng`.
      this.clickedLatLng.value = event.latLng?.toJSON() ?? null
      showFieldModal()
    } else if (event.latLng && content) this.openInfoWindow(event.latLng, content)
  }

  /** While a tool is in use it gets the click, and nothing opens. */
  private passes(event: google.maps.MapMouseEvent): boolean {
    // Has to come first: `takesPress` hands the click to a waiting tool itself, and passing it on
    // below as well would deliver it twice.
    if (this.map.takesPress(event)) return true
    if (this.propagateEventsToMap) this.map.passClick(event)
    return this.propagateEventsToMap
  }

  private customersFields(): string[] {
    return [...this.customerFieldsPolygons].flatMap(([fieldId, customer]) => (customer ? [fieldId] : []))
  }

  private setVisible(fieldIds: readonly string[], visible: boolean): void {
    for (const fieldId of fieldIds) this.paint(fieldId, { visible })
    this.labels.setVisible(fieldIds, visible)
  }

  /**
   * An id without a polygon is silently skipped. Options that are not named keep their present
   * value.
   */
  private paint(fieldId: string, options: google.maps.PolygonOptions): void {
    const polygon = this.fieldPolygonsByIds.get(fieldId)
    if (polygon) this.map.updatePolygon(polygon, options)
  }
}
