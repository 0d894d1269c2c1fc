import { loadStores, store } from '../../platform/browser.ts'
import { Failure } from '../../platform/data.ts'
import { createRentalPlat } from '../../rentals/data/factories.ts'
import { platKey, type Rental, type RentalPlat, RentalsApi } from '../../rentals/data/rentals.ts'
import type { Plat } from '../data/plats.ts'

const leased = ({ plat_code, cadastral_area_code, area, land_type }: Plat) =>
  createRentalPlat({ ...{ plat_code, land_type }, cadastral_community_code: cadastral_area_code, overlay_area: area })

/** Stores a new lease of these parcels and opens its page. False when the server has refused it, and has said why. */
export async function createLease(plats: readonly Plat[]): Promise<boolean> {
  await loadStores(['rentalsStore'])
  return store.dispatch('rentalsStore/createEmptyRental', plats.map(leased)) as Promise<boolean>
}

/** Gives the lease with those parcels that it didn't hold yet. */
export async function addToLease(_id: string, plats: readonly Plat[]): Promise<Rental> {
  // the list that it was chosen from may be old
  const before = await RentalsApi.getRental.call({ _id })
  if (!before) throw new Failure(404, 'common.notFound')
  const held = new Set(before.plats.map(platKey))
  const added = plats.map(leased).filter(plat => !held.has(platKey(plat as RentalPlat)))
  if (!added.length) throw new Failure(400, 'cadastre.map.heldAlready')
  const rental = { ...before, plats: [...before.plats, ...(added as RentalPlat[])] }
  await RentalsApi.submitRental.call({ ...rental, before })
  return rental
}
