/*
 * Feeds hand-written stock histories to `stockPricer` and compares the Kč it finds for them. One
 * helper prices deliveries and uses that lie on one card or on two merged ones, the other prices
 * goods carried between cards and gives what a unit costs where it is used. Both sort by
 * `fromOldest` before pricing, because every call takes from the batches that earlier calls have
 * left. The last test makes up random trips within one day and expects the purchase price to
 * survive them.
 */
import * as fc from 'fast-check'
import { expect, test } from 'vitest'
import { fromOldest, type StockMove, stockPricer } from './stock.ts'
import type { TransferHalf } from './transfers.ts'

/** A day of March; 1.5 is its first noon. */
type Move = [type: StockMove['type'], day: number, amount: number, unit_price?: number, more?: Partial<StockMove>]
/** Of days before the stock was counted. */
const before = { before_count: true }
/** Written on a card that was merged into the other on the fifth. */
const merged = { counted_on: 'merged' }
/**
 * The pricer compares whole days, so uses of the fifth already draw on both cards: 8 used that day
 * take 6 left at 20 and 2 at 10, giving 120 and 20.
 */
const merges = [{ from: 'merged', into: 'urea', date: new Date(2026, 2, 5, 12) }]

/** Kč of each move, in the order in which they are entered. */
function priced(moves: readonly Move[]) {
  // The merge is given to the cases with a single card too; there it joins an empty heap and
  // changes nothing.
  const { partsOf, end } = stockPricer([], merges)
  const entered = moves.map(([type, day, amount, unit_price, more]): StockMove => {
    // The pricer goes by the sign to tell deliveries from issues, so a new incoming type in the
    // table must be added here as well.
    const direction = ['buy', 'harvest', 'transfer_in'].includes(type!) ? 1 : -1
    // Hours beyond 23 roll over into later days: day 1.75 gives 18 hours, the evening of the
    // first, and day 6 gives 120, midnight at the start of the sixth.
    const date = new Date(2026, 2, 1, (day - 1) * 24)
    return { store_item_id: 'urea', type, direction, amount, unit_price, date, ...more }
  })
  // Keyed by the move objects, which `fromOldest` reorders but does not copy, so that the result
  // can be read back in the order of entry.
  const prices = new Map(fromOldest(entered).map(move => [move, partsOf(move)]))
  // Joins the cards where no move is dated on the day of the merge or later. The arrays of parts
  // already handed out may still grow here, so prices are read only afterwards: in the last case
  // the use of 4 gets its 80 at this point.
  end()
  return entered.map(move => prices.get(move)!.map(part => part.price))
}

// Each row holds the moves and, for each of them, one number per batch it touched. A use of 20
// from 10 at 100, 5 at 120 and 100 at 150 gives 1000, 600 and 750. Where goods run short the list
// just covers less, down to an empty one.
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
    'so is one that somebody writes down in the evening',
    [
      ['use', 1.25, 1],
      ['buy', 1.75, 1, 300],
      ['buy', 2, 1, 400],
      ['use', 2.25, 1],
    ],
    [[300], [300], [400], [400]],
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
    'tenths add up',
    [
      ['buy', 1, 0.3, 10],
      ['use', 2, 0.1],
      ['use', 2, 0.2],
      ['use', 3, 0.1],
    ],
    [[3], [1], [2], []],
  ],
  [
    'what was counted takes the place of earlier deliveries, which stay there for earlier uses',
    [
      ['buy', 1, 10, 28, before],
      ['use', 2, 3, undefined, before],
      ['buy', 3, 5, 40],
      ['use', 4, 4],
      ['buy', 5, 10, 45],
      ['use', 6, 6],
    ],
    [[280], [84], [200], [160], [450], [40, 225]],
  ],
  [
    'nothing was there on the day of the count',
    [
      ['buy', 1, 10, 28, before],
      ['buy', 4, 5, 45],
      ['use', 5, 6],
    ],
    [[280], [225], [225]],
  ],
  [
    'of merged cards only one was counted',
    [
      ['buy', 1, 10, 28, { ...before, ...merged }],
      ['buy', 1, 10, 30],
      ['use', 2, 4],
      ['buy', 3, 5, 40, merged],
      ['use', 6, 7],
    ],
    [[280], [300], [120], [200], [180, 40]],
  ],
  [
    'each of two cards keeps its prices until they are merged, and then the older goods go first',
    [
      ['buy', 1, 10, 20],
      ['buy', 2, 10, 10, merged],
      ['use', 3, 4, undefined, merged],
      ['use', 4, 4],
      ['use', 5, 8],
    ],
    [[200], [100], [40], [80], [120, 20]],
  ],
  [
    'what a card never had was taken from what is left of the other, as far as that was there',
    [
      ['buy', 1, 10, 20],
      ['use', 2, 4, undefined, merged],
      ['use', 3, 8],
      ['buy', 4, 10, 30],
      ['use', 5, 1],
    ],
    [[200], [40], [160], [300], [30]],
  ],
  [
    'so it was where nothing has been moved since the two were merged',
    [
      ['buy', 1, 10, 20],
      ['use', 2, 4, undefined, merged],
    ],
    [[200], [80]],
  ],
])('%s', (_, moves, expected) => {
  // Taking 0.1 from 0.3 leaves slightly less than 0.2 in binary, so prices are rounded before the
  // exact comparison.
  const found = priced(moves).map(parts => parts.map(price => Number(price.toFixed(6))))
  expect(found).toEqual(expected)
})

/** What goes from one card to another, entered at a minute of its own. */
interface Transfer {
  minute: number
  /** Of March; 3.5 is noon of the third. */
  day: number
  amount: number
  from: string
  to: string
  product?: string
  /** What somebody has corrected in the half that arrives. */
  corrected?: { day?: number; amount?: number }
  /** Typed on each of the cards by itself, so many milliseconds apart. */
  apart?: number
}

/** Kč for a unit that the uses on the last day cost, by their cards. */
function costOfUse(bought: Record<string, number>, transfers: readonly Transfer[], uses: Record<string, number>) {
  const march = (day: number) => new Date(2026, 2, 1, (day - 1) * 24)
  const halves = transfers.flatMap((transfer, i): TransferHalf[] => {
    const { minute, day, amount, from, to, product = 'urea', corrected = {}, apart = 0 } = transfer
    // Both halves start from this one moment, by which they are paired; `apart` then delays the
    // arriving half.
    const created = new Date(2026, 2, 20, 8, minute)
    const half = { product, amount, date: march(day) }
    // A correction touches the arrival alone. If 4 arrive of 5, the parts shrink in proportion and
    // the price for a unit stays.
    const there = { ...half, amount: corrected.amount ?? amount, date: march(corrected.day ?? day) }
    return [
      { ...half, _id: `out ${i}`, created, store_item_id: from, type: 'transfer_out', direction: -1 },
      {
        ...there,
        _id: `in ${i}`,
        created: new Date(created.getTime() + apart),
        store_item_id: to,
        type: 'transfer_in',
        direction: 1,
      },
    ]
  })
  const moves: StockMove[] = [
    ...Object.entries(bought).map(([store_item_id, unit_price]) => {
      return { store_item_id, direction: 1 as const, type: 'buy' as const, amount: 10, unit_price, date: march(1) }
    }),
    ...halves,
    ...Object.entries(uses).map(([store_item_id, amount]) => {
      // Midnight, so a transfer dated later on the ninth still counts as there for this use.
      return { store_item_id, direction: -1 as const, type: 'use' as const, amount, date: march(9) }
    }),
  ]
  const { partsOf: price } = stockPricer(halves)
  // Deliveries and transfers have to be priced as well, though only uses are reported: pricing
  // them is what fills the heaps.
  const costs = fromOldest(moves).map(move => [move, price(move)] as const)
  const used = costs.filter(([{ type }]) => type === 'use')
  // Divided by the whole amount used, so a unit without a price pulls the result down: 3 of 4
  // priced at 100 give 75.
  return Object.fromEntries(
    used.map(([{ store_item_id, amount }, parts]) => [
      store_item_id,
      parts.reduce((sum, p) => sum + p.price, 0) / amount,
    ]),
  )
}

test.each<[string, Transfer[], Record<string, number>]>([
  ['goods keep their price', [{ minute: 1, day: 3, amount: 5, from: 'urea', to: 'trailer' }], { trailer: 100 }],
  [
    'two goods on one day in the same amount',
    [
      { minute: 1, day: 3, amount: 5, from: 'urea', to: 'trailer' },
      { minute: 2, day: 3, amount: 5, from: 'diesel', to: 'can', product: 'diesel' },
    ],
    { trailer: 100, can: 30 },
  ],
  [
    'two goods typed by hand on each card, crosswise',
    [
      { minute: 1, day: 3, amount: 5, from: 'urea', to: 'trailer', apart: 150_000 },
      { minute: 2, day: 3, amount: 5, from: 'diesel', to: 'can', product: 'diesel', apart: 20_000 },
    ],
    { trailer: 100, can: 30 },
  ],
  [
    'on to a third store on the same day',
    [
      { minute: 1, day: 3, amount: 5, from: 'urea', to: 'hall' },
      { minute: 2, day: 3, amount: 5, from: 'hall', to: 'trailer' },
    ],
    { trailer: 100 },
  ],
  [
    'used in the morning, and written down in the evening, a later way before an earlier one',
    [
      { minute: 1, day: 9.8, amount: 5, from: 'hall', to: 'trailer' },
      { minute: 2, day: 9.9, amount: 5, from: 'urea', to: 'hall' },
    ],
    { trailer: 100 },
  ],
  [
    'the second way entered first',
    [
      { minute: 1, day: 3, amount: 5, from: 'hall', to: 'trailer' },
      { minute: 2, day: 3, amount: 5, from: 'urea', to: 'hall' },
    ],
    { trailer: 100 },
  ],
  [
    'there and back on one day',
    [
      { minute: 1, day: 3, amount: 10, from: 'urea', to: 'hall' },
      { minute: 2, day: 3, amount: 6, from: 'hall', to: 'urea' },
    ],
    { urea: 100, hall: 100 },
  ],
  [
    'there and back, and what had come back went on at an hour before that',
    [
      { minute: 1, day: 3.3, amount: 10, from: 'urea', to: 'hall' },
      { minute: 2, day: 3.9, amount: 6, from: 'hall', to: 'urea' },
      { minute: 3, day: 3.1, amount: 6, from: 'urea', to: 'trailer' },
    ],
    { hall: 100, trailer: 100 },
  ],
  [
    'more left than there was',
    [
      { minute: 1, day: 3, amount: 3, from: 'urea', to: 'barn' },
      { minute: 2, day: 3, amount: 9, from: 'urea', to: 'hall' },
    ],
    // seven tonnes of nine have a price, and go first
    { hall: 100 },
  ],
  [
    'the arrival was a day later',
    [{ minute: 1, day: 3, amount: 5, from: 'urea', to: 'trailer', corrected: { day: 4 } }],
    { trailer: 100 },
  ],
  [
    'the arrival was a day earlier, written before halves were entered in one moment',
    [{ minute: 1, day: 3, amount: 5, from: 'urea', to: 'trailer', corrected: { day: 2 }, apart: 12 }],
    { trailer: 100 },
  ],
  [
    'less arrived',
    [{ minute: 1, day: 3, amount: 5, from: 'urea', to: 'trailer', corrected: { amount: 4 } }],
    { trailer: 100 },
  ],
])('between stores: %s', (_, transfers, expected) => {
  // Four is the most that every card named can give: 10 brought to the hall and 6 carried on leave
  // just that.
  const uses = Object.fromEntries(Object.keys(expected).map(card => [card, 4]))
  expect(costOfUse({ urea: 100, diesel: 30 }, transfers, uses)).toEqual(expected)
})

test('whatever hours somebody writes down, goods that went round the stores on one day keep their price', () => {
  const cards = ['urea', 'hall', 'barn', 'trailer']
  // `to` counts steps onward from the next card, so a trip cannot end where it began.
  const way = fc.record({ from: fc.nat(3), to: fc.nat(2), share: fc.integer({ min: 1, max: 10 }), hour: fc.nat(23) })
  fc.assert(
    fc.property(fc.array(way, { maxLength: 12 }), ways => {
      const stock = [10, 0, 0, 0]
      const transfers = ways.flatMap(({ from, to, share, hour }, minute): Transfer[] => {
        // Rounding up keeps amounts whole and within the stock: 3 tenths of 7 become 3. An empty
        // card gives 0, and that trip is dropped below.
        const [amount, there] = [Math.ceil((stock[from]! * share) / 10), (from + 1 + to) % 4]
        stock[from]! -= amount
        stock[there]! += amount
        return amount ? [{ minute, day: 3 + hour / 24, amount, from: cards[from]!, to: cards[there]! }] : []
      })
      // Everything left is used up, so a price lost on any card shows. Empty cards are left out,
      // as their cost would be divided by zero.
      const uses = Object.fromEntries(cards.flatMap((card, i) => (stock[i] ? [[card, stock[i]]] : [])))
      const expected = Object.fromEntries(Object.keys(uses).map(card => [card, 100]))
      expect(costOfUse({ urea: 100 }, transfers, uses)).toEqual(expected)
    }),
    { numRuns: 500 },
  )
})
