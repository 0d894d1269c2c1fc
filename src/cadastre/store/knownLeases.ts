import { RealEstatesApi } from '../../rentals/data/realEstates.ts'
import { RentalsApi } from '../../rentals/data/rentals.ts'
import type { Plat } from '../data/plats.ts'
import { stateHelper } from '../data/stateHelper.ts'

const ask = () =>
  Promise.all([RentalsApi.getPlatCodesInRentals.call(), RealEstatesApi.getPlatCodesInRealEstates.call()])
/** What the farm has leased, and what it owns. */
export type Known = Awaited<ReturnType<typeof ask>>

export const leasesOn = (plat: Plat, [rentals, realEstates]: Known): number =>
  stateHelper.getState(plat, realEstates, rentals).items?.length ?? 0

/** Asks once what the farm has leased and owns, until a lease changes. */
export function knownLeases() {
  let asked: Promise<Known> | undefined
  let answered: Known | undefined
  return {
    async loadAdditionalInfoToCuzk(): Promise<Known> {
      asked ??= ask().then(answers => {
        stateHelper.removeAllFromCache()
        return (answered = answers)
      })
      try {
        return await asked
      } catch (failure) {
        asked = undefined
        throw failure
      }
    },
    askAnew: (): void => void (asked = undefined),
    /** As far as the farm's leases have been asked for. */
    countOn: (plat: Plat): number => (answered ? leasesOn(plat, answered) : 0),
  }
}
