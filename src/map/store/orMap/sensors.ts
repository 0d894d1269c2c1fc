import { call, userIsInGroup, userIsInRoleOrIsCompanyAdmin } from '../../../platform/data.ts'
import { store } from '../../../platform/browser.ts'
import { feedback } from '../../../widgets/offers.ts'
import type { ExtGoogleMap } from '../../library/extGoogleMap.ts'
import { maps } from '../../library/maps.ts'
import { isLayerOn } from '../layerSwitches.ts'

export interface Sensor {
  _id: string
  name?: string
  location?: { lat?: number; lng?: number }
}
export interface SensorCollection {
  find(selector: object): {
    fetch(): Sensor[]
    observe(watcher: {
      added: (sensor: Sensor) => void
      changed: (sensor: Sensor) => void
      removed: (sensor: Sensor) => void
    }): () => void
  }
}
type OpenPanel = (panel: string) => void

const CLICK_WAIT = 1000
const submit = ({ _id, name }: Sensor, { lat, lng }: google.maps.LatLngLiteral) =>
  call('Orvana_Sensors_SubmitSensor', { _id, name, location: { lat, lng } })

/** The farm's sensors on the map; who may edit them also moves and places them there. */
export class SensorMarkers {
  readonly markers: Record<string, google.maps.Marker> = {}
  private readonly fam: ExtGoogleMap
  private unobserve: () => void = () => {}
  private placing: google.maps.MapsEventListener | null = null
  private readonly timers = new Map<string, ReturnType<typeof setTimeout>>()

  constructor(fam: ExtGoogleMap) {
    this.fam = fam
  }

  observe(sensors: SensorCollection, openPanel: OpenPanel): void {
    this.unobserve()
    const show = (sensor: Sensor) => {
      if (!sensor.location?.lat || !sensor.location.lng) return this.remove(sensor._id)
      if (this.markers[sensor._id]) this.update(sensor)
      else this.render(sensor, openPanel)
    }
    this.unobserve = sensors.find({}).observe({ added: show, changed: show, removed: ({ _id }) => this.remove(_id) })
  }

  render(sensor: Sensor, openPanel: OpenPanel): void {
    const { _id, name = '', location } = sensor
    const mayEdit = userIsInGroup('admins') || userIsInRoleOrIsCompanyAdmin('sensors.edit')
    const position = { lat: location?.lat ?? 0, lng: location?.lng ?? 0 }
    const icon = this.icon()
    const marker = this.fam.addMarker({ position, icon, zIndex: 1, title: name, visible: isLayerOn('sensorLabels') })
    this.markers[_id] = marker
    marker.addListener('click', ({ latLng }: google.maps.MapMouseEvent) => {
      clearTimeout(this.timers.get(_id))
      const select = () => {
        store.commit('sensorsStore/setActiveSensor', _id)
        this.fam.setZoom(10)
        if (latLng) this.fam.setCenter(latLng)
        openPanel('sensors')
      }
      this.timers.set(_id, setTimeout(select, CLICK_WAIT))
    })
    if (!mayEdit) return
    let moving = false
    marker.addListener('dblclick', () => {
      clearTimeout(this.timers.get(_id))
      moving = !moving
      marker.setOptions({ opacity: moving ? 0.8 : 1, draggable: moving })
      feedback(moving ? 'map.sensors.movingOn' : 'map.sensors.movingOff', 5000)
    })
    marker.addListener('dragend', ({ latLng }: google.maps.MapMouseEvent) => {
      if (latLng) void submit({ _id, name: marker.getTitle() ?? name }, latLng.toJSON()).catch(console.error)
    })
  }

  /** Each click places the first sensor that has no place yet; clicks while one is being saved don't count. */
  place(sensors: readonly Sensor[], told: (rest: Sensor[]) => void): void {
    this.stopPlacing()
    let rest = [...sensors]
    let busy = false
    this.fam.setOptions({ draggableCursor: 's-resize' })
    this.placing = this.fam.onMap('click', ({ latLng }: google.maps.MapMouseEvent) => {
      const [first] = rest
      if (!first || !latLng || busy) return
      busy = true
      submit(first, latLng.toJSON())
        .then(() => told((rest = rest.filter(({ _id }) => _id !== first._id))), console.error)
        .finally(() => (busy = false))
    })
  }

  stopPlacing(): void {
    this.placing?.remove()
    this.placing = null
    this.fam.setOptions({ draggableCursor: null })
  }

  toggle(visible: boolean): void {
    for (const marker of Object.values(this.markers)) marker.setVisible(visible)
  }

  stop(): void {
    this.unobserve()
    this.unobserve = () => {}
    this.stopPlacing()
    for (const id of Object.keys(this.markers)) this.remove(id)
  }

  private update({ _id, name, location }: Sensor): void {
    this.markers[_id]?.setPosition({ lat: location?.lat ?? 0, lng: location?.lng ?? 0 })
    this.markers[_id]?.setTitle(name ?? '')
  }

  private remove(id: string): void {
    clearTimeout(this.timers.get(id))
    this.timers.delete(id)
    if (this.markers[id]) this.fam.removeMarker(this.markers[id])
    delete this.markers[id]
  }

  private icon(): google.maps.Symbol {
    const look = { path: maps.SymbolPath.CIRCLE, scale: 9, strokeWeight: 3, strokeColor: '#ffffff' }
    return { ...look, fillColor: '#1565c0', fillOpacity: 1 }
  }
}
