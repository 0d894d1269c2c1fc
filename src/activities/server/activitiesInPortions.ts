import { addDays } from '../../core/data/dates.ts'
import { currentCaller, type Options, ownedWhere, type Selector } from '../../platform/data.ts'
import { inPortions, turn } from '../../platform/server.ts'
import { Activities, type Activity } from '../data/activities.ts'
import { all } from '../data/filterQuery.ts'
import { visible } from '../data/rights.ts'

/** So many works are read at once, in a few milliseconds. */
const PORTION = 300
const MONTH = 30
const EVER = new Date(-8.64e15)

export interface Period {
  from?: Date | undefined
  to?: Date | undefined
}

const firstAfter = (skip: number, began: Selector): Date | undefined =>
  Activities.find(ownedWhere(began), { sort: { from_date: 1 }, skip, limit: 1 }).frozen()[0]?.from_date

/**
 * The works that match, the earliest first. A farm has more of them than can be read at once, so others get their turn
 * after each portion, and so does the caller's own next question. What began outside the period isn't looked at.
 */
export async function* worksInPortions(
  query: Selector,
  { from = EVER, to }: Period = {},
  fields?: Options['fields'],
): AsyncGenerator<readonly Readonly<Activity>[]> {
  currentCaller().unblock()
  for (let begin: Date | undefined = from; begin;) {
    const began = { $gte: begin, ...(to && { $lte: to }) }
    // works are counted before the query narrows them: looking for the few that match would take as long as reading all
    const next = firstAfter(PORTION, { from_date: began })
    const end: Date | undefined = next && new Date(Math.max(next.getTime(), begin.getTime() + 1))
    // of several limits to one date the database looks in its index for the first alone
    const portion = { from_date: { $gte: begin, ...(end ? { $lt: end } : to && { $lte: to }) } }
    const shown = { sort: { from_date: 1, to_date: 1 }, ...(fields && { fields }) } as const
    if (next && next <= begin) yield* ofOneMoment(portion, query, shown)
    else yield Activities.find(all(portion, query), shown).frozen()
    begin = end
    await turn()
  }
}

/** What was imported may all have begun at midnight. */
async function* ofOneMoment(moment: Selector, query: Selector, shown: Options) {
  const begun = Activities.find(ownedWhere(moment), { sort: shown.sort!, fields: { _id: 1 } }).frozen()
  for await (const some of inPortions(begun, { items: PORTION }))
    yield Activities.find(all({ _id: { $in: [...some].map(({ _id }) => _id) } }, query), shown).frozen()
}

/** Of these works the ones that the caller may see; somebody may have chosen thousands. */
export async function chosenWorks(ids: readonly string[], fields?: Options['fields']): Promise<Readonly<Activity>[]> {
  const found: Readonly<Activity>[] = []
  for await (const some of inPortions([...new Set(ids)], { items: PORTION }))
    found.push(...Activities.find(visible({ _id: { $in: [...some] } }), { ...(fields && { fields }) }).frozen())
  return found
}

/** Works of one month that are counted at once, though the database may have to leave that to us. */
const MOST_COUNTED = 10 * PORTION

/** A month after the other: to count works takes less than to find where a portion ends. */
export async function countInPortions(query: Selector, { from = EVER, to }: Period = {}): Promise<number> {
  currentCaller().unblock()
  const firstFrom = (date: Date) => firstAfter(0, { from_date: { $gte: date, ...(to && { $lte: to }) } })
  let count = 0
  for (let begin = firstFrom(from); begin;) {
    const end = addDays(begin, MONTH)
    const isLast = to && end > to
    const part = { from_date: { $gte: begin, ...(isLast ? { $lte: to } : { $lt: end }) } }
    if (Activities.find(ownedWhere(part)).count() <= MOST_COUNTED) count += Activities.find(all(part, query)).count()
    else
      for await (const works of worksInPortions(all(part, query), { from: begin, to: isLast ? to : end }, { _id: 1 }))
        count += works.length
    begin = isLast ? undefined : firstFrom(end)
    await turn()
  }
  return count
}
