import { as, flag, list, method, record, text } from '../../platform/data.ts'

/** A parcel as the cadastral office's own search tells it. */
export interface FoundParcel {
  Parcela: {
    /** 1 is a building parcel. */
    druhCislovaniPar: number
    kmenoveCislo: number
    poddeleniCisla?: number
    /** Id of its property sheet in the cadastre; some parcels stand on none. */
    lvId?: string
  }
}

/** Kč for an extract. */
export interface PriceInfo {
  platDetailPrice: number
  propertySheetPrice: number
}

const seeing = { may: 'real_estates.view', on: 'server' } as const
const ordering = { may: 'real_estate.edit', on: 'server', clean: true } as const
const id = () => text().max(50)
/** A sheet's number, or its id in the cadastre. The office is asked for whatever is typed there. */
export const sheetDigits = () => id().pattern(/^\s*\d[\s\d]*$/)
/** The price was agreed to beforehand. */
const automaticApprovement = flag().optional()

/** Orders extracts, each as a request that waits for its price to be approved, and looks up what they are asked by. */
export const OrdersApi = {
  downloadPlatDetail: method('Cuzk_Plats_DownloadPlatDetail', {
    args: [record({ _id: text(), automaticApprovement })],
    ...ordering,
  }),
  /** By area and numbers, or by ids in the cadastre. */
  downloadPropertySheet: method('Cuzk_Plats_DownloadPropertySheet', {
    args: [
      record({
        cadastral_area_code: id().optional(),
        ids: list(sheetDigits()).max(1000).optional(),
        cuzkIds: list(sheetDigits()).max(1000).optional(),
        plat_user_data_id: text().optional(),
        automaticApprovement,
      }),
    ],
    ...ordering,
  }),
  getPriceInfo: method('Cuzk_Plats_GetCuzkPriceInfo', { args: [], ...seeing, gives: as<PriceInfo>() }),
  /** The sheet on which a parcel stands, both by their ids in the cadastre; empty when there is none. */
  getPropertySheetCuzkId: method('Cuzk_Plats_GetPropertySheetCuzkId', {
    args: [record({ id: id() })],
    ...seeing,
    gives: as<string>(),
  }),
  findPlatInCuzk: method('Cuzk_Plats_FindPlatInCuzk', {
    args: [
      record({
        id: id().optional(),
        cadastralAreaCode: id().optional(),
        tribalNumber: id().optional(),
        subdivision: id().optional(),
      }),
    ],
    ...seeing,
    clean: true,
    gives: as<FoundParcel[]>(),
  }),
}
