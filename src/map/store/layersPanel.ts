import { reactive } from 'vue'
import { storeLayerVisibility } from '../../accounts/data/users.ts'
import { failureText } from '../../platform/browser.ts'
import { Failure, t, userIsInGroup } from '../../platform/data.ts'
import { feedback } from '../../widgets/offers.ts'
import { isLayerOn, keptLayers, showLayer } from './layerSwitches.ts'
import type { OpenMap } from './openMap.ts'
import { type MapLayer, layers } from './mapParts.ts'

interface LayerRow {
  name: string
  /** Key of the text. */
  label: string
}

/** What the window of layers shows and calls. */
export interface LayersPanelData {
  mainLayers: () => readonly LayerRow[]
  isMainLayerVisible: (key: string) => boolean
  onToggleMainLayer: (key: string) => void
  /** What can be laid over the map for one visit. */
  layers: () => readonly LayerRow[]
  isLayerShown: (name: string) => boolean
  /** Gives whether the layer is shown now. */
  onToggleLayer: (name: string) => boolean
}

const shownOn = new WeakMap<OpenMap, Record<string, boolean>>()

export default function layersPanelData(map: OpenMap): LayersPanelData {
  const pictures = map.screen.fam.getLayersControl()
  const shown = shownOn.get(map) ?? reactive<Record<string, boolean>>({ ...pictures.layersStates })
  shownOn.set(map, shown)
  pictures.onFailure = ({ label }) => feedback('map.layerSilent', 8000, { layer: t(label) })
  const drawn = (): MapLayer[] => layers().filter(({ atFirst }) => atFirst === undefined)

  /** The table says where each one stands, also those that an area draws by itself. */
  function rows(): LayerRow[] {
    const table = map.screen.library.Layers.array.filter(({ adminOnly }) => !adminOnly || userIsInGroup('admins'))
    const known = table.filter(({ name, wmsUrl }) => wmsUrl || drawn().some(layer => layer.name === name))
    return [...known, ...drawn().filter(({ name }) => !table.some(row => row.name === name))]
  }

  function onToggleLayer(name: string): boolean {
    const layer = drawn().find(each => each.name === name)
    if (!layer) return (shown[name] = pictures.toggleLayer(name))
    const on = (shown[name] = !shown[name])
    const tellIfEmpty = (drawn: unknown) => {
      if (drawn === 0 && shown[name]) feedback('map.layerEmpty', 5000, { layer: t(layer.label) })
    }
    showLayer(map, layer, () => !!shown[name]).then(tellIfEmpty, (failure: unknown) => {
      console.warn(failure)
      if (shown[name] !== on) return
      shown[name] = !on
      feedback(failure instanceof Failure ? failureText(failure) : 'map.layerFailed', 5000)
    })
    return on
  }

  return {
    mainLayers: keptLayers,
    isMainLayerVisible: isLayerOn,
    // the choice is the user's own record, and whoever draws the layer follows it
    onToggleMainLayer: name => storeLayerVisibility(name, !isLayerOn(name)),
    layers: rows,
    isLayerShown: name => shown[name] ?? false,
    onToggleLayer,
  }
}
