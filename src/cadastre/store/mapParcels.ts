import { effectScope, nextTick, shallowReactive, watch, watchEffect } from 'vue'
import type { OpenMap } from '../../map/offers.ts'
import { act, failureText, getterOf, isSample, stateOf } from '../../platform/browser.ts'
import { t, userIsInRoleOrIsCompanyAdmin } from '../../platform/data.ts'
import type { Rental } from '../../rentals/data/rentals.ts'
import { feedback } from '../../widgets/offers.ts'
import { boundsOf } from '../data/mapSquares.ts'
import { ParcelListsApi } from '../data/parcelLists.ts'
import type { Plat } from '../data/plats.ts'
import { type Known, knownLeases, leasesOn } from './knownLeases.ts'
import { addToLease, createLease } from './leases.ts'
import { keepMap, type SelectedBefore } from './returnToMap.ts'
import { getItemPropertyName, type PanelParcel } from './panelParcels.ts'
import { parcelLayer, tell } from './parcelLayer.ts'

/** Parts of the map, by their names. */
export const SELECTION = 'selectedPlats'
export const LEASE_FINDER = 'platRentalsFinder'

const MOST_PARCELS_AT_ONCE = 2000
/** The map's width with which a farm can be made out beside the card. */
const LEAST_WIDTH_PX = 700
/** People tick several parcels in a row; so long after the last one they are drawn. */
const PAUSE_MS = 300

interface Shown {
  plat: Plat
  /** Chosen in a list, and coloured by what the farm has to do with it. It stays when the layer is switched off. */
  isPicked?: boolean
  isOnSheet?: boolean
}

const keyOf = (plat: Plat) => getItemPropertyName(plat.plat_code, plat.cadastral_area_code)

/** Parcels that came with their outlines needn't be asked for. What the cadastre doesn't know is left out. */
async function findShown(parcels: readonly PanelParcel[], listed: readonly Plat[]): Promise<Shown[]> {
  const found = new Map(listed.map(plat => [keyOf(plat), plat]))
  const keyed = parcels.map(parcel => {
    const { plat_code, cadastral_community_code: cadastral_area_code, property_sheet_context } = parcel
    const key = getItemPropertyName(plat_code, cadastral_area_code)
    return { key, code: { plat_code, cadastral_area_code }, isOnSheet: !!property_sheet_context }
  })
  const missing = keyed.filter(({ key }) => !found.has(key)).map(({ code }) => code)
  for (let i = 0; i < missing.length; i += MOST_PARCELS_AT_ONCE) {
    const plats = missing.slice(i, i + MOST_PARCELS_AT_ONCE)
    for (const plat of await ParcelListsApi.getPlatsByCodes.call({ plats })) found.set(keyOf(plat), plat)
  }
  return keyed.flatMap(({ key, isOnSheet }) => {
    const plat = found.get(key)
    return plat ? { plat, isOnSheet, isPicked: true } : []
  })
}

const atStart = () => ({
  /** The layer is on. */
  showCadastralAreas: false,
  selectedPlats: [] as readonly Plat[],
  /** The parcel whose lease is being looked for. */
  showRentalsFinderModal: null as Plat | null,
  /** The panel's parcels are on their way, or why they don't come. */
  isLoading: false,
  failure: '',
  /** How many of them the cadastre doesn't know. */
  unknown: 0,
  /** The window of a parcel is open. */
  hasWindow: false,
  /** How many have been opened: one takes the place of another. */
  windows: 0,
  areFilled: true,
  areInForeground: true,
})
export type PlatsState = ReturnType<typeof atStart>

const LICENCE = 'https://creativecommons.org/licenses/by/4.0/deed.cs'

/** Names whose parcels are drawn, as their licence asks. */
function sourceNote(): HTMLElement {
  const note = document.createElement('a')
  Object.assign(note, { target: '_blank', rel: 'noopener' })
  note.style.cssText = 'align-self: end; padding: 2px 8px; font-size: 13px; color: #222; background: #fffc'
  watchEffect(() => {
    const isInvented = isSample('cadastreMap')
    note.textContent = t(isInvented ? 'cadastre.sample.name' : 'cadastre.land.source')
    if (isInvented) note.removeAttribute('href')
    else note.href = LICENCE
  })
  return note
}

/** The cadastre's parcels on an open map: those in view, those chosen in the panel, and a selection for a lease. */
function parcelsOn(map: OpenMap) {
  const { screen, farm, field } = map
  const { fam } = screen
  const control = fam.getPlatsControl()
  const state = shallowReactive(atStart())
  control.fieldAt = place => {
    const found = farm.fieldAt(place)
    return (
      found && {
        name: found.name || t('packages.ui-map-lib.controls.FieldControls.noName'),
        open: () => void field.open(found._id),
      }
    )
  }
  control.onWindow = isOpen => {
    state.hasWindow = isOpen
    if (isOpen) state.windows++
    // a click opens one window
    if (isOpen) field.close()
  }
  /** Everything that is drawn, so that it can be drawn anew. */
  let shown = new Map<string, Shown>()
  let hasSource = false
  const scope = effectScope(true)
  /** Counts what was chosen in the panel: only the latest choice is drawn. */
  let choices = 0

  const panel = () => stateOf('cuzkSidePanelStore')
  const isSelected = ({ _id }: Plat) => state.selectedPlats.some(plat => plat._id === _id)
  const mayEdit = () => userIsInRoleOrIsCompanyAdmin('real_estate.edit')

  const farmLeases = knownLeases()
  const { loadAdditionalInfoToCuzk } = farmLeases

  function draw(one: Shown, [rentals, realEstates]: Known): void {
    const { plat, isPicked = false, isOnSheet } = one
    if (shown.has(plat._id)) return
    shown.set(plat._id, one)
    hasSource ||= !!scope.run(() => fam.addControl(sourceNote(), screen.library.maps.ControlPosition.BOTTOM_CENTER))
    const [onCreate, onAdd] = mayEdit() ? [create, findRental] : []
    const colour = isOnSheet ? control.COLORS.BLUE : null
    const done = () => isSelected(plat) && control.changeColorForSelectedPlat(plat)
    const actions = [state, selectOnMap, onCreate, onAdd] as const
    control.addPlat(plat, rentals, realEstates, ...actions, !isPicked, colour, false, done, isPicked)
  }
  function drawAnew(all: readonly Shown[], known: Known): void {
    control.removeAll()
    shown = new Map()
    for (const one of all) draw(one, known)
  }

  const { showLayer } = parcelLayer(screen, state, {
    known: loadAdditionalInfoToCuzk,
    draw: (plat, known) => draw({ plat }, known),
    clear() {
      shown = new Map([...shown].filter(([, { isPicked }]) => isPicked))
      control.removeAllWithoutPermanent()
    },
  })

  /** Draws what is chosen in the panel in place of what was drawn for it before. */
  async function renderSelectedPlats(parcels: readonly PanelParcel[]): Promise<void> {
    const mine = ++choices
    const isLatest = () => mine === choices && screen.isOpen()
    Object.assign(state, { isLoading: true, failure: '' })
    try {
      const listed = getterOf('cuzkSidePanelStore/plats')
      const [known, picked] = await Promise.all([loadAdditionalInfoToCuzk(), findShown(parcels, listed)])
      if (!isLatest()) return
      const isFirst = ![...shown.values()].some(({ isPicked }) => isPicked)
      const others = [...shown.values()].filter(({ plat }) => state.showCadastralAreas || isSelected(plat))
      drawAnew([...picked, ...others.map(({ plat }) => ({ plat, isPicked: isSelected(plat) }))], known)
      state.unknown = parcels.length - picked.length
      if (isFirst) fit(picked.map(({ plat }) => plat))
    } catch (failure) {
      if (isLatest()) state.failure = failureText(failure)
    } finally {
      if (isLatest()) state.isLoading = false
    }
  }
  const selectedParcels = () => getterOf('cuzkSidePanelStore/selectedParcels')

  function fit(plats: readonly Plat[]): void {
    const bounds = new screen.library.maps.LatLngBounds()
    for (const { polygon } of plats) {
      const { west, south, east, north } = boundsOf(polygon)
      bounds.extend({ lat: south, lng: west })
      bounds.extend({ lat: north, lng: east })
    }
    // between the card and an open panel hundreds of parcels would be a single spot
    if (fam.mapContainer.clientWidth < LEAST_WIDTH_PX && !screen.isDrawing()) screen.openPanel('closed')
    void nextTick(() => screen.isOpen() && fam.fitBesideCards(bounds))
  }

  function selectPlat(plat: Plat): void {
    const others = state.selectedPlats.filter(({ _id }) => _id !== plat._id)
    const isNew = others.length === state.selectedPlats.length
    state.selectedPlats = isNew ? [...others, plat] : others
    if (isNew) control.changeColorForSelectedPlat(plat)
    else control.resetColor(plat)
    screen.openModal(SELECTION)
  }

  /** On a phone the list of selected parcels lies over the lower half of the map. */
  function selectOnMap(plat: Plat): void {
    selectPlat(plat)
    const view = fam.map.getBounds()?.toJSON()
    if (!isSelected(plat) || !screen.state.isSmallScreen || !view) return
    const { north, south } = boundsOf(plat.polygon)
    const down = (view.north - (north + south) / 2) / (view.north - view.south)
    if (down > 0.5) fam.map.panBy(0, (down - 0.3) * fam.mapContainer.clientHeight)
  }

  /** Parcels that were chosen in a list, and not on the map yet: those of one moment are brought into view together. */
  let sought: Plat[] = []
  function selectAndShow(plat: Plat): void {
    selectPlat(plat)
    if (!isSelected(plat)) return
    if (!sought.length) setTimeout(() => showSought().catch(console.warn))
    sought.push(plat)
  }
  async function showSought(): Promise<void> {
    const plats = sought
    sought = []
    const known = await loadAdditionalInfoToCuzk()
    if (!screen.isOpen()) return
    for (const plat of plats) draw({ plat, isPicked: true }, known)
    fit(plats)
  }

  function makeLease(plats: readonly Plat[]): Promise<boolean> {
    const selected = state.selectedPlats.map(plat => ({ plat, leases: farmLeases.countOn(plat) }))
    keepMap(map, state.showCadastralAreas, selected)
    return createLease(plats)
  }
  /** Selects again what was selected when the map was left, but for what has got into a lease since. */
  async function selectAgain(selected: readonly SelectedBefore[]): Promise<void> {
    const now = await loadAdditionalInfoToCuzk()
    if (!screen.isOpen()) return
    for (const { plat, leases } of selected) {
      if (isSelected(plat) || leasesOn(plat, now) > leases) continue
      selectPlat(plat)
      draw({ plat, isPicked: true }, now)
    }
  }
  /** The page of a new lease may open late, and nobody means two leases. */
  let isCreating = false
  function create(plat: Plat): void {
    if (isCreating) return
    isCreating = true
    feedback('cadastre.map.creating', 3000)
    void makeLease([plat])
      .catch(tell)
      .finally(() => (isCreating = false))
  }
  function findRental(plat: Plat): void {
    state.showRentalsFinderModal = plat
    screen.openModal(LEASE_FINDER)
  }

  async function add(_id: string, plats: readonly Plat[]): Promise<void> {
    const { rental, alsoIn, isFree } = await addToLease(_id, plats)
    const number = rental.contract_number ?? '-'
    if (alsoIn.length) feedback('cadastre.map.addedTwice', 15_000, { number, others: alsoIn.join(', ') })
    else feedback(isFree ? 'cadastre.map.addedFree' : 'cadastre.map.added', isFree ? 15_000 : 5000, { number })
    follow(rental).catch(tell)
  }
  /** Parcels get their new colours, and their windows tell of the lease. */
  async function follow(rental: Rental): Promise<void> {
    farmLeases.askAnew()
    if (getterOf('cuzkSidePanelStore/parcels').length) await act('cuzkSidePanelStore/updateRental', rental)
    if (panel().platsWithoutRentals.length) await act('cuzkSidePanelStore/loadParcelsWithoutRentals')
    const known = await loadAdditionalInfoToCuzk()
    if (screen.isOpen()) drawAnew([...shown.values()], known)
  }

  scope.run(() => {
    watch(selectedParcels, (parcels, _, onCleanup) => {
      const timer = setTimeout(() => void renderSelectedPlats(parcels), PAUSE_MS)
      onCleanup(() => clearTimeout(timer))
    })
    watch(
      () => panel().showCropColor,
      isOn => (isOn ? farm.control.resetColorForAllFieldsPolygon() : farm.control.renderAllFieldsPolygonGreyColored()),
    )
    watch(
      () => screen.state.showFieldDetailModal,
      field => field && control.closeWindow(),
    )
    watch(
      () => state.areFilled,
      isOn => (isOn ? control.fillContent() : control.showOnlyBoundaries()),
    )
    watch(
      () => state.areInForeground,
      isOn => (isOn ? control.showInForeground() : control.showInBackground()),
    )
  })
  screen.onLeave(() => {
    scope.stop()
    control.fillContent()
    control.showInForeground()
    control.onWindow = () => {}
    control.fieldAt = () => undefined
    void act('cuzkSidePanelStore/reset')
  })
  return { state, showLayer, selectAndShow, selectPlat, selectAgain, makeLease, add, tell, mayEdit }
}

const opened = new WeakMap<OpenMap, ReturnType<typeof parcelsOn>>()
export function parcels(map: OpenMap) {
  const known = opened.get(map) ?? parcelsOn(map)
  opened.set(map, known)
  return known
}
