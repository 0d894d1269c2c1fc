import { endOfDay } from '../../core/data/dates.ts'
import { pollingPeriod } from '../data/deviceSettings.ts'
import { CurrentTrackers, Machines, PolledTrackers } from '../data/trackers.ts'
import { isLayerOn } from './layerSwitches.ts'
import type { OpenMap } from './openMap.ts'

/** Shows or hides what the map draws by itself. */
export default function show({ screen, farm, machines }: OpenMap, on: boolean, layer: string): void {
  if (layer === 'lpisFields' || layer === 'customerFields') {
    if (!isLayerOn('lpisFields')) return farm.control.hideAllFieldPolygons()
    farm.control.showAllFieldPolygons()
    if (!isLayerOn('customerFields')) farm.control.hideCustomerFieldsPolygon()
  } else if (layer === 'machineLabels') {
    const trackers = pollingPeriod(screen.getMapSettings()) ? PolledTrackers : CurrentTrackers
    for (const machine of Machines.find({}).fetch())
      machines.value?.map.updateMachineIcon(machine, trackers, { noLegend: !on })
  } else {
    const [names, labels] = [isLayerOn('fieldNameLabels'), isLayerOn('fieldLabels')]
    void farm.control.updateFieldLabels(endOfDay(screen.state.validIn), names, labels)
  }
}
