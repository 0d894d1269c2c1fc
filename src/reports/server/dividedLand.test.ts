import { afterAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import { Activities } from '../../activities/data/activities.ts'
import '../../activities/server/index.ts'
import '../../crops/server/index.ts'
import { EagriCrops } from '../../eagri/data/codeLists/crops.ts'
import '../../eagri/server/index.ts'
import { dayOf } from '../../core/data/dates.ts'
import { type CropsCoverages, FieldCrops } from '../../fields/data/fieldCrops.ts'
import { Fields } from '../../fields/data/fields.ts'
import { FieldsGroups } from '../../fields/data/fieldsGroups.ts'
import { fieldResized } from '../../fields/data/hangsOnField.ts'
import '../../fields/server/index.ts'
import { Machines } from '../../machines/data/machines.ts'
import { asUser } from '../../platform/server.ts'
import type { CropsReportRow } from '../data/cropSequence.ts'
import type { FertilizerReportRow } from '../data/fertilizerRows.ts'
import './index.ts'
import { type Crop, names, testFarm } from './testFarm.ts'

const { server, jana, newField, grow, work, reap, feed, fed, arrange } = await testFarm()
afterAll(() => server.close())

test('a field divided from the day on which its crop begins keeps the work of the season', async () => {
  const whole = newField('Hliníky', 15)
  grow(whole, 'barley', '2024-03-01', '2024-12-31')
  grow(whole, 'maize', '2025-01-01', '2025-12-31')
  feed({ [whole]: 15 }, '2025-04-20', 100)
  const sowing = work('planting', { [whole]: 15 }, '2025-04-25')
  const harvest = reap({ [whole]: 15 }, '2025-09-20')
  await arrange(
    'Hliníky',
    [
      ['Hliníky I', 8],
      ['Hliníky II', 7],
    ],
    '2025-01-01',
  )

  const year = { from: new Date('2025-01-01T00:00'), to: new Date('2025-12-31T23:59') }
  expect(await fed([], year)).toEqual(expect.arrayContaining(['maize 100', 'maize 100']))
  const rows = await jana.call<CropsReportRow[]>('Kelmora_CropsReport', year)
  const here = rows.filter(row => row.code === 'Hliníky')
  expect(here.map(row => [row.fieldName, row.planting_activity_id, row.harvesting_activity_id])).toEqual([
    ['Hliníky I', sowing, harvest],
    ['Hliníky II', sowing, harvest],
  ])
})

test('a crop on a part is dated from its sowing, not from the day of the division', async () => {
  const whole = newField('Padělky', 10)
  grow(whole, 'barley', '2025-03-15', '2025-12-31')
  feed({ [whole]: 10 }, '2025-04-20', 30)
  const fields: [string, number][] = [
    ['I', 6],
    ['II', 4],
  ]
  const parts = await arrange('Padělky', fields, '2025-06-01')
  const begins = (rows: { crop_from: Date | undefined }[]) => rows.map(row => dayOf(row.crop_from))
  const asked = { season: 2025, fieldIds: parts }
  const fertilized = await jana.call<FertilizerReportRow[]>('Orvana_Reports_GetFieldsFertilizersReport', asked)
  expect(begins(fertilized)).toEqual(['2025-03-15', '2025-03-15'])
  const year = { from: new Date('2025-01-01T00:00'), to: new Date('2025-12-31T23:59') }
  const sequence = await jana.call<CropsReportRow[]>('Kelmora_CropsReport', year)
  expect(begins(sequence.filter(row => row.code === 'Padělky'))).toEqual(['2025-03-15', '2025-03-15'])
})

test('manure on stubble is for the next crop of the parts', async () => {
  const whole = newField('Strniště')
  grow(whole, 'barley', '2025-03-01', '2025-12-31')
  reap({ [whole]: 10 }, '2025-07-25')
  feed({ [whole]: 10 }, '2025-10-15', 60)
  const parts = await arrange(
    'Strniště',
    [
      ['I', 6],
      ['II', 4],
    ],
    '2026-01-10',
  )
  for (const part of parts) grow(part, 'maize', '2026-04-15', '2026-12-31')
  expect(await fed([whole, ...parts])).toEqual(['maize 60', 'maize 60'])
  // whoever asks for a field of today finds what was done before it was one
  expect(await fed([parts[0]!])).toEqual(['maize 60'])
})

test('manure on some stubble of two crops was on the part that has as many hectares', async () => {
  const whole = newField('Dvojí strniště')
  grow(whole, 'wheat', '2024-10-01', '2025-08-31', { covered_area: 6 })
  grow(whole, 'barley', '2025-03-15', '2025-12-31', { covered_area: 4 })
  reap({ [whole]: 6 }, '2025-07-25', 'wheat')
  reap({ [whole]: 4 }, '2025-07-26', 'barley')
  feed({ [whole]: 3 }, '2025-09-20', 60)
  const listed: [string, number][] = [
    ['I', 7],
    ['II', 3],
  ]
  const parts = await arrange('Dvojí strniště', listed, '2025-09-25')
  for (const part of parts) grow(part, 'rye', '2025-10-01', '2026-08-10')
  expect(await fed([whole, ...parts])).toEqual(['rye 60'])
})

test.each([
  ['is divided between them', '2025-05-06'],
  ['was divided before', '2025-04-22'],
  ['is divided later', '2025-09-01'],
])('what is spread right before another crop is sown is for that, though the field %s', async (what, at) => {
  const whole = newField(what)
  grow(whole, 'wheat', '2024-10-01', at > '2025-05-07' ? '2025-05-06' : '2025-12-31')
  if (at > '2025-05-07') grow(whole, 'maize', '2025-05-07', '2025-12-31')
  feed({ [whole]: 10 }, '2025-05-05', 30)
  const sizes: [string, number][] = [
    [`${what} I`, 6],
    [`${what} II`, 4],
  ]
  const parts = await arrange(what, sizes, at)
  if (at < '2025-05-07')
    for (const part of parts) {
      FieldCrops.update({ land_area_id: part }, { $set: { valid_to: new Date('2025-05-06T23:59') } })
      grow(part, 'maize', '2025-05-07', '2025-12-31')
    }
  expect(await fed([whole, ...parts])).toEqual(['maize 30', 'maize 30'])
})

test('joined fields keep what each crop got on its own land', async () => {
  const [one, other] = [newField('Lány A', 4, 'Lány'), newField('Lány B', 3.5, 'Lány')]
  grow(one, 'barley', '2025-03-15', '2025-12-31')
  grow(other, 'wheat', '2024-10-01', '2025-12-31')
  feed({ [one]: 4 }, '2025-04-20', 30)
  feed({ [one]: 4, [other]: 3.5 }, '2025-05-20', 10)
  const [joined] = await arrange('Lány', [['Lány', 7.5]], '2025-06-01')
  feed({ [joined!]: 7.5 }, '2025-06-10', 5)
  expect((await fed([joined!])).sort()).toEqual(['barley 45', 'wheat 15'])
  const rows = await jana.call<FertilizerReportRow[]>('Orvana_Reports_GetFieldsFertilizersReport', {
    season: 2025,
    fieldIds: [one, other, joined],
  })
  const hectares = rows.map(row => row.activities.map(each => Math.round(each.coveredAreaHa * 10) / 10))
  expect(hectares.sort((one, other) => other.length - one.length)).toEqual([
    [4, 4, 4],
    [3.5, 3.5],
  ])
  // a field that has ended is found too
  expect(await fed([other])).toEqual(['wheat 15'])
})

test.each(['Wheat', 'Barley'])(
  'what is carted from joined fields was harvested there: %s and the rest',
  async product => {
    const code = `Odvoz ${product}`
    const [one, other] = [newField(`${code} A`, 6, code), newField(`${code} B`, 4, code)]
    grow(one, 'barley', '2025-03-15', '2025-12-31')
    grow(other, 'wheat', '2024-10-01', '2025-12-31')
    reap({ [one]: 6 }, '2025-07-10', 'barley')
    reap({ [other]: 4 }, '2025-08-01', 'wheat')
    const [joined] = await arrange(code, [[code, 10]], '2025-08-05')
    grow(joined!, 'rape', '2025-08-20', '2026-07-31')
    work('moving', { [joined!]: 10 }, '2025-08-12', { activity_data: { product_name: product } })
    const rows = await jana.call<FertilizerReportRow[]>('Orvana_Reports_GetFieldsActivitiesReport', {
      season: 2025,
      fieldIds: [joined],
    })
    const carted = rows.flatMap(({ crop, fieldName, activities }) =>
      fieldName === code ? activities.map(each => `${crop} ${Math.round(each.coveredAreaHa)}`) : [],
    )
    expect(carted.sort()).toEqual(['barley 6', 'wheat 4'])
  },
)

test('what was done on a part stays under its crop when that part is archived', async () => {
  const whole = newField('Stráň')
  grow(whole, 'barley', '2025-03-15', '2025-12-31')
  feed({ [whole]: 10 }, '2025-04-20', 30)
  const [large, small] = await arrange(
    'Stráň',
    [
      ['I', 7],
      ['II', 3],
    ],
    '2025-06-01',
  )
  feed({ [small!]: 3 }, '2025-06-10', 60)
  reap({ [small!]: 3 }, '2025-07-20', 'barley')
  const asked = { season: 2025, fieldIds: [whole, large] }
  async function told() {
    const rows = await jana.call<FertilizerReportRow[]>('Orvana_Reports_GetFieldsFertilizersReport', asked)
    const given = rows.map(row => [row.fieldName, row.crop, row.nutrients.N, row.activities[0]?.coveredAreaHa])
    const grown = await jana.call<CropsReportRow[]>('Kelmora_CropsReport', {
      from: new Date('2025-01-01T00:00'),
      to: new Date('2025-12-31T23:59'),
    })
    const harvested = grown.filter(row => row.code === 'Stráň' && row.harvesting_activity_id)
    return [given, harvested.map(row => [row.fieldName, row.crop, row.coveredAreaHa])]
  }
  const before = [
    [
      ['I', 'barley', expect.closeTo(30), expect.closeTo(7)],
      ['II', 'barley', expect.closeTo(90), expect.closeTo(3)],
    ],
    [['II', 'barley', expect.closeTo(3)]],
  ]
  expect(await told()).toEqual(before)
  asUser(jana.userId, () => Fields.archiveFields([small!]))
  expect(await told()).toEqual(before)
})

test.each<[what: string, harvests: [day: string, hectares: number, product?: string][], expected: string[]]>([
  ['a harvest that names its crop', [['2025-07-06', 5, 'Barley']], ['rape 30']],
  [
    'the harvests of both',
    [
      ['2025-07-06', 5, 'barley'],
      ['2025-08-05', 4.73, 'wheat'],
    ],
    ['rape 30'],
  ],
  [
    'harvests of as many hectares as the crops have',
    [
      ['2025-07-06', 5],
      ['2025-08-05', 4.73],
    ],
    ['rape 30'],
  ],
  ['one harvest after the manure', [['2025-07-25', 9.73]], ['barley 58']],
])('of two crops side by side each has its own harvest: %s', async (what, harvests, expected) => {
  const code = `Les ${what}`
  const [one, other] = [newField(`${code} A`, 5, code), newField(`${code} B`, 4.73, code)]
  grow(one, 'barley', '2024-10-01', '2025-12-31')
  grow(other, 'wheat', '2024-10-01', '2025-12-31')
  const [joined] = await arrange(code, [[code, 9.73]], '2025-04-25')
  for (const [day, hectares, product] of harvests) reap({ [joined!]: hectares }, day, product)
  feed({ [joined!]: 5 }, '2025-07-20', 58.38)
  grow(joined!, 'rape', '2025-08-20', '2026-12-31')
  expect((await fed([joined!])).sort()).toEqual(expected)
})

test('a harvest on a field that was divided from a past day is that of the part with its crop', async () => {
  const whole = newField('U lesa', 10)
  grow(whole, 'wheat', '2024-10-01', '2025-12-31')
  reap({ [whole]: 10 }, '2025-08-01', 'wheat')
  const listed: [string, number][] = [
    ['U lesa I', 6],
    ['U lesa II', 4],
  ]
  const [part] = await arrange('U lesa', listed, '2024-09-10')
  asUser(jana.userId, () => FieldCrops.update({ land_area_id: part }, { $set: { archived: new Date() } }))
  grow(part!, 'barley', '2024-10-01', '2025-12-31')
  reap({ [part!]: 6 }, '2025-07-06', 'barley')
  feed({ [part!]: 6 }, '2025-07-20', 60)
  grow(part!, 'rape', '2025-08-20', '2026-12-31')
  expect(await fed([part!])).toEqual(['rape 60'])
})

/** What stood on the land in a year, "wheat 10", by its hectares. */
async function sequence(code: string, year: number, more: object = {}) {
  const period = { from: new Date(`${year}-01-01T00:00`), to: new Date(`${year}-12-31T23:59`) }
  const rows = await jana.call<CropsReportRow[]>('Kelmora_CropsReport', { ...period, ...more })
  return rows
    .filter(row => row.code === code)
    .map(row => `${row.crop ?? 'bare'} ${Math.round(row.coveredAreaHa! * 100) / 100}`)
    .sort()
}

/** The same by the overview of the crops of a year. */
async function overview(code: string, season: number) {
  const { crops } = await jana.call<CropsCoverages>('Orvana_FieldCrops_GetCropsCoverages', { season })
  const here = Fields.find({ 'land_area.ZKOD': code }).map(field => field._id)
  return crops
    .flatMap(({ crop_name, land_areas }) => {
      const land = land_areas.filter(({ _id }) => here.includes(_id))
      return land.length ? `${crop_name} ${Math.round(land.reduce((sum, { size }) => sum + size, 0) * 100) / 100}` : []
    })
    .sort()
}

test.each<[what: string, main: Crop, from: string, other: Crop, hectares: number, told: string[]]>([
  ['in April', 'maize', '2026-04-20', 'soya', 3, ['maize 7', 'soya 3']],
  ['in June', 'maize', '2026-06-21', 'soya', 3, ['maize 7', 'soya 3']],
  ['in June, the smaller one first', 'soya', '2026-06-21', 'maize', 7, ['maize 7', 'soya 3']],
])(
  'two crops that were sown side by side have no more than their field: %s',
  async (what, main, from, other, hectares, told) => {
    const field = newField(what)
    grow(field, main, from, '2026-12-31')
    grow(field, other, from, '2026-12-31', { covered_area: hectares })
    expect([await sequence(what, 2026), await overview(what, 2026)]).toEqual([told, told])
  },
)

const measuredAnew = [
  { PARCELAVERZEOD: '2015-01-01', PARCELAVERZEDO: '2025-10-31', VYMERA: '10' },
  { PARCELAVERZEOD: '2025-11-01', VYMERA: '14' },
]
test.each<[what: string, hectares: number, field: object, told: string[], until?: string]>([
  ['a part', 6, {}, ['bare 4', 'wheat 6']],
  ['all, but for what measuring makes of it', 9.7, {}, ['wheat 10']],
  ['a part of what there was then', 6, { size: 14, parcel: { PARCELAVERZE: measuredAnew } }, ['bare 5.6', 'wheat 6']],
  ['all that there was then', 10, { size: 14, parcel: { PARCELAVERZE: measuredAnew } }, ['wheat 10']],
  [
    'all, before land was joined to it',
    10,
    { size: 14, parcel: { PARCELAVERZE: measuredAnew } },
    ['wheat 10'],
    '2025-12-31',
  ],
])('a crop with nothing beside it is on what it was sown on: %s', async (what, covered_area, more, told, until) => {
  const field = newField(what)
  grow(field, 'wheat', '2024-10-01', until ?? '2025-08-10', { covered_area })
  asUser(jana.userId, () => Fields.update(field, { $set: { can_update: true, ...more } }))
  expect(await sequence(what, 2025)).toEqual(told)
})

const [WHEAT, MUSTARD] = [
  ['wheat', '2025-10-01', '2026-08-05'],
  ['mustard', '2026-08-12', '2026-10-03'],
] as const
test.each<
  [
    what: string,
    crops: (readonly [crop: Crop, from: string, to: string, covered_area?: number])[],
    sown: [crop: Crop, day: string, hectares: number][],
    told: string[],
    arranged?: [day: string, ...sizes: number[]],
  ]
>([
  ['a part', [MUSTARD], [['mustard', '2026-08-12', 2.5]], ['bare 7.5', 'mustard 2.5']],
  [
    'a part of what was harvested',
    [WHEAT, MUSTARD],
    [
      ['wheat', '2025-10-01', 10],
      ['mustard', '2026-08-12', 2.5],
    ],
    ['mustard 2.5', 'wheat 10'],
  ],
  [
    'all of it in two days',
    [WHEAT],
    [
      ['wheat', '2025-10-01', 2],
      ['wheat', '2025-10-02', 8],
    ],
    ['wheat 10'],
  ],
  ['all but the headlands', [WHEAT], [['wheat', '2025-10-01', 9]], ['wheat 10']],
  ['what somebody has entered', [[...WHEAT, 7]], [['wheat', '2025-10-01', 6]], ['bare 3', 'wheat 7']],
  [
    'a part, beside another crop on less than the rest',
    [WHEAT, ['barley', '2026-03-25', '2026-12-31', 3]],
    [
      ['wheat', '2025-10-01', 5],
      ['barley', '2026-03-25', 3],
    ],
    ['bare 2', 'barley 3', 'wheat 5'],
  ],
  [
    'a part that is a field of its own since',
    [WHEAT],
    [['wheat', '2025-10-01', 4]],
    ['bare 5.8', 'wheat 4.2'],
    ['2026-04-10', 5.8, 4.2],
  ],
  [
    'two of the three parts that it was divided into',
    [WHEAT],
    [['wheat', '2025-10-01', 8]],
    ['bare 2', 'wheat 3', 'wheat 5'],
    ['2026-04-10', 5, 3, 2],
  ],
  [
    'two parts, beside another crop on the third',
    [WHEAT, ['barley', '2026-03-25', '2026-12-31', 2]],
    [
      ['wheat', '2025-10-01', 8],
      ['barley', '2026-03-25', 2],
    ],
    ['barley 2', 'wheat 3', 'wheat 5'],
    ['2026-04-10', 5, 3, 2],
  ],
  [
    'some of each half that it was divided into',
    [WHEAT],
    [['wheat', '2025-10-01', 4]],
    ['bare 3', 'bare 3', 'wheat 2', 'wheat 2'],
    ['2026-04-10', 5, 5],
  ],
  [
    'a part of what was measured anew',
    [WHEAT],
    [['wheat', '2025-10-01', 4]],
    ['bare 6.6', 'wheat 4.4'],
    ['2026-04-10', 11],
  ],
])('a crop of bare land has the hectares that it was sown on: %s', async (what, crops, sown, told, arranged) => {
  const code = `Oseto: ${what}`
  const field = newField(code)
  for (const [crop, from, to, covered_area] of crops) grow(field, crop, from, to, { covered_area })
  for (const [crop, day, hectares] of sown) {
    const inputs = [{ input_type: 'crop', input_id: names[crop], store_item_id: '-1' }]
    work('planting', { [field]: hectares }, day, { inputs })
  }
  if (arranged) {
    const [day, ...sizes] = arranged
    const parts = sizes.map((size): [string, number] => [`${code} ${size}`, size])
    await arrange(code, parts, day)
  }
  expect(await sequence(code, 2026)).toEqual(told)
})

test.each([
  [5, 5],
  [5.1, 4.9],
])('of a field of which one half was sown, divided into %d and %d ha, each may have the crop', async (...sizes) => {
  const code = `Osetá půlka ${sizes[0]}`
  const field = newField(code)
  grow(field, ...WHEAT)
  const inputs = [{ input_type: 'crop', input_id: names.wheat, store_item_id: '-1' }]
  work('planting', { [field]: 5 }, '2025-10-01', { inputs })
  const listed = sizes.map((size, i): [string, number] => [`${code} ${i}`, size])
  const parts = await arrange(code, listed, '2026-03-10')
  feed({ [parts[0]!]: sizes[0] }, '2026-04-10', 60)
  expect(await fed(parts)).toEqual(['wheat 60'])

  const { _id } = FieldCrops.findOne({ land_area_id: parts[1], archived: null })!
  await jana.call('Orvana_FieldCrops_RemoveFieldsCrop', { _id })
  grow(parts[1]!, 'barley', '2026-03-20', '2026-08-05')
  const told = [`barley ${sizes[1]}`, `wheat ${sizes[0]}`]
  expect([await sequence(code, 2026), await overview(code, 2026)]).toEqual([told, told])
})

test('a crop on a part of a field has no more than that once the field is joined with others', async () => {
  const [one, other] = [newField('Spojka I', 4, 'Spojka'), newField('Spojka II', 6, 'Spojka')]
  for (const [field, hectares] of [
    [one, 2],
    [other, 6],
  ] as const) {
    grow(field, ...WHEAT)
    const inputs = [{ input_type: 'crop', input_id: names.wheat, store_item_id: '-1' }]
    work('planting', { [field]: hectares }, '2025-10-01', { inputs })
  }
  const told = async () => [await overview('Spojka', 2026), await sequence('Spojka', 2026)]
  expect(await told()).toEqual([['wheat 8'], ['bare 2', 'wheat 2', 'wheat 6']])
  await arrange('Spojka', [['Spojka', 10]], '2026-04-10')
  expect(await told()).toEqual([['wheat 8'], ['bare 2', 'wheat 8']])
})

test.each<[what: string, crop: Crop, until: string, harvest: string | undefined, since: string, told: string[]]>([
  ['after the harvest', 'barley', '2025-12-31', '2025-07-25', '2025-10-01', ['barley 50']],
  ['after a harvest that nobody has written down', 'barley', '2025-12-31', undefined, '2025-10-01', ['barley 50']],
  ['soon after the harvest', 'barley', '2025-12-31', '2025-07-25', '2025-08-15', ['barley 50']],
  ['before the harvest', 'barley', '2025-12-31', '2025-07-25', '2025-05-01', ['barley 20']],
  ['after the end of the entry', 'maize', '2025-09-25', '2025-09-20', '2025-10-01', ['maize 50']],
])('land that is given back %s takes nothing from it', async (what, crop, until, harvest, since, told) => {
  const code = `Vrácené ${what}`
  const field = newField(code, 50)
  // no outline and no block: its hectares are what somebody has typed
  asUser(jana.userId, () => Fields.update(field, { $set: { land_area: { ZKOD: code, CTVEREC: '660-1120' } } }))
  grow(field, crop, '2025-03-20', until)
  if (harvest) reap({ [field]: 50 }, harvest)
  await jana.call('Orvana_Fields_ResizeField', { _id: field, size: 20, since: new Date(`${since}T00:00`) })
  expect(await sequence(code, 2025)).toEqual(told)
})

test.each<[what: string, size: number, wheat?: number]>([
  ['little more', 10.4],
  ['little more, both with their hectares', 10.4, 4],
  ['much more', 12],
  ['less, both with their hectares', 9, 4],
])('crops that were harvested keep their hectares where the registry has measured %s since', async (what, ...given) => {
  const [size, wheat] = given
  const field = newField(what, 10)
  grow(field, 'wheat', '2024-10-01', '2025-08-31', { covered_area: wheat })
  grow(field, 'barley', '2025-03-20', '2025-12-31', { covered_area: 6 })
  const PARCELAVERZE = [
    { PARCELAVERZEOD: '2015-01-01', PARCELAVERZEDO: '2025-09-09', VYMERA: '10' },
    { PARCELAVERZEOD: '2025-09-10', VYMERA: String(size) },
  ]
  asUser(jana.userId, () => {
    const before = Fields.findOne(field)!
    Fields.update(field, { $set: { can_update: true, size, parcel: { PARCELAVERZE } } })
    fieldResized({ field: before, size, since: new Date('2025-09-10T00:00') })
  })
  const told = ['barley 6', 'wheat 4']
  expect([await sequence(what, 2025), await overview(what, 2025)]).toEqual([told, told])
})

test.each<[what: string, never: [part: number, crop: Crop][], told: string[]]>([
  [
    'both',
    [
      [1, 'wheat'],
      [0, 'rape'],
    ],
    ['rape 2.8', 'wheat 7.2'],
  ],
  ['wheat alone', [[1, 'wheat']], ['rape 2.8', 'rape 2.88', 'wheat 4.32']],
  ['rape alone', [[0, 'rape']], ['rape 1.12', 'wheat 1.68', 'wheat 7.2']],
])(
  'of land divided beside the line where two crops meet no hectare has both, once someone has deleted %s',
  async (...row) => {
    const [what, never, told] = row
    const code = `Mez ${what}`
    const whole = newField(code, 10)
    grow(whole, 'wheat', '2025-09-25', '2026-08-10', { covered_area: 6 })
    grow(whole, 'rape', '2025-08-20', '2026-07-20', { covered_area: 4 })
    const listed: [string, number][] = [
      [`${code} I`, 7.2],
      [`${code} II`, 2.8],
    ]
    const parts = await arrange(code, listed, '2026-05-01')
    for (const [part, crop_name] of never) {
      const { _id } = FieldCrops.findOne({ land_area_id: parts[part], crop_name, archived: null })!
      await jana.call('Orvana_FieldCrops_RemoveFieldsCrop', { _id })
    }
    expect(await sequence(code, 2026)).toEqual(told)
  },
)

test('a crop that was deleted from a part of divided land, and is put back, has that again beside the other one', async () => {
  const whole = newField('Vratky', 10)
  grow(whole, 'clover', '2024-04-15', undefined, { covered_area: 2 })
  grow(whole, 'barley', '2026-03-25', '2026-12-31', { covered_area: 8 })
  const listed: [string, number][] = [
    ['Vratky I', 5],
    ['Vratky II', 3],
    ['Vratky III', 2],
  ]
  const parts = await arrange('Vratky', listed, '2026-04-05')
  const before = await sequence('Vratky', 2026)
  const { _id } = FieldCrops.findOne({ land_area_id: parts[2], crop_name: 'barley', archived: null })!
  await jana.call('Orvana_FieldCrops_RemoveFieldsCrop', { _id })
  expect(await jana.call('Orvana_CropPlan_PutBack', [_id])).toEqual([null])
  expect(await sequence('Vratky', 2026)).toEqual(before)
})

test('of a field that is divided in autumn each part has the next crop that was sown there', async () => {
  const whole = newField('Podzimní', 10)
  grow(whole, 'wheat', '2025-09-25', '2026-08-10', { covered_area: 6 })
  grow(whole, 'barley', '2026-03-25', '2026-12-31', { covered_area: 4 })
  grow(whole, 'rape', '2026-08-26', '2027-07-20', { covered_area: 6 })
  grow(whole, 'wheat', '2026-09-28', '2027-08-31', { covered_area: 4 })
  const listed: [string, number][] = [
    ['Podzimní I', 6],
    ['Podzimní II', 4],
  ]
  await arrange('Podzimní', listed, '2026-10-10')
  expect(await sequence('Podzimní', 2027)).toEqual(['rape 6', 'wheat 4'])
})

test.each(['2026-06-10', '2026-09-05', '2026-10-10'])(
  'a field that had wheat and barley had a crop on all of it, though it was divided on %s',
  async at => {
    const code = `Celá ${at}`
    const whole = newField(code, 10)
    grow(whole, 'wheat', '2025-09-28', '2026-08-31')
    grow(whole, 'barley', '2026-03-20', '2026-12-31', { covered_area: 4 })
    const season = { season: 2026 }
    const planted = async () =>
      (await jana.call<CropsCoverages>('Orvana_FieldCrops_GetCropsCoverages', season)).land_area_ha_sum
    const before = await planted()
    const listed: [string, number][] = [
      [`${code} I`, 6],
      [`${code} II`, 4],
    ]
    const parts = await arrange(code, listed, at)
    expect(await planted()).toBeCloseTo(before)
    // the barley that the part had is told to have been less
    const { _id } = FieldCrops.findOne({ land_area_id: parts[1], crop_name: 'barley', archived: null })!
    asUser(jana.userId, () => FieldCrops.update(_id, { $set: { covered_area: 3 } }))
    expect(await planted()).toBeCloseTo(before - 1)
  },
)

test('whoever says which crop a part of a divided field has finds it so in the books', async () => {
  const whole = newField('Napůl')
  grow(whole, 'rape', '2025-08-25', '2026-07-20', { covered_area: 5 })
  grow(whole, 'wheat', '2025-10-01', '2026-08-05', { covered_area: 5 })
  feed({ [whole]: 10 }, '2025-11-05', 60)
  const halves: [string, number][] = [
    ['Napůl I', 5],
    ['Napůl II', 5],
  ]
  const parts = await arrange('Napůl', halves, '2026-03-01')
  expect(await sequence('Napůl', 2026)).toEqual(['rape 2.5', 'rape 2.5', 'wheat 2.5', 'wheat 2.5'])
  asUser(jana.userId, () =>
    FieldCrops.update({ land_area_id: { $in: parts } }, { $set: { archived: new Date() } }, { multi: true }),
  )
  grow(parts[0]!, 'rape', '2026-03-01', '2026-07-20')
  grow(parts[1]!, 'wheat', '2026-03-01', '2026-08-05')
  expect(await sequence('Napůl', 2026)).toEqual(['rape 5', 'wheat 5'])
  const rows = await jana.call<FertilizerReportRow[]>('Orvana_Reports_GetFieldsFertilizersReport', {
    season: 2026,
    fieldIds: [whole, ...parts],
  })
  const fedOn = rows.flatMap(({ fieldName, crop, averageN, activities }) =>
    activities.map(({ coveredAreaHa }) => [
      fieldName,
      crop,
      Math.round(averageN!),
      Math.round(coveredAreaHa * 10) / 10,
    ]),
  )
  expect(fedOn).toEqual([
    ['Napůl I', 'rape', 60, 5],
    ['Napůl II', 'wheat', 60, 5],
  ])
})

test.each([
  [6, ['barley 60']],
  [4, ['maize 60']],
  [5, ['barley 50']],
  [2, ['barley 12', 'maize 12']],
])('manure on %d ha of bare land is for the part that has as many since', async (hectares, told) => {
  const code = `Na podzim ${hectares}`
  const whole = newField(code)
  feed({ [whole]: hectares }, '2025-10-15', 60)
  const listed: [string, number][] = [
    ['I', 6],
    ['II', 4],
  ]
  const parts = await arrange(code, listed, '2026-03-01')
  grow(parts[0]!, 'barley', '2026-03-15', '2026-07-31')
  grow(parts[1]!, 'maize', '2026-04-15', '2026-10-10')
  const rows = await jana.call<FertilizerReportRow[]>('Orvana_Reports_GetFieldsFertilizersReport', {
    season: 2026,
    fieldIds: [whole, ...parts],
  })
  const fedThere = rows.filter(row => row.activities.length)
  expect(fedThere.map(({ crop, averageN }) => `${crop} ${Math.round(averageN!)}`).sort()).toEqual(told)
})

type Sown = [crop: Crop, from: string, to?: string, more?: object]
/** Ten hectares and four, joined on a day: what got manure on both, and what the sequences of 2025 and 2026 say. */
test.each<[what: string, one: Sown[], other: Sown[], manure: string, joined: string, ...told: string[][]]>([
  [
    'wheat of this year and of the next are two crops',
    [['wheat', '2024-10-01', '2025-12-31']],
    [['wheat', '2025-10-01', '2026-12-31']],
    '2025-05-10',
    '2025-12-05',
    ['60', 'wheat 60'],
    ['bare 4', 'wheat 10'],
    ['bare 10', 'wheat 4'],
  ],
  [
    'wheat entered from its sowing and from New Year is one',
    [['wheat', '2025-10-04', '2026-08-10']],
    [['wheat', '2026-01-01', '2026-12-31']],
    '2025-09-18',
    '2025-12-05',
    ['wheat 60'],
    ['bare 14'],
    ['wheat 14'],
  ],
  [
    'clover that is one field since New Year has all that was done in spring',
    [['clover', '2024-04-01', '2027-10-01']],
    [['clover', '2024-04-01', '2027-10-01']],
    '2026-03-20',
    '2026-01-01',
    ['clover 60'],
    ['clover 10', 'clover 4'],
    ['clover 14'],
  ],
  [
    'a crop that was planned for a part stands on that',
    [],
    [['rape', '2026-01-01', '2026-08-10']],
    '2025-09-18',
    '2025-11-25',
    ['60', 'rape 60'],
    ['bare 14'],
    ['bare 10', 'rape 4'],
  ],
])('of joined fields: %s', async (what, crops, others, manure, at, fedThere, ...years) => {
  const [one, other] = [newField(`${what} A`, 10, what), newField(`${what} B`, 4, what)]
  for (const crop of crops) grow(one, ...crop)
  for (const crop of others) grow(other, ...crop)
  feed({ [one]: 10, [other]: 4 }, manure, 60)
  const joined = await arrange(what, [[what, 14]], at)
  expect((await fed(joined)).sort()).toEqual(fedThere)
  expect([await sequence(what, 2025), await sequence(what, 2026)]).toEqual(years)
})

test.each<[what: string, others: Sown[], joined: string, divided: string | undefined, told: string[]]>([
  [
    'a strip that had another crop',
    [['maize', '2025-04-05', '2025-09-30']],
    '2025-11-11',
    undefined,
    ['maize 0.4', 'wheat 10'],
  ],
  ['a strip that had none', [], '2025-05-20', undefined, ['bare 0.4', 'wheat 10']],
  ['a strip that is one again', [], '2025-02-01', '2025-12-05', ['bare 0.4', 'wheat 10']],
])('the crop of a field is not on %s', async (what, others, joined, divided, told) => {
  const [field, strip] = [newField(`${what} A`, 10, what), newField(`${what} B`, 0.4, what)]
  grow(field, 'wheat', '2024-10-01', '2025-12-31')
  for (const crop of others) grow(strip, ...crop)
  await arrange(what, [[what, 10.4]], joined)
  const parts: [string, number][] = [
    ['I', 10],
    ['II', 0.4],
  ]
  if (divided) await arrange(what, parts, divided)
  expect(await sequence(what, 2025)).toEqual(told)
})

test.each<[what: string, sizes: number[], at: string, told: string[], byGroup?: boolean]>([
  ['joined in summer', [15], '2025-07-01', ['bare 5', 'maize 4', 'wheat 6']],
  ['joined with a strip', [10.2], '2025-05-01', ['bare 0.2', 'maize 4', 'wheat 6']],
  ['joined with less than is told of land', [10.004], '2025-05-01', ['maize 4', 'wheat 6']],
  ['divided where they meet', [6, 4], '2025-09-10', ['maize 4', 'wheat 6']],
  ['divided elsewhere', [9, 1], '2025-07-01', ['maize 0.4', 'maize 3.6', 'wheat 0.6', 'wheat 5.4']],
  ['joined, of a group', [15], '2025-07-01', ['bare 5', 'maize 4', 'wheat 6'], true],
  ['divided after one harvest, of a group', [6, 4], '2025-11-11', ['maize 4', 'wheat 6'], true],
])('a crop leaves their land to those on a part of its field: %s', async (what, sizes, at, told, byGroup) => {
  const field = newField(what)
  const beside = sizes.reduce((sum, size) => sum + size, 0) - 10
  if (beside) newField(`${what} B`, beside, what)
  const created = new Date('2025-03-01')
  grow(field, 'wheat', '2024-10-01', '2025-08-10', { created })
  if (byGroup) {
    const land_areas = [{ land_area_id: field, covered_area: 4 }]
    await jana.call('Orvana_FieldsGroups_SubmitFieldsGroup', { name: what, land_areas })
    const land_areas_group_id = FieldsGroups.findOne({ name: what })!._id
    grow('', 'maize', '2025-04-05', '2025-12-31', { land_area_id: undefined, land_areas_group_id, created })
  } else grow(field, 'maize', '2025-04-05', '2025-12-31', { covered_area: 4 })
  const listed = sizes.map((size, i): [string, number] => [`${what} ${i}`, size])
  await arrange(what, listed, at)
  expect(await sequence(what, 2025)).toEqual(told)
  expect(await overview(what, 2025)).toEqual(['maize 4', 'wheat 6'])
})

test.each<[what: string, told: string[], joined: string, divided: string, dated?: [joined: string, divided: string]]>([
  ['after the harvest', ['wheat 10'], '2025-02-10', '2025-09-15'],
  ['before', ['wheat 4', 'wheat 6'], '2025-02-10', '2025-03-20', ['2025-04-01', '2025-05-15']],
])("a group's crop is once on fields that were joined and divided again %s", async (...row) => {
  const [what, told, joined, divided, dated] = row
  const code = `Areál ${what}`
  const sizes = [6, 4]
  const former = sizes.map((size, i) => newField(`${code} ${i}`, size, code))
  const land_areas = former.map((land_area_id, i) => ({ land_area_id, covered_area: sizes[i] }))
  await jana.call('Orvana_FieldsGroups_SubmitFieldsGroup', { name: code, land_areas })
  const land_areas_group_id = FieldsGroups.findOne({ name: code })!._id
  const ofGroup = { land_area_id: undefined, land_areas_group_id, created: new Date('2024-10-01') }
  grow('', 'wheat', '2024-10-01', '2025-08-10', ofGroup)
  const one = await arrange(code, [[code, 10]], joined)
  const parts = await arrange(code, sizes.map((size, i) => [`${code} ${i}`, size]), divided) // prettier-ignore
  const date = async (from: string[], to: string[], day: string) => {
    const at = new Date(`${day}T00:00`)
    for (const _id of to) {
      const { valid_to } = Fields.findOne(_id)!
      await jana.call('Orvana_Fields_UpdateFieldValidity', { _id, valid_from: at, ...(valid_to && { valid_to }) })
    }
    for (const _id of from) {
      const { valid_from } = Fields.findOne(_id)!
      await jana.call('Orvana_Fields_UpdateFieldValidity', { _id, valid_from, valid_to: new Date(at.getTime() - 1) })
    }
  }
  if (dated) {
    await date(one, parts, dated[1])
    await date(former, one, dated[0])
  }
  expect(await sequence(code, 2025)).toEqual(told)
})

const deleted = async (parts: string[]) => {
  for (const land_area_id of parts) {
    const { _id } = FieldCrops.findOne({ land_area_id, archived: null })!
    await jana.call('Orvana_FieldCrops_RemoveFieldsCrop', { _id })
  }
}

test.each<[what: string, crop: Sown, small: number, at: string, before: string, told: string[]]>([
  ['was never there', ['wheat', '2024-10-01', '2025-12-31'], 4, '2025-05-01', 'bare 10', ['bare 4', 'bare 6']],
  ['was not on less land', ['wheat', '2024-10-01', '2025-12-31'], 3, '2025-11-11', 'bare 10', ['bare 3', 'bare 6']],
  ['was not sown there', ['wheat', '2025-10-01', '2026-08-10'], 4, '2025-11-11', 'bare 10', ['bare 4', 'bare 6']],
  ['was there in the years before', ['clover', '2023-04-01'], 4, '2025-05-01', 'clover 10', ['bare 4', 'bare 6']],
])('a crop that is deleted from all parts of its field %s', async (what, crop, small, at, before, told) => {
  grow(newField(what), ...crop)
  const listed: [string, number][] = [
    ['I', 6],
    ['II', small],
  ]
  await deleted(await arrange(what, listed, at))
  expect([await sequence(what, 2024), await sequence(what, 2025)]).toEqual([[before], told])
  expect(await overview(what, 2025)).toEqual([])
})

test.each<[what: string, crops: Sown[], told: string[], fedThere: string[]]>([
  ['over by then', [['wheat', '2024-10-01', '2025-08-31']], ['wheat 4', 'wheat 6'], ['wheat 100', 'wheat 150']],
  ['sown since', [['maize', '2025-04-20', '2025-10-15']], ['maize 4', 'maize 6'], ['maize 100', 'maize 150']],
  [
    'side by side where it was divided',
    [
      ['wheat', '2024-10-01', '2025-08-31'],
      ['barley', '2025-03-01', '2025-07-31', { covered_area: 4 }],
    ],
    ['barley 4', 'wheat 6'],
    ['barley 100', 'wheat 150'],
  ],
  [
    'side by side elsewhere',
    [
      ['wheat', '2024-10-01', '2025-08-31'],
      ['barley', '2025-03-01', '2025-07-31', { covered_area: 5 }],
    ],
    ['barley 2', 'barley 3', 'wheat 2', 'wheat 3'],
    ['barley 100', 'barley 150', 'wheat 100', 'wheat 150'],
  ],
])('a division that is dated back passes on what has grown since: %s', async (what, crops, told, fedThere) => {
  const code = `Od jara ${what}`
  const whole = newField(code)
  for (const crop of crops) grow(whole, ...crop)
  feed({ [whole]: 10 }, '2025-03-10', 100)
  const halves: [string, number][] = [
    [`${code} I`, 6],
    [`${code} II`, 4],
  ]
  const parts = await arrange(code, halves, '2026-01-02')
  const inBooks = async () => [await sequence(code, 2025), (await fed([whole, ...parts], { season: 2025 })).sort()]
  const [before, sums] = [await inBooks(), await overview(code, 2025)]
  const date = (_id: string, from: string, to?: string) =>
    jana.call('Orvana_Fields_UpdateFieldValidity', {
      _id,
      valid_from: new Date(`${from}T00:00`),
      ...(to && { valid_to: new Date(`${to}T23:59:59.999`) }),
    })

  await date(whole, '2015-01-01', '2025-03-31')
  for (const part of parts) await date(part, '2025-04-01')
  const later = feed({ [parts[0]!]: 6 }, '2025-05-12', 50)
  expect(await inBooks()).toEqual([told, fedThere])
  expect(await overview(code, 2025)).toEqual(sums)
  // who sows there since is told what makes way
  const grown = await jana.call<{ crop_name: string }[]>('Orvana_FieldCrops_GetFieldCrops', {
    fieldId: parts[0],
    fromDate: new Date('2025-05-20T00:00'),
    toDate: new Date('2025-05-20T12:00'),
  })
  expect(grown.map(crop => crop.crop_name)).toContain(told.at(-1)!.split(' ')[0])

  for (const part of parts) await date(part, '2026-01-02')
  await date(whole, '2015-01-01', '2026-01-01')
  expect(Activities.findOne(later)!.land_areas).toMatchObject([{ land_area_id: parts[0] }])
  asUser(jana.userId, () => Activities.remove(later))
  expect(await inBooks()).toEqual(before)
})

test('a part that was archived has its land since the day to which the division is dated back', async () => {
  const whole = newField('Prodaný díl')
  grow(whole, 'wheat', '2024-10-01', '2025-08-10')
  feed({ [whole]: 10 }, '2025-05-12', 50)
  reap({ [whole]: 10 }, '2025-07-25')
  const listed: [string, number][] = [
    ['I', 6],
    ['II', 4],
  ]
  const [part, sold] = await arrange('Prodaný díl', listed, '2025-12-22')
  await jana.call('Orvana_Fields_ArchiveField', { _id: sold })
  const [since, at] = [new Date('2015-01-01T00:00'), new Date('2025-04-01T00:00')]
  const date = (_id: string, times: object) => jana.call('Orvana_Fields_UpdateFieldValidity', { _id, ...times })
  await date(whole, { valid_from: since, valid_to: new Date(at.getTime() - 1) })
  await date(part!, { valid_from: at })
  expect(await sequence('Prodaný díl', 2025)).toEqual(['wheat 4', 'wheat 6'])
})

/** With the wheat that was given up on 4 ha in March. */
test.each<[what: string, made: number[], told: string[], fedThere: string[]]>([
  ['joined', [10], ['barley 4', 'wheat 4', 'wheat 6'], ['barley 50', 'wheat 50']],
  ['drawn anew', [7, 3], ['barley 1.2', 'barley 2.8', 'wheat 1.8', 'wheat 4', 'wheat 4.2'], ['barley 50', 'barley 50', 'wheat 50', 'wheat 50']], // prettier-ignore
])(
  'fields that were %s have what grew there since the day to which that is dated back',
  async (what, made, told, fedThere) => {
    const code = `Od dubna ${what}`
    const former = [newField(`${code} A`, 6, code), newField(`${code} B`, 4, code)]
    grow(former[0]!, 'wheat', '2024-10-01', '2025-08-31')
    grow(former[1]!, 'wheat', '2024-10-01', '2025-03-20')
    grow(former[1]!, 'barley', '2025-03-25', '2025-08-31')
    const fields = await arrange(code, made.map((size, i) => [`${code} ${i}`, size]), '2026-01-02') // prettier-ignore
    const date = (_id: string, valid_from: string, valid_to?: string) =>
      jana.call('Orvana_Fields_UpdateFieldValidity', {
        _id,
        valid_from: new Date(`${valid_from}T00:00`),
        ...(valid_to && { valid_to: new Date(`${valid_to}T23:59:59.999`) }),
      })
    for (const field of former) await date(field, '2015-01-01', '2025-03-31')
    for (const field of fields) await date(field, '2025-04-01')
    feed(Object.fromEntries(fields.map((field, i) => [field, made[i]!])), '2025-05-12', 50)
    expect(await sequence(code, 2025)).toEqual(told)
    expect((await fed([...former, ...fields], { season: 2025 })).sort()).toEqual(fedThere)
  },
)

test('a crop that is deleted from all parts of its field stays there if it was harvested before', async () => {
  const field = newField('Sklizené')
  grow(field, 'wheat', '2024-10-01', '2025-12-31')
  reap({ [field]: 10 }, '2025-08-01')
  const listed: [string, number][] = [
    ['I', 6],
    ['II', 4],
  ]
  await deleted(await arrange('Sklizené', listed, '2025-09-10'))
  expect(await sequence('Sklizené', 2025)).toEqual(['wheat 10'])
})

test.each<[what: string, crop: Sown, told: string[], fedThere: string[], years: Record<string, string[]>]>([
  ['rape', ['rape', '2025-08-20', '2026-07-15'], ['bare 4', 'rape 6'], ['maize 30', 'rape 30'], { 2026: ['maize 4', 'rape 6'] }], // prettier-ignore
  ['clover of former years', ['clover', '2024-04-01'], ['bare 4', 'clover 6'], ['clover 30', 'maize 30'], { 2025: ['clover 10'], 2026: ['clover 6', 'maize 4'] }], // prettier-ignore
  ['a crop on half of the field', ['rape', '2025-08-20', '2026-07-15', { covered_area: 5 }], ['bare 3', 'bare 4', 'rape 3'], ['30', 'maize 30', 'rape 30'], { 2026: ['bare 3', 'maize 4', 'rape 3'] }], // prettier-ignore
])('what is deleted from a part of a divided field was never there: %s', async (what, crop, told, fedThere, years) => {
  const code = `Díl: ${what}`
  const whole = newField(code)
  grow(whole, ...crop)
  feed({ [whole]: 10 }, '2026-03-10', 30)
  const parts = await arrange(code, [[`${code} I`, 6], [`${code} II`, 4]], '2026-04-07') // prettier-ignore
  const before = [await sequence(code, 2026), await fed([whole, ...parts])]
  const { _id } = FieldCrops.findOne({ land_area_id: parts[1], archived: null })!
  await jana.call('Orvana_CropPlan_Remove', [_id])
  expect(await sequence(code, 2026)).toEqual(told)
  await jana.call('Orvana_CropPlan_PutBack', [_id])
  expect([await sequence(code, 2026), await fed([whole, ...parts])]).toEqual(before)
  await deleted([parts[1]!])
  grow(parts[1]!, 'maize', '2026-04-25', '2026-09-20')
  for (const [year, grown] of Object.entries(years)) expect(await sequence(code, Number(year)), year).toEqual(grown)
  expect(await overview(code, 2026)).toEqual(years[2026]!.filter(each => !each.startsWith('bare')))
  expect((await fed([whole, ...parts])).sort()).toEqual(fedThere)
})

test('a catch crop that is entered on parts for the autumn before their field was divided was on that', async () => {
  EagriCrops.insert({ _id: names.mustard, 'lpi:ID': names.mustard, 'lpi:NAZEV': 'mustard' })
  const whole = newField('Meziplodina')
  grow(whole, 'wheat', '2024-10-01', '2025-07-31')
  const parts = await arrange('Meziplodina', [['I', 6], ['II', 4]], '2026-04-05') // prettier-ignore
  const days = { valid_from: new Date('2025-08-01T00:00'), valid_to: new Date('2025-12-31T23:59:59.999') }
  const told = [['mustard 4', 'wheat 10'], ['mustard 4', 'mustard 6', 'wheat 10']] // prettier-ignore
  for (const land_area_id of [...parts].reverse()) {
    await jana.call('Orvana_FieldCrops_SubmitFieldsCrop', {
      land_area_id,
      crop_id: names.mustard,
      ...days,
      alone: true,
    })
    expect(await sequence('Meziplodina', 2025)).toEqual(told.shift())
  }
  expect(await overview('Meziplodina', 2025)).toEqual(['mustard 10', 'wheat 10'])
})

type Since = [since: string, east: number, size: number, crops: Sown[]]
test.each<[what: string, since: Since[], told: string[]]>([
  ['nobody', [], ['barley 10']],
  ['a field of the next year', [['2026-01-01', 10, 10, [['rape', '2026-01-01']]]], ['barley 10']],
  ['a field that tells no crop', [['2015-01-01', 10, 10, []]], ['barley 10']],
  ['a field with its crop', [['2015-01-01', 10, 10, [['barley', '2025-01-01', '2025-12-31']]]], ['barley 10']],
  ['a field with another crop', [['2015-01-01', 10, 10, [['wheat', '2025-01-01', '2025-12-31']]]], ['wheat 10']],
  ['a field that was sown since', [['2025-08-20', 10, 10, [['rape', '2025-08-20', '2026-07-20']]]], ['barley 10']],
  [
    'a half in a field with a crop, and a half in one without',
    [
      ['2015-01-01', 5, 5, [['wheat', '2025-01-01', '2025-12-31']]],
      ['2015-01-01', -5, 5, []],
    ],
    ['barley 5', 'wheat 5'],
  ],
  ['a field that was beside it on their block', [['2015-01-01', 20, 10, []]], ['bare 10', 'barley 10']],
])('archived land stands in the crops of past years once, though %s has it since', async (what, since, told) => {
  const strip = (east: number) => {
    const [from, to] = east < 0 ? [-east, 10] : [0, east]
    // a kilometre to the north, and ten metres to the east for each hectare
    const [west, north] = [15 + what.length / 10, 49 + 1 / 111.21]
    const corners = [from, to, to, from, from].map((x, i) => [west + x / 7316, i === 2 || i === 3 ? north : 49])
    return { type: 'Polygon' as const, coordinates: [corners] }
  }
  const drawn = (field: string, land: Record<string, unknown>) =>
    asUser(jana.userId, () => Fields.update(field, { $set: land }))
  const code = `Archiv ${what}`
  const field = newField(code)
  drawn(field, { polygon: strip(what.includes('beside') ? 20 : 10) })
  grow(field, 'barley', '2025-03-15', '2025-08-10')
  reap({ [field]: 10 }, '2025-07-20')
  asUser(jana.userId, () => Fields.archiveFields([field]))
  for (const [from, east, size, crops] of since) {
    const later = newField(`${code} ${east}`, size, code)
    drawn(later, { valid_from: new Date(`${from}T00:00`), polygon: strip(east) })
    for (const crop of crops) grow(later, ...crop)
  }
  expect(await sequence(code, 2025)).toEqual(told)
})

test('a field that gets land while its crop stands there has one figure of it in the book and in the plan', async () => {
  const field = newField('Přibylo', 14)
  const parcel = {
    PARCELAVERZE: [
      { PARCELAVERZEOD: '2015-01-01', PARCELAVERZEDO: '2025-03-09', VYMERA: '10' },
      { PARCELAVERZEOD: '2025-03-10', VYMERA: '14' },
    ],
  }
  asUser(jana.userId, () => Fields.update(field, { $set: { can_update: true, parcel } }))
  grow(field, 'rape', '2023-08-20', '2024-07-20', { covered_area: 10 })
  grow(field, 'wheat', '2024-10-01', '2025-08-10', { covered_area: 10 })
  for (const told of [sequence, overview])
    expect([await told('Přibylo', 2024), await told('Přibylo', 2025)]).toEqual([['rape 10'], ['wheat 14']])
})

test.each<[what: string, crops: [Crop, Crop], size: number, told: string[]]>([
  ['two crops', ['wheat', 'barley'], 4.7, ['barley 2.5', 'wheat 2.5']],
  ['one crop', ['wheat', 'wheat'], 4.9, ['wheat 4.9']],
])('fields joined in the list of their block have in the plan what the books tell: %s', async (what, ...given) => {
  const [crops, size, told] = given
  const code = `Slité ${what}`
  const fields = crops.map((crop, i) => {
    const field = newField(`${code} ${i}`, 2.5, code)
    const parcel = { PARCELAVERZE: [{ PARCELAVERZEOD: '2015-01-01', VYMERA: '2.5' }] }
    asUser(jana.userId, () => Fields.update(field, { $set: { can_update: true, parcel } }))
    grow(field, crop, '2026-03-01', '2026-12-31')
    return field
  })
  const block = { code, square: '660-1120', validIn: new Date('2026-03-12T00:00') }
  const joined = [{ _id: fields[0], name: code, size }]
  await jana.call('Orvana_EagriLandAreas_UpdateFieldsByList', { ...block, fields: joined })
  expect([await sequence(code, 2026), await overview(code, 2026)]).toEqual([told, told])
})

test('two fields redrawn as two others pass on what grows and was done there', async () => {
  const [one, other] = [newField('Přes mez A', 10, 'Mez'), newField('Přes mez B', 8, 'Mez')]
  for (const field of [one, other]) grow(field, 'wheat', '2025-10-01', '2026-08-10')
  feed({ [one]: 10, [other]: 8 }, '2025-11-05', 60)
  const redrawn: [string, number][] = [
    ['Severní', 12],
    ['Jižní', 6],
  ]
  const now = await arrange('Mez', redrawn, '2026-03-01')
  expect(await fed(now)).toEqual(['wheat 60', 'wheat 60'])
  expect(await fed([one, other])).toEqual(['wheat 60', 'wheat 60'])
  expect(await sequence('Mez', 2026)).toEqual(['wheat 12', 'wheat 6'])
})

test('a field made of the edges of two others has the crop that grows there', async () => {
  const [one, other] = [newField('Okraj A', 10, 'Okraj'), newField('Okraj B', 8, 'Okraj')]
  for (const field of [one, other]) grow(field, 'wheat', '2025-10-01', '2026-08-10')
  feed({ [one]: 10, [other]: 8 }, '2025-11-05', 60)
  const valid_from = new Date('2026-03-01T00:00')
  const fields = [
    { _id: one, name: 'Okraj A', size: 8 },
    { _id: other, name: 'Okraj B', size: 7 },
    { name: 'Nové', size: 3, valid_from },
  ]
  const block = { code: 'Okraj', square: '660-1120', validIn: valid_from }
  await jana.call('Orvana_EagriLandAreas_UpdateFieldsByList', { ...block, fields })
  expect(await sequence('Okraj', 2026)).toEqual(['wheat 3', 'wheat 7', 'wheat 8'])
})

test.each<[planned: Crop[], made: number[], told: string[]]>([
  [['wheat'], [6], ['wheat 10', 'wheat 2']],
  [['wheat'], [3, 3], ['wheat 1', 'wheat 1', 'wheat 10']],
  [['wheat', 'rye'], [6], ['rye 10', 'rye 2', 'wheat 10', 'wheat 2']],
])('a plan for %j stays with that where fields have given land to new ones of %j ha', async (planned, made, told) => {
  const code = `${planned.join()} ${made.join()}`
  const crops: Crop[] = ['wheat', 'barley', 'rye']
  const fields = crops.map(crop => newField(crop, 12, code))
  for (const [i, crop] of crops.entries()) grow(fields[i]!, crop, '2025-10-01', '2026-08-10')
  const plan = feed(Object.fromEntries(planned.map(crop => [fields[crops.indexOf(crop)]!, 12])), '2026-04-05', 60)
  Activities.direct.update(plan, { $set: { planned: true, done: false } })
  const valid_from = new Date('2026-03-01T00:00')
  const listed = [
    ...fields.map((_id, i) => ({ _id, name: crops[i], size: 10 })),
    ...made.map((size, i) => ({ name: `Klín ${i}`, size, valid_from })),
  ]
  const block = { code, square: '660-1120', validIn: valid_from, fields: listed }
  await jana.call('Orvana_EagriLandAreas_UpdateFieldsByList', block)
  const opened = Activities.findOne(plan)!
  await jana.call('Kelmora_Activities_SubmitActivity', { _id: plan, done: true, before: { done: false }, opened })
  const rows = await jana.call<FertilizerReportRow[]>('Orvana_Reports_GetFieldsFertilizersReport', { season: 2026 })
  const spread = rows
    .filter(row => row.code === code)
    .flatMap(({ crop, activities }) => activities.map(work => `${crop} ${Number(work.coveredAreaHa.toFixed(2))}`))
  expect(spread.sort()).toEqual(told)
})

test('manure before a harvest stays with that, though the field is divided between them', async () => {
  const whole = newField('Kukuřičné')
  grow(whole, 'maize', '2025-04-07', '2025-12-31')
  feed({ [whole]: 10 }, '2025-09-03', 60)
  const halves: [string, number][] = [
    ['Kukuřičné I', 5],
    ['Kukuřičné II', 5],
  ]
  const parts = await arrange('Kukuřičné', halves, '2025-09-13')
  for (const part of parts) reap({ [part]: 5 }, '2025-09-21')
  expect(await fed(parts)).toEqual(['maize 60', 'maize 60'])
})

test('a group that changes its fields leaves the new one without its past, also when that is divided', async () => {
  const [first, later] = [newField('Skupinové A', 10, 'Skupina A'), newField('Skupinové B', 8, 'Skupina B')]
  const submit = (land_area_id: string, covered_area: number, more: object = {}) =>
    jana.call('Orvana_FieldsGroups_SubmitFieldsGroup', {
      name: 'Měněná',
      land_areas: [{ land_area_id, covered_area }],
      ...more,
    })
  await submit(first, 10)
  const { _id } = FieldsGroups.findOne({ name: 'Měněná' })!
  const byGroup = { land_area_id: undefined, land_areas_group_id: _id }
  grow('', 'barley', '2025-03-01', '2025-12-31', byGroup)
  await submit(later, 8, { _id })
  const halves: [string, number][] = [
    ['I', 5],
    ['II', 3],
  ]
  await arrange('Skupina B', halves, '2026-12-01')
  expect(await sequence('Skupina A', 2025)).toEqual(['barley 10'])
  expect(await sequence('Skupina B', 2025)).toEqual(['bare 8'])
})

test('a group joined with land outside it has its crop on its own hectares', async () => {
  const [inside, outside] = [newField('Uvnitř', 10, 'Společné'), newField('Vně', 4, 'Společné')]
  const land_areas = [{ land_area_id: inside, covered_area: 10 }]
  await jana.call('Orvana_FieldsGroups_SubmitFieldsGroup', { name: 'Jedno pole', land_areas })
  const { _id } = FieldsGroups.findOne({ name: 'Jedno pole' })!
  grow('', 'maize', '2025-04-05', '2025-12-31', { land_area_id: undefined, land_areas_group_id: _id })
  grow(outside, 'maize', '2025-04-05', '2025-12-31')
  await arrange('Společné', [['Společné', 14]], '2025-11-01')
  expect(await sequence('Společné', 2025)).toEqual(['maize 10', 'maize 4'])
})

test('whoever asks for a crop or a part of a field gets its share of each work in every book', async () => {
  const whole = newField('Dělené')
  const machine_id = asUser(jana.userId, () => Machines.insert({ name: 'Zetor' }))
  grow(whole, 'barley', '2025-03-15', '2025-08-15')
  reap({ [whole]: 10 }, '2025-07-20')
  const inputs = [{ input_type: 'fertilizer', input_id: 'nitrate', dose: 100, dose_unit: 'kg/ha', store_item_id: '-1' }]
  for (const day of ['2025-05-02', '2025-09-18'])
    work('fertilizing', { [whole]: 10 }, day, { machine_id, inputs, fuel: { consumed: 10, unit: 'l/ha' } })
  work('moving', { [whole]: 10 }, '2025-07-21', { machine_id, distance: 8000, fuel: { consumed: 50, unit: 'l' } })
  const listed: [string, number][] = [
    ['Dělené I', 6],
    ['Dělené II', 4],
  ]
  const [large, small] = await arrange('Dělené', listed, '2025-09-25')
  grow(large!, 'soya', '2026-04-04', '2026-10-10')
  grow(small!, 'rye', '2025-10-04', '2026-08-10')

  const litres = async (more: object) => {
    const { report } = await jana.call<{ report: { report: { fuel_consumed: number }[] } }>(
      'Orvana_Reports_GetFuelReport',
      more,
    )
    return report.report.map(row => Math.round(row.fuel_consumed))
  }
  const hectares = async (book: string, more: object) => {
    const rows = await jana.call<FertilizerReportRow[]>(`Orvana_Reports_${book}`, { season: 2026, ...more })
    return rows.flatMap(row => row.activities.map(each => Math.round(each.coveredAreaHa)))
  }
  expect(await litres({ cropNames: ['soya'] })).toEqual([60])
  expect(await litres({ cropNames: ['rye'] })).toEqual([40])
  expect(await litres({ cropNames: ['barley'], fieldIds: [large] })).toEqual([60, 30])
  expect(await litres({ fieldIds: [small] })).toEqual([40, 20, 40])
  expect(await hectares('GetFieldsFertilizersReport', { fieldIds: [small] })).toEqual([4, 4])
  expect(await hectares('GetFieldsFertilizersReport', { fieldIds: [large], cropNames: ['barley'] })).toEqual([6])
  // what reached a hectare is the same on each part
  expect(await fed([small!])).toEqual(['barley 27', 'rye 27'])
})

/** Fields that became others, with what grew on them and since; then what was fertilised on one day, on the fields of today. */
test.each<
  [
    what: string,
    before: [size: number, ...Sown[]][],
    made: [size: number, ...Sown[]][],
    fed: number[],
    told: string[],
    inSummer?: string[],
    inJune?: [size: number, ...Sown[]][],
  ]
>([
  ['both parts, under what was harvested since', [[10, ['barley', '2025-03-15', '2025-08-05']]], [[6], [4]], [6, 4], ['barley 60']], // prettier-ignore
  ['one part', [[10, ['barley', '2025-03-15', '2025-08-05']]], [[6], [4]], [6], ['barley 36']], // prettier-ignore
  ['a part with another crop by now', [[10, ['barley', '2025-03-15', '2025-08-05']]], [[6, ['rape', '2025-11-02', '2026-07-20']], [4]], [6], ['barley 36']], // prettier-ignore
  ['a joined field', [[6, ['barley', '2025-03-15', '2025-08-05']], [4, ['wheat', '2024-10-01', '2025-08-05']]], [[10]], [10], ['barley 60', 'wheat 60']], // prettier-ignore
  ['a joined field, where one crop grows on', [[6, ['barley', '2025-03-15', '2025-08-05']], [4, ['clover', '2024-04-01', '2027-10-01']]], [[10]], [10], ['barley 60', 'clover 60']], // prettier-ignore
  ['a part whose crop grows on', [[10, ['clover', '2024-04-01', '2027-10-01']]], [[6], [4]], [6], ['clover 60'], ['clover 36']], // prettier-ignore
  ['a part, where a crop on half of the land grows on', [[10, ['clover', '2024-04-01', '2027-10-01', { covered_area: 5 }]]], [[9], [1]], [9], ['60', 'clover 60']], // prettier-ignore
  ['a part that has the crop of that time itself', [[10]], [[6, ['barley', '2025-03-15', '2025-08-05']], [4]], [6], ['barley 60']], // prettier-ignore
  ['a part, where nobody knows of a crop', [[10]], [[6], [4]], [6], ['60']], // prettier-ignore
  ['a part of a part, under what was harvested from that', [[10, ['barley', '2025-03-15', '2025-08-05']]], [[6], [3], [1]], [6], ['barley 40'], undefined, [[9], [1]]], // prettier-ignore
  ['a part of a part, under what was sown on that', [[10]], [[6], [3], [1]], [6], ['maize 40'], undefined, [[9, ['maize', '2025-06-05', '2025-10-10']], [1]]], // prettier-ignore
])('work is written down late on %s', async (what, before, made, hectares, told, inSummer = told, inJune = []) => {
  const code = `Pozdě: ${what}`
  const former = before.map(([size, ...crops], i) => {
    const field = newField(`${code} ${i}`, size, code)
    for (const crop of crops) grow(field, ...crop)
    return field
  })
  async function arrangeAll(listed: typeof made, day: string) {
    const stays = (size: number) => Fields.findOne({ 'land_area.ZKOD': code, valid_to: null, size })?._id
    const fields = await arrange(code, listed.map(([size], i) => [`${i}`, size, stays(size)]), day) // prettier-ignore
    for (const [i, [, ...crops]] of listed.entries()) for (const crop of crops) grow(fields[i]!, ...crop)
    return fields
  }
  if (inJune.length) former.push(...(await arrangeAll(inJune, '2025-06-01')))
  const fields = await arrangeAll(made, '2025-11-01')
  feed(Object.fromEntries(hectares.map((size, i) => [fields[i]!, size])), '2025-05-12', 60)
  const year = { from: new Date('2025-01-01T00:00'), to: new Date('2025-12-31T23:59') }
  expect((await fed([...former, ...fields], year)).sort()).toEqual(told)
  // also in a book that ends before the land was changed
  const summer = { ...year, to: new Date('2025-09-30T23:59') }
  expect((await fed([...former, ...fields], summer)).sort()).toEqual(inSummer)
})

test('a crop keeps the hectares of its field where late work names a part of that', async () => {
  const whole = newField('U mostu')
  grow(whole, 'barley', '2025-03-15', '2025-08-05')
  const [part] = await arrange('U mostu', [['I', 6], ['II', 4]], '2025-11-01') // prettier-ignore
  // drawn where the registry knows of no block
  Fields.update({ 'land_area.ZKOD': 'U mostu' }, { $unset: { land_area: true } }, { multi: true })
  feed({ [part!]: 6 }, '2025-03-20', 60)
  const asked = { season: 2025, from: new Date('2025-01-01T00:00'), to: new Date('2025-12-31T23:59') }
  const book = await jana.call<FertilizerReportRow[]>('Orvana_Reports_GetFieldsFertilizersReport', {
    ...asked,
    fieldIds: [whole],
  })
  expect(book.flatMap(row => row.activities.map(work => work.landAreaHa))).toEqual([10])
})

test('a part tells what grew on its land before it was one, to its page and to whoever writes down work late', async () => {
  const whole = newField('Za humny')
  grow(whole, 'barley', '2025-03-15', '2025-08-05')
  feed({ [whole]: 10 }, '2025-04-02', 60)
  const [part, other] = await arrange('Za humny', [['I', 6], ['II', 4]], '2025-11-01') // prettier-ignore
  const { _id: fieldCropId } = FieldCrops.findOne({ land_area_id: whole })!
  const day = new Date('2025-05-12T08:00')
  const ofPage = await jana.call('Orvana_Reports_GetCropFertilizersReport', { fieldId: part, fieldCropId })
  const fields = [{ fieldId: part }]
  const [ofForm] = await jana.call<unknown[]>('Orvana_Reports_GetCropsFertilizersReport', { day, fields })
  for (const told of [ofPage, ofForm])
    expect(told).toMatchObject({ field_crop_id: fieldCropId, nutrients: { N: expect.closeTo(60) as number } })
  const asked = { fieldIds: [part], fromDate: day, toDate: day, activity_type: 'fertilizing' }
  expect(await jana.call('Orvana_Activities_GetCropsOfFields', asked)).toMatchObject({ [part!]: { _id: fieldCropId } })

  feed({ [part!]: 6 }, '2025-05-12', 30)
  const [row] = await jana.call<FertilizerReportRow[]>('Orvana_Reports_GetFieldsFertilizersReport', {
    season: 2025,
    fieldIds: [whole],
  })
  const listed = row?.activities.map(({ coveredAreaHa, fieldAreaHa, laterField }) => [
    coveredAreaHa,
    fieldAreaHa,
    laterField,
  ])
  expect(listed).toEqual([[10, 10, undefined], [6, expect.closeTo(10), 'I']]) // prettier-ignore
  // nothing was spread on the other part then
  const season = { season: 2025 }
  expect([await fed([part!], season), await fed([other!], season)]).toEqual([['barley 90'], ['barley 60']])
})

test.each([
  ['2025-04-30', ['Ležící 10']],
  ['2025-06-30', ['Ležící I 6', 'Ležící II 4']],
])('land that lay in no field before it was divided is in the book until %s what it was then', async (until, told) => {
  const code = `Ležící do ${until}`
  const whole = newField('Ležící', 10, code)
  grow(whole, 'barley', '2025-03-15', '2025-08-05')
  feed({ [whole]: 10 }, '2025-04-02', 60)
  await arrange(code, [['Ležící I', 6], ['Ležící II', 4]], '2025-06-06') // prettier-ignore
  asUser(jana.userId, () => Fields.update(whole, { $set: { valid_to: new Date('2025-04-19T23:59:59.999') } }))
  const rows = await jana.call<FertilizerReportRow[]>('Orvana_Reports_GetFieldsFertilizersReport', {
    season: 2025,
    from: new Date('2025-01-01T00:00'),
    to: new Date(`${until}T23:59:59.999`),
  })
  const here = rows.filter(row => row.code === code)
  const listed = here.map(({ fieldName, activities: [work] }) => `${fieldName} ${Math.round(work!.coveredAreaHa)}`)
  expect(listed.sort()).toEqual(told)
})
