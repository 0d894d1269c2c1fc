import { currentCaller, Failure, type Options, type Selector, type Sort, userIsInRole } from '../../platform/data.ts'
import { answer, publish } from '../../platform/server.ts'
import { Activities, ActivitiesApi, type Activity } from '../data/activities.ts'
import { all, confirmation, genFilterQuery, live, picked } from '../data/filterQuery.ts'
import { BY_DATES, confirmed, inOrder, overlapping } from '../data/finderQueries.ts'
import { userRoleQueryWrapper, visible } from '../data/rights.ts'
import type { ActivityFilter } from '../data/schemas/filters.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { currentUser } from '../../accounts/data/users.ts'
import { trackSearch } from '../../machines/data/trackSearch.ts'
import { grewThere } from './crops.ts'
import { inPortions } from './portions.ts'

const newestFirst = { from_date: -1, to_date: -1 } as const
const MINUTE = 60_000
/** Of what is asked for without a period or a number. */
const LATEST = 500
/** Works that one answer may hold: 100,000 held up everybody for five seconds. */
const MOST = 10_000

/** All that match, as sums and timelines need them; whoever asks for too much is told to narrow it. */
function whole(query: Selector, options: Options): Activity[] {
  const found = Activities.find(visible(query), { ...options, limit: MOST + 1 }).fetch()
  if (found.length > MOST) throw new Failure(501, 'activities.tooMany')
  return found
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
  const read = (limit: number) =>
    Activities.find(query, { fields: placed, sort: sortOf(filter), limit })
      .frozen()
      .filter(grew)
      .map(work => work._id)
  const found = read(NEAREST)
  return found.length < end ? read(0) : found
}

const cropsOf = ({ activityCropNames: names }: ActivityFilter) => (names?.length ? grewThere(names) : undefined)

function pageOf(filter: ActivityFilter) {
  const [query, sort, skip, limit] = [matching(filter), sortOf(filter), filter.skip ?? 0, filter.limit || LATEST]
  const grew = cropsOf(filter)
  if (!grew) return Activities.find(query, { sort, skip, limit })
  const ids = firstOf(query, filter, grew, skip + limit)
  return Activities.find({ _id: { $in: ids.slice(skip, skip + limit) } }, { sort })
}

/** All that a query and the crops of a filter let through, the earliest first. */
async function idsOf(query: Selector, filter: ActivityFilter): Promise<string[]> {
  const grew = cropsOf(filter)
  const ids: string[] = []
  for await (const works of inPortions(query, filter, grew ? placed : { _id: 1 }))
    for (const work of works) if (!grew || grew(work)) ids.push(work._id)
  return ids
}

const { PUB } = ActivitiesApi
publish(PUB.LIST_FILTERED, pageOf)
answer(ActivitiesApi.getPage, async filter => {
  const ids = pageOf(filter)
    .frozen()
    .map(work => work._id)
  const query = matching(filter)
  const totalItems = cropsOf(filter) ? (await idsOf(query, filter)).length : Activities.find(query).count()
  return { ids, totalItems }
})
publish(PUB.ALL, (id, types) => {
  if (id) return Activities.find(visible({ _id: id }))
  const ofTypes = all({ activity_type: { $in: types ?? [] } }, live)
  return Activities.find(visible(ofTypes), { sort: newestFirst, limit: LATEST })
})
publish(PUB.ALL_TRANSPORTS_FOR_MACHINES, (machines, from, to, minutes = 0) => {
  const ids = picked(machines)
  if (from && to) return Activities.find(visible(trackSearch(ids, from, to, minutes)), { sort: newestFirst })
  const theirs = all({ machine_id: { $in: [...ids] }, duration: { $gte: minutes * MINUTE } }, live)
  return Activities.find(visible(theirs), { sort: newestFirst, limit: LATEST })
})

answer(ActivitiesApi.count, filter => Activities.find(matching(filter)).count())
answer(ActivitiesApi.filter, filter =>
  filter.limit
    ? Activities.find(matching(filter), { sort: inOrder, limit: filter.limit }).fetch()
    : whole(genFilterQuery(filter, currentCaller().userId), { sort: inOrder }),
)
answer(ActivitiesApi.getTimeline, filter =>
  Activities.find(matching(filter), { sort: newestFirst, limit: filter.limit || LATEST }).fetch(),
)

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

function timeline({ confirmed: asked, showTransports, dateFrom, dateTo }: Timeline = {}, whose?: Selector | false) {
  const query = all(
    ...[live, confirmation(asked), !showTransports && { activity_type: { $ne: ActivityType.TRANSPORT } }, whose],
    dateFrom && { from_date: { $gte: dateFrom } },
    dateTo && { to_date: { $lte: dateTo } },
  )
  return whole(query, { sort: newestFirst })
}
answer(ActivitiesApi.getMachinesTimeline, ({ filters, machinesList: ids }) =>
  timeline(filters, !!ids?.length && { machine_id: { $in: ids } }),
)
answer(ActivitiesApi.getImplementsTimeline, ({ filters, implementsList: ids }) =>
  timeline(filters, !!ids?.length && { implements: { $in: ids } }),
)

/** What the economy of a period is worked out from. */
answer(ActivitiesApi.findByDates, async ({ dateFrom, dateTo }) => {
  const query = all(live, confirmed, overlapping(dateFrom, dateTo), { land_areas: { $exists: true } })
  const found: Activity[] = []
  for await (const works of inPortions(visible(query), { to: dateTo }, BY_DATES)) {
    found.push(...works)
    if (found.length > MOST) throw new Failure(501, 'activities.tooMany')
  }
  return found
})
