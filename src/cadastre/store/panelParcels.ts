import type { RealEstate } from '../../rentals/data/realEstates.ts'
import type { Rental, RentalPlat } from '../../rentals/data/rentals.ts'
import { cuzkData } from '../data/cuzkData.ts'
import type { Extract } from '../data/extracts.ts'
import { areaCode, parcelCode } from '../data/parcelCode.ts'
import type { Plat } from '../data/plats.ts'

type Code = Parameters<typeof parcelCode>[0]
type OwnParcel = Pick<RealEstate, 'plat_code' | 'cadastral_community_code' | 'cadastral_community'>

/** Where the parcels of the map's panel come from. */
export interface ParcelSources {
  propertySheets: readonly { propertySheet: Extract }[]
  rentals: readonly Pick<Rental, '_id' | 'contract_number' | 'plats'>[]
  usedPlats: readonly Plat[]
  platsWithoutRentals: readonly Plat[]
  unUsedPlats: readonly Plat[]
  ownRealEstates: readonly OwnParcel[]
  /** Those that are left out, whatever else brings them. */
  withoutOwnRealEstates: readonly OwnParcel[]
}

export interface PanelParcel extends Partial<RentalPlat> {
  plat_code: string
  cadastral_community_code: string
  /** Number of the first lease that holds it. */
  plat_context?: string
  /** Number of the property sheet that lists it. */
  property_sheet_context?: string
}

/** The same for the same parcel, however its codes are written. */
export const getItemPropertyName = (code: Code, area: Code): string =>
  `${parcelCode(String(code ?? '').toLowerCase())}_${areaCode(area).toLowerCase()}`

const withoutBrackets = (name?: string) => name?.replace(/\([^)]*\)|\[[^\]]*\]/g, '').trim()

/** Each parcel once, by its key. */
export function parcelsOf(sources: ParcelSources): Map<string, PanelParcel> {
  const found = new Map<string, PanelParcel>()
  function add({ plat_code, cadastral_community_code, ...more }: Partial<RentalPlat> & Partial<PanelParcel>): void {
    // flats have no parcel, and new leases begin with one that nobody has filled in
    if (!plat_code || !cadastral_community_code) return
    const key = getItemPropertyName(plat_code, cadastral_community_code)
    const { property_sheet_context } = more
    const known = found.get(key)
    if (!known) found.set(key, { plat_code, cadastral_community_code, ...more })
    else if (property_sheet_context) Object.assign(known, { property_sheet_context })
  }

  for (const { contract_number, plats } of sources.rentals)
    for (const plat of plats) add({ ...plat, ...(contract_number && { plat_context: contract_number }) })
  for (const plat of [...sources.usedPlats, ...sources.platsWithoutRentals, ...sources.unUsedPlats])
    add({
      plat_code: plat.plat_code,
      cadastral_community_code: plat.cadastral_area_code,
      cadastral_community: withoutBrackets(plat.cadastral_area_name),
    })
  for (const { plat_code, cadastral_community_code, cadastral_community } of sources.ownRealEstates)
    add({ plat_code, cadastral_community_code, cadastral_community: cadastral_community?.trim() })
  for (const { propertySheet } of sources.propertySheets) {
    const data = { property_sheet_data: propertySheet }
    const ofSheet = {
      cadastral_community: cuzkData.getCadastralAreaName(data),
      cadastral_community_code: cuzkData.getCadastralAreaCode(data),
      property_sheet_context: cuzkData.getPropertySheetId(data),
    }
    for (const parcel of cuzkData.getPlats(data).values()) add({ ...ofSheet, plat_code: cuzkData.getPlatCode(parcel) })
  }
  for (const { plat_code, cadastral_community_code } of sources.withoutOwnRealEstates)
    found.delete(getItemPropertyName(plat_code, cadastral_community_code))
  return found
}

/** Those that the farm doesn't own, each once. */
export function uncoveredPlats<P extends Plat>(plats: readonly P[], realEstates: readonly OwnParcel[]): P[] {
  const found = new Map(plats.map(plat => [getItemPropertyName(plat.plat_code, plat.cadastral_area_code), plat]))
  for (const { plat_code, cadastral_community_code } of realEstates)
    found.delete(getItemPropertyName(plat_code, cadastral_community_code))
  return [...found.values()]
}
