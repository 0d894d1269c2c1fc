import {
  addUnder,
  afterCommit,
  currentCaller,
  Failure,
  type Options,
  type Selector,
  type Sort,
  userIsInRole,
} from '../../platform/data.ts'
import { answer, publish, turn } from '../../platform/server.ts'
import { Activities, ActivitiesApi, type Activity } from '../data/activities.ts'
import { all, confirmation, genFilterQuery, live, picked } from '../data/filterQuery.ts'
import { BY_DATES, confirmed, inOrder, notPlanned, overlapping } from '../data/finderQueries.ts'
import { userRoleQueryWrapper, visible } from '../data/rights.ts'
import type { ActivityFilter } from '../data/schemas/filters.ts'
import { sortedInCzech } from '../../core/data/czech.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { userNameEmail } from '../../core/data/userLabels.ts'
import { currentUser } from '../../accounts/data/users.ts'
import { Fields } from '../../fields/data/fieldRecords.ts'
import { FieldsGroups } from '../../fields/data/fieldsGroups.ts'
import { Machines } from '../../machines/data/machines.ts'
import { trackSearch } from '../../machines/data/trackSearch.ts'
import { grewThere } from './crops.ts'
import { chosenWorks, countInPortions, type Period, worksInPortions } from './activitiesInPortions.ts'

const newestFirst = { from_date: -1, to_date: -1 } as const
const MINUTE = 60_000
/** Of what is asked for without a period or a number. */
const LATEST = 500
/** Works that one answer may hold: 100,000 held up everybody for five seconds. */
const MOST = 10_000

/** All that match, as sums and timelines need them, the earliest first; whoever asks for too much is told to narrow it. */
async function whole(query: Selector, period: Period, fields?: Options['fields']): Promise<Readonly<Activity>[]> {
  const found: Readonly<Activity>[] = []
  for await (const works of worksInPortions(visible(query), period, fields)) {
    found.push(...works)
    if (found.length > MOST) throw new Failure(501, 'activities.tooMany')
  }
  return found
}

/** The first that match. It may be thousands, which are found at once, but read in portions. */
async function firstWorks(query: Selector, sort: Sort, limit: number): Promise<Readonly<Activity>[]> {
  const found = Activities.find(query, { sort, limit, fields: { _id: 1 } }).frozen()
  const works = await chosenWorks(found.map(({ _id }) => _id))
  const byId = new Map(works.map(work => [work._id, work]))
  return found.flatMap(({ _id }) => byId.get(_id) ?? [])
}

/** The caller's activities that a filter lets through. */
export const matching = (filter: ActivityFilter): Selector => visible(genFilterQuery(filter, currentCaller().userId))

const sortOf = ({ sort }: ActivityFilter): Sort => {
  const asked = Object.entries(sort ?? {}).filter((entry): entry is [string, 1 | -1] => entry[1] !== undefined)
  return asked.length ? Object.fromEntries(asked) : newestFirst
}

const placed = { land_areas: 1, from_date: 1 } as const
/** Works among which the first page of a crop is found, unless it is a rare one. */
const NEAREST = 1000

/** What grew on the day of a work is told by other records, so that no query of works can ask for it. */
function firstOf(query: Selector, filter: ActivityFilter, grew: ReturnType<typeof grewThere>, end: number): string[] {
  let asked = all(grew.until, query)
  for (let limit = NEAREST; ; limit *= 4) {
    const works = Activities.find(asked, { fields: placed, sort: sortOf(filter), limit }).frozen()
    const found = works.filter(grew)
    if (found.length >= end || works.length < limit) return found.map(work => work._id)
    asked = all(grew.until, query, grew.land)
  }
}

const cropsOf = ({ activityCropNames: names }: ActivityFilter) => (names?.length ? grewThere(names) : undefined)

function pageOf(filter: ActivityFilter, grew: ReturnType<typeof cropsOf>, shown: Pick<Options, 'fields'> = {}) {
  const [query, sort, skip, limit] = [matching(filter), sortOf(filter), filter.skip ?? 0, filter.limit || LATEST]
  if (!grew) return Activities.find(query, { sort, skip, limit, ...shown })
  const ids = firstOf(query, filter, grew, skip + limit)
  return Activities.find(all(query, { _id: { $in: ids.slice(skip, skip + limit) } }), { sort, ...shown })
}

/** A page of a crop is known by its ids alone: what is written down on the crop's land from now on may belong there. */
const fromNowOn = (filter: ActivityFilter, { land }: ReturnType<typeof grewThere>) =>
  Activities.find(all(matching(filter), land, { last_update: { $gte: new Date() } }), { sort: { last_update: 1 } })

/** All that a query and the crops of a filter let through, the earliest first. */
async function idsOf(query: Selector, filter: ActivityFilter): Promise<string[]> {
  const grew = cropsOf(filter)
  const ids: string[] = []
  for await (const works of worksInPortions(all(query, grew?.land), filter, grew ? placed : { _id: 1 }))
    for (const work of works) if (!grew || grew(work)) ids.push(work._id)
  return ids
}

const nameOfField = (id: string) => {
  const { name, land_area } = Fields.findOne(id) ?? {}
  return name || [land_area?.CTVEREC, land_area?.ZKOD].filter(Boolean).join(' ')
}
/** Looks every name up once, however many works have it. */
function known(nameOf: (id: string) => string | null | undefined) {
  const names = new Map<string, string>()
  return (id: string | null | undefined) => {
    if (!id) return ''
    if (!names.has(id)) names.set(id, nameOf(id) ?? '')
    return names.get(id)!
  }
}
/** What a work is sorted by: the names that its row begins with. */
const namers = {
  field() {
    const [field, group] = [known(nameOfField), known(id => FieldsGroups.findOne(id)?.name)]
    return ({ custom_objects = [], land_areas_groups = [], land_areas = [] }: Readonly<Activity>) =>
      [
        ...custom_objects.map(({ name }) => name),
        ...land_areas_groups.map(({ land_areas_group_id: id }) => group(id)),
        ...land_areas.slice(0, 2).map(({ land_area_id: id }) => field(id)),
      ]
        .filter(Boolean)
        .join(', ')
  },
  driver() {
    const name = known(userNameEmail)
    return ({ driver_id }: Readonly<Activity>) => name(driver_id)
  },
  machine() {
    const name = known(id => Machines.findOne(id)?.name)
    return ({ machine_id }: Readonly<Activity>) => name(machine_id)
  },
}

/**
 * Sorting all works of a farm takes a second, so whoever turns the pages finds them sorted. Any change of a work ends
 * that, and a minute does for names that have changed.
 */
const orders = new Map<string, { ids: readonly string[]; until: number }>()
const KEPT = 20
const MINUTES_KEPT = 1
let changes = 0
const changed = () =>
  afterCommit(() => {
    changes++
    orders.clear()
  })
Activities.after.insert.push(changed)
Activities.after.update.push(changed)
Activities.after.remove.push(changed)

/** All that a filter lets through by one of the names, the nameless last either way, and of one name the newest first. */
async function inOrderOfNames(filter: ActivityFilter, by: keyof typeof namers, desc: boolean) {
  const query = matching(filter)
  const question = JSON.stringify([query, filter.activityCropNames, by, desc])
  const sorted = orders.get(question)
  if (sorted && sorted.until > Date.now()) return sorted.ids

  const begun = changes
  const [nameOf, grew] = [namers[by](), cropsOf(filter)]
  const named = new Map<string, string[]>()
  for await (const works of worksInPortions(query, filter))
    for (const work of works) {
      if (grew && !grew(work)) continue
      const name = nameOf(work)
      addUnder(named, name, work._id)
    }
  await turn()
  const names = sortedInCzech([...named.keys()].filter(Boolean), name => name)
  const ids = [...(desc ? names.reverse() : names), ''].flatMap(name => named.get(name)?.reverse() ?? [])
  if (begun === changes) {
    const [oldest] = orders.keys()
    if (oldest && orders.size >= KEPT) orders.delete(oldest)
    orders.set(question, { ids, until: Date.now() + MINUTES_KEPT * MINUTE })
  }
  return ids
}

answer(ActivitiesApi.getPageByName, async (filter, { by, desc }) => {
  const ids = await inOrderOfNames(filter, by, desc)
  const { skip = 0, limit } = filter
  return { ids: ids.slice(skip, skip + (limit || LATEST)), totalItems: ids.length }
})

const { PUB } = ActivitiesApi
publish(PUB.LIST_FILTERED, filter => {
  const grew = cropsOf(filter)
  return [pageOf(filter, grew), ...(grew ? [fromNowOn(filter, grew)] : [])]
})
answer(ActivitiesApi.getPage, async filter => {
  const [query, grew, { skip = 0, limit }] = [matching(filter), cropsOf(filter), filter]
  const ofCrop = grew && (await idsOf(query, filter))
  const { from_date: way } = sortOf(filter)
  if (ofCrop && way) {
    // a late page would have to be looked for among all works at once
    const ids = way < 0 ? ofCrop.reverse() : ofCrop
    return { ids: ids.slice(skip, skip + (limit || LATEST)), totalItems: ids.length }
  }
  const page = pageOf(filter, grew, { fields: { _id: 1 } }).frozen()
  return { ids: page.map(work => work._id), totalItems: ofCrop?.length ?? (await countInPortions(query, filter)) }
})
publish(PUB.ALL, (id, types) => {
  if (id) return Activities.find(visible({ _id: id }))
  const ofTypes = all({ activity_type: { $in: types ?? [] } }, live)
  return Activities.find(visible(ofTypes), { sort: newestFirst, limit: LATEST })
})
publish(PUB.BY_IDS, ids => Activities.find(visible({ _id: { $in: [...ids] } })))
publish(PUB.ALL_TRANSPORTS_FOR_MACHINES, (machines, from, to, minutes = 0) => {
  const ids = picked(machines)
  if (from && to) return Activities.find(visible(trackSearch(ids, from, to, minutes)), { sort: newestFirst })
  const theirs = all({ machine_id: { $in: [...ids] }, duration: { $gte: minutes * MINUTE } }, live)
  return Activities.find(visible(theirs), { sort: newestFirst, limit: LATEST })
})

answer(ActivitiesApi.count, filter => countInPortions(matching(filter), filter))
answer(ActivitiesApi.filter, filter =>
  filter.limit
    ? firstWorks(matching(filter), inOrder, filter.limit)
    : whole(genFilterQuery(filter, currentCaller().userId), filter),
)
const IN_CALENDAR = {
  activity_type: 1,
  planned: 1,
  done: 1,
  from_date: 1,
  to_date: 1,
  custom_objects: 1,
  land_areas: 1,
  land_areas_groups: 1,
} satisfies Options['fields']
answer(ActivitiesApi.getCalendar, async filter => {
  const [grew, landOf] = [cropsOf(filter), namers.field()]
  const works = await whole(genFilterQuery(filter, currentCaller().userId), filter, IN_CALENDAR)
  return works
    .filter(work => !grew || grew(work))
    .map(work => {
      const { _id, activity_type, planned, done, from_date, to_date } = work
      return { _id, activity_type, planned, done, from_date, to_date, land: landOf(work) }
    })
})
answer(ActivitiesApi.getTimeline, filter => firstWorks(matching(filter), newestFirst, filter.limit || LATEST))

/** For choosing all pages at once, the newest first: who may change his own work alone gets no other. */
answer(ActivitiesApi.getAllIds, async filter => {
  const query = userRoleQueryWrapper(matching(filter), currentUser(), userIsInRole('activities.owner.edit'))
  const ids = await idsOf(query, filter)
  return filter.sort?.from_date === 1 ? ids : ids.reverse()
})

interface Timeline {
  confirmed?: string | undefined
  showTransports?: boolean | undefined
  dateFrom?: Date | undefined
  dateTo?: Date | undefined
}

async function timeline(
  { confirmed: asked, showTransports, dateFrom, dateTo }: Timeline = {},
  whose?: Selector | false,
) {
  const query = all(
    live,
    confirmation(asked),
    !showTransports && { activity_type: { $ne: ActivityType.TRANSPORT } },
    whose,
    dateTo && { to_date: { $lte: dateTo } },
  )
  return (await whole(query, { from: dateFrom, to: dateTo })).reverse()
}
answer(ActivitiesApi.getMachinesTimeline, ({ filters, machinesList: ids }) =>
  timeline(filters, !!ids?.length && { machine_id: { $in: ids } }),
)
answer(ActivitiesApi.getImplementsTimeline, ({ filters, implementsList: ids }) =>
  timeline(filters, !!ids?.length && { implements: { $in: ids } }),
)

/** What the economy of a period is worked out from: work without any field has its costs too. */
answer(ActivitiesApi.findByDates, async ({ dateFrom, dateTo }) => {
  const query = all(live, confirmed, notPlanned, overlapping(dateFrom, dateTo))
  const works = await whole(query, { to: dateTo }, BY_DATES)
  return works.map(work => (work.land_areas ? work : { ...work, land_areas: [] }))
})
