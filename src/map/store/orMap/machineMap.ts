import type { DeviceSettings } from '../../data/deviceSettings.ts'
import type { ExtGoogleMap } from '../../library/extGoogleMap.ts'
import { MarkerMap } from './markers.ts'
import { Observation, type Watched } from './observation.ts'
import { type Sensor, type SensorCollection, SensorMarkers } from './sensors.ts'

/** The page's map with live machines, their tracks and the sensors. */
export class MachineMap extends MarkerMap {
  /** The user drags the map, or did so a moment ago: pins wait so as not to move under his finger. */
  mapMoved = false
  /** After a change of the view all machines are asked for at once. */
  isFirstAfterMapEvent = true
  private observation: Observation | null = null
  private readonly sensors: SensorMarkers
  private released: ReturnType<typeof setTimeout> | undefined

  constructor(fam: ExtGoogleMap) {
    super(fam)
    this.sensors = new SensorMarkers(fam)
    this.map.addListener('dragstart', () => {
      clearTimeout(this.released)
      this.mapMoved = true
      this.goesAlong = false
    })
    this.map.addListener('fitted', () => (this.goesAlong = false))
    this.map.addListener('dragend', () => (this.released = setTimeout(() => (this.mapMoved = false), 2000)))
    let zoomed: ReturnType<typeof setTimeout> | undefined
    this.map.addListener('zoom_changed', () => {
      clearTimeout(zoomed)
      zoomed = setTimeout(() => (this.isFirstAfterMapEvent = true), 2000)
    })
  }

  observeMachines(
    machines: Watched['machines'],
    trackers: Watched['trackers'],
    implement: Watched['implements'],
    single?: Watched['single'],
    onPathChanged?: MarkerMap['onPathChanged'],
    onPosition?: Watched['onPosition'],
    settings?: DeviceSettings | null,
    focused?: Watched['focused'],
  ): void {
    this.stopObservingMachines()
    this.onPathChanged = onPathChanged ?? null
    const watched = { machines, trackers, implements: implement, single, onPosition, settings, focused }
    this.observation = new Observation(this, watched)
  }

  /** Pins and lines stay on the map. */
  stopObservingMachines(): void {
    this.observation?.stop()
    this.observation = null
  }

  observeSensors = (sensors: SensorCollection, openPanel: (panel: string) => void) =>
    this.sensors.observe(sensors, openPanel)
  sensorPositionListener = (sensors: readonly Sensor[], told: (rest: Sensor[]) => void) =>
    this.sensors.place(sensors, told)
  sensorPositionRemoveListener = () => this.sensors.stopPlacing()
  toggleSensorsVisibility = (_sensors: unknown, visible: boolean) => this.sensors.toggle(visible)

  /** Nothing that a page has put here reaches the next one. */
  leave(): void {
    this.stopObservingMachines()
    this.sensors.stop()
    this.removeMarker()
    this.focusedMachineTrackerId = null
    this.setOnMachineFocusChange(() => {})
    this.closeInfoWindow()
    this.clearMap()
  }
}
