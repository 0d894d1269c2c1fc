/*
 * Answers one page of a card's moves, together with sums that cover all moves matching the
 * filters. Each move is paired with the value of the sorted column, pageOf sorts and cuts those
 * pairs, and the values are dropped again before the answer.
 */
import { pageOf } from '../../core/data/listRequest.ts'
import { Machines } from '../../machines/data/machineRecords.ts'
import { ownedWhere } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { type ItemMove, ItemMoves } from '../data/itemMoves.ts'
import { ItemMovesApi } from '../data/itemMovesApi.ts'
import { changeOf, cropsOf, movesFeatures, priceOf } from '../data/moveFigures.ts'
import { add, type Stock, stockOf } from './ledger.ts'

type Value = (move: ItemMove) => unknown

/** What each column of the screen is sorted by. */
const columns: Record<string, () => Value> = {
  date: () => move => move.date,
  typeText: () => move => ItemMoves.getTypesOptionLabel(move.type),
  change: () => changeOf,
  price: () => priceOf,
  activityCrop: () => cropsOf,
  'product_quality.moisture': () => move => move.product_quality?.moisture,
  // Each column is a function that makes the reader, so the machines are read once, and only when
  // the list is sorted by them.
  machine() {
    const machines = Machines.find(ownedWhere(), { fields: { name: 1 } }).frozen()
    const names = new Map(machines.map(({ _id, name }) => [_id, name]))
    return move => names.get(move.machine_id ?? '')
  },
  note: () => move => move.note,
}

/** Rounded once: doing so at every step takes longer than reading the moves. */
function sumOf(moves: readonly ItemMove[]): Stock {
  const sum = { amount: 0, price: 0 }
  for (const { amount, price } of moves.map(stockOf)) {
    sum.amount += amount
    sum.price += price
  }
  return add(undefined, sum)
}

answer(ItemMovesApi.getItemMovesPage, ({ store_item_id, filters, page, itemsPerPage, sortBy, sortDesc }) => {
  const moves = ItemMoves.getItemMoves({ store_item_id, filters }).frozen() as readonly ItemMove[]
  const [column = ''] = sortBy ?? []
  // Object.hasOwn keeps out names that every object inherits, such as 'constructor'. An unknown
  // column gives no reader, and pageOf is then told no sorting.
  const valueOf = Object.hasOwn(columns, column) ? columns[column]?.() : undefined
  const rows = moves.map(move => ({ move, value: valueOf?.(move) }))
  const { items, totalItems } = pageOf(rows, { page, itemsPerPage, sortBy: valueOf && ['value'], sortDesc })
  // Keyed by crop name: of several areas with the same name the last one stays.
  const crops = new Map(moves.flatMap(move => (move.crop_areas ?? []).map(area => [area.crop_name, area])))
  return {
    itemMoves: items.map(({ move }) => move),
    totalItems,
    features: movesFeatures(moves),
    ...sumOf(moves),
    crop_areas: [...crops.values()],
  }
})
