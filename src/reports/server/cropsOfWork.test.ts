import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import '../../activities/server/index.ts'
import { Activities } from '../../activities/data/activities.ts'
import { EagriFertilizersNitro } from '../../eagri/data/codeLists/index.ts'
import { EagriLandAreas } from '../../eagri/data/landBlocks.ts'
import '../../eagri/server/index.ts'
import { FieldCrops } from '../../fields/data/fieldCrops.ts'
import { Fields } from '../../fields/data/fields.ts'
import { FieldsGroups } from '../../fields/data/fieldsGroups.ts'
import '../../fields/server/index.ts'
import { Machines } from '../../machines/data/machines.ts'
import { asUser } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import type { CropsReportRow } from '../data/cropSequence.ts'
import type { FertilizerReportRow } from '../data/fertilizerRows.ts'
import { fieldChoice, type OfferedField } from '../data/landOffered.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  EagriFertilizersNitro.insert({ _id: 'nitrate', NAZ: 'LAV 27', CH_N: 27, KOEFPREP: 1 })
})
afterAll(() => server.close())

const names = {
  ...{ wheat: '105', barley: '96', rye: '112', rape: '260', maize: '433', beet: '2', clover: '72' },
  ...{ soya: '263', biogasMaize: '472', cloverGrass: '431', grass: '424' },
}
type Crop = keyof typeof names
const instant = (time: string) => new Date(time.length > 10 ? time : `${time}T08:00`)

const newField = (name: string, size = 10, code = name) =>
  asUser(jana.userId, () => {
    const land_area = { IDDPB: code, ZKOD: code, CTVEREC: '660-1120', KULTURA: 'R', VYMERA: String(size) }
    return Fields.insert({ name, size, land_area, valid_from: new Date('2015-01-01T00:00') })
  })
const grow = (land_area_id: string, crop: Crop, from: string, to?: string, more: object = {}) =>
  asUser(jana.userId, () =>
    FieldCrops.insert({
      ...{ land_area_id, crop_name: crop, crop_id: names[crop], valid_from: new Date(`${from}T00:00`) },
      ...{ ...(to && { valid_to: new Date(`${to}T23:59:59.999`) }), ...more },
    }),
  )
const work = (activity_type: string, areas: Record<string, number>, at: string, more: object = {}) =>
  asUser(jana.userId, () =>
    Activities.insert({
      ...{ activity_type, from_date: instant(at), to_date: new Date(instant(at).getTime() + 7_200_000) },
      land_areas: Object.entries(areas).map(([land_area_id, covered_area]) => ({ land_area_id, covered_area })),
      ...more,
    }),
  )
const reap = (areas: Record<string, number>, at: string, product_name?: string) =>
  work('harvesting', areas, at, product_name ? { activity_data: { product_name } } : {})
/** Kilograms of nitrogen to a hectare. */
const feed = (areas: Record<string, number>, at: string, nitrogen: number) =>
  work('fertilizing', areas, at, {
    inputs: [
      { input_type: 'fertilizer', input_id: 'nitrate', dose: nitrogen / 0.27, dose_unit: 'kg/ha', store_item_id: '-1' },
    ],
  })

/** What each crop got, "wheat 60"; nothing before the number where none is known. */
async function fed(fieldIds: string[], more: object = {}) {
  const asked = { season: 2026, fieldIds, ...more }
  const rows = await jana.call<FertilizerReportRow[]>('Orvana_Reports_GetFieldsFertilizersReport', asked)
  return rows
    .filter(row => row.activities.length)
    .map(({ crop = '', nutrients: { N } }) => `${crop} ${Math.round(N)}`.trim())
}

type Said = [crop: Crop, from: string, to?: string, more?: object]
test.each<[what: string, crops: Said[], harvests: string[], works: [string, number][], expected: string[]]>([
  [
    'August manure before rape, though nobody wrote the harvest of the wheat down',
    [
      ['wheat', '2024-10-01', '2025-12-31'],
      ['rape', '2025-08-25', '2026-07-31'],
    ],
    [],
    [
      ['2025-03-10', 100],
      ['2025-08-20', 60],
    ],
    ['wheat 100', 'rape 60'],
  ],
  [
    'the same where rape is entered from October',
    [
      ['wheat', '2024-10-01', '2025-12-31'],
      ['rape', '2025-10-01', '2026-07-31'],
    ],
    [],
    [['2025-08-20', 60]],
    ['rape 60'],
  ],
  [
    'November manure after maize',
    [
      ['maize', '2025-01-01', '2025-12-31'],
      ['barley', '2026-01-01', '2026-12-31'],
    ],
    [],
    [
      ['2025-05-05', 100],
      ['2025-11-05', 60],
    ],
    ['maize 100', 'barley 60'],
  ],
  [
    'November manure after beet that nothing follows',
    [['beet', '2025-01-01', '2025-12-31']],
    [],
    [['2025-11-05', 60]],
    ['60'],
  ],
  [
    'the day of the harvest, before and after it',
    [
      ['wheat', '2024-10-01', '2025-12-31'],
      ['barley', '2026-01-01', '2026-12-31'],
    ],
    ['2025-07-25T12:00'],
    [
      ['2025-07-25T06:00', 10],
      ['2025-07-25T15:00', 60],
    ],
    ['wheat 10', 'barley 60'],
  ],
  [
    'a crop without an end that was harvested',
    [['wheat', '2024-10-01']],
    ['2025-07-25'],
    [
      ['2025-03-10', 100],
      ['2025-10-10', 60],
    ],
    ['wheat 100', '60'],
  ],
  [
    'green rye and maize in one year, both entered to its end',
    [
      ['rye', '2024-10-01', '2025-12-31'],
      ['maize', '2025-05-15', '2025-12-31'],
    ],
    ['2025-05-12', '2025-09-20'],
    [
      ['2025-03-10', 30],
      ['2025-05-14', 60],
      ['2025-06-10', 20],
    ],
    ['rye 30', 'maize 80'],
  ],
  [
    'the same without a harvest',
    [
      ['rye', '2024-10-01', '2025-12-31'],
      ['maize', '2025-05-15', '2025-12-31'],
    ],
    [],
    [
      ['2025-03-10', 30],
      ['2025-05-14', 60],
      ['2025-06-10', 20],
    ],
    ['rye 30', 'maize 80'],
  ],
  [
    'clover that was undersown in barley',
    [
      ['barley', '2025-03-15', '2025-12-31'],
      ['clover', '2025-04-01', '2026-12-31'],
    ],
    ['2025-07-28'],
    [
      ['2025-04-10', 30],
      ['2025-10-10', 20],
    ],
    ['barley 30', 'clover 20'],
  ],
  [
    'two crops side by side',
    [
      ['barley', '2025-03-15', '2025-08-10', { covered_area: 4 }],
      ['maize', '2025-04-15', '2025-10-10', { covered_area: 6 }],
    ],
    [],
    [['2025-04-20', 30]],
    ['barley 30', 'maize 30'],
  ],
  [
    'October manure after soya that the registry lets run to New Year',
    [
      ['soya', '2025-01-01', '2025-12-31'],
      ['barley', '2026-01-01', '2026-12-31'],
    ],
    [],
    [['2025-10-20', 60]],
    ['barley 60'],
  ],
  ['maize for biogas without an end', [['biogasMaize', '2025-04-20']], ['2025-09-20'], [['2025-10-20', 60]], ['60']],
  [
    'clover with grass between its cuts',
    [['cloverGrass', '2024-04-01', '2025-12-31']],
    ['2025-05-20', '2025-07-05'],
    [
      ['2025-05-25', 20],
      ['2025-07-10', 10],
    ],
    ['cloverGrass 30'],
  ],
  [
    'manure a week before maize, some days after the rye was to end',
    [
      ['rye', '2024-09-20', '2025-05-01'],
      ['maize', '2025-05-06', '2025-12-31'],
    ],
    [],
    [['2025-04-28', 60]],
    ['maize 60'],
  ],
  [
    'grass that is ploughed in after its last cut',
    [
      ['grass', '2024-04-01', '2025-12-31'],
      ['wheat', '2025-10-01', '2026-12-31'],
    ],
    ['2025-05-20', '2025-07-10'],
    [
      ['2025-05-25', 20],
      ['2025-09-15', 60],
    ],
    ['grass 20', 'wheat 60'],
  ],
  [
    'grass entered for each year',
    [
      ['grass', '2025-01-01', '2025-12-31'],
      ['grass', '2026-01-01', '2026-12-31'],
      ['maize', '2027-04-20', '2027-12-31'],
    ],
    ['2025-09-10'],
    [['2025-10-15', 60]],
    ['grass 60'],
  ],
])('%s', async (what, crops, harvests, works, expected) => {
  const field = newField(what)
  for (const crop of crops) grow(field, ...crop)
  for (const day of harvests) reap({ [field]: 10 }, day)
  for (const [day, nitrogen] of works) feed({ [field]: 10 }, day, nitrogen)
  expect(await fed([field])).toEqual(expected)
})

/** The fields of a soil block as its editor saves them. */
async function arrange(code: string, fields: [name: string, size: number][], day: string) {
  const size = fields.reduce((sum, [, hectares]) => sum + hectares, 0)
  const land_area = { IDDPB: code, ZKOD: code, CTVEREC: '660-1120', KULTURA: 'R', VYMERA: String(size) }
  asUser(jana.userId, () => EagriLandAreas.insert({ size, land_area }))
  const listed = fields.map(([name, size]) => ({ name, size, valid_from: new Date(`${day}T00:00`) }))
  await jana.call('Orvana_EagriLandAreas_UpdateFieldsByList', { code, square: '660-1120', fields: listed })
  return Fields.find({ 'land_area.ZKOD': code, valid_to: null, archived: null }, { sort: { size: -1 } }).map(
    field => field._id,
  )
}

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
    ...{ season: 2025, fieldIds: [one, other, joined] },
  })
  const hectares = rows.map(row => row.activities.map(each => Math.round(each.coveredAreaHa * 10) / 10))
  expect(hectares.sort((one, other) => other.length - one.length)).toEqual([
    [4, 4, 4],
    [3.5, 3.5],
  ])
  // a field that has ended is found too
  expect(await fed([other])).toEqual(['wheat 15'])
})

test('a part that was thrown away leaves its share with the field that it came from', async () => {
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
  asUser(jana.userId, () => Fields.archiveFields([small!]))
  const asked = { season: 2025, fieldIds: [whole, large] }
  const rows = await jana.call<FertilizerReportRow[]>('Orvana_Reports_GetFieldsFertilizersReport', asked)
  expect(rows.map(row => [row.fieldName, row.nutrients.N, row.activities[0]?.coveredAreaHa])).toEqual([
    ['Stráň', expect.closeTo(30), expect.closeTo(3)],
    ['I', expect.closeTo(30), expect.closeTo(7)],
  ])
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

test('a group that is changed or given up keeps the seasons that it had', async () => {
  const [first, left, joined] = ['Areál A', 'Areál B', 'Areál C'].map(name => newField(name)) as [
    string,
    string,
    string,
  ]
  const submit = (fieldIds: string[], more: object = {}) => {
    const land_areas = fieldIds.map(land_area_id => ({ land_area_id, covered_area: 10 }))
    return jana.call('Orvana_FieldsGroups_SubmitFieldsGroup', { name: 'Areál', land_areas, ...more })
  }
  await submit([first, left])
  const { _id } = FieldsGroups.findOne({ name: 'Areál' })!
  const entered = { land_areas_group_id: _id, crop_id: names.barley, crop_name: 'barley' }
  const sow = (year: number) =>
    asUser(jana.userId, () =>
      FieldCrops.insert({ ...entered, valid_from: instant(`${year}-03-01`), valid_to: instant(`${year}-12-31`) }),
    )
  sow(2025)
  for (const year of [2025, 2027]) feed({ [first]: 10, [left]: 10, [joined]: 10 }, `${year}-04-20`, 30)
  const of = (year: number) =>
    Promise.all(
      [first, left, joined].map(async id => {
        const period = { from: new Date(`${year}-01-01T00:00`), to: new Date(`${year}-12-31T23:59`) }
        return (await fed([id], period))[0]
      }),
    )
  expect(await of(2025)).toEqual(['barley 30', 'barley 30', '30'])
  await submit([first, joined], { _id })
  expect(await of(2025)).toEqual(['barley 30', 'barley 30', '30'])
  sow(2027)
  expect(await of(2027)).toEqual(['barley 30', '30', 'barley 30'])
  await jana.call('Orvana_FieldsGroups_RemoveFieldsGroup', { _id })
  expect(await of(2025)).toEqual(['barley 30', 'barley 30', '30'])
})

test('a filter offers the land of the period, also what was sold in it', async () => {
  const [kept, sold] = [newField('Zůstalo'), newField('Prodáno')]
  asUser(jana.userId, () => Fields.update(sold, { $set: { valid_to: new Date('2025-05-31T23:59:59.999') } }))
  const offered = async (year: number, more: object = {}) => {
    const period = { from: new Date(`${year}-01-01T00:00`), to: new Date(`${year}-12-31T00:00`), ...more }
    const land = await jana.call<OfferedField[]>('Orvana_Reports_GetLandOfPeriod', period)
    return [kept, sold].flatMap(id => land.filter(field => field._id === id).map(field => fieldChoice(field).label))
  }
  expect(await offered(2025)).toEqual(['Zůstalo', expect.stringMatching(/^Prodáno \(.+\)$/)])
  expect(await offered(2026)).toEqual(['Zůstalo'])
  expect(await offered(2026, { chosen: [sold] })).toHaveLength(2)
})

test('what was done on a field stays in the books of work when that is archived', async () => {
  const field = newField('Omylem archivované')
  grow(field, 'barley', '2025-03-15', '2025-12-31')
  const machine_id = asUser(jana.userId, () => Machines.insert({ name: 'Zetor' }))
  const fuel = { consumed: 12, unit: 'l/ha' }
  const inputs = [{ input_type: 'fertilizer', input_id: 'nitrate', dose: 100, dose_unit: 'kg/ha', store_item_id: '-1' }]
  const id = work('fertilizing', { [field]: 10 }, '2025-04-20', { machine_id, fuel, inputs })
  const year = { from: new Date('2025-01-01T00:00'), to: new Date('2025-12-31T23:59') }
  const crops = async () => (await jana.call<CropsReportRow[]>('Kelmora_CropsReport', year)).map(row => row._id)
  expect(await crops()).toContain(field)
  asUser(jana.userId, () => Fields.archiveFields([field]))

  for (const book of ['GetFieldsFertilizersReport', 'GetFieldsActivitiesReport']) {
    const rows = await jana.call<FertilizerReportRow[]>(`Orvana_Reports_${book}`, { season: 2025, ...year })
    expect(rows.flatMap(row => (row.activities.some(each => each.activity_id === id) ? row.crop : []))).toEqual([
      'barley',
    ])
  }
  const { report } = await jana.call<{ report: { report: object[] } }>('Orvana_Reports_GetFuelReport', year)
  expect(report.report).toMatchObject([{ activity_id: id, fuel_consumed: 120 }])
  expect(await crops()).not.toContain(field)
})
