/*
 * Loads six overviews of parcels and sheets as rows of one common shape, and turns such rows into
 * a table of texts. Two loaders read stored extracts, three take lists of parcels through
 * withOwners, and the last maps the farm's own real estates. Fields that an overview doesn't tell
 * stay undefined, and overviewTable picks its columns by the overview's name to match. A new
 * overview therefore needs a name, a label, a loader and a look at those columns.
 */
import { t } from '../../platform/data.ts'
import { RealEstateHelper, RealEstatesApi } from '../../rentals/data/realEstates.ts'
import { cuzkData, type ParcelData } from './cuzkData.ts'
import { ParcelListsApi } from './parcelLists.ts'
import type { Plat } from './plats.ts'

/** What the farm has in the cadastre, asked in six ways. */
const overviewNames = [
  'propertySheets',
  'platDetails',
  'parcelsWithoutRentals',
  'unUsedParcels',
  'usedParcels',
  'ownRealEstates',
] as const
export type OverviewName = (typeof overviewNames)[number]

/**
 * Typed by the names, so a name without a label doesn't compile.
 */
const labels: Record<OverviewName, string> = {
  propertySheets: 'cuzk.downloaded_property_sheet',
  platDetails: 'cuzk.downloaded_plat_details',
  parcelsWithoutRentals: 'cuzk.plats_without_rentals',
  unUsedParcels: 'cuzk.unused_plats',
  usedParcels: 'cuzk.used_plats',
  ownRealEstates: 'cuzk.own_real_estates',
}
/**
 * A function, so that titles are translated when they are asked for and not when the module loads.
 */
export const overviewChoices = () => overviewNames.map(value => ({ value, title: t(labels[value]) }))

export interface OverviewRow {
  /**
   * A key within one overview only: depending on the loader it is a sheet's id in the cadastre,
   * area and number together, or the id of a parcel or real estate.
   */
  _id: string
  /** Of a sheet, or of a parcel. */
  number: string
  areaName: string
  areaCode: string
  /** Undefined where owners aren't told. */
  owners?: string[]
  /**
   * Set only by withOwners; undefined means not told, which is different from false.
   */
  isOwn?: boolean
}

const ownersIn = (data: ParcelData | undefined) =>
  [...cuzkData.getOwners(data).values()].map(owner => cuzkData.getName(owner))
/**
 * Zero per page asks for everything on the one page.
 */
const EVERYTHING = { page: 1, itemsPerPage: 0 }
/** Some names repeat the code. */
const bare = (name: string) => name.replace(/\[[^\]]*\]/g, '').trim()

async function withOwners(plats: readonly Plat[]): Promise<OverviewRow[]> {
  // Neither call needs the other's answer, so they run together; if one fails, the whole overview
  // does.
  const [known, own] = await Promise.all([
    ParcelListsApi.getPlatUserDataByPlats.call({ plat_ids: plats.map(({ _id }) => _id) }),
    RealEstatesApi.getOwnRealEstates.call(),
  ])
  // The entries carry the ids of the parcels, so they can be looked up by those. A parcel without
  // an entry still keeps its row.
  const extracts = new Map(known.map(entry => [entry._id, entry]))
  return plats.map(({ _id, plat_code: number, cadastral_area_name: name, cadastral_area_code: areaCode }) => ({
    _id,
    number,
    areaName: bare(name),
    areaCode,
    owners: ownersIn(extracts.get(_id)),
    isOwn: RealEstateHelper.isOwnRealEstate(number, areaCode, own),
  }))
}

/** All rows of an overview. */
export const overviews: Record<OverviewName, () => Promise<OverviewRow[]>> = {
  async propertySheets() {
    const { items } = await ParcelListsApi.getPropertySheets.call(EVERYTHING)
    return items.map(sheet => {
      // The getters of cuzkData expect a record with the extract in its field, so the bare sheet
      // is wrapped as one.
      const data = { property_sheet_data: sheet }
      return {
        _id: cuzkData.getCuzkPropertySheetId(data),
        number: cuzkData.getPropertySheetId(data),
        areaName: cuzkData.getCadastralAreaName(data),
        areaCode: cuzkData.getCadastralAreaCode(data),
        owners: ownersIn(data),
      }
    })
  },
  async platDetails() {
    const { items } = await ParcelListsApi.getPlatDetails.call(EVERYTHING)
    return items.map(detail => {
      const data = { plat_detail_data: detail }
      const [number, areaCode] = [cuzkData.getPlatCodeFromPlatDetail(detail), cuzkData.getCadastralAreaCode(data)]
      const areaName = cuzkData.getCadastralAreaName(data)
      // A parcel's number recurs in other areas, so the area goes before it: area 600001 and
      // number 12/3 give '600001 12/3'.
      return { _id: `${areaCode} ${number}`, number, areaName, areaCode, owners: ownersIn(data) }
    })
  },
  parcelsWithoutRentals: async () => withOwners(await ParcelListsApi.getPlatsWithoutRental.call()),
  unUsedParcels: async () => withOwners(await ParcelListsApi.getUnusedPlats.call()),
  usedParcels: async () => withOwners(await ParcelListsApi.getUsedPlats.call()),
  async ownRealEstates() {
    const own = await RealEstatesApi.getOwnRealEstates.call()
    // Rows need texts, so missing values become empty ones. Owners are left out, as these are the
    // farm's own.
    return own.map(({ _id, plat_code, cadastral_community, cadastral_community_code }) => ({
      _id,
      number: plat_code ?? '',
      areaName: cadastral_community ?? '',
      areaCode: cadastral_community_code ?? '',
    }))
  },
}

/** The same for a spreadsheet. */
export function overviewTable(name: OverviewName, rows: readonly OverviewRow[]): string[][] {
  const hasOwners = name !== 'ownRealEstates'
  // True just for the three overviews that withOwners fills.
  const tellsOwn = hasOwners && name !== 'propertySheets' && name !== 'platDetails'
  const head = [
    t(name === 'propertySheets' ? 'cuzk.property_sheet' : 'cuzk.plat_code'),
    t('cuzk.cadastral_area_acronym'),
    t('cuzk.cadastral_area_code'),
    ...(hasOwners ? [t('cuzk.owners')] : []),
    ...(tellsOwn ? [t('cuzk.own_real_estate')] : []),
  ]
  // Head and rows follow the same two switches, which keeps cells under their headings: three
  // columns for own real estates, four for sheets and parcel extracts, five for the rest.
  return [
    head,
    ...rows.map(({ number, areaName, areaCode, owners = [], isOwn }) => [
      number,
      areaName,
      areaCode,
      ...(hasOwners ? [owners.join(', ')] : []),
      ...(tellsOwn ? [t(isOwn ? 'yes' : 'no')] : []),
    ]),
  ]
}
