import { Units } from '../../core/data/units.ts'
import { ownedWhere, type Selector } from '../../platform/data.ts'
import { ItemMoves } from './itemMoves.ts'
import { type StoreItem, StoreItems } from './storeItems.ts'
import { type Store, Stores } from './stores.ts'

// A crop may have a card for its seed and one for the harvest, or both on one. What has happened to a card tells which.

type Card = Pick<StoreItem, '_id' | 'unit'>

/** Work from before a card was counted took nothing from its stock, but tells as much of what it is used for. */
const booked: Selector = { $or: [{ archived: null }, { with_card: true }] }
const has = (card: Card, kind: Selector) =>
  !!ItemMoves.findOne(ownedWhere({ store_item_id: card._id, $and: [booked, kind] }))

/** Some was bought, or has been sown from it. Nobody harvests sowing units. */
export const holdsSeed = (card: Card): boolean =>
  card.unit === Units.VJ.value || has(card, { $or: [{ type: 'buy' }, { type: 'use', activity_id: { $exists: true } }] })

/** Any card but one that holds seed alone. */
export const takesHarvest = (card: Card): boolean =>
  !holdsSeed(card) || has(card, { type: { $in: ['harvest', 'production'] } })

/** Where a harvest without a card gets one, and whether that is a store for crops; a farm without stores gets its first. */
export function storeOfHarvest(): { store: Store | undefined; isForCrops: boolean } {
  const stores = Stores.getStores().fetch()
  const cards = StoreItems.find(ownedWhere({ archived: null })).frozen()
  const cardsIn = ({ _id }: Store) => cards.filter(({ store_id }) => store_id === _id)
  const granary = stores.find(store =>
    cardsIn(store).some(card => card.type === StoreItems.TYPE.CROP && takesHarvest(card)),
  )
  const empty = stores.find(store => !cardsIn(store).length)
  const isTank = (store: Store) => cardsIn(store).some(({ type }) => type === StoreItems.TYPE.FUEL)
  const dry = stores.find(store => !isTank(store))
  return {
    store: granary ?? empty ?? dry ?? stores[0],
    isForCrops: !!granary || !stores.length || (!!empty && !stores[1]),
  }
}
