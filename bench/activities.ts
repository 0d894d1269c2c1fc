// A farm with 50,000 activities on 500 fields: the first page of its filtered list and the sums of a season, against the
// same in hand-written SQL. And how long the form takes to open for work on 500 fields, against 5.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { people, signIn, startFarm } from '../e2e/help/farm.ts'
import { build } from '../scripts/build.ts'
import '../src/accounts/server/index.ts'
import '../src/activities/server/index.ts'
import { Activities } from '../src/activities/data/activities.ts'
import type { ActivityFilter } from '../src/activities/data/schemas/filters.ts'
import { getStatistics } from '../src/activities/server/statistics.ts'
import { matching } from '../src/activities/server/lists.ts'
import { asUser, settled, transact } from '../src/platform/server.ts'
import { testServer } from '../src/platform/testing.ts'
import { Client } from '../src/platform/testing/server/client.ts'
import { UNNOTICED } from './help/unnoticed.ts'

const folder = mkdtempSync(join(tmpdir(), 'bench-'))
const server = await testServer(folder)
const farmer = await server.person('jana@farma.cz')
const { companyId } = await farmer.call<{ companyId: string }>('Orvana_User_Me')
const asFarmer = <T>(work: () => T): T => asUser(farmer.userId, work)

const types = ['tilling', 'spraying', 'fertilizing', 'planting', 'harvesting', 'transport']
const HOUR = 3_600_000
for (let begun = 0; begun < 50_000; begun += 5000)
  asFarmer(() =>
    transact(() => {
      for (let i = begun; i < begun + 5000; i++) {
        const from_date = new Date(+new Date(2016, 0, 1, 8) + i * 1.75 * HOUR)
        const activity_type = types[i % types.length]!
        const field = { land_area_id: `pole${(i * 7) % 500}`, covered_area: 1 + (i % 90) / 10 }
        Activities.insert({
          activity_type,
          from_date,
          to_date: new Date(+from_date + 3 * HOUR),
          done: true,
          year: 2016,
          land_areas: [field],
          covered_area: field.covered_area,
          machine_id: `stroj${i % 12}`,
          driver_id: farmer.userId!,
          distance: i % 9000,
          user_confirmed: i % 3 > 0,
          note: 'Po dešti, vlhko u lesa',
          inputs: [{ input_type: 'other', input_name: 'Voda', dose: 200, dose_unit: 'l/ha', store_item_id: '-1' }],
          fuel: { consumed: 8, unit: 'l/ha' },
        })
      }
    }),
  )
await new Promise<void>(settled)
const byHand = new DatabaseSync(join(folder, 'orvana.db'))
// written as the store's indexes are, so that both ways may use them
const at = (path: string) =>
  `json_extract(doc, '$.${path
    .split('.')
    .map(step => `"${step}"`)
    .join('.')}')`
const [from, to] = [at('from_date.$date'), at('to_date.$date')]
const season = { from: new Date(2024, 0, 1), to: new Date(2024, 11, 31, 23, 59, 59) }
const alive = `${at('archived.$date')} IS NULL AND ${at('activity_type')} <> 'transport'`
const inSeason = `${alive} AND ${from} BETWEEN ${+season.from} AND ${+season.to}`
// "user or company" in one condition makes SQL read and sort all that either owns, which nobody would leave like that
const owners = [`${at('user_id')} = '${farmer.userId}'`, `${at('company_id')} = '${companyId}'`]
const places = (where: string, end = '') =>
  owners
    .map(owner => `SELECT place FROM (SELECT place FROM "Kelmora.Activities" WHERE ${owner} AND ${where} ${end})`)
    .join(' UNION ')

const median = (values: number[]) => values.sort((a, b) => a - b)[values.length >> 1]!
const timed = (work: () => unknown) => {
  const begun = performance.now()
  work()
  return performance.now() - begun
}
let slow = false
function compare(name: string, ours: () => unknown, hand: () => unknown): void {
  const [one, other] = [JSON.stringify(asFarmer(ours)), JSON.stringify(hand())]
  if (one !== other) throw new Error(`${name}: not the same\n${one.slice(0, 300)}\n${other.slice(0, 300)}`)
  const times = { ours: [] as number[], hand: [] as number[] }
  // short questions first have to be compiled, on both sides
  const rounds = timed(hand) < 5 ? 1000 : 15
  for (let round = -rounds; round < rounds; round++) {
    const [one, other] = [timed(() => asFarmer(ours)), timed(hand)]
    if (round < 0) continue
    times.ours.push(one)
    times.hand.push(other)
  }
  const ratio = median(times.ours) / median(times.hand)
  slow ||= ratio > 1.5 && median(times.ours) > UNNOTICED
  console.log(
    `${name}: ${median(times.ours).toFixed(2)} ms, by hand ${median(times.hand).toFixed(2)} ms, ` +
      `ratio ${ratio.toFixed(2)} (at most 1.5, from ${UNNOTICED} ms on)`,
  )
}

const page = (filter: ActivityFilter) => () =>
  Activities.find(matching(filter), { sort: { from_date: -1, to_date: -1 }, limit: 20 }).frozen()
type Stored = Record<string, { $date: number }>
function documentOf({ id, doc }: Record<string, unknown>) {
  const work: Record<string, unknown> = JSON.parse(doc as string) as Stored
  for (const day of ['from_date', 'to_date', 'created', 'last_update'])
    if (work[day]) work[day] = new Date((work as Stored)[day]!.$date)
  work._id = id
  return work
}
const newestFirst = `ORDER BY ${from} DESC, ${to} DESC LIMIT 20`
const pageByHand = (where: string) => {
  const rows = byHand.prepare(
    `SELECT id, doc FROM "Kelmora.Activities" WHERE place IN (${places(where, newestFirst)}) ${newestFirst}`,
  )
  return () => rows.all().map(documentOf)
}
// told by which index, as the database could take another that sorts all works of the farm for each page
const inOrder = byHand.prepare(
  `SELECT id, doc FROM "Kelmora.Activities" INDEXED BY "Kelmora.Activities: company_id,from_date,to_date"
  WHERE ${at('company_id')} = '${companyId}' AND ${alive} ${newestFirst}`,
)
compare('the newest works', page({}), () => inOrder.all().map(documentOf))
compare('the first page of a season', page(season), pageByHand(inSeason))
compare(
  'the first page of its spraying',
  page({ ...season, activityType: ['spraying'] }),
  pageByHand(`${inSeason} AND ${at('activity_type')} = 'spraying'`),
)
compare(
  'the first page of a field',
  page({ activityFields: ['pole7'] }),
  pageByHand(
    `${alive} AND EXISTS (SELECT 1 FROM json_each(doc, '$.land_areas') WHERE json_extract(value, '$.land_area_id') = 'pole7')`,
  ),
)

const minutes = `(${to} / 60000 - ${from} / 60000) * 60000`
const sums = byHand.prepare(`
  SELECT ${at('activity_type')} AS _id, sum(${minutes}) AS duration,
    round(sum((SELECT sum(json_extract(value, '$.covered_area')) FROM json_each(doc, '$.land_areas'))), 1) AS coveredArea,
    sum(${at('distance')}) AS distance
  FROM "Kelmora.Activities" WHERE place IN (${places(inSeason)}) GROUP BY 1 ORDER BY 1`)
compare(
  'the sums of a season',
  () =>
    getStatistics(season)
      .map(({ _id, duration, coveredArea, distance }) => ({
        _id,
        duration,
        coveredArea: Math.round(coveredArea * 10) / 10,
        distance,
      }))
      .sort((one, other) => (one._id < other._id ? -1 : 1)),
  () => sums.all(),
)

byHand.close()
await server.close()
rmSync(folder, { recursive: true, force: true })

const failure = await build()
if (failure) throw new Error(failure)
const farm = await startFarm('large')
const client = await Client.connect(Number(new URL(farm.url).port))
await client.signIn(people.farmer, farm.password)
const fields = await client.call<string[]>('Orvana_Fields_GetListWithBoundaries', new Date())
if (fields.length < 500) throw new Error(`The large farm has only ${fields.length} fields`)
async function workOn(count: number): Promise<string> {
  const day = new Date(2026, 0, 1, 0, count % 60)
  const land_areas = fields.slice(0, count).map(land_area_id => ({ land_area_id, covered_area: 1 }))
  const work = { activity_type: 'tilling', from_date: day, to_date: day, land_areas, done: true }
  await client.call('Kelmora_Activities_SubmitActivity', work)
  const [found] = await client.call<{ _id: string }[]>('Kelmora_Activities_Filter', { from: day, to: day })
  return found!._id
}
const works = { few: await workOn(5), many: await workOn(500) }
client.close()

const tab = await (await farm.browser()).newPage({ baseURL: farm.url })
await signIn(tab, farm, 'farmer')
/** Until the first field of the work stands there with its name, and can be changed. */
async function opening(id: string): Promise<number> {
  await tab.goto(`/aktivity/uprava/${id}`, { waitUntil: 'commit' })
  const begun = performance.now()
  await tab
    .getByRole('button', { name: /^Odebrat: ./ })
    .first()
    .waitFor()
  return performance.now() - begun
}
const openings = { few: [] as number[], many: [] as number[] }
for (let round = 0; round < 12; round++)
  for (const size of ['few', 'many'] as const) {
    const took = await opening(works[size])
    if (round > 1) openings[size].push(took)
  }
await farm.close()
const growth = median(openings.many) / median(openings.few)
slow ||= growth > 1.5
console.log(
  `the form opens with 5 fields in ${median(openings.few).toFixed()} ms, with 500 in ${median(openings.many).toFixed()} ms, ` +
    `ratio ${growth.toFixed(2)} (at most 1.5)`,
)
process.exit(slow ? 1 : 0)
