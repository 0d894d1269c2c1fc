/*
 * Builds the zoom buttons and the choice of base map, and hands back a function that brings both
 * in line with the map's present options. The frames are placed once, but the base map buttons
 * exist only after that function has run. Nothing here watches the map, so the caller must run it
 * again after a change.
 */
import { t } from '../../platform/data.ts'
import { ControlPosition } from './controls.ts'
import type { Map as EngineMap } from './map.ts'

/** Base maps by their ids; whoever registers another one names it himself. */
const names: Record<string, string> = { hybrid: 'map.base.photo', OSM: 'map.base.plan' }

function button(className: string, text: string, title: string, act: () => void): HTMLButtonElement {
  const made = document.createElement('button')
  Object.assign(made, { type: 'button', className, textContent: text, title, onclick: act })
  made.setAttribute('aria-label', title)
  return made
}

/** The map's own buttons: nearer, farther, and which picture lies below. */
export function ownButtons(map: EngineMap): () => void {
  const zoom = document.createElement('div')
  zoom.className = 'orv-map-zoom'
  zoom.append(
    button('', '+', t('map.zoomIn'), () => map.leaflet.zoomIn()),
    button('', '−', t('map.zoomOut'), () => map.leaflet.zoomOut()),
  )
  const bases = document.createElement('div')
  bases.className = 'orv-map-bases'
  map.controls[ControlPosition.RIGHT_BOTTOM]!.push(zoom)
  map.controls[ControlPosition.TOP_LEFT]!.push(bases)

  return () => {
    // An option that was never set counts as on; `disableDefaultUI` wins even over an explicit
    // true.
    const isOn = (name: string) => map.get(name) !== false && !map.get('disableDefaultUI')
    zoom.hidden = !isOn('zoomControl')
    const options = map.get('mapTypeControlOptions') as { mapTypeIds?: string[] } | undefined
    // Ids without a registered type drop out: with `hybrid` alone registered one is left, and a
    // choice of one is hidden.
    const offered = (options?.mapTypeIds ?? Object.keys(names)).filter(id => map.mapTypes.get(id))
    bases.hidden = !isOn('mapTypeControl') || offered.length < 2
    bases.replaceChildren(
      ...offered.map(id => {
        const type = map.mapTypes.get(id) as { name?: string | null }
        const name = names[id] ? t(names[id]) : (type.name ?? id)
        const made = button('', name, name, () => map.setMapTypeId(id))
        made.setAttribute('aria-pressed', String(id === map.getMapTypeId()))
        return made
      }),
    )
  }
}
