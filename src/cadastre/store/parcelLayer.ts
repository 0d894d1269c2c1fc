import type { MultiPolygon } from 'geojson'
import type { OpenMap } from '../../map/offers.ts'
import { failureText } from '../../platform/browser.ts'
import { feedback } from '../../widgets/offers.ts'
import type { Bounds } from '../data/mapSquares.ts'
import { ParcelListsApi } from '../data/parcelLists.ts'
import type { Plat } from '../data/plats.ts'
import type { Known } from './knownLeases.ts'
import { uncovered } from './newlyVisibleBounds.ts'

/** The farthest view that shows parcels: a lower bound, whatever its name says. */
const MAX_ZOOM_TO_SHOW_PLATS = 17

const landOf = (areas: readonly Bounds[]): MultiPolygon => ({
  type: 'MultiPolygon',
  coordinates: areas.map(({ west, south, east, north }) => [
    [west, east, east, west, west].map((lng, i) => [lng, i === 0 || i === 1 || i === 4 ? south : north]),
  ]),
})

export const tell = (failure: unknown) => void feedback(failureText(failure), 5000)

interface Drawn {
  known: () => Promise<Known>
  draw: (plat: Plat, known: Known) => void
  /** Takes all parcels off the map that are there for the layer alone. */
  clear: () => void
}

/** The layer of all parcels in view. What has been in view before is not asked for again. */
export function parcelLayer(
  { fam, isOpen }: OpenMap['screen'],
  state: { showCadastralAreas: boolean },
  { known, draw, clear }: Drawn,
) {
  /** The view whose parcels have all come. */
  let drawnView: Bounds | undefined
  /** How often the layer was switched; what was asked for before says nothing of what is drawn now. */
  let switches = 0
  /** How many views were asked for: whoever has moved on waits for no earlier one. */
  let views = 0
  let isToldToWait = false
  let isToldToZoom = false

  async function renderCuzkPlats(): Promise<void> {
    if (!state.showCadastralAreas) return
    const isFar = fam.getZoom() < MAX_ZOOM_TO_SHOW_PLATS
    if (isFar && !isToldToZoom) feedback('packages.ui-map.pages.Map_page.feedbacks.callToZoom', 5000)
    isToldToZoom = isFar
    const view = fam.map.getBounds()?.toJSON()
    const areas = view && !isFar ? uncovered(view, drawnView) : []
    if (!areas.length) return
    const [since, mine] = [switches, ++views]
    const isLatest = () => isOpen() && since === switches && mine === views
    /** Draws what has come, and tells whether more is on its way. */
    async function take(atOnce: boolean): Promise<boolean> {
      const [leases, { items, missing }] = await Promise.all([
        known(),
        ParcelListsApi.getPlatsByBbox.call({ bbox: landOf(areas), atOnce }),
      ])
      if (!isOpen() || since !== switches) return false
      for (const plat of items) draw(plat, leases)
      if (!isLatest()) return false
      if (!missing) {
        drawnView = view
        isToldToWait = false
      }
      // the next move asks for the rest
      if (missing === 'silent') feedback('cadastre.land.partial', 5000)
      return missing === 'coming'
    }
    async function takeRest(): Promise<void> {
      if (!isToldToWait) feedback('cadastre.land.coming', 5000)
      isToldToWait = true
      while (await take(false));
    }
    if (await take(true)) takeRest().catch((failure: unknown) => isLatest() && tell(failure))
  }

  /** Follows the layer's switch. */
  async function showLayer(isOn: boolean): Promise<void> {
    switches++
    if (isOn) {
      if (fam.getZoom() < MAX_ZOOM_TO_SHOW_PLATS) fam.setZoom(MAX_ZOOM_TO_SHOW_PLATS)
      state.showCadastralAreas = true
      try {
        return await renderCuzkPlats()
      } catch (failure) {
        state.showCadastralAreas = false // as its switch
        throw failure
      }
    }
    state.showCadastralAreas = false
    drawnView = undefined
    clear()
  }

  fam.onMap('idle', () => renderCuzkPlats().catch(tell))
  return { showLayer }
}
