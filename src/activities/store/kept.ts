import { CompaniesApi } from '../../accounts/data/companies.ts'
import { UsersApi } from '../../accounts/data/usersApi.ts'
import { addDays, endOfDay } from '../../core/data/dates.ts'
import { called } from '../../core/data/saidNames.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { CropPlanApi } from '../../crops/data/cropPlan.ts'
import { CustomAttributesApi } from '../../definitions/data/customAttributes.ts'
import { EagriFeedingCategories } from '../../eagri/data/codeLists/codeLists.ts'
import { EagriCropsApi } from '../../eagri/data/codeLists/crops.ts'
import { RegisterLookUps } from '../../eagri/data/codeLists/lookUps.ts'
import { clashOf, type FieldCrop, FieldCrops, FieldCropsApi } from '../../fields/data/fieldCrops.ts'
import { FieldsApi } from '../../fields/data/fields.ts'
import { FieldsGroupsApi } from '../../fields/data/fieldsGroups.ts'
import { MImplementsApi } from '../../machines/data/implements.ts'
import { MachinesApi } from '../../machines/data/machines.ts'
import { DepartmentsApi } from '../../people/data/departments.ts'
import { type Kept, type Question, waitingChanges } from '../../platform/browser.ts'
import { Failure, latinise, matcher } from '../../platform/data.ts'
import { type ItemMove, ItemMoves } from '../../stores/data/itemMoves.ts'
import { ItemMovesApi } from '../../stores/data/itemMovesApi.ts'
import { isStraw, StoreItems } from '../../stores/data/storeItems.ts'
import { Stores } from '../../stores/data/stores.ts'
import { Activities, ActivitiesApi, type Activity, ActivityFilters } from '../data/activities.ts'
import { type AskedSowing, type CropOfSowing, cropsOfSowing, fieldsOf } from '../data/cropsOfSowing.ts'
import { genFilterQuery } from '../data/filterQuery.ts'
import {
  type Found,
  type FoundCrop,
  type FoundFertilizer,
  type FoundOther,
  type FoundProduct,
  InputSearchApi,
} from '../data/inputSearch.ts'
import type { SavedWork } from '../data/dividedWork.ts'
import { cropsDuring, isGrown, takesCrop, withHarvest } from '../data/harvestedCrop.ts'
import type { CropThere, Filling, Harvest, StoredCrop } from '../data/questions.ts'
import { mayWrite } from '../data/rights.ts'
import type { ActivityFilter } from '../data/schemas/filters.ts'
import { bringingCrop, fillingNear, storedBy } from '../data/storedAlready.ts'
import { getTypeNames } from '../data/typeNames.ts'
import { UserActivitiesApi } from '../data/userActivities.ts'
import { LATEST, openedWorks, unsentWorks, withWaiting } from './waitingWorks.ts'

/** Products of each kind: those on the farm's cards come first, and a farm uses far fewer. */
const MOST = 300
/** Days for which work is written down later. What grew on them may have ended since, or be harvested only now. */
const SEASON = 366

interface Search {
  search?: string | { name?: string; onlyStores?: boolean }
  onlyStores?: boolean
  limit?: number
  skip?: number
}
const onCards = () =>
  new Set(
    StoreItems.find({ archived: null })
      .frozen()
      .flatMap(card => [card.fertilizer_id, card.crop_id, card.plants_protection_id]),
  )
type Row = Partial<FoundFertilizer & FoundProduct & FoundCrop & FoundOther> & { _id: string }
/** Whatever a product is found by. */
const namesOf = ({ NAZ, VYR, ZAD, OJP, ROZHODNUTI, 'lpi:NAZEV': crop, name }: Row) =>
  latinise([NAZ, VYR, ZAD, OJP, crop, name, ...(ROZHODNUTI ?? []).map(({ DRZ_ROZH }) => DRZ_ROZH)].join(' '))
function searched({ results }: Found<Row>, { search, onlyStores, limit = 30, skip = 0 }: Search) {
  const typed = typeof search === 'object' ? search : { name: search, onlyStores }
  const isCalled = matcher(called(typed.name, 'names'))
  const cards = typed.onlyStores && onCards()
  const found = results.filter(row => (!cards || cards.has(row._id)) && isCalled({ _id: row._id, names: namesOf(row) }))
  return { results: found.slice(skip, skip + limit), allCount: found.length }
}
/** What a search has told of a product stands in for its register. */
const entryOf = ({ results }: Found<Row>, id: string) => results.find(({ _id }) => _id === id)
const searches = [
  InputSearchApi.fertilizers,
  InputSearchApi.crops,
  InputSearchApi.other,
  InputSearchApi.plantsProtections,
]

function foundWork(works: Activity[], id: string): Activity {
  const work = works.find(({ _id }) => _id === id)
  if (!work) throw new Failure('link.lost', 'activities.form.needsSignal')
  return work
}

/** What people, machines and kinds of work did last is what a new record begins with. */
function foundWorks(works: Activity[], { limit = LATEST, ...asked }: ActivityFilter): Activity[] {
  return works.filter(matcher(genFilterQuery(asked))).slice(0, limit)
}

type Asked<Name extends 'getCropsOfFields' | 'getStoredCrop' | 'getFillingNear'> = Parameters<
  (typeof ActivitiesApi)[Name]['call']
>[0]
/** By the crops and harvests that the device knows. Which crop comes next only the record books tell. */
function cropsThere(
  works: Activity[],
  former: readonly Harvest[],
  { fieldIds, fromDate, toDate, activity_type, land_areas, store_item_id, crop_id }: Asked<'getCropsOfFields'>,
): Record<string, CropThere> {
  const latest = foundWorks(works, {
    activityType: ActivityType.HARVESTING,
    activityConfirmed: ActivityFilters.CONFIRMED,
    activityPlanned: ActivityFilters.PLAN.CARRIED_OUT,
  })
  // hundreds of works may have been written down since the summer
  const harvests = [...latest, ...former]
  const activity_data = { store_item_id: store_item_id ?? undefined, crop_id: crop_id ?? undefined }
  const work = { activity_type, land_areas, activity_data, from_date: fromDate, to_date: toDate }
  // the device may have forgotten the crop before, which is harvested late
  const isSure = (crop: FieldCrop) => !takesCrop(activity_type) || isGrown(crop, fromDate)
  const cropOn = cropsDuring(work, fieldIds)
  return Object.fromEntries(
    fieldIds.flatMap((id): [string, CropThere][] => {
      const crop = cropOn(id)
      return crop && isSure(crop) ? [[id, withHarvest(crop, id, harvests, work)]] : []
    }),
  )
}

/** What the fields need for a sowing; of older harvests the device knows the day alone. */
function cropsSown(works: Activity[], harvests: readonly Harvest[], asked: AskedSowing): CropOfSowing[] {
  const older = harvests
    .filter(({ from_date }) => !works.some(work => Number(work.from_date) === Number(from_date)))
    .map(each => ({ ...each, to_date: each.from_date, activity_type: ActivityType.HARVESTING }) as Activity)
  const changeOn = cropsOfSowing(asked, filter => foundWorks([...works, ...older], { ...filter, limit: Infinity }))
  return [...fieldsOf(asked)].flatMap(changeOn)
}

type OnField = Parameters<typeof FieldCropsApi.getFieldCropsByDateAndField.call>[0]
const recordedCrops = (_: unknown, { fieldId, fromDate, toDate }: OnField): FieldCrop[] =>
  FieldCrops.findByLandAreaIdWithGroups(fieldId, fromDate, toDate).fetch()

/** A new crop is asked about what grows there; which of the stored ones stand side by side only the server knows. */
const cropsInTheWay = (_: unknown, crops: Parameters<typeof clashOf>[0][]) =>
  crops.map(crop => (crop._id ? null : (clashOf(crop) ?? null)))

function storedCrop(works: Activity[], asked: Asked<'getStoredCrop'>): StoredCrop | undefined {
  const cards = StoreItems.find({ type: StoreItems.TYPE.CROP, archived: null })
    .fetch()
    .flatMap(({ _id, name }) => (isStraw(name) ? [] : _id))
  // a harvest brings nothing but a crop, also on a card that is made with it
  if (asked.activity_type === ActivityType.MOVING) cards.push(StoreItems.CREATE_NEW_STORE_SELECT_VALUE)
  const others = bringingCrop(asked, cards)
  if (!others) return undefined
  const unsent = new Set(unsentWorks().map(({ _id }) => _id))
  // its move in the store is made when it arrives
  const withMove = (work: Activity): Activity =>
    unsent.has(work._id) && (work.activity_data?.yield || work.activity_data?.amount)
      ? { ...work, activity_data: { ...work.activity_data, item_move_id: work._id } }
      : work
  return storedBy(works.map(withMove).find(matcher(others)))
}
/** Machines are filled up from the tank where there is no signal, too. */
const unsentFillings = (): Filling[] =>
  waitingChanges().flatMap(({ method, params }) => {
    if (method !== ItemMovesApi.submitItemMove.name) return []
    const { store_item_id, direction, machine_id, date } = params[0] as Partial<ItemMove>
    const isFromTank = StoreItems.getDieselItems().some(({ _id }) => _id === store_item_id)
    return isFromTank && direction === ItemMoves.DIRECTION_OUT && machine_id && date ? [{ machine_id, date }] : []
  })
const nearFilling = (fillings: Filling[], { machine_id, day }: Asked<'getFillingNear'>) =>
  fillingNear(
    [...fillings, ...unsentFillings()].filter(filling => filling.machine_id === machine_id).map(({ date }) => date),
    day,
  )

/** What was just stored, or seen in a list, stands in its place, the newest day first; of two the one written last holds. */
function withNewer(works: Activity[], newer: readonly Activity[]): Activity[] {
  const known = new Map(works.map(work => [work._id, work]))
  for (const work of newer)
    if (!(Number(known.get(work._id)?.last_update) > Number(work.last_update))) known.set(work._id, work)
  return [...known.values()].sort((one, other) => Number(other.from_date) - Number(one.from_date))
}
const inSight = () => Activities.find(genFilterQuery({}), { sort: { from_date: -1 }, limit: LATEST }).frozen()
/**
 * All that the device knows, also what a list shows that has just come, or was shown by a page that soon ended. It has the
 * only word of those that still wait for a signal.
 */
const withUnsent = (works: Activity[]): Activity[] =>
  withNewer(
    withNewer(works, [...openedWorks(), ...inSight()]).map(work => withWaiting(work._id, work)),
    unsentWorks(),
  )
const amongWorks = <Asked extends unknown[], Told>(find: (works: Activity[], ...asked: Asked) => Told) => ({
  in: ActivitiesApi.getTimeline.name,
  find: (works: Activity[], ...asked: Asked) => find(withUnsent(works), ...asked),
})

const wholeList = { page: 1, itemsPerPage: 0, sortBy: ['name'], sortDesc: [false] }

/** What the form of a work offers, so that work can be written down where there is no signal. */
export default {
  subscriptions: (): Question[] => [
    ...[
      UserActivitiesApi.PUB.ALL,
      FieldsApi.PUB.ALL_LIST,
      FieldsGroupsApi.PUB.ALL,
      FieldsGroupsApi.PUB.ALL_LIST,
      EagriFeedingCategories.PUB.ALL,
      Stores.PUB.ALL,
      StoreItems.PUB.ALL,
      MachinesApi.PUB.ALL,
      MachinesApi.PUB.ALL_LIST,
      MImplementsApi.PUB.ALL_LIST,
      UsersApi.PUB.COMPANY_ALL,
    ].map(({ name }): Question => [name]),
    [FieldsApi.PUB.LIST_FILTERED.name, { validIn: endOfDay(new Date()) }],
    [FieldCropsApi.PUB.FIELDS_ALL_LIST.name, undefined, undefined, undefined, addDays(new Date(), -SEASON)],
  ],
  answers: (): Question[] => [
    [ActivitiesApi.getActivityTypesOptions.name, true],
    [getTypeNames.name],
    [CompaniesApi.getMyCompany.name],
    [DepartmentsApi.findByFilters.name, wholeList],
    [CustomAttributesApi.findByFilters.name, { ...wholeList, context: 'activity' }],
    [RegisterLookUps.getHarmfulOrganismsOptions.name],
    ['Orvana_CustomObjects_GetCustomObjects'],
    [ActivitiesApi.getCropCards.name],
    [ActivitiesApi.getLatestFillings.name, LATEST],
    [ActivitiesApi.getLatestHarvests.name],
    [ActivitiesApi.getTimeline.name, { limit: LATEST }],
    ...searches.map(({ name }): Question => [name, { limit: MOST, skip: 0 }]),
  ],
  finders: {
    ...Object.fromEntries(searches.map(({ name }) => [name, { in: name, find: searched }])),
    [RegisterLookUps.getFertilizer.name]: { in: InputSearchApi.fertilizers.name, find: entryOf },
    [InputSearchApi.doseUnit.name]: {
      in: InputSearchApi.plantsProtections.name,
      find: (found: Found<Row>, id: string) => entryOf(found, id)?.dose_unit,
    },
    [ActivitiesApi.getTimeline.name]: amongWorks(foundWorks),
    [ActivitiesApi.getCropsOfFields.name]: {
      in: [ActivitiesApi.getTimeline.name, ActivitiesApi.getLatestHarvests.name],
      find: ([works, harvests = []]: [Activity[], Harvest[]?], asked: Asked<'getCropsOfFields'>) =>
        cropsThere(withUnsent(works), harvests, asked),
    },
    // whoever has sown is asked whether the crop is to be recorded too
    [ActivitiesApi.getCropsOfSowing.name]: {
      in: [ActivitiesApi.getTimeline.name, ActivitiesApi.getLatestHarvests.name],
      find: ([works, harvests = []]: [Activity[], Harvest[]?], asked: AskedSowing) =>
        cropsSown(withUnsent(works), harvests, asked),
    },
    [EagriCropsApi.getCrops.name]: { in: InputSearchApi.crops.name, find: ({ results }: Found<FoundCrop>) => results },
    [FieldCropsApi.getFieldCropsByDateAndField.name]: { in: ActivitiesApi.getTimeline.name, find: recordedCrops },
    [CropPlanApi.findOverlays.name]: { in: ActivitiesApi.getTimeline.name, find: cropsInTheWay },
    [ActivitiesApi.getStoredCrop.name]: amongWorks(storedCrop),
    [ActivitiesApi.getFillingNear.name]: { in: ActivitiesApi.getLatestFillings.name, find: nearFilling },
    [ActivitiesApi.getById.name]: amongWorks(foundWork),
    // whoever may change his own work alone ticks it among those that the device remembers
    [ActivitiesApi.isMy.name]: amongWorks((works, { ids }: { ids: readonly string[] }) =>
      ids.every(id => mayWrite(foundWork(works, id))),
    ),
  },
  stored: {
    [ActivitiesApi.submitActivity.name]: {
      in: ActivitiesApi.getTimeline.name,
      take: (works: Activity[], { next, rest, ...work }: SavedWork) =>
        withNewer(
          works,
          [next, rest, work].filter(each => !!each),
        ),
    },
    [ActivitiesApi.PUB.LIST_FILTERED.name]: { in: ActivitiesApi.getTimeline.name, take: withNewer },
  },
  deletes: {
    [ActivitiesApi.archiveActivity.name]: ({ returnFromArchive }: { returnFromArchive?: boolean }) =>
      !returnFromArchive,
    ...Object.fromEntries(
      [
        ActivitiesApi.removeActivity,
        FieldCropsApi.removeFieldsCrop,
        MachinesApi.removeMachine,
        MImplementsApi.remove,
      ].map(({ name }) => [name, () => true]),
    ),
  },
  shown: {
    [ActivitiesApi.PUB.LIST_FILTERED.name]: inSight,
    // whoever has just written down a crop may harvest it on the same day
    [FieldCrops.name]: () => FieldCrops.find().frozen(),
  },
} satisfies Kept
