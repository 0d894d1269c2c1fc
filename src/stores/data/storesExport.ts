/*
 * Turns stores, cards and moves into one text. Moves are first grouped by the card they name; then
 * each store takes the groups whose card lies in it, and each group becomes a block of card line,
 * column heads, rows and sum.
 */
import { formatDateShort } from '../../core/data/formatting.ts'
import { round } from '../../core/data/numbers.ts'
import { addUnder, t } from '../../platform/data.ts'
import { exportLine as line } from './exportLines.ts'
import { type ItemMove, ItemMoves } from './itemMoves.ts'
import { changeOf, noteOf, priceOf } from './moveFigures.ts'
import type { StoreItem } from './storeItems.ts'

/**
 * Lines bring their own break, so the extra ones leave an empty line above and below the dashes.
 */
const SEPARATOR = `\n${line('------------')}\n`

/**
 * A 0 becomes an empty cell too. The change of a move is written without this, so its 0 stays.
 */
const orNothing = (value: number | undefined): number | undefined => value || undefined

function moveRow(move: ItemMove, unit: string | undefined): string {
  return line(
    formatDateShort(move.date),
    changeOf(move),
    ItemMoves.getTypesOptionLabel(move.type),
    noteOf(move, unit),
    orNothing(priceOf(move)),
    orNothing(move.unit_price),
    move.receipt_id,
  )
}

/**
 * The order has to match the cells of moveRow.
 */
const movesHeader = (): string =>
  line(
    t('packages.ui-stores.components.StoreItemDetailToolbar.export.date'),
    t('packages.ui-stores.components.StoreItemDetailToolbar.export.change'),
    t('packages.ui-stores.components.StoreItemDetailToolbar.export.source'),
    t('packages.ui-stores.components.StoreItemDetailToolbar.export.note'),
    t('packages.ui-stores.components.StoreItemDetailToolbar.export.price'),
    t('packages.ui-stores.components.StoreItemDetailToolbar.export.unitPrice'),
    t('packages.ui-stores.components.StoreItemDetailToolbar.export.receipt'),
  )

function card({ name, unit }: StoreItem, moves: readonly ItemMove[]): string {
  // Sorting works in place, so a copy is sorted and the group keeps its order.
  const newestFirst = [...moves].sort((a, b) => b.date.getTime() - a.date.getTime())
  // Fractions add up with traces, as 0.1 + 0.2 = 0.30000000000000004; six decimals make it 0.3.
  const sum = round(
    moves.reduce((all, move) => all + changeOf(move), 0),
    6,
  )
  return [
    line(t('packages.ui-stores.components.StoreItemDetailToolbar.export.storeItem'), name, unit),
    movesHeader(),
    ...newestFirst.map(move => moveRow(move, unit)),
    line(t('packages.ui-stores.components.StoresExportDialog.export.sum'), sum),
  ].join('')
}

/** The moves of the stores, card by card, as one text of lines and cells. What has no moves is left out. */
export function storesExport(
  stores: readonly { _id: string; name: string }[],
  { itemMoves, storeItems }: { itemMoves: readonly ItemMove[]; storeItems: readonly StoreItem[] },
): string {
  const byCard = new Map<string, ItemMove[]>()
  for (const move of itemMoves) addUnder(byCard, move.store_item_id, move)
  return stores
    .map(store => {
      const cards = [...byCard].flatMap(([id, moves]) => {
        // A group whose card is missing or lies in another store adds nothing here.
        const item = storeItems.find(({ _id, store_id }) => _id === id && store_id === store._id)
        return item ? [card(item, moves)] : []
      })
      const head = line(t('packages.ui-stores.components.StoresExportDialog.export.store'), store.name)
      // The empty text is filtered out below, so no separator is left for a store without moves.
      return cards.length ? head + cards.join('') : ''
    })
    .filter(Boolean)
    .join(SEPARATOR)
}
