/*
 * Checks the exported text line by line for three stores, two cards and four moves. Labels appear
 * as their translation keys, and both the expected lines and the filter of heads rely on that.
 */
import { expect, test } from 'vitest'
import type { ItemMove } from './itemMoves.ts'
import type { StoreItem } from './storeItems.ts'
import { storesExport } from './storesExport.ts'

const stores = ['A', 'B', 'C'].map(name => ({ _id: name, name }))
const item = (_id: string, store_id: string) => ({ _id, store_id, name: `karta ${_id}`, unit: 't' }) as StoreItem
const move = (store_item_id: string, day: number, direction: 1 | -1, amount: number, more: object = {}) =>
  ({ store_item_id, direction, amount, date: new Date(2024, 4, day), ...more }) as ItemMove

test('each store has its cards with their moves, the newest first, and their sums', () => {
  // Card 1 gets its moves oldest first, so the sort has something to do. The last move names a
  // card that isn't passed in, and store A has no cards: neither may leave a trace.
  const itemMoves = [
    move('1', 2, 1, 10, { type: 'buy', unit_price: 2.5, receipt_id: 'F1' }),
    move('1', 5, -1, 4, { note: 'na "jaře";\nzbytek' }),
    move('2', 1, -1, 0),
    move('gone', 1, 1, 7),
  ]
  const lines = storesExport(stores, { itemMoves, storeItems: [item('1', 'B'), item('2', 'C')] }).split('\n')
  const withoutHeads = lines.filter(line => !line.startsWith('"packages.ui-stores.components.StoreItemDetail'))
  // Card 1 sums to 10 - 4 = 6, and buying 10 at 2.5 gives a price of -25. A change of 0 is still
  // written.
  expect(withoutHeads).toEqual([
    '"packages.ui-stores.components.StoresExportDialog.export.store";"B";',
    '"05.05.2024";"-4";"";"na jaře, zbytek";"";"";"";',
    '"02.05.2024";"10";"packages.stores.itemMoveType.buy";"";"-25";"2,5";"F1";',
    '"packages.ui-stores.components.StoresExportDialog.export.sum";"6";',
    '',
    '"------------";',
    '',
    '"packages.ui-stores.components.StoresExportDialog.export.store";"C";',
    '"01.05.2024";"0";"";"";"";"";"";',
    '"packages.ui-stores.components.StoresExportDialog.export.sum";"0";',
    '',
  ])
})
