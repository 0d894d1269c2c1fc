import type { Rental, RentalLender, RentalPlat } from './rentals.ts'

/** A new lease, not stored yet. */
export const createRental = (validFrom: Date | null, validTo: Date | null) => ({
  unit: 'm2' as const,
  lenders: [createRentalLender()],
  land_type_prices: [] as Rental['land_type_prices'],
  plats: [{}] as RentalPlat[],
  notice_period_start_date: null,
  notice_period_end_date: null,
  signature_date: null,
  valid_from: validFrom,
  valid_to: validTo,
  total_price: 0,
  calculate_total_price: true,
})

export const createRentalLender = (source?: Partial<RentalLender>): RentalLender => ({
  type: source?.type ?? 'FO',
  address: source?.address ?? {},
  company: source?.company ?? {},
})

type PlatSource = { [K in keyof RentalPlat]?: RentalPlat[K] | null }

/**
 * A parcel with what its source says; names and forest types are looked up anew. What nobody knows is null, which a stored
 * lease takes for missing.
 */
export function createRentalPlat(source: PlatSource = {}): RentalPlat {
  const { cadastral_community_code, plat_code, land_type, part, overlay_area, tax, price, digitized } = source
  return {
    cadastral_community_code: cadastral_community_code || null,
    plat_code: plat_code || null,
    land_type: land_type || null,
    part: part || null,
    digitized: digitized || false,
    overlay_area: overlay_area || null,
    tax: tax || null,
    price: price || null,
  } as RentalPlat
}
