import { PaginationSchema } from '../../core/data/schemas/defs.ts'
import { as, flag, geometry, list, method, record, text } from '../../platform/data.ts'
import type { Extract } from './extracts.ts'
import type { Plat } from './plats.ts'
import type { PlatUserRecord } from './platUserData.ts'

const on = () => flag().default(false)
const ids = () =>
  list(text().max(50))
    .max(1000)
    .default(() => [])

/** Which parcels a list shows. Switches that are off leave nothing out. */
const PlatsFilterSchema = record({
  search: text().max(200).default(''),
  cadastral_area: text().max(20).default(null),
  /** Watched for changes; with an extract of the sheet, or of the parcel. */
  checkChanges: on(),
  downloadedPropertySheet: on(),
  downloadedPlatDetail: on(),
  parcelsWithoutRentals: on(),
  unUsedParcels: on(),
  usedParcels: on(),
  ownRealEstates: on(),
  withoutOwnRealEstates: on(),
  rentals: ids(),
  /** Ids of sheets in the cadastre. */
  propertySheets: ids(),
})
export type PlatsFilter = ReturnType<typeof PlatsFilterSchema.clean>
export const noPlatsFilter = (): PlatsFilter => PlatsFilterSchema.clean({}, { insert: true })

/** A parcel with what the farm watches of it, and when its owner changed. */
export type ListedPlat = Plat & {
  platUserData?:
    Pick<PlatUserRecord, 'check_plat_detail_changes' | 'check_property_sheet_changes' | 'owners_changed'> | undefined
}
/** A parcel that the farm works, with the fields that lie on it. */
export type WorkedPlat = Plat & { landAreas: { _id: string; name: string }[] }

const seeing = { may: 'real_estates.view', on: 'server' } as const

export const ParcelListsApi = {
  getPlats: method('Cuzk_Plats_GetPlats', {
    args: [PaginationSchema.extend(PlatsFilterSchema)],
    clean: true,
    ...seeing,
    /** Whoever asks about the land under his fields may have none yet. */
    gives: as<{ items: ListedPlat[]; count: number; lacksFields?: boolean }>(),
  }),
  getPlatsByBbox: method('Cuzk_Plats_GetPlatsByBbox', {
    /** Whoever wants to see what is here `atOnce` asks again for the rest. */
    args: [record({ bbox: geometry('Polygon', 'MultiPolygon'), atOnce: flag().optional() })],
    ...seeing,
    /** Land that nobody has looked at before may be on its way, or the office is silent about it. */
    gives: as<{ items: Plat[]; missing?: 'coming' | 'silent' }>(),
  }),
  /** Those of them that the cadastre knows. */
  getPlatsByCodes: method('Cuzk_Plats_GetPlatsByCodes', {
    args: [
      record({ plats: list(record({ plat_code: text().max(50), cadastral_area_code: text().max(20) })).max(5000) }),
    ],
    ...seeing,
    gives: as<Plat[]>(),
  }),
  /** Under a field to a tenth, or to half a hectare. */
  getUsedPlats: method('Cuzk_Plats_GetUsedPlats', { args: [], ...seeing, gives: as<WorkedPlat[]>() }),
  /** Worked, and in no lease that runs or is to come. */
  getPlatsWithoutRental: method('Cuzk_Plats_GetPlatsWithoutRental', { args: [], ...seeing, gives: as<WorkedPlat[]>() }),
  /** Leased or owned, and under no field. */
  getUnusedPlats: method('Cuzk_Plats_GetUnusedPlats', { args: [], ...seeing, gives: as<Plat[]>() }),

  /** What the farm has of these parcels; the ids of the answer are the parcels'. */
  getPlatUserDataByPlats: method('Cuzk_Plats_GetPlatUserDataByPlats', {
    args: [record({ plat_ids: list(text()).max(10_000) })],
    ...seeing,
    gives: as<Pick<PlatUserRecord, '_id' | 'plat_detail_data' | 'property_sheet_data'>[]>(),
  }),
  /** The farm's property sheets, each once; without a page all of them. */
  getPropertySheets: method('Cuzk_Plats_GetPropertySheets', {
    args: [PaginationSchema],
    clean: true,
    ...seeing,
    gives: as<{ items: Extract[]; totalItems: number }>(),
  }),
  getPlatDetails: method('Cuzk_Plats_GetPlatDetails', {
    args: [PaginationSchema],
    clean: true,
    ...seeing,
    gives: as<{ items: Extract[]; totalItems: number }>(),
  }),
}
