import { effectScope, shallowReactive } from 'vue'
import type { Place } from '../../../core/data/geometry/index.ts'
import type { OpenMap } from '../../../map/offers.ts'
import { useSubscription } from '../../../platform/browser.ts'
import { userIsInRoleOrIsCompanyAdmin } from '../../../platform/data.ts'
import { type Sensor, Sensors, SensorsApi } from '../../data/sensors.ts'

export const PLACING = 'sensorsPlacing'
/** From farther away the farm's sensors lie on one another. */
const NEAR = 14

/** Those that still wait for a click into the map. */
const placing = shallowReactive({ sensorsWithoutLocation: [] as readonly Sensor[] })

/** Sensors stay on the map for as long as it is open. */
export function start({ screen, machines }: OpenMap): void {
  const scope = effectScope(true)
  scope.run(() => useSubscription(SensorsApi.PUB.ALL, () => (mayView() ? [] : undefined)))
  screen.onLeave(() => scope.stop())
  machines.map.observeSensors(Sensors, screen.openPanel)
}
const mayView = () => userIsInRoleOrIsCompanyAdmin('sensors.view')

export const show = ({ machines }: OpenMap, isOn: boolean): void =>
  machines.map.toggleSensorsVisibility(undefined, isOn)

export interface SensorsPanelData {
  /** The map turns to the place. */
  sensorCenter: (location: Place) => void
  /** Somebody clicks into the map where these stand. */
  unset: (sensors: readonly Sensor[]) => void
}
export const sensorsSidePanelProps = ({ screen, machines }: OpenMap): SensorsPanelData => ({
  sensorCenter(location) {
    screen.fam.setCenter(location)
    if (screen.fam.getZoom() < NEAR) screen.fam.setZoom(NEAR)
  },
  unset(sensors) {
    placing.sensorsWithoutLocation = sensors
    machines.map.sensorPositionListener(
      sensors,
      rest => (placing.sensorsWithoutLocation = sensors.filter(({ _id }) => rest.some(other => other._id === _id))),
    )
    screen.openModal(PLACING)
    // the panel would hide the map
    if (screen.state.isSmallScreen) screen.openPanel('closed')
  },
})

export const sensorsSnackbarProps = ({ screen, machines }: OpenMap) => ({
  sensorsWithoutLocation: placing.sensorsWithoutLocation,
  removeListener() {
    machines.map.sensorPositionRemoveListener()
    screen.closeModal(PLACING)
  },
})
