import { addDays, type Day, dayOf } from '../../core/data/dates.ts'
import { Failure } from '../../platform/data.ts'
import type { Drawn } from './addresses.ts'
import { type Kind, kindOf } from './kinds.ts'
import { SatelliteOrders } from './orders.ts'
import { theSatellite } from './service.ts'
import { keepDays, keepPicture, knownDays, markOf, picturedDays } from './stored.ts'

const HOUR = 3_600_000
/** So long nobody asks again which days were clear. */
const FRESH = 6 * HOUR
/** Days for which a pass may be told late. */
const LATE = 10
const coming = new Map<string, Promise<void>>()

/** What two people want at once is asked for once. */
function once(field: Drawn, what: string, work: () => Promise<void>): Promise<void> {
  const key = `${theSatellite.source()} ${field._id} ${markOf(field.polygon)} ${what}`
  const known = coming.get(key)
  if (known) return known
  const asking = work().finally(() => coming.delete(key))
  coming.set(key, asking)
  return asking
}

export const isFresh = (field: Drawn): boolean => Date.now() - (knownDays(field)?.asked.getTime() ?? 0) < FRESH

export async function fetchDays(field: Drawn): Promise<void> {
  if (isFresh(field)) return
  await once(field, 'days', async () => {
    const [known, now] = [knownDays(field), new Date()]
    const from = known ? addDays(known.asked, -LATE) : new Date(now.getFullYear() - 2, 0, 1)
    const found = await theSatellite().clearDays(field.polygon, dayOf(from), dayOf(now))
    keepDays(field, { asked: now, days: [...new Set([...(known?.days ?? []), ...found])].sort() })
  })
}

/** A past day looks the same for ever, so its picture is asked for once. */
export async function fetchPicture(field: Drawn, day: Day, kind: Kind): Promise<void> {
  if (picturedDays(field, kind).includes(day)) return
  if (!theSatellite().kinds.includes(kind)) throw new Failure(404, 'satellite.notMeasured')
  await once(field, `${day} ${kind}`, async () =>
    keepPicture(field, day, kind, await theSatellite().picture(field.polygon, day, kind)),
  )
}

interface Wanted {
  day: Day
  kind: Kind
}

/** What is wanted and not here yet: what was ordered, then the newest few days of each kind. */
export function missingPictures(field: Drawn, newest: number): Wanted[] {
  const { kinds } = theSatellite()
  const days = knownDays(field)?.days ?? []
  // the outline may have been another one then, and this one under clouds
  const ordered = SatelliteOrders.find({ field_id: field._id }, { sort: { created: -1 } })
    .map(({ to, layer }) => ({ day: dayOf(to), kind: kindOf(layer) }))
    .filter(({ day }) => days.includes(day))
  const latest = days.slice(-newest).reverse()
  const wanted = [...ordered, ...kinds.flatMap(kind => latest.map(day => ({ day, kind })))]
  return wanted.filter(({ day, kind }) => kinds.includes(kind) && !picturedDays(field, kind).includes(day))
}
