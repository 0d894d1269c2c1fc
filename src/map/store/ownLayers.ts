/*
 * Brings the map in line after one switch has changed: fields and their labels are redrawn from
 * what `isLayerOn` tells, and `on` counts for machine labels alone.
 */
import { endOfDay } from '../../core/data/dates.ts'
import { isLayerOn } from './layerSwitches.ts'
import type { OpenMap } from './openMap.ts'

/** Shows or hides what the map draws by itself. */
export default function show({ screen, farm, machines }: OpenMap, on: boolean, layer: string): void {
  if (layer === 'lpisFields' || layer === 'customerFields') {
    // With 'lpisFields' off, customers' fields stay hidden too, even if their own switch is on.
    if (!isLayerOn('lpisFields')) return farm.control.hideAllFieldPolygons()
    farm.control.showAllFieldPolygons()
    if (!isLayerOn('customerFields')) farm.control.hideCustomerFieldsPolygon()
  } else if (layer === 'machineLabels') {
    machines.showLabels(on)
  } else {
    const [names, labels] = [isLayerOn('fieldNameLabels'), isLayerOn('fieldLabels')]
    void farm.control.updateFieldLabels(endOfDay(screen.state.validIn), names, labels)
  }
}
