import { setTimeout as pause } from 'node:timers/promises'
import { addDays, type Day, dayOf } from '../../core/data/dates.ts'
import { currentCaller, Failure } from '../../platform/data.ts'
import { asUser, turn } from '../../platform/server.ts'
import type { Drawn } from './addresses.ts'
import { type Kind, kindOf } from './kinds.ts'
import { daysOf, SatelliteOrders } from './orders.ts'
import { theSatellite } from './service.ts'
import { keepDays, keepPicture, knownDays, markOf, picturedDays } from './stored.ts'

const HOUR = 3_600_000
/** So long nobody asks again which days were clear, or for a picture that showed nothing. */
const FRESH = 6 * HOUR
/** Days for which a pass may be told late. */
const LATE = 10
/** So long somebody waits for an answer. One that comes later is kept all the same. */
const PATIENCE = 30_000
const coming = new Map<string, Promise<void>>()

async function inTime(work: Promise<void>): Promise<void> {
  const ended = new AbortController()
  const tooLate = pause(PATIENCE, undefined, { signal: ended.signal }).then(
    () => {
      throw new Failure(503, 'satellite.down')
    },
    () => undefined,
  )
  try {
    await Promise.race([work, tooLate])
  } finally {
    ended.abort()
  }
}

const keyOf = (field: Drawn, what: string) => `${theSatellite.source()} ${field._id} ${markOf(field.polygon)} ${what}`

/** What two people want at once is asked for once. */
function once(field: Drawn, what: string, work: () => Promise<void>): Promise<void> {
  const key = keyOf(field, what)
  const known = coming.get(key)
  if (known) return inTime(known)
  // whoever asked first may leave, and the others still wait for it
  const asking = asUser(currentCaller().userId, work).finally(() => coming.delete(key))
  coming.set(key, asking)
  return inTime(asking)
}

export function isFresh(field: Drawn): boolean {
  const { asked, open = [] } = knownDays(field) ?? {}
  return !!asked && Date.now() - asked.getTime() < (open.length ? HOUR : FRESH)
}

export async function fetchDays(field: Drawn): Promise<void> {
  if (isFresh(field)) return
  await once(field, 'days', async () => {
    const [known, now] = [knownDays(field), new Date()]
    const since = known ? addDays(known.asked, -LATE) : new Date(now.getFullYear() - 2, 0, 1)
    const [from] = [dayOf(since), ...(known?.open ?? [])].sort()
    const { clear, open } = await theSatellite().clearDays(field.polygon, from!, dayOf(now))
    keepDays(field, { asked: now, days: [...new Set([...(known?.days ?? []), ...clear])].sort(), open })
  })
}

/** Pictures that showed nothing of the field, with the time from which on they are worth another question. */
const empty = new Map<string, number>()
const isEmpty = (field: Drawn, { day, kind }: Wanted) => (empty.get(keyOf(field, `${day} ${kind}`)) ?? 0) > Date.now()

/** A past day looks the same for ever, so its picture is asked for once. One that shows nothing isn't kept. */
export async function fetchPicture(field: Drawn, { day, kind }: Wanted): Promise<void> {
  if (picturedDays(field, kind).includes(day)) return
  if (!theSatellite().kinds.includes(kind)) throw new Failure(404, 'satellite.notMeasured')
  const what = `${day} ${kind}`
  await once(field, what, async () => {
    await turn()
    const picture = await theSatellite().picture(field.polygon, day, kind)
    await turn()
    const isSeen = keepPicture(field, day, kind, picture)
    if (isSeen) empty.delete(keyOf(field, what))
    else empty.set(keyOf(field, what), Date.now() + FRESH)
  })
}

/** The service refuses who asks for more at a time. */
const atATime = 6

/** Fails with the first failure, once all that was asked for together has ended. */
export async function fetchPictures(field: Drawn, wanted: readonly Wanted[]): Promise<void> {
  for (let i = 0; i < wanted.length; i += atATime) {
    const asked = wanted.slice(i, i + atATime).map(each => fetchPicture(field, each))
    const failed = (await Promise.allSettled(asked)).find(({ status }) => status === 'rejected')
    if (failed) throw (failed as PromiseRejectedResult).reason
  }
}

export interface Wanted {
  day: Day
  kind: Kind
}

/** What is wanted and not here yet: what was ordered, then the newest few days of each kind. */
export function missingPictures(field: Drawn, newest: number): Wanted[] {
  const { kinds } = theSatellite()
  const days = knownDays(field)?.days ?? []
  const ordered = SatelliteOrders.find({ field_id: field._id }, { sort: { created: -1 } })
    .fetch()
    .flatMap(order => daysOf(order, field).map(day => ({ day, kind: kindOf(order.layer) })))
  const latest = days.slice(-newest).reverse()
  const wanted = [...ordered, ...kinds.flatMap(kind => latest.map(day => ({ day, kind })))]
  const here = new Set(kinds.flatMap(kind => picturedDays(field, kind).map(day => `${day} ${kind}`)))
  const isMissing = (each: Wanted, i: number) =>
    kinds.includes(each.kind) &&
    !here.has(`${each.day} ${each.kind}`) &&
    wanted.findIndex(({ day, kind }) => day === each.day && kind === each.kind) === i &&
    !isEmpty(field, each)
  return wanted.filter(isMissing)
}
