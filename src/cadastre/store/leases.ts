import { shallowRef } from 'vue'
import { round } from '../../core/data/numbers.ts'
import { act, loadStores, stillRevocable } from '../../platform/browser.ts'
import { Failure } from '../../platform/data.ts'
import { createRentalPlat } from '../../rentals/data/factories.ts'
import { sharedOut } from '../../rentals/data/instalments.ts'
import { pricedByKind } from '../../rentals/data/pricing.ts'
import { platKey, type Rental, type RentalPlat, RentalsApi } from '../../rentals/data/rentals.ts'
import { priceSum, taxSum } from '../../rentals/data/sums.ts'
import type { Plat } from '../data/plats.ts'

const leased = ({ plat_code, cadastral_area_code, area, land_type }: Plat) =>
  createRentalPlat({ plat_code, land_type, cadastral_community_code: cadastral_area_code, overlay_area: area })

/**
 * Begins a lease of these parcels and opens its page; it is stored when somebody saves it. False when the server has refused
 * it, and has said why.
 */
export async function createLease(plats: readonly Plat[]): Promise<boolean> {
  await loadStores(['rentalsStore'])
  return act('rentalsStore/createEmptyRental', plats.map(leased))
}

const named = ({ plat_code, cadastral_community_code, part }: RentalPlat) => ({
  plat_code,
  cadastral_community_code,
  ...(part && { part }),
})

/** Counts up whenever a lease has got parcels. */
export const changes = shallowRef(0)

/**
 * Adds those parcels that the lease didn't hold yet, at its price for their kind. Gives it with the numbers of other leases
 * that stand and have one of them too.
 */
export async function addToLease(
  _id: string,
  plats: readonly Plat[],
): Promise<{ rental: Rental; alsoIn: string[]; isFree: boolean }> {
  const begin = stillRevocable()
  // the list that it was chosen from may be old
  const before = await RentalsApi.getRental.call({ _id })
  if (!before) throw new Failure(404, 'common.notFound')
  const held = new Set(before.plats.map(platKey))
  const added = plats.map(leased).filter(plat => !held.has(platKey(plat)))
  if (!added.length) throw new Failure(400, 'cadastre.map.heldAlready')
  // where each parcel has its price, the one that all have is meant
  const [price, ...others] = new Set(before.plats.map(plat => plat.price ?? 0))
  const like = added.map(plat => (price && !others.length ? { ...plat, price } : plat))
  const priced = pricedByKind(like, before.land_type_prices ?? [])
  const whole = { ...before, plats: [...before.plats, ...priced] }
  const total = round(priceSum(whole) + taxSum(whole), 2)
  const rental = whole.calculate_total_price
    ? { ...whole, total_price: total, payments: sharedOut(whole.payments, total) }
    : whole
  await begin(() => RentalsApi.submitRental.call({ ...rental, before }))
  changes.value++
  const holders = await RentalsApi.getSameLeases.call({ _id, contract_number: '', plats: priced.map(named) })
  return {
    rental,
    isFree: priced.some(plat => !plat.price),
    alsoIn: holders.map(({ contract_number }) => contract_number || '-'),
  }
}
