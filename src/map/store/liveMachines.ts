import { pollingPeriod } from '../data/deviceSettings.ts'
import { CurrentTrackers, type Machine, Machines, MImplements, PolledTrackers, TrackersApi } from '../data/trackers.ts'
import { subscribeByName, type Subscription } from '../../platform/browser.ts'
import { isLayerOn } from './layerSwitches.ts'
import { machineMap } from './orMap/index.ts'
import type { MapScreen } from './screen.ts'

/** What the map needs of the records; the way of a followed machine is asked for apart. */
const SHOWN = Object.fromEntries(
  [
    ...['_id', 'tracker_id', 'aggs', 'moto.t', 'moto.s', 'moto.f'],
    ...['speed', 'lat', 'lng', 'local_date', 'gps.sat_count', 'gps.status'].map(key => `last_record.${key}`),
    ...['speed', 'lat', 'lng', 'gps.sat_count', 'gps.status'].map(key => `last_position_record.${key}`),
  ].map(key => [key, 1] as const),
)

/** Shows where the farm's machines are, for as long as the map screen is open. */
export function liveMachines(screen: MapScreen) {
  const map = machineMap()
  const held = [TrackersApi.MACHINES, TrackersApi.IMPLEMENTS].map(({ name }) => subscribeByName(name, []))
  let trackers: Subscription | undefined
  map.machineIconOptions = { noLegend: !isLayerOn('machineLabels') }
  map.setOnMachineFocusChange(trackerId => (screen.state.focusedTrackerId = trackerId))

  function watch(): void {
    const settings = screen.getMapSettings()
    const polls = !!pollingPeriod(settings)
    trackers?.stop()
    trackers = polls ? undefined : subscribeByName(TrackersApi.TRACKERS.name, [null, SHOWN])
    const focused = () => focusedMachine()?._id
    const source = polls ? PolledTrackers : CurrentTrackers
    map.observeMachines(Machines, source, MImplements, null, null, null, settings, focused)
  }

  const focusedMachine = (): Machine | undefined => {
    const { focusedTrackerId } = screen.state
    return focusedTrackerId ? Machines.findOne({ tracker_id: focusedTrackerId }) : undefined
  }

  function placeOf({ tracker_id }: Machine): google.maps.LatLngLiteral | undefined {
    const source = pollingPeriod(screen.getMapSettings()) ? PolledTrackers : CurrentTrackers
    const { lat, lng } = (tracker_id && source.findOne({ tracker_id })?.last_position_record) || {}
    return lat && lng ? { lat, lng } : undefined
  }

  screen.onLeave(() => {
    map.leave()
    trackers?.stop()
    for (const subscription of held) subscription.stop()
  })
  watch()
  return { map, watch, focusedMachine, placeOf, unfocus: () => map.focusMachine(null) }
}

export type LiveMachines = ReturnType<typeof liveMachines>
