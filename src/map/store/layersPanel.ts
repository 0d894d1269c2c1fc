import { reactive } from 'vue'
import { storeLayerVisibility } from '../../accounts/data/users.ts'
import { endOfDay } from '../../core/data/dates.ts'
import { CurrentTrackers, Machines, PolledTrackers } from '../data/trackers.ts'
import { pollingPeriod } from '../data/deviceSettings.ts'
import type { Layer } from '../library/layers.ts'
import { isLayerOn } from './layerSwitches.ts'
import type { OpenMap } from './openMap.ts'

/** What the window of layers shows and calls. */
export interface LayersPanelData {
  isMainLayerVisible: (key: string) => boolean
  onToggleMainLayer: (key: string) => void
  /** Pictures that can be laid over the map. */
  layers: () => readonly Layer[]
  isLayerShown: (name: string) => boolean
  /** Gives whether the picture is shown now. */
  onToggleLayer: (name: string) => boolean
}

export function layersPanelData(map: OpenMap): LayersPanelData {
  const { screen, farm } = map
  const { state, fam, library } = screen
  const pictures = fam.getLayersControl()
  const shown = reactive<Record<string, boolean>>({ ...pictures.layersStates })

  /** The user's own records follow him to every device, so the switch is stored first and the map follows. */
  function onToggleMainLayer(key: string): void {
    const on = !isLayerOn(key)
    storeLayerVisibility(key, on)
    const isOn = (other: string) => (other === key ? on : isLayerOn(other))
    if (key === 'lpisFields') {
      if (!on) farm.control.hideAllFieldPolygons()
      // fields that were never loaded are loaded by the screen itself
      else if (state.fieldsLoaded) farm.control.showAllFieldPolygons()
    } else if (key === 'customerFields') {
      if (on) farm.control.showCustomerFieldsPolygon()
      else farm.control.hideCustomerFieldsPolygon()
    } else if (key === 'fieldNameLabels' || key === 'fieldLabels')
      void farm.control.updateFieldLabels(endOfDay(state.validIn), isOn('fieldNameLabels'), isOn('fieldLabels'))
    else if (key === 'machineLabels') {
      const trackers = pollingPeriod(screen.getMapSettings()) ? PolledTrackers : CurrentTrackers
      for (const machine of Machines.find({}).fetch())
        map.machines.value?.map.updateMachineIcon(machine, trackers, { noLegend: !on })
    }
  }

  return {
    isMainLayerVisible: isLayerOn,
    onToggleMainLayer,
    layers: () => library.Layers.array.filter(({ wmsUrl, adminOnly }) => wmsUrl && !adminOnly),
    isLayerShown: name => shown[name] ?? false,
    onToggleLayer: name => (shown[name] = pictures.toggleLayer(name)),
  }
}
