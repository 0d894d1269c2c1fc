import { chosen } from '../../core/data/schemas/defs.ts'
import {
  anything,
  as,
  date,
  Failure,
  flag,
  list,
  method,
  number,
  publication,
  record,
  text,
} from '../../platform/data.ts'
import type { FieldCrop } from '../../fields/data/cropRecords.ts'
import { EDIT_CROPS } from '../../fields/data/permissions.ts'
import type { Activity } from './activityRecords.ts'
import type { CropOfSowing, SowingOfWork } from './cropsOfSowing.ts'
import { EDIT_ACTIVITIES, SEE_ACTIVITIES } from './rights.ts'
import { ActivityFilterSchema, BaseFilterSchema } from './schemas/filters.ts'

const reading = { may: SEE_ACTIVITIES, on: 'server' } as const
const cleaned = { ...reading, clean: true } as const
const counting = {
  ...cleaned,
  refused: (): never => {
    throw new Failure('activities.fetch.unauthorized', 'you_need_to_login_or_register_to_get_activities')
  },
} as const
const ids = () => list(text())
const types = () =>
  anything<string | readonly string[]>()
    .check(
      value =>
        typeof value === 'string' ||
        (Array.isArray(value) && value.every(type => typeof type === 'string')) ||
        'common.badArguments',
    )
    .optional()
export const sowing = () =>
  record({
    day: date(),
    crop_id: text(),
    crop_name: text().optional(),
    crops: list(record({ crop_id: text() })).optional(),
    under: record({ crop_id: text(), crop_name: text().optional() }).optional(),
    fieldIds: ids().max(2000),
    hectares: list(number()).max(2000).optional(),
  }).optional()
const timeline = record({
  confirmed: text().optional(),
  showTransports: flag().optional(),
  dateFrom: date().optional(),
  dateTo: date().optional(),
}).optional()
const onPlace = {
  from_date: date().optional(),
  to_date: date().optional(),
  activityType: types(),
  showTransports: flag().optional(),
}

/** Part of a list, and how many there are in all. */
export interface PageOfIds {
  ids: string[]
  totalItems: number
}
/** What a calendar tells of a work. */
export type WorkInCalendar = Pick<Activity, '_id' | 'activity_type' | 'planned' | 'done' | 'from_date' | 'to_date'> & {
  /** Names of the land that it was done on. */
  land: string
}
export interface FieldThere {
  _id: string
  name: string
  /** Hectares. */
  size: number
}
/** What stands on a field as it was entered, which goes on past the harvest. */
export interface CropThere extends FieldCrop {
  /** When it was harvested, until the day of the work that is asked about. */
  harvested?: Date | undefined
  /** Where books put what is sprayed then under another crop: that one, or null where nobody has entered any. */
  next?: Pick<FieldCrop, 'crop_id' | 'crop_name'> | null
  /** Where several stand side by side, all that may be harvested then. */
  beside?: CropBeside[]
  /** Names of the others that a work which takes none of them is on, too. */
  others?: string[]
  /** Nothing tells which of them the work takes. */
  isUnsure?: boolean
  /** Hectares on which a harvest finds it, where it has a part of the field alone. */
  part?: { hectares: number; of: number } | undefined
  /** Hectares that other harvests have left of it, where they have taken a part alone. */
  left?: { hectares: number; of: number } | undefined
}
export interface CropBeside {
  crop_id: string
  crop_name: string
  hectares: number
  /** Hectares that other harvests have left of it, where they have taken a part alone. */
  left?: number
}
export type Harvest = Pick<Activity, 'from_date' | 'land_areas'>
export interface Filling {
  machine_id: string
  date: Date
}
/** Ids of cards. */
export interface CropCards {
  /** Some was bought, or has been sown from them. */
  seed: string[]
  /** Where no harvest goes: of these the ones that none has come to, and those of straw. */
  seedAlone: string[]
  /** Where a harvest without a card can get one, the likeliest store first; the farm may have none yet. */
  newIn?: { _id: string; name: string }[]
  /** Whether the first is a store for crops, and not merely the first of the farm's. */
  takesNew?: boolean
}
/** What grew on a field and has been taken into a store. */
export interface StoredCrop {
  day: Date
  card: string
}
/** Sums of one kind of work. */
export interface TypeStatistics {
  _id: string
  /** Milliseconds, as all durations here. */
  duration: number
  coveredArea: number
  distance: number
  userConfirmed: number
  userNotConfirmed: number
}
interface WorkSums {
  totalDuration: number
  totalDistance: number
  totalCoveredArea: number
  /** No more of a field than it had on the day. */
  totalCroppedCoveredArea: number
  totalFullArea: number
}
export type MachineStatistics = { _id: { machine_id: string; activity_type: string } } & WorkSums
export type ImplementStatistics = { _id: { implements: string; activity_type: string } } & WorkSums
export type DistanceStatistics = Pick<MachineStatistics, '_id' | 'totalDistance'>

export interface TypeOption {
  value: string
  label: string
  order: number
  /** False where no new work is to be of the type. */
  isOffered?: boolean
}

export const activityPublications = {
  /** A page of the list: the first `limit` of those that match. */
  LIST_FILTERED: publication('Orvana_Activities_ListFiltered', {
    args: [ActivityFilterSchema],
    clean: true,
    may: SEE_ACTIVITIES,
  }),
  /** One record, or the latest of some types. */
  ALL: publication('Orvana_Activities_All', { args: [text().optional(), ids().optional()], may: SEE_ACTIVITIES }),
  /** All of a page that is known by its ids. */
  BY_IDS: publication('Orvana_Activities_ByIds', { args: [chosen()], may: SEE_ACTIVITIES }),
  /** Drives of the machines, to be shown on the map. */
  ALL_TRANSPORTS_FOR_MACHINES: publication('Orvana_Activities_AllTransportsForMachine', {
    args: [types(), date().optional(), date().optional(), number().optional()],
    may: SEE_ACTIVITIES,
  }),
}

export const activityQuestions = {
  getActivity: method('Kelmora_Activities_GetActivity', {
    args: [record({ _id: text() })],
    ...cleaned,
    gives: as<(Activity & { extras: { isFieldActivity: boolean } }) | undefined>(),
  }),
  getById: method('Orvana_Activities_GetById', { args: [text()], ...reading, gives: as<Activity | undefined>() }),
  /**
   * Tells a work that a colleague is said to have done, on one of these fields if any are named, from one that is gone: whoever
   * writes down his own alone can change neither.
   */
  isDoneByOthers: method('Orvana_Activities_IsDoneByOthers', {
    args: [text(), ids().optional()],
    may: EDIT_ACTIVITIES,
    on: 'server',
    gives: as<boolean>(),
  }),
  count: method('Kelmora_Activities_Count', { args: [ActivityFilterSchema], ...cleaned, gives: as<number>() }),
  /** The page that `LIST_FILTERED` gives for the same filter, in its order, and how many records there are in all. */
  getPage: method('Orvana_Activities_GetPage', {
    args: [ActivityFilterSchema],
    ...cleaned,
    gives: as<PageOfIds>(),
  }),
  /** A page in the order of names, which stand in other records. */
  getPageByName: method('Orvana_Activities_GetPageByName', {
    args: [ActivityFilterSchema, record({ by: text().allowed(['field', 'driver', 'machine']), desc: flag() })],
    ...cleaned,
    gives: as<PageOfIds>(),
  }),
  filter: method('Kelmora_Activities_Filter', { args: [ActivityFilterSchema], ...cleaned, gives: as<Activity[]>() }),
  /** All that match, each in a few words. */
  getCalendar: method('Orvana_Activities_GetCalendar', {
    args: [ActivityFilterSchema],
    ...cleaned,
    gives: as<WorkInCalendar[]>(),
  }),
  getTimeline: method('Kelmora_Activities_GetTimeline', {
    args: [ActivityFilterSchema],
    ...cleaned,
    gives: as<Activity[]>(),
  }),
  getAllIds: method('Kelmora_Activities_getAllIds', {
    args: [ActivityFilterSchema],
    ...cleaned,
    gives: as<string[]>(),
  }),
  getStatistics: method('Kelmora_Activities_GetStatistics', {
    args: [ActivityFilterSchema],
    ...cleaned,
    gives: as<TypeStatistics[]>(),
  }),
  getStatisticsForMachines: method('Orvana_Activities_GetStatisticsForMachines', {
    args: [BaseFilterSchema],
    ...cleaned,
    gives: as<MachineStatistics[]>(),
  }),
  getStatisticsForImplements: method('Orvana_Activities_GetStatisticsForImplements', {
    args: [BaseFilterSchema],
    ...cleaned,
    gives: as<ImplementStatistics[]>(),
  }),
  getDistanceStatisticsForMachines: method('Orvana_Activities_GetDistanceStatisticsForMachines', {
    args: [BaseFilterSchema],
    ...cleaned,
    gives: as<DistanceStatistics[]>(),
  }),

  getMachinesTimeline: method('Kelmora_Activities_GetMachinesTimeline', {
    args: [record({ filters: timeline, machinesList: ids().optional() })],
    ...cleaned,
    gives: as<Activity[]>(),
  }),
  getImplementsTimeline: method('Kelmora_Activities_GetImplementsTimeline', {
    args: [record({ filters: timeline, implementsList: ids().optional() })],
    ...cleaned,
    gives: as<Activity[]>(),
  }),
  findByDates: method('Orvana_Activities_findByDates', {
    args: [record({ dateFrom: date(), dateTo: date() })],
    ...cleaned,
    gives: as<Activity[]>(),
  }),

  getActivitiesByFieldCount: method('Kelmora_Activities_GetActivitiesByFieldCount', {
    args: [record({ land_area_id: text(), ...onPlace })],
    ...counting,
    gives: as<number>(),
  }),
  getActivitiesByFieldsGroupCount: method('Kelmora_Activities_GetActivitiesByFieldsGroupCount', {
    args: [record({ land_areas_group_id: text(), ...onPlace })],
    ...counting,
    gives: as<number>(),
  }),
  getDistinctLandAreas: method('Kelmora_Activities_GetDistinctLandAreas', {
    args: [chosen()],
    ...reading,
    gives: as<string[]>(),
  }),
  /** What grows on each of the fields during the work, or is harvested there: a form asks once, however many it has. */
  getCropsOfFields: method('Orvana_Activities_GetCropsOfFields', {
    args: [
      record({
        fieldIds: ids().max(2000),
        fromDate: date(),
        toDate: date(),
        activity_type: text().optional(),
        /** How much of the fields is worked: crops may stand side by side. */
        land_areas: list(record({ land_area_id: text(), covered_area: number() }))
          .max(2000)
          .optional(),
        /** The codes of what is sprayed: that may be allowed in one alone of these crops. */
        products: ids().max(100).optional(),
        /** The card that it goes to, if somebody has chosen one. */
        store_item_id: text().optional(),
        /** What somebody has said that he harvests. */
        crop_id: text().optional(),
      }),
    ],
    may: [...SEE_ACTIVITIES, ...EDIT_ACTIVITIES],
    on: 'server',
    gives: as<Record<string, CropThere>>(),
  }),
  /** What the crops of its fields need once a sowing is written down, put right or deleted. */
  getCropsOfSowing: method('Orvana_Activities_GetCropsOfSowing', {
    args: [record({ _id: text().optional(), before: sowing(), after: sowing(), alone: flag().optional() })],
    clean: true,
    may: EDIT_CROPS,
    on: 'reader',
    gives: as<CropOfSowing[]>(),
  }),
  /**
   * What colleagues have sown who record no crops, the earliest first, as long as it has none and nobody has said that it is to
   * have none; ahead of it what they have taken back, as long as its crop stands there. Of several crops on one field the next
   * is told once the first is settled.
   */
  getUnaskedSowings: method('Orvana_Activities_GetUnaskedSowings', {
    args: [],
    may: EDIT_CROPS,
    on: 'server',
    gives: as<(SowingOfWork & { _id: string })[]>(),
  }),
  /** Somebody has been asked about the crops of these sowings, and wants none: no colleague is asked once more. */
  leaveCropsOfSowings: method('Orvana_Activities_LeaveCropsOfSowings', {
    args: [ids().max(2000)],
    may: EDIT_CROPS,
    on: 'server',
    gives: as<void>(),
  }),
  /** All of the last year, the latest first: the device keeps them for times without a signal. */
  getLatestHarvests: method('Orvana_Activities_GetLatestHarvests', {
    args: [],
    may: EDIT_ACTIVITIES,
    on: 'server',
    gives: as<Harvest[]>(),
  }),
  /** The farm's land at this place, as it is today. */
  getFieldAt: method('Orvana_Activities_GetFieldAt', {
    args: [record({ lat: number().min(-90).max(90), lng: number().min(-180).max(180) })],
    may: EDIT_ACTIVITIES,
    on: 'reader',
    gives: as<FieldThere | undefined>(),
  }),
  /** What the farm keeps on its cards of crops, by what has happened to them so far. */
  getCropCards: method('Orvana_Activities_GetCropCards', {
    args: [],
    may: EDIT_ACTIVITIES,
    on: 'server',
    gives: as<CropCards>(),
  }),
  /** When a machine was filled up from the farm's own tank around this day: then that diesel has left the stock already. */
  getFillingNear: method('Orvana_Activities_GetFillingNear', {
    args: [record({ machine_id: text(), day: date() })],
    may: EDIT_ACTIVITIES,
    on: 'server',
    gives: as<Date | undefined>(),
  }),
  /**
   * All of the last two months, and of machines whose latest works are older also those near these: the device keeps so many works
   * for times without a signal.
   */
  getLatestFillings: method('Orvana_Activities_GetLatestFillings', {
    args: [number().min(0).max(500)],
    may: EDIT_ACTIVITIES,
    on: 'server',
    gives: as<Filling[]>(),
  }),
  /**
   * What is harvested is carried away too, and either work can take it into a store. This is what a work of the other kind
   * has taken there from these fields around this day.
   */
  getStoredCrop: method('Orvana_Activities_GetStoredCrop', {
    args: [record({ activity_type: text(), fieldIds: ids().max(2000), day: date() })],
    may: EDIT_ACTIVITIES,
    on: 'server',
    gives: as<StoredCrop | undefined>(),
  }),
  getCoveredArea: method('Orvana_Activities_GetCoveredArea', { args: [text()], ...reading, gives: as<number>() }),

  /** All of them are the caller's own work. */
  isMy: method('Kelmora_Activities_IsMy', { args: [record({ ids: chosen() })], ...reading, gives: as<boolean>() }),
  /** One of them at least has been confirmed by its worker. */
  isUserConfirmed: method('Kelmora_Activities_IsUserConfirmed', {
    args: [record({ ids: chosen() })],
    ...reading,
    on: 'reader',
    gives: as<boolean>(),
  }),

  /** In the caller's own order. Lists are filtered also by types that were given up; `true` leaves these out. */
  getActivityTypesOptions: method('Orvana_Activities_GetActivityTypesOptions', {
    args: [anything().optional()],
    may: 'signedIn',
    on: 'server',
    gives: as<TypeOption[]>(),
  }),
  /** Names of the farm's own types, to be added to the texts. */
  getUserActivitieTranslations: method('Orvana_Activities_GetUserActivitieTranslations', {
    args: [],
    may: 'signedIn',
    on: 'server',
    gives: as<Record<string, string>>(),
  }),
  /** Works out anew what a track says of the land that was covered. */
  scheduleAreaRecalc: method('Orvana_Activities_ScheduleAreaRecalc', { args: [text()], ...reading, gives: as<void>() }),
}
