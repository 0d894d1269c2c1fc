import * as fc from 'fast-check'
import { type Life, type LifeOfArea, step } from '../../platform/testing.ts'
import { ItemMoves } from '../data/itemMoves.ts'
import { ItemMovesApi } from '../data/itemMovesApi.ts'
import { type StoreItem, StoreItems } from '../data/storeItems.ts'
import { StoreItemsApi } from '../data/storeItemsApi.ts'
import { StoresApi } from '../data/stores.ts'

const cards = () => StoreItems.find({ archived: null }, { sort: { name: 1, _id: 1 } }).fetch()
const bought = () => ItemMoves.find({ archived: null, type: 'buy' }, { sort: { date: 1, _id: 1 } }).fetch()

const theme = { color: '#FFFFFF', dark: false }
/** Days before today; the farm has a year behind it. */
const daysAgo = fc.integer({ min: 0, max: 420 })
const chosen = fc.nat(50)
const price = fc.constantFrom(20, 28, 33.5, 45)

const buy = (life: Life, store_item_id: string, amount: number, unit_price: number, date: Date) =>
  life.call(ItemMovesApi.submitItemMove, { store_item_id, direction: 1, type: 'buy', amount, unit_price, date })

/** Its halves stand in two stores, or one where the card is told by its name. */
const transfer = (life: Life, card: StoreItem, store: string, amount: number, to?: string) =>
  life.call(StoreItemsApi.transferStoreItem, {
    source_store_item_id: card._id,
    destination_store_id: store,
    ...(to && { destination_store_item_id: to }),
    amount,
  })

export const life: LifeOfArea = {
  async begin(life) {
    const store_id = await life.call(StoresApi.submitStore, { name: 'Sklad', theme })
    await life.call(StoresApi.submitStore, { name: 'Stodola', theme })
    const goods: Partial<StoreItem>[] = [
      { name: 'Nafta', type: 'fuel', fuel: 'diesel', unit: 'l' },
      { name: 'Močovina', type: 'fertilizer', fertilizer_id: 'u3005', unit: 't' },
      { name: 'Nikosulfuron', type: 'plants_protection', plants_protection_id: 'u5021', unit: 'l' },
      { name: 'Pšenice ozimá', type: 'crop', crop_id: '105', unit: 't' },
    ]
    for (const card of goods) {
      const store_item_id = await life.call(StoreItemsApi.submitStoreItem, { store_id, ...card } as StoreItem)
      await buy(life, store_item_id, 1000, 30, life.day(-500))
    }
  },

  steps: {
    buy: step({
      given: fc.record({ chosen, price, amount: fc.integer({ min: 1, max: 40 }), daysAgo }),
      weight: 2,
      async take(life, { chosen, price, amount, daysAgo }) {
        const card = life.pick(cards(), chosen)
        if (!card) return undefined
        const all = card.unit === 'l' ? amount * 50 : amount
        const date = new Date(life.day(-daysAgo).getTime() + 36_000_000)
        await buy(life, card._id, all, price, date)
        return `${all} ${card.unit} of ${card.name} for ${price} Kč, ${daysAgo} days ago`
      },
    }),
    'save a purchase as it is': step({
      given: chosen,
      keeps: 'everything',
      async take(life, chosen) {
        const move = life.pick(bought(), chosen)
        if (!move) return undefined
        const { _id, store_item_id, direction, type, amount, unit_price, date } = move
        await life.call(ItemMovesApi.submitItemMove, {
          _id,
          store_item_id,
          direction,
          type,
          amount,
          unit_price,
          date,
        })
        return `${amount}`
      },
    }),
    'carry goods away and back': step({
      given: fc.record({ chosen, amount: fc.integer({ min: 1, max: 5 }) }),
      keeps: 'everything',
      async take(life, { chosen, amount }) {
        const card = life.pick(cards(), chosen)
        const other = card && (await life.call(StoresApi.getStores, {})).find(({ _id }) => _id !== card.store_id)
        if (!other || card.current_amount < amount) return undefined
        await transfer(life, card, other._id, amount)
        const there = cards().find(({ store_id, name }) => store_id === other._id && name === card.name)!
        await transfer(life, there, card.store_id, amount, card._id)
        return `${amount} ${card.unit} of ${card.name}`
      },
    }),
  },

  figures: {
    async stocks(life, { to }) {
      const stats = await life.call(StoreItemsApi.getStats, { date_to: to })
      const all = new Map<string, number>()
      for (const { _id, name = '' } of cards()) all.set(name, (all.get(name) ?? 0) + (stats[_id]?.amount ?? 0))
      return [...all]
    },
  },

  laws: {
    async 'a card holds the sum of its moves'(life) {
      for (const { _id, name, current_amount } of cards()) {
        const moves = ItemMoves.find({ archived: null, store_item_id: _id }).fetch()
        const sum = moves.reduce((total, { direction, amount }) => total + direction * amount, 0)
        if (Math.abs(sum - current_amount) > 0.001) throw new Error(`${name}: ${current_amount}, moves ${sum}`)
      }
      await Promise.resolve(life)
    },
  },
}
