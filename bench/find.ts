// Finds 50 of 100,000 documents by company and date range: through the document store, and by hand on the same table.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { openStore } from '../src/platform/documents/server/store.ts'

const folder = mkdtempSync(join(tmpdir(), 'bench-'))
const file = join(folder, 'farms.db')
const start = Date.UTC(2024, 0, 1)
const day = 86_400_000
const kinds: Record<string, string> = { company_id: 'text', date: 'date' }
const store = openStore(file)
const table = store.table('Works', { indexes: ['company_id,date'], kinds: path => kinds[path] })

store.transact(
  () => {
    // Each of the 50 companies gets 2,000 works, one a day: work 120 belongs to company20 and
    // falls on day 2.
    for (let i = 0; i < 100_000; i++) {
      table.put({
        _id: `work${i}`,
        company_id: `company${i % 50}`,
        date: new Date(start + Math.floor(i / 50) * day),
        field: { name: `Meadow ${i}`, area: i / 100 },
        workers: ['Jana', 'Petr', 'Karel'],
        note: 'x'.repeat(900),
      })
    }
  },
  () => {},
  error => {
    throw error
  },
)
store.finish()

/**
 * Dates are compared as the milliseconds under $date. The range includes its start and leaves out
 * its end, as the query through the store does.
 */
const byHand = new DatabaseSync(file).prepare(`
  SELECT id, doc FROM Works
  WHERE json_extract(doc, '$."company_id"') = ?
    AND json_extract(doc, '$."date"."$date"') >= ? AND json_extract(doc, '$."date"."$date"') < ?
  ORDER BY json_extract(doc, '$."date"."$date"') LIMIT 50`)

function ours(company: string, from: number): number {
  const date = { $gte: new Date(from), $lt: new Date(from + 50 * day) }
  return table.find({ company_id: company, date }, { sort: { date: 1 }, limit: 50 }).length
}

function hand(company: string, from: number): number {
  // Parsing counts as part of the work by hand, since a caller needs objects and not text.
  const rows = byHand.all(company, from, from + 50 * day) as { id: string; doc: string }[]
  return rows.map(row => JSON.parse(row.doc) as unknown).length
}

const times = { ours: [] as number[], hand: [] as number[] }
for (let round = 0; round < 4000; round++) {
  // The start is at most day 1899, so 50 days on is still within the 2,000 and each search must
  // find exactly 50. Round 60 asks for company10 from day 320, as 2220 % 1900 is 320.
  const [company, from] = [`company${round % 50}`, start + ((round * 37) % 1900) * day]
  // The two take turns at going first, so that neither always profits from what the other has just
  // read.
  for (const [name, find] of Object.entries(round % 2 ? { ours, hand } : { hand, ours })) {
    const begun = performance.now()
    if (find(company, from) !== 50) throw new Error(`${name} found something else`)
    // The first 1,000 rounds only warm up code and caches; 3,000 times are left for each way.
    if (round >= 1000) times[name as keyof typeof times].push(performance.now() - begun)
  }
}

/**
 * Sorts in place; of 3,000 times it takes the one at index 1500.
 */
const median = (values: number[]) => values.sort((a, b) => a - b)[values.length >> 1]!
const [store50, hand50] = [median(times.ours), median(times.hand)]
console.log(
  `50 of 100,000 documents: ${store50.toFixed(3)} ms, by hand ${hand50.toFixed(3)} ms, ratio ${(store50 / hand50).toFixed(2)} (at most 1.5)`,
)
store.close()
rmSync(folder, { recursive: true })
process.exitCode = store50 / hand50 > 1.5 ? 1 : 0
