import { priceFrom } from './units.ts'
import type { RentalLandTypePrice, RentalPlat } from './rentals.ts'

/** Kč for a square metre of land, by the price of its kind; nothing when that has none. */
export const priceOfKind = (
  prices: readonly RentalLandTypePrice[],
  landType: string | undefined,
): number | undefined => {
  const known = landType ? prices.find(({ land_type }) => land_type === landType) : undefined
  return known && priceFrom('ha', known.price ?? 0)
}

/** Parcels with the prices that were agreed for their kinds; of two prices for one kind the later counts. */
export function pricedByKind(plats: readonly RentalPlat[], prices: readonly RentalLandTypePrice[]): RentalPlat[] {
  const agreed = new Map(prices.flatMap(({ land_type, price }) => (land_type && price ? [[land_type, price]] : [])))
  return plats.map(plat => {
    const price = agreed.get(plat.land_type ?? '')
    return price ? { ...plat, price: priceFrom('ha', price) } : plat
  })
}
