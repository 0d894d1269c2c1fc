// The fertiliser book of a year with 20,000 works on 500 fields, against reading the collections that it is made of. And how
// long a colleague's calls take while somebody asks a running server for that book again and again.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { setTimeout as pause } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'
import { startServer } from '../e2e/help/server.ts'
import { build } from '../scripts/build.ts'
import '../src/accounts/server/index.ts'
import '../src/activities/server/index.ts'
import '../src/reports/server/index.ts'
import { Activities } from '../src/activities/data/activities.ts'
import { EagriFertilizersNitro } from '../src/eagri/data/codeLists/fertilizers.ts'
import { EagriLandAreas } from '../src/eagri/data/landBlocks.ts'
import { FieldCrops } from '../src/fields/data/fieldCrops.ts'
import { Fields } from '../src/fields/data/fields.ts'
import { asUser, settled, transact } from '../src/platform/server.ts'
import { Client, testServer } from '../src/platform/testing.ts'
import { FieldsFertilizersReportApi } from '../src/reports/data/fertilizers.ts'
import type { Asking } from './help/asking.ts'
import { UNNOTICED } from './help/unnoticed.ts'

const [FIELDS, WORKS, HECTARES] = [500, 20_000, 8.5]
/** To find the crop that each work was for takes about as long as reading it twice; others don't wait for either. */
const [MOST_OF_READING, MOST_OF_CALLS] = [3.5, 1.2]
const HOUR = 3_600_000
const year = { from: new Date(2025, 0, 1), to: new Date(2025, 11, 31, 23, 59, 59, 999) }
const { name: method } = FieldsFertilizersReportApi.getReport
const asked = { season: 2025, ...year }

const folder = mkdtempSync(join(tmpdir(), 'bench-'))
const server = await testServer(folder)
const farmer = await server.person('jana@farma.cz')
const asFarmer = <T>(work: () => T): T => asUser(farmer.userId, work)

const crops = [
  { crop_id: '105', crop_name: 'Pšenice ozimá' },
  { crop_id: '96', crop_name: 'Ječmen jarní' },
  { crop_id: '260', crop_name: 'Řepka ozimá' },
  { crop_id: '433', crop_name: 'Kukuřice na siláž' },
]
const fertilisers = [
  { _id: 'lav', NAZ: 'Ledek amonný s vápencem LAV 27', CH_N: 27, KOEFPREP: 1 },
  { _id: 'npk', NAZ: 'NPK 15-15-15', CH_N: 15, CH_P2O5: 15, CH_K2O: 15, KOEFPREP: 1 },
]
const used = (input_type: string, input_id: string, input_name: string, dose: number, dose_unit: string) => ({
  id: `${input_type}-${input_id}`,
  input_type,
  input_id,
  input_name,
  dose,
  dose_unit,
  store_item_id: '-1',
  [input_type]: { selected_rules: [] },
})
/** One round after another over all fields: every other work is a drive, and each field is fertilised five times. */
const rounds = Array.from({ length: WORKS / FIELDS }, (_, round) => {
  if (round === 26) return { activity_type: 'harvesting' } // at the end of August
  if (round % 2) return { activity_type: 'transport' }
  const spread = fertilisers.slice(0, 1 + (round % 3 ? 1 : 0))
  return [
    { activity_type: 'tilling' },
    { activity_type: 'fertilizing', inputs: spread.map(({ _id, NAZ }) => used('fertilizer', _id, NAZ, 150, 'kg/ha')) },
    { activity_type: 'spraying', inputs: [used('protection', '5003', 'MCPA 750', 1.2, 'l/ha')] },
    { activity_type: 'planting', inputs: [used('crop', '105', 'Pšenice ozimá', 190, 'kg/ha')] },
  ][(round / 2) % 4]!
})

/** About as round as fields are, with the forty corners that the registry gives them. */
function outlineOf(field: number) {
  const [lng, lat] = [15 + (field % 25) * 0.005, 49.5 + Math.floor(field / 25) * 0.004]
  const ring = Array.from({ length: 40 }, (_, corner) => {
    const angle = (corner / 40) * 2 * Math.PI
    return [lng + 0.002 * Math.cos(angle), lat + 0.0013 * Math.sin(angle)]
  })
  return { type: 'Polygon' as const, coordinates: [[...ring, ring[0]!]] }
}

function newField(i: number): string {
  const since = { PLATNOSTOD: '2015-05-01', PLATNOSTDO: null, VYMPREKRYV: `${HECTARES}` }
  const land_area = {
    IDDPB: `${8_120_000 + i}`,
    ZKOD: `${1 + i}`,
    CTVEREC: '660-1120',
    KULTURA: 'R',
    VYMERA: `${HECTARES}`,
    STAV: 'UCINNY',
    PLATNOSTOD: '2015-05-01',
    district: { KUKOD: `${i % 9}`, KUNAZEV: `Lhota ${i % 9}` },
    VYNOSHLADINA: [{ ...since, VYNOSHLADINAKOD: '2' }],
  }
  const land = { land_area, polygon: outlineOf(i), size: HECTARES, name: `Pole ${i}` }
  EagriLandAreas.insert({ ...land, land_area_hist: [land_area] })
  const land_area_id = Fields.direct.insert({ ...land, can_update: true, valid_from: new Date(2015, 4, 1) })
  for (const season of [2024, 2025])
    FieldCrops.direct.insert({
      land_area_id,
      ...crops[(i + season) % crops.length]!,
      valid_from: new Date(season - 1, 9, 1),
      valid_to: new Date(season, 7, 15, 23, 59, 59, 999),
    })
  return land_area_id
}

transact(() => fertilisers.forEach(fertiliser => EagriFertilizersNitro.insert(fertiliser)))
asFarmer(() =>
  transact(() => {
    const fields = Array.from({ length: FIELDS }, (_, i) => newField(i))
    for (let i = 0; i < WORKS; i++) {
      const work = rounds[Math.floor(i / FIELDS)]!
      const from_date = new Date(year.from.getTime() + (i / WORKS) * 8750 * HOUR)
      const land_areas = [{ land_area_id: fields[i % FIELDS]!, covered_area: HECTARES, full_area: HECTARES }]
      Activities.direct.insert({
        ...work,
        from_date,
        to_date: new Date(from_date.getTime() + 3 * HOUR),
        duration: 3 * HOUR,
        year: 2025,
        driver_id: farmer.userId!,
        machine_id: `stroj${i % 12}`,
        implements: [`pluh${i % 9}`],
        distance: 16_100,
        done: true,
        user_confirmed: true,
        note: '',
        fuel: { consumed: 8, unit: 'l/ha', store_item_id: '-1' },
        ...(work.activity_type !== 'transport' && { land_areas, covered_area: HECTARES }),
      })
    }
  }),
)
await new Promise<void>(settled)

const store = new DatabaseSync(join(folder, 'orvana.db'), { readOnly: true })
const collections = [Fields, FieldCrops, EagriLandAreas, EagriFertilizersNitro, Activities].map(({ name }) =>
  store.prepare(`SELECT doc FROM "${name}"`),
)
const read = () => collections.map(all => all.all().map(({ doc }) => JSON.parse(doc as string) as object).length)
const book = () => asFarmer(() => FieldsFertilizersReportApi.getReport.call(asked))

const listed = new Set((await book()).flatMap(row => row.activities.map(activity => activity.activity_id)))
const spread = rounds.filter(({ activity_type }) => activity_type === 'fertilizing').length * FIELDS
if (listed.size !== spread || read().at(-1) !== WORKS)
  throw new Error(`The book lists ${listed.size} of ${spread} works`)

const ranked = (values: readonly number[], share: number) =>
  values.toSorted((a, b) => a - b)[Math.floor(values.length * share)]!
const median = (values: readonly number[]) => ranked(values, 0.5)
async function timed(work: () => unknown): Promise<number> {
  const begun = performance.now()
  await work()
  return performance.now() - begun
}
const times = { book: [] as number[], read: [] as number[] }
for (let round = -10; round < 40; round++) {
  const [one, other] = [await timed(book), await timed(read)]
  if (round < 0) continue
  times.book.push(one)
  times.read.push(other)
}
const ratio = median(times.book) / median(times.read)
console.log(
  `the fertiliser book of a year: ${median(times.book).toFixed()} ms, reading its collections ` +
    `${median(times.read).toFixed()} ms, ratio ${ratio.toFixed(2)} (at most ${MOST_OF_READING})`,
)
store.close()
await server.close()

const failure = await build()
if (failure) throw new Error(failure)
const running = await startServer(folder)
const colleague = await Client.connect(running.port)
const signIn = { port: running.port, token: farmer.token! }
await colleague.call('login', { resume: signIn.token })

/** Small calls, one after another, for some seconds. */
async function calls(seconds: number): Promise<number[]> {
  const waits: number[] = []
  for (const end = performance.now() + seconds * 1000; performance.now() < end; await pause(2))
    waits.push(await timed(() => colleague.call('Orvana_User_Me')))
  return waits
}
async function whileAsked(seconds: number): Promise<number[]> {
  const workerData: Asking = { ...signIn, method, asked }
  const asking = new Worker(new URL('./help/asking.ts', import.meta.url), { workerData })
  await pause(2000)
  const waits = await calls(seconds)
  await asking.terminate()
  await pause(1000)
  return waits
}
await calls(5)
await whileAsked(5)
const slowest: { quiet: number; busy: number }[] = []
for (let round = 0; round < 7; round++)
  slowest.push({ quiet: ranked(await calls(4), 0.95), busy: ranked(await whileAsked(4), 0.95) })
const [quiet, busy] = [median(slowest.map(each => each.quiet)), median(slowest.map(each => each.busy))]
const slower = busy / quiet
console.log(
  `the 95th percentile of small calls meanwhile: ${busy.toFixed(2)} ms, without the book ${quiet.toFixed(2)} ms, ` +
    `ratio ${slower.toFixed(2)} (at most ${MOST_OF_CALLS}, from ${UNNOTICED} ms on)`,
)
colleague.close()
await running.end()
rmSync(folder, { recursive: true, force: true })
process.exit(ratio > MOST_OF_READING || (slower > MOST_OF_CALLS && busy > UNNOTICED) ? 1 : 0)
