/*
 * Keeps one pin per tracker record and redraws it as records arrive, with an icon that depends on
 * whether the unit is online. Drawing, moving and removing a pin all ask for a regrouping, which
 * runs once in the next animation frame and hands the current pins to the clusterer. The focused
 * tracker decides which pin is named apart from the others there and which one the view goes along
 * with. Beside these pins it holds a single separate marker, one info window and the bounds to
 * which the view is fitted.
 */
import { writeDate } from '../../../core/data/dates.ts'
import type { Place } from '../../../core/data/geometry/index.ts'
import { pathFor } from '../../../platform/browser.ts'
import { t } from '../../../platform/data.ts'
import { type CurrentTracker, isTrackerOnline, type Machine, type TrackerRecord } from '../../data/trackers.ts'
import { button, element } from '../../library/elements.ts'
import { LabelClusterer } from '../../library/labelClusterer.ts'
import { machineIcon, type MachineIconOptions, machinesIcon } from '../../library/machineIcon.ts'
import { maps } from '../../library/maps.ts'
import { escapeMarkup } from '../../library/textIcons.ts'
import { placeOf, speedOf, TrackMap } from './tracks.ts'

/** A unit's latest record with the machine that carries it. */
export interface ShownTracker extends Partial<Omit<CurrentTracker, '_id' | 'tracker_id'>> {
  _id?: string
  tracker_id?: string
  machine_id?: string
  name?: string
  type?: string
  devices?: { name: string }[]
}

/**
 * Prefers the record that is kept for the position and falls back on the latest one; without
 * either it is undefined, which callers have to check.
 */
export const positionOf = (record: Pick<ShownTracker, 'last_record' | 'last_position_record'>) =>
  record.last_position_record ?? record.last_record

/** Zoom from which pins stand by themselves, as long as they don't hide one another. */
const GROUPED_UNTIL = 12

/** Machines as pins that move. */
export class MarkerMap extends TrackMap {
  /**
   * Keyed by the `_id` of the record. Focus goes by `tracker_id` instead, which is why each pin
   * also carries that as a property.
   */
  machineMarkers: Record<string, google.maps.Marker> = {}
  machineIconOptions: MachineIconOptions = { noLegend: false }
  machineMarkerZIndex = 1
  focusedMachineTrackerId: string | null = null
  marker: google.maps.Marker | null = null
  readonly infoWindow = new maps.InfoWindow()
  bounds = new maps.LatLngBounds()
  /** The view goes along with the machine that is followed, until somebody turns it to something else. */
  protected goesAlong = true
  /**
   * The animation frame that was last asked for, kept so that a newer request can replace it.
   */
  private regrouping = 0
  private clusterer: LabelClusterer | null = null
  private onFocus: ((trackerId: string | null) => void) | null = null

  renderMachineMarker(record: ShownTracker, fit = true, options: MachineIconOptions = {}): void {
    const position = positionOf(record)
    if (!record.last_record || !position || !record._id) return
    // The bounds grow with each pin drawn this way until `resetBounds`, so the view is fitted to
    // all of them and not to this one alone.
    if (fit) {
      this.extendBounds(placeOf(position))
      this.fitBounds()
    }
    const shown = { ...this.machineIconOptions, ...options }
    const icon = this.createIcon(record, shown)
    // An earlier pin of the same record has to go first: once its entry is overwritten, nothing
    // here could take it off the map.
    this.removeMachineMarker(record._id)
    const marker = new maps.Marker({ position: placeOf(position), icon, title: record.name ?? null })
    marker.setZIndex(this.getMachineMarkerZIndex(record, shown))
    marker.set('tracker_id', record.tracker_id)
    this.machineMarkers[record._id] = marker
    this.fam.registerMapObject(marker, false)
    marker.addListener('click', (event: google.maps.MapMouseEvent) => {
      // When the press is taken for something else, the machine is not focused.
      if (this.fam.takesPress(event)) return
      marker.setZIndex(++this.machineMarkerZIndex)
      this.focusMachine(record.tracker_id ?? null)
    })
    this.showLegendOnHover(marker, record, shown)
    this.resetMachineMarkersClusterer()
  }

  updateMachineMarker(record: ShownTracker, options: MachineIconOptions = {}): void {
    const marker = this.machineMarkers[record._id ?? '']
    const position = positionOf(record)
    // Only moves what is there already; a record without a pin has to go through
    // `renderMachineMarker`.
    if (!marker || !position) return
    const shown = { ...this.machineIconOptions, ...options }
    marker.setIcon(this.createIcon(record, shown))
    marker.setPosition(placeOf(position))
    this.showLegendOnHover(marker, record, shown)
    // Both must hold: the view still goes along, and this is the focused unit. Dragging the map
    // ends the first but leaves the focus as it is.
    if (this.goesAlong && record.tracker_id && record.tracker_id === this.focusedMachineTrackerId)
      this.fam.setCenter(placeOf(position))
    this.resetMachineMarkersClusterer()
    marker.setZIndex(this.getMachineMarkerZIndex(record, shown))
  }

  updateMachineIcon(
    machine: Machine,
    trackers: { findOne(asked: { tracker_id: string | null }): CurrentTracker | undefined },
    options: MachineIconOptions,
  ): void {
    // Remembered before the pin is looked for, so that pins drawn or updated later take these
    // options even if this machine has none now.
    this.machineIconOptions = options
    const record = trackers.findOne({ tracker_id: machine.tracker_id ?? null })
    const marker = record && this.machineMarkers[record._id]
    if (!marker) return
    const extended = this.extend(record, machine)
    this.showLegendOnHover(marker, extended, options)
    marker.setIcon(this.createIcon(extended, options))
  }

  /** Names the record after its machine; the observation adds what is connected. */
  extend(record: CurrentTracker, machine: Machine): ShownTracker {
    const type = machine.type ?? 'tractor'
    return { ...record, machine_id: machine._id, name: machine.name, type }
  }

  createIcon(record: ShownTracker | null | undefined, options: MachineIconOptions = {}): google.maps.Icon | null {
    if (!record) return null
    // `last_record` is taken out and put back only if there is one, so the icon never gets the key
    // with an undefined value. `options` is spread last and may override `online` and `above`.
    const { last_record, ...others } = record
    const online = !!last_record && isTrackerOnline({ last_record })
    const above = this.map.getDiv().clientWidth < 600
    return machineIcon({ ...others, ...(last_record && { last_record }) }, { online, above, ...options })
  }

  createMarkerContent(record: ShownTracker): string {
    const { last_record, name = '', machine_id } = record
    const address = machine_id ? pathFor('machines.edit', { id: machine_id }) : ''
    // The result is a markup string, so name and address are escaped; without a machine or an
    // address the name stands without a link.
    const title = address ? `<a href="${escapeMarkup(address)}">${escapeMarkup(name)}</a>` : escapeMarkup(name)
    // A negative speed is shown as 0; a unit that is not online shows the date of its last record
    // instead of a speed.
    const told =
      last_record && isTrackerOnline({ last_record })
        ? `<b>${Math.max(0, speedOf(last_record))}</b> <small>km/h</small>`
        : `<span class="text-red">naposledy online ${writeDate(last_record?.local_date, 'dd.MM.yyyy HH:mm')}</span>`
    return `<div class="orv-map-window"><b>${title}</b><p>${told}</p></div>`
  }

  getMachineMarkerZIndex(record: ShownTracker, { focus }: MachineIconOptions): number {
    // Higher numbers lie on top: a focused pin over online ones, and those over silent ones.
    if (focus) return 10_000
    return record.last_record && isTrackerOnline({ last_record: record.last_record }) ? 200 : 150
  }

  /** Once for all that moved at the same time: who drives out of the yard is seen at once. */
  resetMachineMarkersClusterer(): void {
    // Each request cancels the one before it, so ten pins moved in one go cause one regrouping and
    // not ten.
    cancelAnimationFrame(this.regrouping)
    this.regrouping = requestAnimationFrame(() => this.regroup())
  }

  private regroup(): void {
    const markers = Object.values(this.machineMarkers)
    const followed = this.focusedMachineTrackerId
    // Found by tracker id; undefined when no machine is followed or when the followed one has no
    // pin.
    const apart = followed ? markers.find(marker => marker.get('tracker_id') === followed) : undefined
    const piles = { icon: machinesIcon, open: this.listMachines.bind(this) }
    // Made at the first regrouping and kept from then on; later rounds only load the current pins
    // into it.
    this.clusterer ??= new LabelClusterer(this.map, [], event => this.fam.takesPress(event), GROUPED_UNTIL, piles)
    this.clusterer.load(markers, apart)
  }

  /** Machines that stand on one place, to choose from. */
  private listMachines(markers: google.maps.Marker[], place: Place): void {
    const names = markers.map(marker =>
      button(marker.getTitle() ?? '', () => {
        // The list closes before the focus changes, so it does not stay open over the machine just
        // chosen.
        this.closeInfoWindow()
        this.focusMachine(marker.get('tracker_id') as string)
      }),
    )
    const title = element('b', {}, t('map.machinesHere', { count: markers.length }))
    const content = element('div', { className: 'orv-map-window' }, title, ...names)
    this.infoWindow.setContent(content)
    this.infoWindow.setPosition(place)
    this.infoWindow.open({ map: this.map })
  }

  removeMachineMarker(recordId: string | undefined): void {
    const marker = this.machineMarkers[recordId ?? '']
    if (!marker) return
    this.fam.removeObjects([marker])
    // The entry must be gone before the next frame, or the regrouping would hand the removed pin
    // to the clusterer again.
    delete this.machineMarkers[recordId!]
    this.resetMachineMarkersClusterer()
  }

  isMachineMarkerRendered = (recordId: string): boolean => recordId in this.machineMarkers

  /**
   * Null ends the following. Any call lets the view go along again, even after a drag has stopped
   * that, and regroups because another pin may now stand apart.
   */
  focusMachine(trackerId: string | null): void {
    this.focusedMachineTrackerId = trackerId
    this.goesAlong = true
    this.resetMachineMarkersClusterer()
    this.callOnMachineFocusChange()
  }
  setOnMachineFocusChange(told: (trackerId: string | null) => void): void {
    // There is room for one listener; a new one takes the place of the old.
    this.onFocus = told
  }
  callOnMachineFocusChange(): void {
    this.onFocus?.(this.focusedMachineTrackerId)
  }

  /** A pin that follows the user's clicks. */
  renderMarker(position: TrackerRecord, title?: string, label?: string): void {
    this.removeMarker()
    const options = { position: placeOf(position), animation: maps.Animation.DROP }
    const marker = this.fam.addMarker({ ...options, ...(title && { title }), ...(label && { label }) })
    this.marker = marker
    const clicked = this.fam.onMap('click', ({ latLng }: google.maps.MapMouseEvent) => {
      // Each call adds a click listener of its own. Once its pin has been replaced or removed, the
      // listener takes itself off at the next click and moves nothing.
      if (this.marker !== marker) return clicked.remove()
      marker.setPosition(latLng)
      marker.setAnimation(maps.Animation.DROP)
      // The map follows 600 ms later, and only if the pin is still the current one by then.
      setTimeout(() => latLng && this.marker === marker && this.map.panTo(latLng), 600)
    })
  }
  renderMarker2(position: TrackerRecord, icon: google.maps.Icon | null): void {
    // Replacing the pin also retires the click listener of an earlier `renderMarker`, which
    // compares its own pin with the current one.
    this.removeMarker()
    this.marker = this.fam.addMarker({ position: placeOf(position), icon })
  }
  moveMarker(record: TrackerRecord): void {
    this.marker?.setPosition(placeOf(record))
  }
  removeMarker(): void {
    if (this.marker) this.fam.removeMarker(this.marker)
    this.marker = null
  }

  resetBounds(): void {
    this.bounds = new maps.LatLngBounds()
  }
  extendBounds(position: Place): void {
    this.bounds.extend(position)
  }
  fitBounds(): void {
    // With no place collected yet the view stays as it is.
    if (!this.bounds.isEmpty()) this.map.fitBounds(this.bounds)
  }

  openInfoWindow(position: Place, markup: string): void {
    this.infoWindow.setContent(markup)
    this.infoWindow.setPosition(position)
    this.infoWindow.open({ map: this.map })
  }
  closeInfoWindow(): void {
    this.infoWindow.close()
  }

  clearMap(): void {
    this.fam.removeObjects(Object.values(this.machineMarkers))
    this.machineMarkers = {}
    // The grouping is drawn from the pins, so it has to be redone with the emptied record. The
    // focused tracker is not reset here.
    this.resetMachineMarkersClusterer()
    this.resetBounds()
    this.removeAllRegisteredShapes()
    this.fam.getDrawingControl().removeAllMarkers()
    this.fam.getDrawingControl().removePolygon()
  }

  private showLegendOnHover(marker: google.maps.Marker, record: ShownTracker, options: MachineIconOptions): void {
    // This runs again at each update; without clearing, handlers would pile up and bring back
    // icons of older records.
    for (const event of ['mouseover', 'mouseout']) maps.event.clearListeners(marker, event)
    // a finger never leaves a pin again
    if (!options.noLegend || !matchMedia('(hover: hover)').matches) return
    marker.addListener('mouseover', () => {
      // Asked at the moment of hovering, as both pin and view may have moved since the listener
      // was set.
      const before = this.isNearEnd(marker)
      marker.setIcon(this.createIcon(record, { ...options, noLegend: false, before }))
    })
    marker.addListener('mouseout', () => marker.setIcon(this.createIcon(record, options)))
  }

  /** No room for a plate between the pin and the right edge of the map. */
  private isNearEnd(marker: google.maps.Marker): boolean {
    const [view, place] = [this.map.getBounds()?.toJSON(), marker.getPosition()]
    if (!view || !place) return false
    // Pixels left between pin and edge. With a view from 10 to 20 degrees on a map 1000 pixels
    // wide, a pin at 18 has 200 left and counts as near; one at 16 has 400 and does not.
    return ((view.east - place.lng()) / (view.east - view.west)) * this.map.getDiv().clientWidth < 300
  }
}
