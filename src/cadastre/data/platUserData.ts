import { addDays, dayOf } from '../../core/data/dates.ts'
import { pageOf } from '../../core/data/listRequest.ts'
import { QueryConditions } from '../../core/data/time/index.ts'
import {
  as,
  collection,
  type Doc,
  type DocumentOf,
  list,
  method,
  ownedWhere,
  publication,
  record,
  securityQueryWrapper,
  type Selector,
  text,
} from '../../platform/data.ts'
import { cuzkData } from './cuzkData.ts'
import type { Extract } from './extracts.ts'
import { sheetNumber } from './parcelCode.ts'
import { PlatUserDataSchema, TrackingSchema, WatchedSchema } from './schemas/platUserData.ts'

type User = { _id: string }

/** Of a parcel, or of its property sheet. */
export type ExtractKind = 'plat_detail' | 'property_sheet'

export const SHEET = 'property_sheet_data.LIST_TEXT.TEXTY'
export const SHEET_NUMBER = `${SHEET}.ZAHLAVI_LV.CISLO_LV`
const SHEET_ID = `${SHEET}.ZAHLAVI_LV.TEL_ID`
export const PARCEL = 'plat_detail_data.KATASTR.PARCELY_KN.PARCELA_KN'

/** One by one, as a text can be looked for in a stored document, and a list of texts can't. */
const onSheets = (ids: readonly string[]): Selector => ({ $or: ids.map(id => ({ [SHEET_ID]: id })) })

export interface PlatUserDataFilters {
  checkChanges?: boolean | null | undefined
  downloadedPropertySheet?: boolean | null | undefined
  downloadedPlatDetail?: boolean | null | undefined
  /** Ids of sheets in the cadastre. */
  propertySheets?: readonly string[] | null | undefined
  from?: Date | null | undefined
}

/** Without a page or a length all of it is meant. */
export interface OverviewFilters {
  page?: number | null | undefined
  itemsPerPage?: number | null | undefined
  /** Paths into the extracts; of each list the first counts. */
  sortBy?: readonly string[] | null | undefined
  sortDesc?: readonly boolean[] | null | undefined
  /** Parts of a sheet's number, or of a parcel's id in the cadastre. */
  propertySheetId?: string | null | undefined
  platDetailId?: string | null | undefined
}

/** Numbers of sheets are texts, and 100 comes after 99 all the same. */
function overviewPage<T extends object>(
  entries: readonly T[],
  filters: OverviewFilters,
): { items: T[]; totalItems: number } {
  const { page, itemsPerPage, sortBy, sortDesc } = filters
  const path = sortDesc?.length ? sortBy?.[0] : undefined
  const rows = entries.map(entry => ({ entry, key: path && valueAt(entry, path) }))
  const asked = {
    page: page || 1,
    itemsPerPage: itemsPerPage || 0,
    sortBy: path ? ['key'] : [],
    sortDesc: [!!sortDesc?.[0]],
  }
  const { items, totalItems } = pageOf(rows, asked)
  return { items: items.map(({ entry }) => entry), totalItems }
}

const firstOf = (value: unknown): unknown => (Array.isArray(value) ? (value as unknown[])[0] : value)
function valueAt(entry: object, path: string): unknown {
  const steps = path.split('.').filter(step => !/^\d+$/.test(step))
  return steps.reduce<unknown>((value, step) => firstOf((value as Extract | undefined)?.[step]), entry)
}

/** What each farm keeps about parcels: the extracts that it has bought, and what it watches. Only the server writes it. */
export const PlatUserData = collection('Orvana.Cuzk.PlatUserData', PlatUserDataSchema, {
  grows: true,
  indexes: [
    'company_id,plat_id',
    'user_id,plat_id',
    'plat_id',
    'check_plat_detail_changes',
    'check_property_sheet_changes',
  ],
  finders: {
    PLAT_USER_DATA_COLLECTION: 'Orvana.Cuzk.PlatUserData',

    findOneByUserAndPlatId(platId: string, userId: string | undefined) {
      return this.findOne(securityQueryWrapper({ plat_id: platId }, userId))
    },
    findByUserAndPlatIds(platIds: readonly string[], userId: string | undefined) {
      return this.find(securityQueryWrapper({ plat_id: { $in: [...platIds] } }, userId))
    },

    findAllByFilters(filters: PlatUserDataFilters, userId?: string) {
      const { checkChanges, downloadedPropertySheet, downloadedPlatDetail, propertySheets, from } = filters
      const either = (...conditions: Selector[]): Selector => ({ $or: conditions })
      const conditions = [
        checkChanges && either({ check_plat_detail_changes: true }, { check_property_sheet_changes: true }),
        downloadedPropertySheet && { property_sheet_data: { $ne: null } },
        downloadedPlatDetail && { plat_detail_data: { $ne: null } },
        propertySheets?.length && onSheets(propertySheets),
        from && either({ plat_detail_changes_date: { $lte: from } }, { property_sheet_changes_date: { $lte: from } }),
        userId && securityQueryWrapper({}, userId),
      ]
      return this.find({ $and: conditions.filter(condition => !!condition) })
    },

    /** A page of the sheets that a farm has, each with the first parcel that is known to stand on it. */
    findByFiltersWithPropertySheetData(filters: OverviewFilters, user: User) {
      const { propertySheetId } = filters
      const found = this.find(
        securityQueryWrapper(
          {
            property_sheet_data: { $ne: null },
            ...(propertySheetId && { [SHEET_NUMBER]: { $contains: propertySheetId } }),
          },
          user._id,
        ),
      )
      const entries = new Map<string, Omit<PlatUserRecord, 'user_id' | 'company_id'>>()
      for (const { user_id: _user, company_id: _company, ...entry } of found.frozen()) {
        const _id = cuzkData.getCuzkPropertySheetId(entry)
        if (!entries.has(_id)) entries.set(_id, { ...entry, _id })
      }
      return overviewPage([...entries.values()], filters)
    },
    /** A page of the parcels about which a farm has asked the office. */
    findByFiltersWithPlatDetailData(filters: OverviewFilters, user: User) {
      const { platDetailId } = filters
      const about = platDetailId && { [`${PARCEL}.PARCELNI_CISLO.parcela.tel_id`]: { $contains: platDetailId } }
      const found = this.find(securityQueryWrapper({ plat_detail_data: { $ne: null }, ...about }, user._id))
      return overviewPage(found.fetch(), filters)
    },

    /** Of all farms, the records whose parcel (or property sheet) is to be compared with the cadastre on that day. */
    findAllToCheckChanges(date: Date, kind: 'PlatDetail' | 'PropertySheet') {
      const name = kind === 'PlatDetail' ? 'plat_detail' : 'property_sheet'
      const [changes, period] = [`${name}_changes_date`, `${name}_period`] as const
      const watched = this.find({ [`check_${name}_changes`]: true, [changes]: { $lte: date } }).fetch()
      return watched.flatMap(found => {
        const [, month = 0, dayOfMonth = 0] = dayOf(found[changes]).split('-').map(Number)
        const isDue = (day: Date) =>
          checkDays(found[period], day).some(on => on.dayOfMonth === dayOfMonth && (on.month ?? month) === month)
        // the last days of a month may all stand for one that a shorter month lacks
        return isDue(date) && !isDue(addDays(date, -1)) ? [{ ...found, dayOfMonth, month }] : []
      })
    },

    /** Shows a request with the parcel that it was made for. */
    addRequest(_id: string, kind: ExtractKind, requestId: string): void {
      const requests = `${kind}_queue_ids` as const
      this.update({ _id, [requests]: { $ne: requestId } }, { $push: { [requests]: requestId } })
    },

    /** The caller's farm's sheets, each as it was bought last. */
    sheets(where: Selector): Extract[] {
      const asked = ownedWhere({ $and: [{ property_sheet_data: { $ne: null } }, where] })
      const newest = new Map<string, Extract>()
      for (const { property_sheet_data } of this.find(asked, { sort: { last_update: 1 } }).frozen())
        newest.set(cuzkData.getCuzkPropertySheetId({ property_sheet_data }), property_sheet_data as Extract)
      return [...newest].sort(([one], [other]) => (one < other ? -1 : 1)).map(([, sheet]) => sheet)
    },
    sheetsOfNumber(number: string): Extract[] {
      return this.sheets({ [SHEET_NUMBER]: sheetNumber(number) })
    },
    /** By their ids in the cadastre. */
    sheetsOf(ids: readonly string[]): Extract[] {
      return ids.length ? this.sheets(onSheets(ids)) : []
    },
    /** All parcels on sheets of the caller's farm, given by the sheets' ids in the cadastre. */
    parcelsOnSheets(ids: readonly string[]): { plat_code: string; cadastral_area_code: string }[] {
      return this.sheetsOf(ids).flatMap(property_sheet_data => {
        const cadastral_area_code = cuzkData.getCadastralAreaCode({ property_sheet_data })
        const parcels = [...cuzkData.getPlats({ property_sheet_data }).values()]
        return parcels.map(parcel => ({ plat_code: cuzkData.getPlatCode(parcel), cadastral_area_code }))
      })
    },
  },
})
export type PlatUserRecord = DocumentOf<typeof PlatUserData>
export type Watched = Doc<typeof WatchedSchema>
export type Tracking = Partial<Doc<typeof TrackingSchema>>

function checkDays(period: string | null, date: Date) {
  const [, month = 0, day = 0] = dayOf(date).split('-').map(Number)
  switch (period) {
    case 'monthly':
      return QueryConditions.getMonthlyCondition(date, day)
    case 'quarterly':
      return QueryConditions.getQuarterlyCondition(date, day, month)
    case 'semi-annually':
      return QueryConditions.getSemiAnnuallyCondition(date, day, month)
    case 'yearly':
      return QueryConditions.getYearlyCondition(date, day, month)
    default:
      return []
  }
}

const editing = { may: 'real_estate.edit', on: 'server', clean: true } as const
const seeing = { may: 'real_estates.view', on: 'server' } as const

export const PlatUserDataApi = {
  PUB: {
    /** Of one parcel. */
    DETAIL: publication('Orvana_Cuzk_GetPlatUserData', { args: [text()], may: 'real_estates.view' }),
  },
  getPlatUserDataByPlat: method('Cuzk_Plats_GetPlatUserDataByPlat', {
    args: [record({ plat_id: text() })],
    ...seeing,
    gives: as<PlatUserRecord | undefined>(),
  }),
  /** What the farm begins to keep about a parcel. One that it knows already stays as it is. */
  createIfNotExists: method('Cuzk_PlatUserData_CreatePlatUserDataIfNotExists', {
    args: [TrackingSchema.extend({ plat_id: text() })],
    ...editing,
  }),
  /** Changes what is watched. Callers send all they have, and what was bought meanwhile must outlast that. */
  save: method('Cuzk_PlatUserData_SavePlatUserData', {
    args: [TrackingSchema.extend({ _id: text() })],
    ...editing,
    clean: 'changes',
  }),
  /** Who was to pay for what is watched of a parcel, and no longer may. */
  getLostPayers: method('Orvana_Cuzk_GetLostPayers', {
    args: [record({ plat_id: text() })],
    ...editing,
    gives: as<string[]>(),
  }),
  /** Watches all of these parcels in the same way. */
  trackAll: method('Orvana_Cuzk_TrackPlats', {
    // what is left out stays as each parcel has it
    args: [
      record({
        plat_ids: list(text()).max(1000),
        plat_detail: WatchedSchema.optional(),
        property_sheet: WatchedSchema.optional(),
      }),
    ],
    ...editing,
  }),
  /** The farm's sheets of that number, which may lie in several cadastral areas. */
  getPropertySheets: method('Cuzk_Data_GetPropertySheets', {
    args: [record({ propertySheetId: text().max(50) })],
    ...seeing,
    gives: as<{ items: Extract[] }>(),
  }),
}
