import { currentUser, type User } from '../../accounts/data/users.ts'
import { endOfDay, startOfDay } from '../../core/data/dates.ts'
import { computeActivityCompleteArea } from '../../core/data/workedArea.ts'
import { EagriLandAreas } from '../../eagri/data/landBlockRecords.ts'
import { type Field, Fields } from '../../fields/data/fieldRecords.ts'
import { owned } from '../../platform/data.ts'
import { answer, turn } from '../../platform/server.ts'
import { Activities, ActivitiesApi, ActivitiesHelpers, ActivityFilters, type Activity } from '../data/activities.ts'
import { all } from '../data/filterQuery.ts'
import type { DistanceStatistics, ImplementStatistics, MachineStatistics, TypeStatistics } from '../data/questions.ts'
import type { ActivityFilter, BaseFilter } from '../data/schemas/filters.ts'
import { minutesWorked } from '../data/workTime.ts'
import { grewThere } from './crops.ts'
import { findFieldHistoryArea, findProperHistoryArea } from './historicAreas.ts'
import { matching } from './lists.ts'
import { worksInPortions } from './activitiesInPortions.ts'

const MINUTE = 60_000
/** As people read it off a clock: both ends cut to the minute. */
const durationOf = (work: Activity) => minutesWorked(work) * MINUTE

function aYearAgo(): Date {
  const day = startOfDay(new Date())
  day.setFullYear(day.getFullYear() - 1)
  return day
}

const { PLANNED, NOT_DONE } = ActivityFilters.PLAN
/** What is still to be done is no worked land, unless somebody adds up his plans. */
const asksForPlans = ({ activityPlanned }: ActivityFilter) =>
  activityPlanned === PLANNED || activityPlanned === NOT_DONE
const carriedOut = (filter: ActivityFilter) => all(matching(filter), !asksForPlans(filter) && { done: { $ne: false } })

/** Sums of each kind of work that a list shows; without dates of the last year. */
export function getStatistics(filter: ActivityFilter): TypeStatistics[] {
  const recent = !filter.from && !filter.to && { from_date: { $gte: aYearAgo() } }
  // whole records: to cut them down takes longer than to read them
  const found = Activities.find(all(carriedOut(filter), recent)).frozen()
  return sumsOf(found.filter(grewAsAsked(filter)))
}

const grewAsAsked = ({ activityCropNames: names }: ActivityFilter): ((work: Activity) => boolean) =>
  names?.length ? grewThere(names) : () => true

function sumsOf(works: readonly Activity[]): TypeStatistics[] {
  const sums = new Map<string, TypeStatistics>()
  for (const work of works) {
    const _id = work.activity_type ?? ''
    const sum = sums.get(_id) ?? {
      _id,
      duration: 0,
      coveredArea: 0,
      distance: 0,
      userConfirmed: 0,
      userNotConfirmed: 0,
    }
    sums.set(_id, sum)
    const duration = durationOf(work)
    sum.duration += duration
    sum.coveredArea += computeActivityCompleteArea(work)
    sum.distance += work.distance ?? 0
    sum[work.user_confirmed ? 'userConfirmed' : 'userNotConfirmed'] += duration
  }
  return [...sums.values()]
}

/** Others get their turn while the works of many years are added up. */
async function getStatisticsInPortions(filter: ActivityFilter): Promise<TypeStatistics[]> {
  const { from = filter.to ? undefined : aYearAgo(), to } = filter
  const grew = grewAsAsked(filter)
  const sums = new Map<string, TypeStatistics>()
  for await (const works of worksInPortions(carriedOut(filter), { from, to }))
    for (const { _id, ...more } of sumsOf(works.filter(grew))) sums.set(_id, added(sums.get(_id), { _id, ...more }))
  return [...sums.values()]
}

const added = (sum: TypeStatistics | undefined, more: TypeStatistics): TypeStatistics =>
  sum
    ? {
        _id: sum._id,
        duration: sum.duration + more.duration,
        coveredArea: sum.coveredArea + more.coveredArea,
        distance: sum.distance + more.distance,
        userConfirmed: sum.userConfirmed + more.userConfirmed,
        userNotConfirmed: sum.userNotConfirmed + more.userNotConfirmed,
      }
    : more

type Sums = Omit<MachineStatistics, '_id'>

/** Whole days, whatever time of them a date field hands over; drives there and back are a machine's work too. */
function machineWork(base: BaseFilter, user: User) {
  const { dateFrom, dateTo } = base
  const filter = ActivitiesHelpers.convertBaseFilterToActivityFilter(
    {
      ...base,
      showTransports: true,
      dateFrom: dateFrom && startOfDay(dateFrom),
      dateTo: dateTo && endOfDay(dateTo),
    },
    user,
  )
  return worksInPortions(carriedOut(filter), filter)
}

const LAND = { size: 1, land_area: 1, parcel: 1, can_update: 1 } as const
type Block = ReturnType<typeof EagriLandAreas.findEagriLandAreaByCodeSquareUser>
type Land = Pick<Field, keyof typeof LAND> & { block: Block }
/** Outlines and histories make fields heavy. */
const FIELDS_AT_ONCE = 40

/** The fields of works with their soil blocks, each read once. */
function landOfWorks() {
  const land = new Map<string, Land | undefined>()
  const blocks = new Map<string, Block>()
  const blockOf = ({ land_area: { ZKOD, CTVEREC } = {} }: Pick<Field, 'land_area'>) => {
    if (!ZKOD || !CTVEREC) return undefined
    const key = `${CTVEREC} ${ZKOD}`
    if (!blocks.has(key))
      blocks.set(key, EagriLandAreas.findEagriLandAreaByCodeSquareUser(ZKOD, CTVEREC, currentUser()))
    return blocks.get(key)
  }
  return {
    async read(works: readonly Activity[]): Promise<void> {
      const named = new Set(works.flatMap(({ land_areas = [] }) => land_areas.map(area => area.land_area_id)))
      const unread = [...named].filter(id => !land.has(id))
      for (let i = 0; i < unread.length; i += FIELDS_AT_ONCE) {
        const ids = unread.slice(i, i + FIELDS_AT_ONCE)
        const found = new Map(
          Fields.find(owned(ids), { fields: LAND })
            .frozen()
            .map(field => [field._id, { ...field, block: blockOf(field) }]),
        )
        for (const id of ids) land.set(id, found.get(id))
        await turn()
      }
    },
    /** The hectares that a field had at most on the day of a work. */
    on(fieldId: string, work: Activity): number {
      const field = land.get(fieldId)
      if (!field) return 0
      const blockArea =
        (field.block && findProperHistoryArea(field.block, work)) ?? (Number(field.land_area?.VYMERA) || 0)
      if (blockArea) return blockArea
      return (field.can_update ? findFieldHistoryArea(field, work) : undefined) ?? (Number(field.size) || 0)
    },
  }
}

/** Sums by whatever a work counts for: its machine, or each of its implements. */
async function sumsBy<Id extends object>(
  works: ReturnType<typeof machineWork>,
  idsOf: (work: Activity) => Id[],
): Promise<({ _id: Id } & Sums)[]> {
  const sums = new Map<string, { _id: Id } & Sums>()
  const land = landOfWorks()
  const add = (work: Activity) => {
    const areas = work.land_areas ?? []
    const cropped = areas.reduce(
      (sum, { land_area_id, covered_area = 0 }) => sum + Math.min(covered_area, land.on(land_area_id, work)),
      0,
    )
    for (const _id of idsOf(work)) {
      const key = JSON.stringify(_id)
      const sum = sums.get(key) ?? {
        _id,
        totalDuration: 0,
        totalDistance: 0,
        totalCoveredArea: 0,
        totalCroppedCoveredArea: 0,
        totalFullArea: 0,
      }
      sums.set(key, sum)
      sum.totalDuration += durationOf(work)
      sum.totalDistance += work.distance ?? 0
      sum.totalCoveredArea += computeActivityCompleteArea(work)
      sum.totalCroppedCoveredArea += cropped
      // a work on all of a field may have noted no more than what was worked
      sum.totalFullArea += areas.reduce((total, { covered_area = 0, full_area = covered_area }) => total + full_area, 0)
    }
  }
  for await (const portion of works) {
    await land.read(portion)
    portion.forEach(add)
  }
  return [...sums.values()]
}

const ofMachine = ({ machine_id, activity_type }: Activity) =>
  machine_id && activity_type ? [{ machine_id, activity_type }] : []

export const ActivitiesManager = {
  getStatistics,
  findProperHistoryArea,
  findFieldHistoryArea,

  getStatisticsForMachines: (base: BaseFilter, user: User): Promise<MachineStatistics[]> =>
    sumsBy(machineWork(base, user), ofMachine),

  getStatisticsForImplements: (base: BaseFilter, user: User): Promise<ImplementStatistics[]> =>
    sumsBy(machineWork(base, user), ({ implements: ids = [], activity_type }) =>
      activity_type ? ids.map(id => ({ implements: id, activity_type })) : [],
    ),

  /** Drives count also where what was proposed from them has been turned down. */
  async getDistanceStatisticsForMachines(base: BaseFilter, user: User): Promise<DistanceStatistics[]> {
    const everything = { ...base, confirmed: ActivityFilters.CONFIRMED_NOT_FILTERED }
    const sums = new Map<string, DistanceStatistics>()
    for await (const works of machineWork(everything, user))
      for (const work of works) {
        const [_id] = ofMachine(work)
        if (!_id) continue
        const key = JSON.stringify(_id)
        const sum = sums.get(key) ?? { _id, totalDistance: 0 }
        sums.set(key, sum)
        sum.totalDistance += work.distance ?? 0
      }
    return [...sums.values()]
  },
}

answer(ActivitiesApi.getStatistics, getStatisticsInPortions)
answer(ActivitiesApi.getStatisticsForMachines, base => ActivitiesManager.getStatisticsForMachines(base, currentUser()!))
answer(ActivitiesApi.getStatisticsForImplements, base =>
  ActivitiesManager.getStatisticsForImplements(base, currentUser()!),
)
answer(ActivitiesApi.getDistanceStatisticsForMachines, base =>
  ActivitiesManager.getDistanceStatisticsForMachines(base, currentUser()!),
)
