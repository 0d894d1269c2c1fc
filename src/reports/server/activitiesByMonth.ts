import { Activities, type Activity } from '../../activities/data/activities.ts'
import { all } from '../../activities/data/filterQuery.ts'
import { inOrder } from '../../activities/data/finderQueries.ts'
import { addDays, endOfDay, localInstant } from '../../core/data/dates.ts'
import type { Harvest } from '../../crops/data/harvests.ts'
import { ownedWhere, type Selector } from '../../platform/data.ts'
import { turn } from '../../platform/server.ts'

const DAYS = 30

/** Works of many years, the earliest first, read one month after another. Books and their files list them in this order. */
export async function* inPortions(which: Selector, { from, to }: Harvest): AsyncGenerator<readonly Activity[]> {
  const [sort, end] = [{ ...inOrder, _id: 1 } as const, endOfDay(to)]
  for (let first = begunSince(localInstant(from)); first && first <= end;) {
    const next = addDays(first, DAYS)
    const last = next <= end ? { $lt: next } : { $lte: end }
    const works = Activities.find(all({ from_date: { $gte: first, ...last } }, which), { sort }).frozen()
    yield works
    await turn()
    first = works.length ? next : begunSince(next)
  }
}

/** When any work of the farm began next: of all of them, an index knows it. */
function begunSince(instant: Date): Date | undefined {
  const later = ownedWhere({ from_date: { $gte: instant } })
  return Activities.find(later, { sort: { from_date: 1 }, limit: 1 }).frozen()[0]?.from_date
}
