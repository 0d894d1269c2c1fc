import { Activities, type Activity } from '../../activities/data/activities.ts'
import { all } from '../../activities/data/filterQuery.ts'
import { inOrder } from '../../activities/data/finderQueries.ts'
import { addDays, endOfDay, localInstant } from '../../core/data/dates.ts'
import type { Harvest } from '../../crops/data/harvests.ts'
import { ownedWhere, type Selector } from '../../platform/data.ts'
import { inPortions as portionsOf, turn } from '../../platform/server.ts'

const DAYS = 30
/** The busiest month of a large farm has half as many. Of more, which may all be of one moment, so many are read at once. */
const [MOST_AT_ONCE, PORTION] = [3000, 300]

/** Works of many years, the earliest first, read one month after another. Books and their files list them in this order. */
export async function* inPortions(which: Selector, { from, to }: Harvest): AsyncGenerator<readonly Activity[]> {
  const [sort, end] = [{ ...inOrder, _id: 1 } as const, endOfDay(to)]
  for (let first = begunSince(localInstant(from)); first && first <= end;) {
    const next = addDays(first, DAYS)
    const last = next <= end ? { $lt: next } : { $lte: end }
    const month = { from_date: { $gte: first, ...last } }
    const begun = Activities.find(ownedWhere(month), { sort, fields: { _id: 1 } })
    if (begun.count() <= MOST_AT_ONCE) yield Activities.find(all(month, which), { sort }).frozen()
    else
      for await (const some of portionsOf(begun.frozen(), { items: PORTION }))
        yield Activities.find(all({ _id: { $in: [...some].map(({ _id }) => _id) } }, which), { sort }).frozen()
    await turn()
    first = begunSince(next)
  }
}

/** When any work of the farm began next: of all of them, an index knows it. */
function begunSince(instant: Date): Date | undefined {
  const later = ownedWhere({ from_date: { $gte: instant } })
  return Activities.find(later, { sort: { from_date: 1 }, limit: 1 }).frozen()[0]?.from_date
}
