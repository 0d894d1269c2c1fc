import type { RentalPlat } from './rentals.ts'

type Leased = Partial<Pick<RentalPlat, 'overlay_area' | 'price' | 'part' | 'tax' | 'digitized'>>
interface WithPlats {
  plats?: readonly Leased[] | null | undefined
}

/** Some records hold their numbers as texts. */
const amount = (value: unknown): number => (typeof value === 'number' ? value : Number.parseFloat(String(value))) || 0

/** A side of a fraction that is missing, 0 or no number counts as 1. */
const side = (text: string): number => (/^[-+]?\d+(\.\d+)?$/.test(text.trim()) && Number(text)) || 1

/** How much of a parcel a share like "1/2" is; without a slash it is all of it. */
export function readShare(part: string | number | null | undefined): number {
  const [above, below] = String(part ?? '').split('/')
  return below === undefined ? 1 : side(above!) / side(below)
}

const sum = ({ plats }: WithPlats, of: (plat: Leased) => number): number =>
  (plats ?? []).reduce((total, plat) => total + of(plat), 0)

/** Square metres that are leased of a parcel: its other owners may lease theirs under contracts of their own. */
export const leasedArea = ({ overlay_area, part }: Leased): number => amount(overlay_area) * readShare(part)
/** Kč a year for the land of one parcel. */
export const priceOf = (plat: Leased): number => leasedArea(plat) * amount(plat.price)
/** Kč of land tax that go with the rent. */
export const taxOf = ({ tax, digitized }: Leased): number => (digitized === true ? amount(tax) : 0)

/** Square metres. */
export const overlayAreaSum = (rental: WithPlats): number => sum(rental, leasedArea)
/** Kč a year. */
export const priceSum = (rental: WithPlats): number => sum(rental, priceOf)
export const taxSum = (rental: WithPlats): number => sum(rental, taxOf)
