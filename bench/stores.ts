// What is left on every card of a farm with 100,000 moves, against the same sums in hand-written SQL; and what booking a
// move costs there, against a farm with 100.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import '../src/accounts/server/index.ts'
import '../src/stores/server/index.ts'
import { asUser, settled, transact } from '../src/platform/server.ts'
import { testServer } from '../src/platform/testing.ts'
import { ItemMoves } from '../src/stores/data/itemMoves.ts'
import { StoreItems } from '../src/stores/data/storeItems.ts'
import { getStats } from '../src/stores/server/stats.ts'

/**
 * Measures two things on one farm: what a single booking costs while there are few moves and again
 * with 100,000, and how long the sums per card take beside SQL over the stored JSON. The counter
 * of booked moves is shared by the filling and the measuring, and each move's values are derived
 * from it. The small measurement must come before the large filling. Any limit exceeded turns the
 * exit code to 1.
 */
const folder = mkdtempSync(join(tmpdir(), 'bench-'))
const server = await testServer(folder)
const farmer = await server.person('jana@farma.cz')
const { companyId } = await farmer.call<{ companyId: string }>('Orvana_User_Me')
const asFarmer = <T>(work: () => T): T => asUser(farmer.userId, work)

const cards = asFarmer(() =>
  Array.from({ length: 200 }, (_, i) => StoreItems.insert({ store_id: 'store', name: `Karta ${i}`, unit: 't' })),
)
let booked = 0
/**
 * Books the given number of moves in one transaction. The end is fixed when the loop starts and
 * the shared counter runs on, so the next call continues where this one stopped.
 */
function book(moves: number): void {
  asFarmer(() =>
    transact(() => {
      for (const end = booked + moves; booked < end; booked++) {
        // Two moves of three go in, every third goes out. Move 400 falls on card 0 with direction
        // 1, amount 41 and the date 4 February 2025.
        const move = { store_item_id: cards[booked % 200]!, direction: booked % 3 ? 1 : -1, unit_price: 3.5 } as const
        const date = new Date(2024, 0, 1 + (booked % 1000))
        ItemMoves.insert({ ...move, amount: (booked % 977) / 10 + 1, date, note: 'x'.repeat(50) })
      }
    }),
  )
}

/**
 * Sorts the given array in place; with an even count it takes the upper middle value.
 */
const median = (values: number[]) => values.sort((a, b) => a - b)[values.length >> 1]!
function timed(work: () => unknown): number {
  const begun = performance.now()
  work()
  return performance.now() - begun
}
/** Each in a transaction of its own, as people book. Of several rounds the quickest: the rest is other work's. */
function perMove(): number {
  const one = () => timed(() => book(1))
  // Twenty rounds of 40 bookings add 800 moves themselves, so the first measurement runs from 100
  // to 900 moves and the second starts at 100,900.
  return Math.min(...Array.from({ length: 20 }, () => median(Array.from({ length: 40 }, one))))
}

book(100)
const few = perMove()
while (booked < 100_000) book(10_000)
const many = perMove()
const growth = many / few
console.log(
  `booking a move: ${few.toFixed(3)} ms with few, ${many.toFixed(3)} ms with 100,000, ` +
    `ratio ${growth.toFixed(2)} (at most 1.2)`,
)

// The second connection reads the file directly, so the server's pending work has to be done
// first.
await new Promise<void>(settled)
const byHand = new DatabaseSync(join(folder, 'orvana.db'))
const at = (path: string) => `json_extract(doc, '$.${path}')`
/**
 * Dates lie in the JSON as an object with the key $date, which needs quotes in the path because of
 * the dollar sign.
 */
const [day, change] = [at('date."$date"'), `${at('direction')} * ${at('amount')}`]
/**
 * Sums the signed amounts per card for one company, without archived moves and up to the given
 * moment. Money is rounded for each move before it is added, not once at the end.
 */
const sums = byHand.prepare(`
  SELECT ${at('store_item_id')} AS id, sum(${change}) AS amount, min(${day}), max(${day}),
    sum(round(${change} * ${at('unit_price')} * -1, 2))
  FROM "Orvana.ItemMoves"
  WHERE ${at('"company_id"')} = ? AND ${at('"archived"."$date"')} IS NULL AND ${day} <= ? GROUP BY 1`)

let slow = growth > 1.2
for (const [name, to] of [
  ['today', new Date()],
  ['a day gone by', new Date(2025, 4, 15)],
] as const) {
  const hand = () => sums.all(companyId, to.getTime()) as { id: string; amount: number }[]
  const ours = () => asFarmer(() => getStats(undefined, to))
  // Compared as text with three decimals, since floating-point sums added in another order may
  // differ in their last digits.
  const expected = new Map(hand().map(({ id, amount }) => [id, amount.toFixed(3)]))
  // A card missing from the SQL result gives undefined here, which equals no text, so it fails the
  // check too.
  if (ours().length !== 200 || ours().some(({ _id, amount }) => expected.get(_id) !== amount.toFixed(3)))
    throw new Error(`${name}: not the same sums`)
  const times = { ours: [] as number[], hand: [] as number[] }
  for (let round = 0; round < 10; round++) {
    times.ours.push(timed(ours))
    times.hand.push(timed(hand))
  }
  const ratio = median(times.ours) / median(times.hand)
  // Once true it stays true, so a good second case can't hide a slow first one.
  slow ||= ratio > 1.5
  console.log(
    `what is left on 200 cards, ${name}: ${median(times.ours).toFixed(1)} ms, ` +
      `by hand ${median(times.hand).toFixed(1)} ms, ratio ${ratio.toFixed(2)} (at most 1.5)`,
  )
}

byHand.close()
await server.close()
rmSync(folder, { recursive: true, force: true })
process.exit(slow ? 1 : 0)
