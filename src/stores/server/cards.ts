import { placesOf } from '../../core/data/schemas/order.ts'
import { Fields } from '../../fields/data/fields.ts'
import { Failure, type Input, owned, ownedAlive, ownedWhere, t } from '../../platform/data.ts'
import { answer, transact } from '../../platform/server.ts'
import { storesFor, takesHarvest } from '../data/cropCards.ts'
import { ItemMoves } from '../data/itemMoves.ts'
import { NewStoreItemForm, StoreItemForm } from '../data/schemas/storeItems.ts'
import { usualCard } from '../data/storeHelpers.ts'
import { isSameName, productField, type StoreItem, StoreItems } from '../data/storeItems.ts'
import { type CardWanted, StoreItemsApi } from '../data/storeItemsApi.ts'
import { Stores } from '../data/stores.ts'
import type { ItemMoveType } from '../data/tables/types.ts'
import { entered, mustBeOwn, mustBeUnchanged } from './enteredValues.ts'
import { nameOnField } from './heaps.ts'
import { asSeen } from './money.ts'

type Id = string | null | undefined

/** The caller's card, which can still be booked on. */
export function liveCard(id: Id): StoreItem {
  const card = StoreItems.findOne(ownedAlive(id ?? []))
  if (!card) throw new Failure(404, 'stores.refusals.noCard')
  return card
}

/** Whoever began before cards were merged still names the one that is gone. */
export function mergedCard(id: string): string {
  const into = StoreItems.findOne(owned(id))?.merged_into
  return into ? mergedCard(into) : id
}

export function liveStore(id: Id) {
  const store = Stores.findOne(ownedAlive(id ?? []))
  if (!store) throw new Failure(404, 'stores.refusals.noStore')
  return store
}

export function createOrUpdateStoreItem(given: unknown): string {
  const { _id, opening_amount, opening_price, opening_date, ...values } = entered(NewStoreItemForm, given)
  const before = _id ? liveCard(_id) : undefined
  const card = { ...before, ...values }
  if (card.store_id !== before?.store_id) liveStore(card.store_id)
  if (card.land_area_id !== before?.land_area_id) {
    mustBeOwn(Fields, card.land_area_id)
    values.name = card.name = nameOnField(card.name ?? '', card.land_area_id, before?.land_area_id)
  }
  if (!before) {
    const store_item_id = StoreItems.insert(card as Input<typeof StoreItemForm>)
    if (typeof opening_amount !== 'number') return store_item_id
    const date = opening_date ?? new Date()
    const move = opening_amount
      ? ItemMoves.insert({
          store_item_id,
          direction: 1,
          amount: opening_amount,
          note: t('stores.card.opening'),
          date,
          ...(typeof opening_price === 'number' && { unit_price: opening_price }),
        })
      : undefined
    StoreItems.change(store_item_id, { $set: { counted: { date, move } } })
    return store_item_id
  }
  if (before.type && card.type !== before.type) throw new Failure(422, 'stores.refusals.typeStays')
  // 5 t would turn into 5 kg
  if (card.unit !== before.unit && ItemMoves.find({ store_item_id: before._id }).count())
    throw new Failure(422, 'stores.refusals.unitStays')
  mustBeUnchanged(before, given, values)
  StoreItems.change(before._id, { $set: values })
  return before._id
}

function newStore(): string {
  const { color, dark } = Stores.STORE_THEMES.WHITE
  return Stores.insert({ name: t('stores.firstStore'), theme: { color, dark } })
}
/** The one that was named when the work was written down, unless it has gone since, or the likeliest for such goods. */
function storeOf(goods: string, isHarvest: boolean, named: string | undefined): string {
  const { stores } = storesFor(goods, isHarvest)
  return (stores.find(({ _id }) => _id === named) ?? stores[0])?._id ?? newStore()
}

/** Only plain texts, as a condition in place of a value would reach other cards. */
function plainTexts(given: CardWanted): CardWanted {
  const fields = ['name', 'unit', 'type', 'fuel', 'crop_id', 'fertilizer_id', 'plants_protection_id', 'land_area_id']
  return Object.fromEntries(Object.entries(given).filter(([key, value]) => fields.includes(key) && isText(value)))
}
const isText = (value: unknown) => typeof value === 'string' && value !== ''

/** What comes from fields: hay and straw may be on a card of either type. */
const OF_FIELDS: readonly string[] = [StoreItems.TYPE.CROP, StoreItems.TYPE.FEEDS, StoreItems.TYPE.BEDDINGS]

/** The card that usually holds the product; a new one, if there is none. */
export function cardFor(wanted: CardWanted, booking?: ItemMoveType): StoreItem {
  const { name: called = '', unit, type = 'other', land_area_id = null, ...product } = plainTexts(wanted)
  const name = called && nameOnField(called, land_area_id)
  const field = productField[type as keyof typeof productField] ?? 'name'
  const isByName = wanted.isNamed || field === 'name' || !product[field]
  const known = isByName ? { type: wanted.isNamed ? { $in: OF_FIELDS } : type } : { type, [field]: product[field] }
  // what lies on a field is taken from there only by who says so
  const cards = StoreItems.find(ownedWhere({ archived: null, land_area_id, ...known }), { sort: { created: 1 } })
  const isHarvest = type === StoreItems.TYPE.CROP && (booking === 'harvest' || booking === 'production')
  const holds = (card: StoreItem) => (!isByName || isSameName(card.name, name)) && (!isHarvest || takesHarvest(card))
  const fitting = cards.fetch().filter(holds)
  // clover and grass are both called hay once they are dry; a card that names no crop takes either
  const ofCrop = fitting.filter(card => card.crop_id === product.crop_id)
  const ofAny = fitting.filter(card => !card.crop_id || !product.crop_id)
  const usual = usualCard(ofCrop, booking, unit) ?? usualCard(ofAny, booking, unit)
  if (usual) return usual
  mustBeOwn(Fields, land_area_id)
  const store_id = storeOf(type, isHarvest, wanted.new_in)
  const card = {
    ...product,
    ...(land_area_id && { land_area_id }),
    store_id,
    name: name || StoreItems.getStoreItemTypeLabel(type),
    unit,
    type,
  }
  return StoreItems.findOne(StoreItems.insert(entered(StoreItemForm, card) as Input<typeof StoreItemForm>))!
}

answer(StoreItemsApi.submitStoreItem, given => transact(() => createOrUpdateStoreItem(given)))
answer(StoreItemsApi.createStoreIfNoExists, ({ options, query }) =>
  transact(() => cardFor({ ...options, ...plainTexts(query) })._id),
)
answer(StoreItemsApi.getStoreItems, asked => StoreItems.getStoreItems(asked).map(asSeen))
answer(StoreItemsApi.getStoreItem, ({ _id }) => {
  const card = StoreItems.findOne(ownedWhere({ _id }))
  return card ? asSeen(card) : null
})
answer(StoreItemsApi.getSelectOptions, ({ list }) =>
  StoreItems.getStoreItems({ list }).map(({ _id, name, store_id, unit }) => ({
    text: name,
    value: _id,
    store_id,
    unit,
  })),
)
answer(StoreItemsApi.updateStoreItemOrder, rows =>
  transact(() => {
    for (const [_id, order] of placesOf(rows)) StoreItems.change(ownedAlive(_id), { $set: { order } })
  }),
)
