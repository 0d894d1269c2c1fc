import type { Place } from '../../core/data/geometry/index.ts'
import type { OpenMap } from '../../map/offers.ts'
import { session } from '../../platform/browser.ts'
import type { Plat } from '../data/plats.ts'

export const LAYER = 'KN_PARCELS_PARCELS'

/** In the browser's history; a window over the page has the same. */
const step = () => (history.state as { position?: number } | null)?.position
interface View {
  step: number | undefined
  center: Place
  zoom: number
  hasParcels: boolean
  selected: readonly SelectedBefore[]
}
/** A parcel, and in how many leases it was. */
export interface SelectedBefore {
  plat: Plat
  leases: number
}
const KEY = 'cadastre.leftMap'

/** Whoever comes back from a lease that he has made on the map is where he was. */
export function keepMap({ screen: { fam } }: OpenMap, hasParcels: boolean, selected: readonly SelectedBefore[]): void {
  const view: View = { step: step(), center: fam.getCenter(), zoom: fam.getZoom(), hasParcels, selected }
  session.set(KEY, view)
}

export default async function returnToMap(map: OpenMap): Promise<void> {
  const view = session.get<View>(KEY)
  if (view?.step !== step()) return
  session.set(KEY, undefined)
  if (!view) return
  const { selectAgain, showPlats } = await import('../ui/map/parcelPanels.ts')
  const { fam, isOpen } = map.screen
  if (!isOpen()) return
  const look = () => {
    fam.setZoom(view.zoom)
    fam.setCenter(view.center)
  }
  look()
  if (view.selected.length) await selectAgain(map, view.selected)
  if (!view.hasParcels || !isOpen()) return
  // its switch in the window of layers begins with this
  fam.getLayersControl().layersStates[LAYER] = true
  const shown = showPlats(map, true)
  // whoever switches the layer on is brought near; whoever comes back is where he was
  look()
  await shown
}
