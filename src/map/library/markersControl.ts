/*
 * Keeps one marker per machine id and shifts it as a replay supplies new positions. `move` can be
 * called from the start, as it creates a marker that is not there yet. The `markers` map decides
 * whether an id is new, so a marker taken off the map has to leave it as well.
 */
import type { Place } from '../../core/data/geometry/index.ts'
import { BaseControl } from './baseControl.ts'
import { machineIcon, type MachineIconOptions, type MachineRecord } from './machineIcon.ts'
import { maps } from './maps.ts'

type TrackPlace = Place & { speed?: number | string }

const focused = (position: TrackPlace): MachineIconOptions => ({
  withoutOnlineInfo: true,
  focus: true,
  showSpeed: true,
  speed: position.speed,
})

/** Machines that are moved over the map by a replay. */
export class MarkersControl extends BaseControl {
  readonly markers = new Map<string, google.maps.Marker>()

  /**
   * Does nothing without a position or when the id already has a marker, so a repeated call
   * changes neither place nor icon.
   */
  add(
    id: string,
    position: TrackPlace | null | undefined,
    machine: MachineRecord,
    zIndex?: number,
    icon?: MachineIconOptions,
  ) {
    if (!position || this.markers.has(id)) return
    const { lat, lng } = position
    const look = { animation: maps.Animation.DROP, icon: machineIcon(machine, icon) }
    const options = { position: { lat, lng }, clickable: false, ...look }
    this.markers.set(id, this.map.addMarker({ ...options, ...(zIndex !== undefined && { zIndex }) }))
  }

  addFocusedMarker(id: string, position: TrackPlace, machine: MachineRecord): void {
    this.add(id, position, machine, 100, focused(position))
  }

  move(id: string, position: TrackPlace, machine: MachineRecord): void {
    const marker = this.markers.get(id)
    // The first sighting gets the plain icon; the focused one with the speed comes with the next
    // move.
    if (!marker) return this.add(id, position, machine, 10)
    marker.setPosition({ lat: position.lat, lng: position.lng })
    marker.setIcon(machineIcon(machine, focused(position)))
  }

  isRendered(id: string): boolean {
    return this.markers.has(id)
  }

  remove(id: string): void {
    const marker = this.markers.get(id)
    if (marker) this.map.removeMarker(marker)
    this.markers.delete(id)
  }

  removeAll(): void {
    // The ids are copied first, as `remove` shrinks the map during the loop.
    for (const id of [...this.markers.keys()]) this.remove(id)
  }

  override clear(): void {
    this.removeAll()
  }
}
