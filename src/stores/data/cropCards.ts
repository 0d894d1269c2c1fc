import { Units } from '../../core/data/units.ts'
import { addUnder, ownedWhere, type Selector } from '../../platform/data.ts'
import { ItemMoves } from './itemMoves.ts'
import { inEconomics } from './standing.ts'
import { isStraw, type StoreItem, StoreItems } from './storeItems.ts'
import { type Store, Stores } from './stores.ts'

// A crop may have a card for its seed and one for the harvest, or both on one. What has happened to a card tells which.

type Card = Pick<StoreItem, '_id' | 'unit' | 'name'>

/** Work from before a card was counted took nothing from its stock, but tells as much of what it is used for. */
const has = (card: Card, kind: Selector) =>
  !!ItemMoves.findOne(ownedWhere({ store_item_id: card._id, $and: [inEconomics, kind] }))

/** An opening stock may be grain as well as seed, unless its card says so: "Osivo pšenice". */
const isCalledSeed = ({ name }: Card) => /\b(osiv|sadb)/i.test(name)

/** Some was bought, or has been sown from it. Nobody harvests sowing units. */
export const holdsSeed = (card: Card): boolean =>
  card.unit === Units.VJ.value ||
  isCalledSeed(card) ||
  has(card, { $or: [{ type: 'buy' }, { type: 'use', activity_id: { $exists: true } }] })

/** Any card but one that holds straw, or seed alone. */
export const takesHarvest = (card: Card): boolean =>
  !isStraw(card.name) && (!holdsSeed(card) || has(card, { type: { $in: ['harvest', 'production'] } }))

/** Twice as many cards as the largest farms have. What each was used for is a question of its own. */
const MOST_ASKED = 2000

/**
 * Where goods without a card can get one, the likeliest store first, and whether that is one for such goods. Nothing but
 * fuel goes into a diesel tank: a farm without any other store gets one.
 */
export function storesFor(goods: string, isHarvest = false): { stores: Store[]; isUsual: boolean } {
  const { CROP, FUEL, FEEDS, BEDDINGS } = StoreItems.TYPE
  const isFromFields = goods === FEEDS || goods === BEDDINGS
  let asked = 0
  const isOf = (card: StoreItem, use: typeof holdsSeed) => asked++ < MOST_ASKED && use(card)
  const isAlike = (card: StoreItem) =>
    card.type === goods && (goods !== CROP || isOf(card, isHarvest ? takesHarvest : holdsSeed))
  const isGrain = (card: StoreItem) => isFromFields && card.type === CROP && isOf(card, takesHarvest)
  const cards = new Map<string, StoreItem[]>()
  for (const card of StoreItems.find(ownedWhere({ archived: null })).frozen()) addUnder(cards, card.store_id, card)
  const all = Stores.getStores()
    .fetch()
    .map(store => ({ store, held: cards.get(store._id) ?? [] }))
    .map(({ store, held }) => ({
      store,
      isEmpty: !held.length,
      alike: held.filter(isAlike).length,
      hasGrain: held.some(isGrain),
      fuels: held.filter(({ type }) => type === FUEL).length,
      others: held.filter(({ type }) => type !== FUEL).length,
    }))
    .filter(({ fuels, others }) => goods === FUEL || !fuels || others)
  // one harvest that went to the seed store for once makes no granary of it
  const most = Math.max(...all.map(each => each.alike))
  const first =
    all.find(({ alike }) => alike && alike === most) ??
    // the first straw and hay lie with the grain
    all.find(({ hasGrain }) => hasGrain) ??
    all.find(each => each.isEmpty) ??
    all.find(each => !each.fuels)
  const stores = [...(first ? [first] : []), ...all.filter(each => each !== first)]
  return {
    stores: stores.map(({ store }) => store),
    isUsual: !first ? !stores.length : !!first.alike || (first.isEmpty && !stores[1]),
  }
}
