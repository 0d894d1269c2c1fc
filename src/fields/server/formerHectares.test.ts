import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import '../../accounts/server/index.ts'
import { Activities } from '../../activities/data/activities.ts'
import '../../activities/server/index.ts'
import { CropPlanApi } from '../../crops/data/cropPlan.ts'
import '../../crops/server/index.ts'
import { EagriCrops } from '../../eagri/data/codeLists/crops.ts'
import { EagriFertilizersNitro } from '../../eagri/data/codeLists/index.ts'
import '../../eagri/server/index.ts'
import type { DeclaredCrop } from '../../eagri/server/portal/portal.ts'
import { samplePortal } from '../../eagri/server/portal/samplePortal.ts'
import { updateLand } from '../../eagri/server/portal/update.ts'
import { ring } from '../../eagri/testing/ministry.ts'
import { dayOf } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { ownedWhere } from '../../platform/data.ts'
import { asUser } from '../../platform/server.ts'
import { testServer } from '../../platform/testing.ts'
import type { CropsReportRow } from '../../reports/data/cropSequence.ts'
import type { FertilizerReportRow } from '../../reports/data/fertilizerRows.ts'
import '../../reports/server/index.ts'
import { cropQuestions, type FieldCrop, FieldCrops, FieldCropsApi } from '../data/fieldCrops.ts'
import { Fields } from '../data/fields.ts'
import type { FieldsOnBlock } from '../data/fieldsOnBlock.ts'
import { begunOn, eachOnce } from '../data/passedOnCrops.ts'
import { currentLand } from '../data/validity.ts'
import './index.ts'

const names = { clover: '72', grass: '431', wheat: '105', barley: '96' }
type Crop = keyof typeof names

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
const instant = (day: string) => new Date(`${day}T00:00`)

/** A farm of one field with 10 ha, which follows its block. What stands for years was sown in the first of them. */
async function farmOf(name: string, sown: { [crop in Crop]?: number | undefined }) {
  vi.setSystemTime(new Date('2024-02-01T09:00Z'))
  const jana = await server.person(`${name.replace(/\W/g, '')}@farma.cz`)
  const as = <R>(work: () => R) => asUser(jana.userId, work)
  const versions: { PLATNOSTOD: string; VYMERA: string }[] = []
  async function measure(hectares: number, since: string, crops: DeclaredCrop[] = []) {
    versions.push({ PLATNOSTOD: since, VYMERA: hectares.toFixed(2) })
    const now = { IDDPB: '91', ZKOD: '1', CTVEREC: '660-1120', KULTURA: 'R', UZIVATEL: { IDUZIVATELE: '55' } }
    const record = { ...now, ...versions.at(-1), GEOMETRIE: `POLYGON (${ring(0, 0, hectares * 100, 100)})` }
    const blocks = { blockIds: () => Promise.resolve(['91']), block: () => Promise.resolve({ record, crops }) }
    await as(() => updateLand({ ...samplePortal(0), ...blocks }, { username: '', key: '', subjectId: '' }, {}))
  }
  await measure(10, '2015-01-01')
  const fields = () => as(() => Fields.find(ownedWhere(currentLand()), { sort: { size: -1 } }).fetch())
  const [{ _id: land_area_id } = { _id: '' }] = fields()
  const grow = (crop: Crop, from: string, more: Partial<FieldCrop>) =>
    FieldCrops.insert({ land_area_id, crop_id: names[crop], crop_name: crop, valid_from: instant(from), ...more })
  as(() => {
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

async function saveList({ jana }: Farm, change: (fields: FieldsOnBlock['fields']) => object[], more = {}) {
  const day = new Date()
  const { code, square, fields } = await jana.call<FieldsOnBlock>('Orvana_EagriNG_GetFieldsByIddpb', '91', day)
  const asked = { code, square, before: { fields }, validIn: day, fields: change(fields), ...more }
  await jana.call('Orvana_EagriLandAreas_UpdateFieldsByList', asked)
}
const divide = (farm: Farm) =>
  saveList(farm, ([whole, ...others]) => [
    { ...whole, size: whole!.size - 1 },
    { name: `Díl ${others.length}`, size: 1 },
    ...others,
  ])
const ways: Record<string, (farm: Farm, since: string, i: number) => unknown> = {
  'has more land in the registry': ({ measure }, since, i) => measure(14 + i, since),
  'has less land in the registry': ({ measure }, since, i) => measure(7 - i, since),
  'has less land, as is typed': (farm, since, i) =>
    saveList(farm, ([field]) => [{ ...field, size: 7 - i }], { resizedSince: instant(since) }),
  'is divided': divide,
  async 'is divided, and that is taken back'(farm) {
    const before = farm.fields()
    await divide(farm)
    vi.setSystemTime(Date.now() + 60_000)
    for (const { _id } of farm.fields()) await farm.jana.call('Orvana_Fields_ArchiveField', { _id })
    for (const { _id, valid_from } of before)
      await farm.jana.call('Orvana_Fields_UpdateFieldValidity', { _id, valid_from })
  },
}
const crops = [
  { clover: undefined },
  { clover: 6 },
  { clover: 6, grass: 4 },
  { clover: 6, wheat: 4 },
  { wheat: 6, barley: 4 },
]

const cases = Object.keys(ways).flatMap(way =>
  crops.flatMap(sown => [[2026], YEARS].map(years => ({ way, sown, years }))),
)
test.each(cases)('former years stay as they were where a field $way: $sown in $years', async ({ way, sown, years }) => {
  const farm = await farmOf(`${way}${JSON.stringify(sown)}${years.length}`, sown)
  for (const year of YEARS) {
    vi.setSystemTime(new Date(`${year}-05-20T09:00Z`))
    farm.fertilise(`${year}-04-10`)
    if (!years.includes(year)) continue
    const former = () => Promise.all(YEARS.filter(each => each < year).map(farm.booksOf))
    const before = await former()
    await ways[way]!(farm, `${year}-05-01`, YEARS.indexOf(year))
    vi.setSystemTime(Date.now() + 60_000)
    expect(await former()).toEqual(before)
  }
})

const both = ['72 2024-03-01 2025-12-31 6', '72 2026-01-01 undefined 8.4']
test.each<[what: string, change: (farm: Farm, ids: { former: string; now: string }) => Promise<unknown>, string[]]>([
  ['is measured anew once more', ({ measure }) => measure(10, '2026-05-10'), [both[0]!, '72 2026-01-01 undefined 6']],
  ['is deleted', ({ as }, { now }) => as(() => FieldCropsApi.removeFieldsCrop.call({ _id: now })), []],
  ['was never sown', ({ as }, { former }) => as(() => FieldCropsApi.removeFieldsCrop.call({ _id: former })), []],
  [
    'is deleted, and that is taken back',
    async ({ as }, { now }) => {
      await as(() => CropPlanApi.remove.call([now]))
      await as(() => CropPlanApi.putBack.call([now]))
    },
    both,
  ],
  [
    'turns out to be another one',
    ({ as }, { now }) => as(() => FieldCropsApi.createOrUpdateFieldsCrop.call({ _id: now, crop_id: '105' })),
    both.map(entry => entry.replace('72', '105')),
  ],
  [
    'was sown as another one',
    ({ as }, { former }) => as(() => FieldCropsApi.createOrUpdateFieldsCrop.call({ _id: former, crop_id: '105' })),
    both.map(entry => entry.replace('72', '105')),
  ],
  [
    'had been ploughed before',
    ({ as }, { now: _id }) =>
      as(() => FieldCropsApi.createOrUpdateFieldsCrop.call({ _id, valid_to: instant('2025-10-31') })),
    ['72 2024-03-01 2025-10-31 6'],
  ],
  [
    'was sown on another day',
    ({ as }, { now: _id }) =>
      as(() => FieldCropsApi.createOrUpdateFieldsCrop.call({ _id, valid_from: instant('2024-04-10') })),
    ['72 2024-04-10 2025-12-31 6', both[1]!],
  ],
  [
    'had been ploughed before, as the registry says',
    ({ as, measure }, { now }) => {
      const declared = { id: '1', crop: '72', from: instant('2024-03-01') }
      as(() => FieldCrops.update(now, { $set: { eagri_crop_record: declared } }))
      return measure(14, '2026-05-01', [{ ...declared, to: instant('2025-10-31') }])
    },
    ['72 2024-03-01 2025-10-31 6'],
  ],
])(
  'clover that stands for years is one crop, though its field has got more land: it %s',
  async (what, change, left) => {
    const farm = await farmOf(what, { clover: 6, grass: 4 })
    const cloverOf = (more = {}) =>
      farm.as(() =>
        FieldCrops.find(ownedWhere({ archived: null, crop_id: { $ne: '431' }, ...more }), {
          sort: { valid_from: 1 },
        }).fetch(),
      )
    vi.setSystemTime(new Date('2026-05-20T09:00Z'))
    await farm.measure(14, '2026-05-01')
    vi.setSystemTime(Date.now() + 60_000)
    const [former, now] = cloverOf()
    expect(eachOnce([former!, now!])).toEqual([now])
    expect(begunOn(now!, [former!, now!])).toEqual(former!.valid_from)
    const range = { fieldId: farm.land_area_id, fromDate: new Date(), toDate: new Date() }
    const growing = await farm.as(() => FieldCropsApi.getFieldCropsByDateAndField.call(range))
    expect(growing).toContainEqual({ ...now, valid_from: former!.valid_from })
    await change(farm, { former: former!._id, now: now!._id })
    const entries = cloverOf().map(({ crop_id, valid_from, valid_to, covered_area }) => {
      return `${crop_id} ${dayOf(valid_from)} ${valid_to && dayOf(valid_to)} ${round(covered_area!, 2)}`
    })
    expect(entries).toEqual(left)
  },
)
