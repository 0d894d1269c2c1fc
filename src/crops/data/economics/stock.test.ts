import { expect, test } from 'vitest'
import { byAge, type StockMove, stockPricer } from './stock.ts'

type Move = [type: StockMove['type'], day: number, amount: number, unit_price?: number, store_item_id?: string]

/** Kč of each move, in the order in which they are entered. */
function priced(moves: readonly Move[]) {
  const price = stockPricer()
  const entered = moves.map(([type, day, amount, unit_price, store_item_id = 'urea']): StockMove => {
    const direction = ['buy', 'harvest', 'transfer_in'].includes(type!) ? 1 : -1
    return { store_item_id, type, direction, amount, unit_price, date: new Date(2026, 2, day) }
  })
  const prices = new Map([...entered].sort(byAge).map(move => [move, price(move).map(part => part.price)]))
  return entered.map(move => prices.get(move))
}

test.each<[string, Move[], number[][]]>([
  [
    'an issue takes the oldest delivery first, and several if one is not enough',
    [
      ['buy', 1, 10, 100],
      ['buy', 2, 5, 120],
      ['buy', 3, 100, 150],
      ['use', 4, 20],
      ['use', 5, 3],
    ],
    [[1000], [600], [15_000], [1000, 600, 750], [450]],
  ],
  [
    'what the deliveries before it do not cover has no price, and later ones stay whole',
    [
      ['buy', 1, 2, 100],
      ['use', 2, 5],
      ['use', 3, 1],
      ['buy', 4, 5, 200],
      ['use', 5, 5],
    ],
    [[200], [200], [], [1000], [1000]],
  ],
  [
    'a delivery entered on the day of its use is there for it',
    [
      ['use', 1, 1],
      ['buy', 1, 1, 300],
    ],
    [[300], [300]],
  ],
  [
    'what the farm has grown itself costs nothing',
    [
      ['harvest', 1, 4],
      ['use', 2, 4],
    ],
    [[0], [0]],
  ],
  [
    'goods keep their prices on the way to another store',
    [
      ['buy', 1, 2, 30, 'tank'],
      ['buy', 2, 2, 40, 'tank'],
      ['transfer_out', 3, 3, undefined, 'tank'],
      ['transfer_in', 3, 3, undefined, 'trailer'],
      ['use', 4, 3, undefined, 'trailer'],
    ],
    [[60], [80], [60, 40], [60, 40], [60, 40]],
  ],
  [
    'tenths add up',
    [
      ['buy', 1, 0.3, 10],
      ['use', 2, 0.1],
      ['use', 2, 0.2],
      ['use', 3, 0.1],
    ],
    [[3], [1], [2], []],
  ],
])('%s', (_, moves, expected) => {
  const found = priced(moves).map(parts => parts?.map(price => Number(price.toFixed(6))))
  expect(found).toEqual(expected)
})
