/*
 * Declares the collection of a farm's own real estate, the methods that read, change and fill it,
 * and the code lists that describe it. The record type is derived from the schema, which also
 * shapes what `submitRealEstate` accepts, so a change to the schema reaches storage, arguments and
 * results together. A separate helper tells whether a parcel is among records that the caller has
 * already loaded.
 */
import { parcelCode } from '../../cadastre/data/parcelCode.ts'
import { PaginationSchema } from '../../core/data/schemas/defs.ts'
import {
  as,
  collection,
  type DocumentOf,
  free,
  method,
  publication,
  record,
  text,
  textTable,
} from '../../platform/data.ts'
import { RealEstatesSchema } from './schemas/realEstates.ts'
import { realEstateTypes } from './tables/kinds.ts'

/** Land, buildings and flats of the farm's own. */
export const RealEstates = collection('Orvana.RealEstates', RealEstatesSchema, { indexes: ['company_id', 'user_id'] })
export type RealEstate = DocumentOf<typeof RealEstates>

/**
 * Just the two fields that identify a parcel, so that partial records, such as those of
 * `getPlatCodesInRealEstates`, can be compared too.
 */
type ParcelNumber = { plat_code?: string | null | undefined; cadastral_community_code?: string | null | undefined }

export const RealEstateHelper = {
  // Both numbers have to match, as the same parcel number occurs in many cadastral communities.
  isOwnRealEstate(platCode: string, cadastralCode: string, realEstates: readonly ParcelNumber[]): boolean {
    // Wanted and stored numbers go through `parcelCode` with the same second argument; changing it
    // on one side alone could make equal parcels differ. Blanks around the area don't count: " 123
    // " matches "123".
    const [wanted, area] = [parcelCode(platCode, 'st.'), cadastralCode.trim()]
    // Records that lack either number are passed over first, which also keeps `trim` from being
    // called on null.
    return realEstates.some(
      ({ plat_code: code, cadastral_community_code: of }) =>
        !!code && !!of && parcelCode(code, 'st.') === wanted && of.trim() === area,
    )
  },
}

/**
 * Has to list each type that is offered below, or there is no label for it.
 */
const label = textTable('real_estate_type_', ['land', 'unit', 'building'])
/**
 * Labels are looked up at each call and not once when the module loads. The order here is the
 * order of the options.
 */
export const realEstateTypeOptions = () =>
  [realEstateTypes.LAND, realEstateTypes.BUILDING, realEstateTypes.UNIT].map(value => ({ value, label: label(value) }))

/** A row of a code list; `item` holds what the register says. */
export interface CodeRow<Item> {
  code: string
  item: Item
}
/**
 * The lists differ only in the fields of `item`; `code` is the same in all, so a row can be found
 * without knowing its list.
 */
export type LegalRelationship = CodeRow<{ pravvz: string; naz_pravvz: string }>
export type BuildingCode = CodeRow<{ k_stavby: string; naz_stavby: string }>
export type UnitCode = CodeRow<{ k_jednotky: string; naz_jednotky: string }>
export type ForestType = CodeRow<{ kod_slt: string }>

const One = record({ _id: text() })
/**
 * The right to see is spelled with `real_estates`, the right to edit with `real_estate`.
 */
const seeing = { may: 'real_estates.view', on: 'server' } as const
const editing = { may: 'real_estate.edit', on: 'server' } as const

/**
 * What is submitted has no `user_id`, `company_id`, `created` or `updated`, as the schema is taken
 * without them; `before` is added for the call and may be left out.
 */
export const RealEstatesApi = {
  PUB: {
    /** The one that was changed last, and of it only when: whoever has counted with them counts anew. */
    LATEST: publication('Orvana_Rentals_LatestRealEstate', { may: 'real_estates.view' }),
  },
  getRealEstates: method('Orvana_Rentals_GetRealEstates', {
    args: [PaginationSchema],
    clean: true,
    ...seeing,
    gives: as<{ items: RealEstate[]; totalItems: number }>(),
  }),
  getRealEstate: method('Orvana_Rentals_GetRealEstate', {
    args: [One],
    ...seeing,
    gives: as<RealEstate | undefined>(),
  }),
  submitRealEstate: method('Orvana_Rentals_SubmitRealEstate', {
    args: [
      RealEstatesSchema.omit('user_id', 'company_id', 'created', 'updated').extend({
        before: free<Partial<RealEstate>>().optional(),
      }),
    ],
    clean: 'changes',
    ...editing,
    gives: as<string>(),
  }),
  deleteRealEstate: method('Orvana_Rentals_DeleteRealEstate', { args: [One], ...editing }),
  /** All of the farm's. */
  getOwnRealEstates: method('Cuzk_Rentals_GetOwnRealEstates', { args: [], ...seeing, gives: as<RealEstate[]>() }),
  getPlatCodesInRealEstates: method('Orvana_Rentals_GetPlatCodesInRealEstates', {
    args: [],
    ...seeing,
    gives: as<Pick<RealEstate, '_id' | 'type' | 'name' | 'plat_code' | 'cadastral_community_code'>[]>(),
  }),
  /** Adds what an owner has on a property sheet, and nothing that is there. Gives how many were added. */
  fillFromPropertySheet: method('Orvana_Cuzk_FillRealEstatesFromPropertySheet', {
    args: [free<object>(), free<object>()],
    ...editing,
    gives: as<number>(),
  }),
}

/**
 * These ask only for a signed-in user, not for the right to see real estate, and take no
 * arguments, so each gives its list whole.
 */
export const CodeListsApi = {
  getLegalRelationships: method('Orvana_Rentals_GetLegalRelationships', {
    args: [],
    may: 'signedIn',
    on: 'server',
    gives: as<LegalRelationship[]>(),
  }),
  getBuildingCodes: method('Orvana_Rentals_GetBuildingCodes', {
    args: [],
    may: 'signedIn',
    on: 'server',
    gives: as<BuildingCode[]>(),
  }),
  getUnitCodes: method('Orvana_Rentals_GetUnitCodes', {
    args: [],
    may: 'signedIn',
    on: 'server',
    gives: as<UnitCode[]>(),
  }),
  getForestTypes: method('Orvana_Rentals_GetForestTypes', {
    args: [],
    may: 'signedIn',
    on: 'server',
    gives: as<ForestType[]>(),
  }),
}
