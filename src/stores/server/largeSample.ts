/*
 * Fills a store with ten years of feed deliveries and feedings when settings.sampleSize is
 * 'large'. For each feed a card is made first, then its moves are inserted past the ledger's hooks
 * and handed to post() once, in the same transaction, so that the moves and the card's sum appear
 * together.
 */
import { addDays } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { asUser, sample, samplePerson, settings, transact } from '../../platform/server.ts'
import { type ItemMove, ItemMoves } from '../data/itemMoves.ts'
import { StoreItems } from '../data/storeItems.ts'
import { Stores } from '../data/stores.ts'
import { post } from './ledger.ts'

/** Tonnes for one feeding of a herd of 900. */
const feeds = {
  'Kukuřičná siláž': 7.5,
  'Jetelotravní senáž': 4.2,
  'Vojtěšková senáž': 3.1,
  'Cukrovarské řízky': 1.8,
  Mláto: 1.4,
  'Seno luční': 0.9,
  'Sláma krmná': 0.4,
  'Šrot pšeničný': 1.1,
  'Šrot ječný': 0.8,
  'Kukuřice mačkaná': 0.7,
  'Řepkový šrot': 0.6,
  'Sójový šrot': 0.35,
  'Minerální směs': 0.06,
  'Krmná sůl': 0.02,
} as const
const SEASONS = 10
const FEEDINGS = [5, 15]

/** Ten years in which every feeding was written down: 100,000 moves. */
function fillBarn(): void {
  const { color, dark } = Stores.STORE_THEMES.TEAL
  const store_id = Stores.insert({ name: 'Krmivárna', theme: { color, dark }, order: 9 })
  const now = new Date()
  const begin = new Date(now.getFullYear() - SEASONS, now.getMonth(), 1)
  Object.entries(feeds).forEach(([name, tonnes], order) => {
    const card = { store_id, name, order, type: 'feeds', unit: 't' } as const
    const store_item_id = StoreItems.insert(card)
    // one by one, each move would be entered in the card's sum anew
    transact(() => {
      const moves: ItemMove[] = []
      // The direct insert runs no hook, so this list is the one way by which post() learns of the
      // moves afterwards.
      const add = (move: Pick<ItemMove, 'direction' | 'type' | 'amount' | 'date'>) => {
        const _id = ItemMoves.direct.insert({ store_item_id, ...move })
        moves.push({ ...move, _id, store_item_id } as ItemMove)
      }
      for (let day = begin; day < now; day = addDays(day, 1)) {
        // 62 feedings are two a day for 31 days. Dated at midnight, the delivery comes before that
        // day's feeding at 5.
        const delivered = round(tonnes * 62, 2)
        if (day.getDate() === 1) add({ direction: 1, type: 'production', amount: delivered, date: day })
        for (const hour of FEEDINGS) {
          const date = new Date(day.getFullYear(), day.getMonth(), day.getDate(), hour)
          // The share runs from 0.95 to 1.04 and depends on the date alone: on the 1st at 5 it is
          // (7 + 5) % 10 = 2, so 0.97, and 7.5 t becomes 7.275 t. The hours 5 and 15 give the same
          // share.
          const eaten = round(tonnes * (0.95 + ((day.getDate() * 7 + hour) % 10) / 100), 3)
          if (date < now) add({ direction: -1, type: 'use', amount: eaten, date })
        }
      }
      post(moves.map(move => [move, 1]))
    })
  })
}

if (settings.sampleSize === 'large') sample('feeding', ['stores'], () => asUser(samplePerson('farmer'), fillBarn))
