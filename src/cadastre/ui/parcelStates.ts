import { useAnswer } from '../../platform/browser.ts'
import { RealEstatesApi } from '../../rentals/data/realEstates.ts'
import { RentalsApi } from '../../rentals/data/rentals.ts'
import type { Plat } from '../data/plats.ts'
import { type PlatState, stateHelper } from '../data/stateHelper.ts'

/** Whether the farm has leased a parcel or owns it; undefined until that is known. */
export function useParcelStates(): (parcel: Plat) => PlatState | undefined {
  const known = useAnswer(async () => {
    const lists = await Promise.all([
      RealEstatesApi.getPlatCodesInRealEstates.call(),
      RentalsApi.getPlatCodesInRentals.call(),
    ])
    stateHelper.removeAllFromCache()
    return lists
  })
  return parcel => known.value && stateHelper.getState(parcel, ...known.value)
}
