/*
 * Shows sensors as markers on a map, and lets users with the right to edit drag them or place
 * those that have no position yet. Observing a collection sends additions and changes through one
 * function, which renders, updates or removes a marker depending on the sensor's coordinates.
 * Drags and placing clicks send the new location to the server through the same call. The markers,
 * the latest sensors and the waiting clicks are all kept by sensor id and are cleared together
 * when a sensor goes. A marker's listeners look up the latest sensor there, since they outlive the
 * data with which they were made.
 */
import type { Place } from '../../../core/data/geometry/index.ts'
import { commit, failureText } from '../../../platform/browser.ts'
import { call, userIsInGroup, userIsInRoleOrIsCompanyAdmin } from '../../../platform/data.ts'
import { feedback } from '../../../widgets/offers.ts'
import type { ExtGoogleMap } from '../../library/extGoogleMap.ts'
import { maps } from '../../library/maps.ts'
import { svgAddress } from '../../library/textIcons.ts'
import { isLayerOn } from '../layerSwitches.ts'

export interface Sensor {
  _id: string
  name?: string
  /** "meteo…", "crop…" or "air…". */
  type?: string | null
  location?: { lat?: number; lng?: number }
}
export interface SensorCollection {
  find(): {
    observe(watcher: {
      added: (sensor: Sensor) => void
      changed: (sensor: Sensor) => void
      removed: (sensor: Sensor) => void
    }): () => void
  }
}
type OpenPanel = (panel: string) => void

/** Milliseconds in which a second click may still come. */
const CLICK_WAIT = 400
const submit = ({ _id, name }: Sensor, { lat, lng }: Place) =>
  call('Orvana_Sensors_SubmitSensor', { _id, name, location: { lat, lng } })
const tell = (failure: unknown) => feedback(failureText(failure))

/** The farm's sensors on the map; who may edit them also moves and places them there. */
export class SensorMarkers {
  readonly markers: Record<string, google.maps.Marker> = {}
  private readonly fam: ExtGoogleMap
  private unobserve: () => void = () => {}
  private placing: google.maps.MapsEventListener | null = null
  private readonly timers = new Map<string, ReturnType<typeof setTimeout>>()
  private readonly shown = new Map<string, Sensor>()

  constructor(fam: ExtGoogleMap) {
    this.fam = fam
  }

  observe(sensors: SensorCollection, openPanel: OpenPanel): void {
    // Ends an earlier observation first, so that two collections do not feed the same markers.
    this.unobserve()
    const show = (sensor: Sensor) => {
      // A coordinate of 0 counts as missing. A sensor that loses its location also loses its
      // marker here.
      if (!sensor.location?.lat || !sensor.location.lng) return this.remove(sensor._id)
      this.shown.set(sensor._id, sensor)
      // An existing marker gets a new position and title only; its icon, its listeners and the
      // right to edit stay as they were at rendering.
      if (this.markers[sensor._id]) this.update(sensor)
      else this.render(sensor, openPanel)
    }
    this.unobserve = sensors.find().observe({ added: show, changed: show, removed: ({ _id }) => this.remove(_id) })
  }

  render(sensor: Sensor, openPanel: OpenPanel): void {
    const { _id, name = '' } = sensor
    const mayEdit = userIsInGroup('admins') || userIsInRoleOrIsCompanyAdmin('sensors.edit')
    const look = { icon: sensorIcon(sensor), zIndex: 1, title: name, visible: isLayerOn('sensorLabels') }
    const marker = this.fam.addMarker({ position: placeOf(sensor), ...look })
    this.markers[_id] = marker
    marker.addListener('click', (event: google.maps.MapMouseEvent) => {
      if (this.fam.takesPress(event)) return
      // The two clicks of a double click would otherwise leave two selections waiting, of which
      // the map remembers just the later one.
      clearTimeout(this.timers.get(_id))
      const select = () => {
        commit('sensorsStore/setActiveSensor', _id)
        openPanel('sensors')
      }
      // An editor's click waits 400 ms so that a double click can cancel it. For others no double
      // click is listened for, so the selection follows without that delay.
      this.timers.set(_id, setTimeout(select, mayEdit ? CLICK_WAIT : 0))
    })
    if (!mayEdit) return
    let moving = false
    marker.addListener('dblclick', () => {
      if (this.fam.takesClicks || this.fam.isDrawnOn()) return
      clearTimeout(this.timers.get(_id))
      moving = !moving
      marker.setOptions({ opacity: moving ? 0.8 : 1, draggable: moving })
      feedback(moving ? 'map.sensors.movingOn' : 'map.sensors.movingOff', 5000)
    })
    marker.addListener('dragend', ({ latLng }: google.maps.MapMouseEvent) => {
      const known = this.shown.get(_id) ?? sensor
      if (!latLng) return
      submit(known, latLng.toJSON()).catch((failure: unknown) => {
        tell(failure)
        // The marker already stands where it was dropped, so a refusal moves it back. The sensor
        // is looked up again because it may have changed during the call; if it has been removed,
        // nothing happens.
        this.update(this.shown.get(_id) ?? known)
      })
    })
  }

  /** Each click places the first sensor that has no place yet; clicks while one is being saved don't count. */
  place(sensors: readonly Sensor[], told: (rest: Sensor[]) => void): void {
    // Takes away the click listener of an earlier round, which would otherwise place sensors from
    // its own list.
    this.stopPlacing()
    let rest = [...sensors]
    let busy = false
    this.fam.setOptions({ draggableCursor: 's-resize' })
    // a sensor stands in a field, which would open its window
    this.fam.takeClicks(this, true)
    this.placing = this.fam.onMap('click', ({ latLng }: google.maps.MapMouseEvent) => {
      const [first] = rest
      if (!first || !latLng || busy) return
      busy = true
      submit(first, latLng.toJSON())
        .then(() => {
          // The list is shortened only after a successful save. With A and B, a failed click
          // leaves A first for the next click; a successful one reports B as the rest, and the
          // following one an empty list.
          rest = rest.slice(1)
          if (!rest.length) this.stopPlacing()
          told(rest)
        }, tell)
        .finally(() => (busy = false))
    })
  }

  /**
   * May be called when nothing is being placed, as place and stop both do.
   */
  stopPlacing(): void {
    this.placing?.remove()
    this.placing = null
    this.fam.takeClicks(this, false)
    this.fam.setOptions({ draggableCursor: null })
  }

  /**
   * Reaches the markers that exist now; those rendered later read the layer's switch themselves.
   */
  toggle(visible: boolean): void {
    for (const marker of Object.values(this.markers)) marker.setVisible(visible)
  }

  stop(): void {
    this.unobserve()
    this.unobserve = () => {}
    this.stopPlacing()
    for (const id of Object.keys(this.markers)) this.remove(id)
  }

  private update(sensor: Sensor): void {
    this.markers[sensor._id]?.setPosition(placeOf(sensor))
    this.markers[sensor._id]?.setTitle(sensor.name ?? '')
  }

  private remove(id: string): void {
    // A click that is still waiting would otherwise select a sensor that has gone.
    clearTimeout(this.timers.get(id))
    this.timers.delete(id)
    this.shown.delete(id)
    if (this.markers[id]) this.fam.removeMarker(this.markers[id])
    delete this.markers[id]
  }
}

/**
 * observe lets through only sensors with both coordinates; the zeros stand in where render is
 * called directly without them.
 */
const placeOf = ({ location }: Sensor) => ({ lat: location?.lat ?? 0, lng: location?.lng ?? 0 })

/** A cloud for weather stations, a thermometer for probes in crops, and wind for the quality of the air. */
const glyphs = {
  meteo: 'M19.4 10A7.5 7.5 0 0 0 5.4 8 6 6 0 0 0 6 20h13a5 5 0 0 0 .4-10z',
  crop: 'M15 13V5a3 3 0 0 0-6 0v8a5 5 0 1 0 6 0zm-4-8a1 1 0 0 1 2 0v6h-2z',
  air: 'M2 8h13.5A3.5 3.5 0 1 0 12 4.5h2A1.5 1.5 0 1 1 15.5 6H2zm0 5h16.5a1.5 1.5 0 0 1 0 3v2a3.5 3.5 0 0 0 0-7H2zm0 5h9.5a1 1 0 1 1-1 1h-2a3 3 0 1 0 3-3H2z',
}

function sensorIcon({ type }: Sensor): google.maps.Icon {
  // The beginning of the type picks the glyph. A missing or unknown type leaves the path empty, so
  // the plain circle is shown.
  const glyph = Object.entries(glyphs).find(([kind]) => type?.startsWith(kind))?.[1] ?? ''
  const markup =
    '<svg xmlns="http://www.w3.org/2000/svg" width="30" height="30" viewBox="0 0 30 30">' +
    '<circle cx="15" cy="15" r="13.5" fill="#6a1b9a" stroke="white" stroke-width="3"/>' +
    `<path transform="translate(6.6 6.6) scale(.7)" fill="white" d="${glyph}"/></svg>`
  // The anchor is the middle of the 30 by 30 picture, so the circle's centre marks the place at
  // every zoom.
  return { url: svgAddress(markup), anchor: new maps.Point(15, 15) }
}
