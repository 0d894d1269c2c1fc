import type { OpenMap } from '../../../map/offers.ts'
import type { Rental } from '../../../rentals/data/rentals.ts'
import { LEASE_FINDER, parcels, type PlatsState, SELECTION } from '../../store/mapParcels.ts'
import type { SelectedBefore } from '../../store/returnToMap.ts'

export const showPlats = (map: OpenMap, isOn: boolean): Promise<void> => parcels(map).showLayer(isOn)

export const selectAgain = (map: OpenMap, selected: readonly SelectedBefore[]): Promise<void> =>
  parcels(map).selectAgain(selected)

/** How the map stands to what the panel has chosen. */
export interface PlatsOnMap extends Readonly<PlatsState> {
  show: (look: Partial<Pick<PlatsState, 'areFilled' | 'areInForeground'>>) => void
}

/** What the panel of the cadastre is given. */
export function cuzkSidePanelProps(map: OpenMap) {
  const { state, selectAndShow } = parcels(map)
  const view: PlatsOnMap = { ...state, show: look => void Object.assign(state, look) }
  return { view, selectedPlats: state.selectedPlats, onSelectPlatCallback: selectAndShow }
}

/** What the window of the selected parcels is given. */
export function selectedPlatsModalProps(map: OpenMap) {
  const { state, selectPlat, makeLease, add, mayEdit } = parcels(map)
  const onClose = () => map.screen.closeModal(SELECTION)
  const { isSmallScreen, showFieldDetailModal } = map.screen.state
  return {
    selectedPlats: state.selectedPlats,
    // a phone has room for one window, and the one that was clicked counts
    isShown: !(isSmallScreen && (state.hasWindow || showFieldDetailModal)),
    mayEdit: mayEdit(),
    onClose,
    onRemove: selectPlat,
    onCreateRental: () => makeLease(state.selectedPlats),
    async onAddToRental({ _id }: Rental) {
      const plats = state.selectedPlats
      await add(_id, plats)
      for (const plat of plats) selectPlat(plat)
      onClose()
    },
  }
}

/** Finds a lease for the one parcel whose window has asked for it. */
export function rentalsFinderModalProps(map: OpenMap) {
  const { state, add, tell } = parcels(map)
  return {
    value: true,
    onClose: () => map.screen.closeModal(LEASE_FINDER),
    onSelectCallback({ _id }: Rental) {
      const plat = state.showRentalsFinderModal
      if (plat) add(_id, [plat]).catch(tell)
    },
  }
}
