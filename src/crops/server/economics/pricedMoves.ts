import { setImmediate as turn } from 'node:timers/promises'
import { addDays } from '../../../core/data/dates.ts'
import { currentCaller, ownedWhere } from '../../../platform/data.ts'
import { answer } from '../../../platform/server.ts'
import { type ItemMove, ItemMoves } from '../../../stores/data/itemMoves.ts'
import { EconomicsApi, type PricedMove } from '../../data/economics/economicsApi.ts'
import { byAge, stockPricer } from '../../data/economics/stock.ts'

const PORTION = 60
const EVER = new Date(-8.64e15)

/** All moves of the farm, the oldest first; others get their turn after every two months of them. */
async function* history(): AsyncGenerator<readonly Readonly<ItemMove>[]> {
  const during = (date: object) => ownedWhere({ archived: null, date })
  const firstSince = (day: Date) =>
    ItemMoves.find(during({ $gte: day }), { sort: { date: 1 }, limit: 1 }).frozen()[0]?.date
  for (let first = firstSince(EVER); first;) {
    const end = addDays(first, PORTION)
    yield [...ItemMoves.find(during({ $gte: first, $lt: end })).frozen()].sort(byAge)
    first = firstSince(end)
    await turn()
  }
}

answer(EconomicsApi.getPricedMoves, async ({ dateFrom, dateTo }) => {
  currentCaller().unblock()
  const priced = stockPricer()
  const found: PricedMove[] = []
  for await (const moves of history())
    for (const move of moves) {
      const prices = priced(move)
      const { activity_id, activity_from_date: begun = move.date, direction } = move
      if (activity_id && direction < 0 && begun >= dateFrom && begun <= dateTo)
        found.push({ _id: move._id, prices: prices.map(({ price, unitPrice }) => ({ price, unitPrice })) })
    }
  return found
})
