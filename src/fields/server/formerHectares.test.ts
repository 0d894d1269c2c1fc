/*
 * Checks that the books of former years keep their hectares when land or crops change later.
 * farmOf sets up a person with one block of 10 ha, its crops and the helpers that measure,
 * fertilise and read the books. The large table of cases reads former years, changes the land in
 * one of several ways, moves the clock on and reads again. The later tests end a part of a crop,
 * choose another crop for a part, and sow over the clover of a group. All share one server and one
 * faked clock, which farmOf sets back to 2024 for each farm.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import '../../accounts/server/index.ts'
import { Activities, ActivitiesApi } from '../../activities/data/activities.ts'
import { sowingIn } from '../../activities/data/sowingIn.ts'
import type { CropOfSowing } from '../../activities/data/cropsOfSowing.ts'
import '../../activities/server/index.ts'
import '../../crops/server/index.ts'
import { EagriCrops } from '../../eagri/data/codeLists/crops.ts'
import { EagriFertilizersNitro } from '../../eagri/data/codeLists/index.ts'
import '../../eagri/server/index.ts'
import type { DeclaredCrop } from '../../eagri/server/portal/portal.ts'
import { samplePortal } from '../../eagri/server/portal/samplePortal.ts'
import { updateLand } from '../../eagri/server/portal/update.ts'
import { ring } from '../../eagri/testing/ministry.ts'
import { round } from '../../core/data/numbers.ts'
import { ownedWhere } from '../../platform/data.ts'
import { asUser } from '../../platform/server.ts'
import { testServer } from '../../platform/testing.ts'
import type { CropsReportRow } from '../../reports/data/cropSequence.ts'
import type { FertilizerReportRow } from '../../reports/data/fertilizerRows.ts'
import '../../reports/server/index.ts'
import { cropQuestions, type FieldCrop, FieldCrops, FieldCropsApi } from '../data/fieldCrops.ts'
import { Fields } from '../data/fields.ts'
import { FieldsGroups } from '../data/fieldsGroups.ts'
import type { FieldsOnBlock } from '../data/fieldsOnBlock.ts'
import { currentLand } from '../data/validity.ts'
import './index.ts'

const names = { clover: '72', grass: '431', wheat: '105', barley: '96' }
type Crop = keyof typeof names

// Only Date is faked, so real timers run on while the tests move the clock with setSystemTime.
vi.useFakeTimers({ toFake: ['Date'], now: new Date('2023-02-01T09:00Z') })
let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => {
  server = await testServer()
  EagriFertilizersNitro.insert({ _id: 'nitrate', NAZ: 'LAV 27', CH_N: 27, KOEFPREP: 1 })
  for (const [name, _id] of Object.entries(names)) EagriCrops.insert({ _id, 'lpi:ID': _id, 'lpi:NAZEV': name })
})
afterAll(async () => {
  await server.close()
  vi.useRealTimers()
})

const YEARS = [2024, 2025, 2026]
/**
 * Text without a zone is read as local time, so this is midnight where the tests run and not in
 * UTC.
 */
const instant = (day: string) => new Date(`${day}T00:00`)

/** A farm of one field with 10 ha, which follows its block. What stands for years was sown in the first of them. */
async function farmOf(name: string, sown: { [crop in Crop]?: number | undefined }) {
  vi.setSystemTime(new Date('2024-02-01T09:00Z'))
  // Taking out blanks, quotes and braces turns the name of a case into a usable login, and each
  // case gets a person of its own on the shared server.
  const jana = await server.person(`${name.replace(/\W/g, '')}@farma.cz`)
  const as = <R>(work: () => R) => asUser(jana.userId, work)
  const versions: { PLATNOSTOD: string; VYMERA: string }[] = []
  async function measure(hectares: number, since: string, crops: DeclaredCrop[] = []) {
    versions.push({ PLATNOSTOD: since, VYMERA: hectares.toFixed(2) })
    const now = { IDDPB: '91', ZKOD: '1', CTVEREC: '660-1120', KULTURA: 'R', UZIVATEL: { IDUZIVATELE: '55' } }
    // The outline fits the size: 10 ha become 1000 by 100, or 100,000 square metres.
    // versions.at(-1) is the entry pushed just above, so the portal reports the newest
    // measurement.
    const record = { ...now, ...versions.at(-1), GEOMETRIE: `POLYGON (${ring(0, 0, hectares * 100, 100)})` }
    const blocks = { blockIds: () => Promise.resolve(['91']), block: () => Promise.resolve({ record, crops }) }
    await as(() => updateLand({ ...samplePortal(0), ...blocks }, { username: '', key: '', subjectId: '' }, {}))
  }
  await measure(10, '2015-01-01')
  // Read anew at each call, by the clock as it stands then. The largest field comes first, and
  // callers rely on that when they take index 0.
  const fields = () => as(() => Fields.find(ownedWhere(currentLand()), { sort: { size: -1 } }).fetch())
  const [{ _id: land_area_id } = { _id: '' }] = fields()
  const grow = (crop: Crop, from: string, more: Partial<FieldCrop>) =>
    FieldCrops.insert({ land_area_id, crop_id: names[crop], crop_name: crop, valid_from: instant(from), ...more })
  as(() => {
    // Clover and grass get a single entry from 2024 without an end. Wheat and barley get one for
    // each year, which ends on 10 August.
    for (const [crop, covered_area] of Object.entries(sown) as [Crop, number | undefined][])
      if (crop === 'clover' || crop === 'grass') grow(crop, '2024-03-01', { covered_area })
      else for (const year of YEARS) grow(crop, `${year}-03-01`, { covered_area, valid_to: instant(`${year}-08-10`) })
  })
  const fertilise = (day: string) =>
    as(() => {
      const from_date = new Date(`${day}T08:00`)
      const nitrate = { input_type: 'fertilizer', input_id: 'nitrate', dose: 300, dose_unit: 'kg/ha' }
      const inputs = [{ ...nitrate, store_item_id: '-1' }]
      const onAll = fields().map(({ _id, size = 0 }) => ({ land_area_id: _id, covered_area: size, full_area: size }))
      // A second work covers 60 % of the largest field, such as 6 of 10 ha, so that covered and
      // full hectares differ in the books.
      const onSome = [{ ...onAll[0]!, covered_area: onAll[0]!.covered_area * 0.6 }]
      for (const land_areas of [onAll, onSome])
        Activities.insert({ activity_type: 'fertilizing', from_date, to_date: from_date, land_areas, inputs })
    })

  /** Hectares of the crops, as the list of the season, the nitrogen book and the subsidy file have them. */
  async function booksOf(season: number) {
    const [from, to] = [instant(`${season}-01-01`), new Date(`${season}-12-31T23:59`)]
    const { crops } = await as(() => cropQuestions.coverages.call({ season }))
    const book = await jana.call<FertilizerReportRow[]>('Orvana_Reports_GetFieldsFertilizersReport', {
      season,
      from,
      to,
    })
    const file = await jana.call<CropsReportRow[]>('Kelmora_CropsReport', { from, to })
    const ha = (hectares = 0) => round(hectares, 2)
    // Rows are rounded to hundredths and sorted, so neither their order nor a tiny remainder of a
    // division makes two readings differ. Rows without works are left out of the nitrogen list.
    return {
      crops: crops.map(crop => `${crop.crop_name} ${ha(crop.land_area_ha)}`).sort(),
      nitrogen: book
        .filter(row => row.activities.length)
        .map(({ crop = '', averageN, activities }) => {
          const works = activities.map(({ coveredAreaHa, fieldAreaHa }) => `${ha(coveredAreaHa)} of ${ha(fieldAreaHa)}`)
          return `${crop} ${ha(averageN)} kg: ${works.sort().join(', ')}`
        })
        .sort(),
      subsidies: file.map(row => `${row.crop} ${ha(row.coveredAreaHa)}`).sort(),
    }
  }
  return { jana, as, land_area_id, fields, measure, fertilise, booksOf }
}
type Farm = Awaited<ReturnType<typeof farmOf>>

/**
 * Goes the way of a form: it reads the fields of the block for the day, sends them back untouched
 * as before, and sends beside them what change makes of them.
 */
async function saveList({ jana }: Farm, change: (fields: FieldsOnBlock['fields']) => object[], more = {}) {
  const day = new Date()
  const { code, square, fields } = await jana.call<FieldsOnBlock>('Orvana_EagriNG_GetFieldsByIddpb', '91', day)
  const asked = { code, square, before: { fields }, validIn: day, fields: change(fields), ...more }
  await jana.call('Orvana_EagriLandAreas_UpdateFieldsByList', asked)
}
/**
 * Moves 1 ha from the first field to a new one, so the sum stays: 10 becomes 9 and 1. The name
 * counts the other fields, which gives Díl 0 and then Díl 1 when a field is divided again.
 */
const divide = (farm: Farm) =>
  saveList(farm, ([whole, ...others]) => [
    { ...whole, size: whole!.size - 1 },
    { name: `Díl ${others.length}`, size: 1 },
    ...others,
  ])
/**
 * i is the place of the year in YEARS, so that repeated changes differ: 14, 15 and 16 ha for more
 * land, 7, 6 and 5 for less. With 2026 alone i is 2, and the field goes from 10 ha straight to 16
 * or 5.
 */
const ways: Record<string, (farm: Farm, since: string, i: number) => unknown> = {
  'has more land in the registry': ({ measure }, since, i) => measure(14 + i, since),
  'has less land in the registry': ({ measure }, since, i) => measure(7 - i, since),
  'has less land, as is typed': (farm, since, i) =>
    saveList(farm, ([field]) => [{ ...field, size: 7 - i }], { resizedSince: instant(since) }),
  'is divided': divide,
  async 'is divided, and that is taken back'(farm) {
    // Noted before the division, because the start that these fields had is sent back once the
    // parts are archived.
    const before = farm.fields()
    await divide(farm)
    // A minute passes, so that the parts are not archived at the very moment at which they began.
    vi.setSystemTime(Date.now() + 60_000)
    for (const { _id } of farm.fields()) await farm.jana.call('Orvana_Fields_ArchiveField', { _id })
    for (const { _id, valid_from } of before)
      await farm.jana.call('Orvana_Fields_UpdateFieldValidity', { _id, valid_from })
  },
}
/**
 * Without covered_area a crop counts for the whole field. The second set leaves 4 of the 10 ha
 * without a crop, and the last three add up to 10.
 */
const crops = [
  { clover: undefined },
  { clover: 6 },
  { clover: 6, grass: 4 },
  { clover: 6, wheat: 4 },
  { wheat: 6, barley: 4 },
]

/**
 * Five ways, five sets of crops and two choices of years make 50 cases. The years are those in
 * which the land changes: the last one alone, or all three in turn.
 */
const cases = Object.keys(ways).flatMap(way =>
  crops.flatMap(sown => [[2026], YEARS].map(years => ({ way, sown, years }))),
)
test.each(cases)('former years stay as they were where a field $way: $sown in $years', async ({ way, sown, years }) => {
  const farm = await farmOf(`${way}${JSON.stringify(sown)}${years.length}`, sown)
  for (const year of YEARS) {
    vi.setSystemTime(new Date(`${year}-05-20T09:00Z`))
    farm.fertilise(`${year}-04-10`)
    // Fertilising stands before this check, so that years without a change of land have works in
    // their books too.
    if (!years.includes(year)) continue
    // In 2024 there is no former year and two empty lists are compared. That change still matters,
    // since the first reading in 2025 builds on it.
    const former = () => Promise.all(YEARS.filter(each => each < year).map(farm.booksOf))
    const before = await former()
    await ways[way]!(farm, `${year}-05-01`, YEARS.indexOf(year))
    vi.setSystemTime(Date.now() + 60_000)
    expect(await former()).toEqual(before)
  }
})

test('what makes way on a part of clover since its field was measured anew takes nothing from former years', async () => {
  const farm = await farmOf('makesway', { clover: 6, grass: 4 })
  vi.setSystemTime(new Date('2026-03-20T09:00Z'))
  const before = await farm.booksOf(2025)
  await farm.measure(14, '2026-03-15')
  const clover = () => farm.as(() => FieldCrops.findOne(ownedWhere({ crop_id: '72', archived: null }))!)
  const { _id } = clover()
  // The clover grows along with its field: 6 × 14 / 10 = 8.4 ha. Of these, 4 ha end on 24 March
  // and 4.4 stay.
  expect(clover().covered_area).toBeCloseTo(8.4)
  const ended = [{ valid_to: instant('2026-03-24'), covered_area: 4 }]
  farm.as(() => FieldCropsApi.createOrUpdateFieldsCrop.call({ _id, covered_area: 4.4, ended, ended_before: [] }))
  // each of its two entries has its own row
  expect(await farm.booksOf(2025)).toEqual({ ...before, subsidies: ['clover 2.86', 'clover 3.14', 'grass 4'] })
})

// The number is the clover, in hectares, that 2025 must still show after the change.
test.each<[what: string, sown: string, clover: number, choose: { valid_from?: Date }, back?: boolean]>([
  ['at once', '2024-03-01', 10, {}],
  ['from a later day on', '2024-03-01', 10, { valid_from: instant('2026-04-15') }],
  ['and its division is taken back', '2024-03-01', 10, {}, true],
  // it has had no harvest yet
  ['in place of what was sown last autumn', '2025-09-10', 0, {}],
])('another crop chosen for a part of clover leaves former years: %s', async (what, sown, clover, chosen, isBack) => {
  const farm = await farmOf(`chosen${what}`, {})
  const { jana, as, land_area_id, fields, booksOf } = farm
  as(() => FieldCrops.insert({ land_area_id, crop_id: '72', crop_name: 'clover', valid_from: instant(sown) }))
  vi.setSystemTime(new Date('2026-03-10T09:00Z'))
  await saveList(farm, ([whole]) => [
    { ...whole, size: 7 },
    { name: 'Díl', size: 3 },
  ])
  // Sorted by size, so parts[0] is the part with 7 ha, and its entry is the one that gets another
  // crop.
  const parts = fields()
  const { _id } = as(() => FieldCrops.findOne({ land_area_id: parts[0]!._id }))!
  const choose = (crop: Crop, more = {}) =>
    jana.call('Orvana_FieldCrops_SubmitFieldsCrop', { _id, crop_id: names[crop], ...more })
  // A crop can have several rows in the subsidy file, so they are added up by name before they are
  // compared.
  const hectares = async (year: number) =>
    (await booksOf(year)).subsidies.reduce<Record<string, number>>((sums, row) => {
      const [crop = '', ha] = row.split(' ')
      return { ...sums, [crop]: (sums[crop] ?? 0) + Number(ha) }
    }, {})
  await choose('barley', chosen)
  // forms send whole days
  const days = { valid_from: chosen.valid_from ?? instant('2026-03-10'), valid_to: instant('2026-08-10') }
  // No clash may arrive as null or as undefined, and ?? makes one of the two.
  const clash = await jana.call(FieldCropsApi.hasCrop.name, { _id, land_area_id: parts[0]!._id, ...days })
  expect(clash ?? undefined).toBeUndefined()
  if (isBack) {
    vi.setSystemTime(Date.now() + 60_000)
    for (const part of parts) await jana.call('Orvana_Fields_ArchiveField', { _id: part._id })
    const whole = { _id: land_area_id, valid_from: Fields.findOne(land_area_id)!.valid_from }
    await jana.call('Orvana_Fields_UpdateFieldValidity', whole)
  }
  // Clover sown in September 2025 does not count for that year. Its row has no crop, which the
  // template string in booksOf writes as the word undefined, hence the odd key.
  expect(await hectares(2025)).toEqual(clover ? { clover } : { undefined: 10 })
  expect(await hectares(2026)).toEqual({ barley: 7, clover: 3 })
  if (!chosen.valid_from && !isBack) expect((await booksOf(2026)).crops).toEqual(['barley 7', 'clover 3'])
  if (isBack || chosen.valid_from) return
  // With clover chosen again the 7 ha join the other 3. The year 2027 is read ahead to show that
  // the clover has no end again.
  await choose('clover')
  expect(await hectares(2026)).toEqual({ clover: 10 })
  expect(await hectares(2027)).toEqual({ clover: 10 })
})

test('clover of a group makes way on a field that was divided in the same year', async () => {
  const farm = await farmOf('group', {})
  const { jana, as, land_area_id, fields } = farm
  const land_areas = [{ land_area_id, covered_area: 10 }]
  await jana.call('Orvana_FieldsGroups_SubmitFieldsGroup', { name: 'Hon', land_areas })
  const land_areas_group_id = as(() => FieldsGroups.findOne(ownedWhere({ name: 'Hon' })))!._id
  // This clover is entered on the group and has no land_area_id, unlike that of the other tests.
  const clover = { land_areas_group_id, crop_id: '72', crop_name: 'clover', valid_from: instant('2024-03-01') }
  as(() => FieldCrops.insert(clover))
  vi.setSystemTime(new Date('2026-03-10T09:00Z'))
  await divide(farm)
  const day = instant('2026-03-25')
  // Barley goes on all 9 ha of the larger part, and the answer must name clover as the crop that
  // ends there.
  const work = {
    activity_type: 'planting',
    from_date: day,
    to_date: day,
    done: true,
    land_areas: [{ land_area_id: fields()[0]!._id, covered_area: 9 }],
    inputs: [{ input_type: 'crop', input_id: '96', input_name: 'barley', store_item_id: '-1', dose: 1 }],
  }
  const [change] = await jana.call<CropOfSowing[]>(ActivitiesApi.getCropsOfSowing.name, { after: sowingIn(work) })
  expect(change!.ends.map(({ crop }) => crop.crop_name)).toEqual(['clover'])
})
