/** A parcel of the cadastre. */
export interface Plat {
  _id: unknown
  plat_code: string
  cadastral_area_code?: string | number
  cadastral_area_name?: string
  land_type_name?: string
  /** Square metres. */
  area?: number
  polygon: import('geojson').Polygon
}
export interface ParcelItem {
  _id: string
  contract_number?: string
  name?: string
}
/** Whether a parcel is leased or owned, and by which records. */
export interface ParcelState {
  state?: 'rentals' | 'realEstates'
  items?: ParcelItem[]
}
export interface ParcelOwner {
  nazev?: string[]
  jmeno?: string[]
  prijmeni?: string[]
  bsm1_jmeno?: string[]
  bsm1_prijmeni?: string[]
  bsm2_jmeno?: string[]
  bsm2_prijmeni?: string[]
}

/** What the cadastre knows of parcels. */
export interface ParcelKnowledge {
  getState(plat: Plat, realEstates: unknown, rentals: unknown): ParcelState
  removeFromCache(plat: Plat): void
  isValid(rental: ParcelItem): boolean
  getOwners(platData: unknown): ReadonlyMap<string, ParcelOwner>
}

/** Until the cadastre has said what it knows, a parcel is a parcel and no more. */
export let parcels: ParcelKnowledge = {
  getState: () => ({}),
  removeFromCache: () => undefined,
  isValid: () => true,
  getOwners: () => new Map(),
}

export function knowParcels(knowledge: ParcelKnowledge): void {
  parcels = knowledge
}
