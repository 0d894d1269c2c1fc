import { afterAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import type { CropThere } from '../../activities/data/questions.ts'
import '../../activities/server/index.ts'
import { daysAfter } from '../../crops/data/harvests.ts'
import '../../eagri/server/index.ts'
import '../../fields/server/index.ts'
import { dayOf } from '../../core/data/dates.ts'
import { FieldCrops } from '../../fields/data/fieldCrops.ts'
import { Fields } from '../../fields/data/fields.ts'
import { asUser } from '../../platform/server.ts'
import { StoreItems } from '../../stores/data/storeItems.ts'
import type { CropRow } from '../data/commonRows.ts'
import type { CropOfWorks } from '../data/cropsOfWorks.ts'
import type { CropsReportRow } from '../data/cropSequence.ts'
import './index.ts'
import { type Crop, instant, names, testFarm } from './testFarm.ts'

const { server, jana, newField, grow, work, reap, feed, fed, arrange } = await testFarm()
afterAll(() => server.close())

const DAY = '2025-12-25'
type Book = (CropRow & { activities: object[] })[]

/** Under which crop each book has its work of the field. */
async function inBook(method: string, ...fieldIds: string[]): Promise<string[]> {
  const rows = await jana.call<Book>(`Orvana_Reports_${method}`, { season: 2025, fieldIds })
  return rows.flatMap(({ crop, activities }) => activities.map(() => crop ?? 'none'))
}

/** What the form says that a work will stand under. */
async function inForm(field: string, at: string, activity_type = 'spraying'): Promise<string> {
  const fromDate = instant(at)
  const asked = { fieldIds: [field], fromDate, toDate: fromDate, activity_type }
  const crop = (await jana.call<Record<string, CropThere>>('Orvana_Activities_GetCropsOfFields', asked))[field]
  if (activity_type === 'harvesting') return crop?.crop_name ?? 'none'
  return (crop?.next === undefined ? crop?.crop_name : crop.next?.crop_name) ?? 'none'
}

/** The crops that pay for a work. */
async function payersOf(id: string): Promise<string[]> {
  const period = { dateFrom: instant('2024-01-01'), dateTo: instant('2025-12-31') }
  const rows = await jana.call<CropOfWorks[]>('Orvana_Reports_GetCropsOfWorks', period)
  return rows.flatMap(({ works, crop_name }) => (works.some(([each]) => each === id) ? (crop_name ?? []) : [])).sort()
}

test.each<[what: string, hour: string, harvest: string | undefined, crop: string]>([
  ['the day before the harvest', '15:00', '2025-12-26T13:00', 'wheat'],
  ['its day, at an hour before it', '07:00', `${DAY}T13:00`, 'none'],
  ['its day, at an hour after it', '15:00', `${DAY}T13:00`, 'none'],
  ['its day, as a whole', '00:00', `${DAY}T13:00`, 'none'],
  ['no harvest', '07:00', undefined, 'none'],
])('books and form agree on what is spread and sprayed: %s', async (what, hour, harvest, expected) => {
  for (const next of [undefined, 'barley'] as const) {
    const field = newField(`${what} ${next}`)
    grow(field, 'wheat', '2025-01-01', '2025-12-31')
    if (next) grow(field, 'barley', '2026-01-01', '2026-12-31')
    feed({ [field]: 10 }, `${DAY}T${hour}`, 40)
    work('spraying', { [field]: 10 }, `${DAY}T${hour}`, { inputs: [] })
    if (harvest) reap({ [field]: 10 }, harvest)
    const found = [
      ...(await inBook('GetFieldsFertilizersReport', field)),
      ...(await inBook('GetPlantsProtectionReport', field)),
      await inForm(field, `${DAY}T${hour}`),
    ]
    const crop = expected === 'none' && next ? next : expected
    expect(found).toEqual([crop, crop, crop])
  }
})

test.each<[what: string, day: string, product: string | undefined, harvested: string | undefined]>([
  ['that names the crop', '2025-08-12', 'wheat', '2025-08-12'],
  ['that names nothing', '2025-08-12', undefined, '2025-08-12'],
  ['of something else', '2025-08-12', 'Sláma', undefined],
  ['months after', '2025-11-12', 'wheat', undefined],
])('the crop sequence knows a harvest after the day on which the crop was to end: %s', async (...row) => {
  const [what, day, product, harvested] = row
  for (const next of [undefined, '2025-08-11', '2025-09-20']) {
    const field = newField(`${what} ${next}`)
    grow(field, 'wheat', '2024-09-25', '2025-08-10')
    if (next) grow(field, 'rape', next, '2026-07-31')
    reap({ [field]: 10 }, day, product)
    const rows = await jana.call<CropsReportRow[]>('Kelmora_CropsReport', { fieldIds: [field] })
    const known = rows.map(({ crop, harvestingFromDate: day }) => [crop, day && dayOf(day)])
    expect(known.sort()).toEqual([...(next ? [['rape', undefined]] : []), ['wheat', harvested]])
  }
})

type Sown = [crop: Crop, from: string, to?: string, more?: object]
test.each<[what: string, crops: Sown[], sprayed: string, harvested: string, crop: string, named?: true]>([
  ['barley', [['barley', '2025-03-20', '2025-07-31']], '2025-08-02', '2025-08-20', 'barley'],
  ['beet', [['beet', '2025-04-01', '2025-10-31']], '2025-11-02', '2025-11-12', 'beet'],
  ['maize that it names', [['maize', '2025-04-20', '2025-09-30']], '2025-10-02', '2025-11-05', 'maize', true],
  [
    'beet that was ended for wheat',
    [
      ['beet', '2025-04-01', '2025-08-31'],
      ['wheat', '2025-09-01', '2026-08-15'],
    ],
    '2025-09-10',
    '2025-10-20',
    'beet',
  ],
  [
    'beet that was ended for wheat without an end',
    [
      ['beet', '2025-04-01', '2025-08-31'],
      ['wheat', '2025-09-01'],
    ],
    '2025-09-10',
    '2025-10-20',
    'beet',
  ],
  ['maize that waited for frost', [['maize', '2025-04-20', '2025-09-30']], '2025-10-02', '2025-11-10', 'maize'],
  ['what nobody has entered', [], '2025-07-20', '2025-08-10', 'none'],
])('no book puts the late harvest of %s under what is sown after it', async (...row) => {
  const [what, crops, sprayed, harvested, crop, isNamed] = row
  const sowings = [undefined, '2025-09-01', '2025-11-20', '2026-03-10', ...(isNamed ? ['2025-10-01'] : [])]
  for (const next of sowings)
    for (const changes of [[], [[6, 4]], [[6, 4], [10]]]) {
      const name = `${what}, ${next}, ${JSON.stringify(changes)}`
      const field = newField(name)
      for (const entered of crops) grow(field, ...entered)
      if (next) grow(field, 'wheat', next, '2026-08-15')
      work('spraying', { [field]: 10 }, sprayed, { inputs: [] })
      let land = [field]
      for (const [days, sizes] of changes.entries()) {
        const parts = sizes.map((size, i): [string, number] => [`${name} ${days} ${i}`, size])
        land = await arrange(name, parts, daysAfter(harvested, days - 3))
      }
      const sizes = changes.at(-1) ?? [10]
      reap(Object.fromEntries(land.map((id, i) => [id, sizes[i]!])), harvested, isNamed && crop)
      const worked = await inBook('GetFieldsActivitiesReport', ...land)
      expect([name, worked.at(-1)]).toEqual([name, crop])
      if (crops.length) expect(new Set(await inBook('GetPlantsProtectionReport', ...land))).toEqual(new Set([crop]))
      expect([name, await inForm(land[0]!, harvested, 'harvesting')]).toEqual([name, crop])
    }
})

const wheat: Sown = ['wheat', '2024-09-25', '2025-12-31']
const rape: Sown = ['rape', '2025-08-20', '2026-07-31']
const earlyWheat: Sown = ['wheat', '2025-10-01', '2026-08-15']
const undersown: Sown[] = [
  ['barley', '2025-03-15', '2025-12-31'],
  ['clover', '2025-04-01', '2026-12-31'],
]
type Taken = [type: 'harvesting' | 'cutting' | 'arranged', day: string, ...hectares: number[]][]
const harvested: Taken[number] = ['harvesting', '2025-07-24']
test.each<[when: string, crops: Sown[], harvests: Taken, carted: string, crop: string]>([
  ['before the next crop is sown', [wheat, rape], [['harvesting', '2025-07-24']], '2025-07-26', 'wheat'],
  ['when that has been sown', [wheat, rape], [['harvesting', '2025-07-24']], '2025-08-22', 'wheat'],
  ['months later', [wheat, rape], [['harvesting', '2025-07-24']], '2025-11-10', 'rape'],
  ['where nothing follows', [wheat], [['harvesting', '2025-07-24']], '2025-07-26', 'wheat'],
  ['after a harvest that nobody has written down', [wheat, rape], [], '2025-08-22', 'wheat'],
  [
    'where only the harvest before its sowing is written down',
    [['wheat', '2024-09-25', '2025-07-31'], rape],
    [['harvesting', '2024-07-11']],
    '2025-08-03',
    'wheat',
  ],
  [
    'after an entry that had ended',
    [['barley', '2025-03-15', '2025-07-31'], rape],
    [['harvesting', '2025-08-05']],
    '2025-08-06',
    'barley',
  ],
  [
    'after maize that waited for frost',
    [['maize', '2025-04-20', '2025-09-30']],
    [['harvesting', '2025-11-05']],
    '2025-11-06',
    'maize',
  ],
  ['from clover that was undersown', undersown, [['harvesting', '2025-07-28']], '2025-07-30', 'barley'],
  [
    'from clover that has been mown since',
    undersown,
    [
      ['harvesting', '2025-07-28'],
      ['cutting', '2025-08-18'],
    ],
    '2025-08-20',
    'clover',
  ],
  ['from a field that has been divided', [wheat], [harvested, ['arranged', '2025-07-27', 6, 4]], '2025-07-28', 'wheat'],
  [
    'from one divided after the entry had ended',
    [['barley', '2025-03-15', '2025-07-25'], rape],
    [harvested, ['arranged', '2025-07-27', 6, 4]],
    '2025-08-22',
    'barley',
  ],
  [
    'from fields that have been joined',
    [wheat],
    [['arranged', '2025-06-01', 6, 4], harvested, ['arranged', '2025-07-27', 10]],
    '2025-07-28',
    'wheat',
  ],
  [
    'from clover that was divided after its cut',
    [undersown[1]!],
    [
      ['cutting', '2025-08-18'],
      ['arranged', '2025-08-19', 6, 4],
    ],
    '2025-08-20',
    'clover',
  ],
  [
    'from beet on fields that were joined between the end of its entry and its harvest',
    [['beet', '2025-04-01', '2025-09-30'], earlyWheat],
    [
      ['arranged', '2025-09-20', 6, 4],
      ['arranged', '2025-10-01', 10],
      ['harvesting', '2025-11-05'],
    ],
    '2025-11-06',
    'beet',
  ],
  ['months after the field was divided', [wheat], [harvested, ['arranged', '2025-07-27', 6, 4]], '2025-11-10', 'none'],
])('what is carted away was harvested last, in books, economics and form: %s', async (...row) => {
  const [when, crops, harvests, carted, crop] = row
  const name = `Odvoz ${when}`
  let land: Record<string, number> = { [newField(name)]: 10 }
  for (const entered of crops) grow(Object.keys(land)[0]!, ...entered)
  const activity_data = { product_name: crops[0]![0] }
  for (const [type, day, ...sizes] of harvests)
    if (type === 'arranged') {
      const listed = sizes.map((size, i): [string, number] => [`${name} ${day} ${i}`, size])
      land = Object.fromEntries((await arrange(name, listed, day)).map((id, i) => [id, sizes[i]!]))
    } else work(type, land, day, { activity_data })
  const id = work('moving', land, carted)
  const book = await jana.call<(CropRow & { activities: { activity_id: string }[] })[]>(
    'Orvana_Reports_GetFieldsActivitiesReport',
    { season: 2025, fieldIds: Object.keys(land) },
  )
  const period = { dateFrom: instant('2025-01-01'), dateTo: instant('2025-12-31') }
  const paying = await jana.call<CropOfWorks[]>('Orvana_Reports_GetCropsOfWorks', period)
  const told = book.flatMap(row => (row.activities.some(each => each.activity_id === id) ? (row.crop ?? 'none') : []))
  const payers = paying.flatMap(each => (each.works.some(([work]) => work === id) ? each.crop_name : []))
  expect({
    told: [...new Set(told)],
    paying: [...new Set(payers)],
    announced: await inForm(Object.keys(land)[0]!, carted, 'moving'),
  }).toEqual({ told: [crop], paying: crop === 'none' ? [] : [crop], announced: crop })
})

test.each<[type: string, day: string, barleyReaped: string | undefined, crop: Crop]>([
  ['cutting', '2025-06-25', undefined, 'barley'],
  ['cutting', '2025-08-10', '2025-08-20', 'clover'],
  ['mturning', '2025-08-11', '2025-08-20', 'clover'],
  ['cutting', '2025-08-25', undefined, 'clover'],
  ['harvesting', '2025-07-28', undefined, 'barley'],
  ['harvesting', '2025-08-10', '2025-07-28', 'barley'],
  ['harvesting', '2025-09-20', '2025-07-28', 'clover'],
  ['harvesting', '2025-10-15', undefined, 'clover'],
])('clover under barley that is entered until December: %s on %s', async (type, day, reaped, crop) => {
  const field = newField(`Podsev ${type} ${day}`)
  for (const entered of undersown) grow(field, ...entered)
  if (reaped) reap({ [field]: 10 }, reaped, 'barley')
  const id = work(type, { [field]: 10 }, day)
  expect({ paying: await payersOf(id), form: await inForm(field, day, type) }).toEqual({ paying: [crop], form: crop })
})

test.each<[type: string, day: string, reaped: string | undefined, crop: Crop]>([
  ['cutting', '2025-06-25', undefined, 'barley'],
  ['cutting', '2025-09-20', undefined, 'clover'],
  ['cutting', '2025-10-15', '2025-07-28', 'clover'],
])('clover under barley that is entered only from New Year: %s on %s', async (type, day, reaped, crop) => {
  const field = newField(`Podsev od ledna ${day}`)
  grow(field, 'barley', '2025-03-20', '2025-12-31')
  grow(field, 'clover', '2026-01-01', '2026-12-31')
  if (reaped) reap({ [field]: 10 }, reaped, 'barley')
  const id = work(type, { [field]: 10 }, day)
  expect({ paying: await payersOf(id), form: await inForm(field, day, type) }).toEqual({ paying: [crop], form: crop })
})

const beside: Sown[] = [
  ['rye', '2024-09-25', '2025-05-31', { covered_area: 9 }],
  ['grass', '2020-04-01', '2026-12-31', { covered_area: 1 }],
  ['maize', '2025-06-01', '2025-10-15', { covered_area: 9 }],
]
const halves: Sown[] = [
  ['wheat', '2024-10-01', '2025-07-31', { covered_area: 5 }],
  ['maize', '2025-04-20', '2025-10-10', { covered_area: 5 }],
]
/** Entered for the whole field, though it has left some of it to another crop. */
const mainCrop: Sown[] = [
  ['wheat', '2024-09-25', '2025-08-31'],
  ['maize', '2025-04-20', '2025-12-31', { covered_area: 3 }],
]
/** As the registry measures a field that was joined of six hectares and of four. */
const squeezed: Sown[] = [
  ['wheat', '2024-10-01', '2025-07-31', { covered_area: 6.4 }],
  ['soya', '2025-04-20', '2025-09-30', { covered_area: 4.25 }],
]
const strips: Sown[] = [
  ['wheat', '2024-10-01', '2025-07-31', { covered_area: 3.7 }],
  ['soya', '2025-04-20', '2025-09-30', { covered_area: 3.5 }],
  ['maize', '2025-04-20', '2025-10-10', { covered_area: 3.9 }],
]
type Done = [type: string, day: string, hectares: number, seed?: Crop]
test.each<[what: string, crops: Sown[], done: Done, paying: string[]]>([
  ['rye beside grass', beside, ['cutting', '2025-05-10', 9], ['rye']],
  ['a strip of grass beside rye', beside, ['cutting', '2025-05-10', 1], ['grass']],
  ['rye and the grass beside it', beside, ['cutting', '2025-05-10', 10], ['rye', 'grass']],
  [
    'rye with young clover',
    [['rye', '2024-09-25', '2025-05-31'], undersown[1]!],
    ['cutting', '2025-05-10', 10],
    ['rye'],
  ],
  [
    'barley over clover, beside what is to be maize',
    [
      ['barley', '2025-03-20', '2025-07-31', { covered_area: 4 }],
      ['clover', '2025-03-25', '2026-12-31', { covered_area: 4 }],
      ['maize', '2025-04-25', '2025-10-15', { covered_area: 6 }],
    ],
    ['fertilizing', '2025-04-10', 4],
    ['barley'],
  ],
  [
    'what is to be maize, beside rye on a part',
    [
      ['rye', '2024-09-25', '2025-05-10', { covered_area: 4 }],
      ['maize', '2025-05-15', '2025-10-15'],
    ],
    ['fertilizing', '2025-04-10', 6],
    ['maize'],
  ],
  ['a field beside maize on some of it', mainCrop, ['spraying', '2025-05-20', 7], ['wheat']],
  ['maize on some of a field', mainCrop, ['spraying', '2025-05-20', 3], ['maize']],
  ['all of a field with maize on some of it', mainCrop, ['fertilizing', '2025-05-20', 10], ['maize', 'wheat']],
  [
    'wheat on all but a strip of old grass',
    [mainCrop[0]!, ['grass', '2020-04-01', '2026-12-31', { covered_area: 2 }]],
    ['spraying', '2025-05-20', 10],
    ['grass', 'wheat'],
  ],
  [
    'clover beside maize on some of it',
    [
      ['clover', '2023-04-01', '2026-12-31'],
      ['maize', '2025-04-20', '2025-12-31', { covered_area: 3 }],
    ],
    ['fertilizing', '2025-05-20', 7],
    ['clover'],
  ],
  ['clover sown under barley', undersown, ['planting', '2025-04-01', 10, 'clover'], ['clover']],
  [
    'clover sown under barley and entered from the next year',
    [
      ['barley', '2025-01-01', '2025-12-31'],
      ['clover', '2026-01-01', '2026-12-31'],
    ],
    ['planting', '2025-03-20', 10, 'clover'],
    ['clover'],
  ],
  ...['2025-03-22', '2025-04-06'].map((day): [string, Sown[], Done, string[]] => [
    `clover sown under young barley on ${day} and entered after its harvest`,
    [
      ['barley', '2025-03-20', '2025-08-10'],
      ['clover', '2025-08-11', '2026-12-31'],
    ],
    ['planting', day, 10, 'clover'],
    ['clover'],
  ]),
  ['clover sown before its entry begins', undersown, ['planting', '2025-03-28', 10, 'clover'], ['clover']],
  [
    'clover with grass, sown by its parts under barley',
    [undersown[0]!, ['cloverGrass', '2025-04-01', '2026-12-31']],
    ['planting', '2025-04-02', 10, 'clover'],
    ['cloverGrass'],
  ],
  ...(['clover', 'barley'] as const).map((seed): [string, Sown[], Done, string[]] => [
    `a catch crop entered by another name than its seed, ${seed}, before barley`,
    [
      ['wheat', '2024-09-25', '2025-08-09'],
      ['rye', '2025-08-10', '2025-12-31'],
      ['barley', '2026-01-01', '2026-12-31'],
    ],
    ['planting', '2025-08-12', 10, seed],
    ['rye'],
  ]),
  ['barley sown when clover was entered', undersown, ['planting', '2025-04-01', 10, 'barley'], ['barley']],
  ['one of two halves that was sown', halves, ['planting', '2025-04-21', 5, 'maize'], ['maize']],
  ['one of two halves sown before its entry begins', halves, ['planting', '2025-04-19', 5, 'maize'], ['maize']],
  ['what was sown on more than it has', halves, ['planting', '2025-04-21', 10, 'maize'], ['maize']],
  ['wheat in a field that has become smaller', squeezed, ['spraying', '2025-05-20', 6.4], ['wheat']],
  ['soya in a field that has become smaller', squeezed, ['spraying', '2025-05-20', 4.25], ['soya']],
  ['all of a field that has become smaller', squeezed, ['spraying', '2025-05-20', 10], ['wheat', 'soya']],
  ['the last of three in a field that has become smaller', strips, ['spraying', '2025-05-20', 3.9], ['maize']],
  ['straw before rape', [['wheat', '2024-09-25', '2025-08-15'], rape], ['pressing', '2025-07-30', 10], ['wheat']],
  ['straw and nothing after it', [['wheat', '2024-09-25', '2025-08-15']], ['turning', '2025-07-30', 10], ['wheat']],
  ['straw over clover', undersown, ['pressing', '2025-07-30', 10], ['barley']],
  ['hay weeks after', undersown, ['pressing', '2025-08-27', 10], ['clover']],
])('who pays for %s', async (what, crops, [type, day, hectares, seed], paying) => {
  const field = newField(`Kdo platí: ${what}`)
  for (const sown of crops) grow(field, ...sown)
  if (crops !== beside && day > '2025-07') reap({ [field]: 10 }, '2025-07-28', crops[0]![0])
  const inputs = seed && [
    { input_type: 'crop', input_id: names[seed], dose: 20, dose_unit: 'kg/ha', store_item_id: '-1' },
  ]
  const id = work(type, { [field]: hectares }, day, inputs && { inputs })
  expect(await payersOf(id)).toEqual(paying.sort())
  if (!seed) return
  const rows = await jana.call<CropsReportRow[]>('Kelmora_CropsReport', { fieldIds: [field] })
  expect(rows.flatMap(({ crop, planting_activity_id }) => (planting_activity_id === id ? crop : []))).toEqual(paying)
})

const byYears = (former: Crop, next: Crop): Sown[] => [
  [former, '2024-01-01', '2024-12-31'],
  [next, '2025-01-01', '2025-12-31'],
]
type Sowing = [day: string, hectares: number, seed?: Crop]
test.each<[what: string, crops: Sown[], sowings: Sowing[], day: string, paying: Crop]>([
  ['wheat after maize', byYears('maize', 'wheat'), [['2024-10-01', 10, 'wheat']], '2024-10-25', 'wheat'],
  ['the maize before it', byYears('maize', 'wheat'), [['2024-10-01', 10, 'wheat']], '2024-09-25', 'maize'],
  ['what nobody has named, after beet', byYears('beet', 'wheat'), [['2024-10-01', 10]], '2024-10-25', 'wheat'],
  ['wheat after clover', byYears('clover', 'wheat'), [['2024-09-25', 10, 'wheat']], '2024-10-25', 'wheat'],
  [
    'wheat beside barley, after maize',
    [
      ['maize', '2024-01-01', '2024-12-31'],
      ['wheat', '2025-01-01', '2025-12-31', { covered_area: 6 }],
      ['barley', '2025-01-01', '2025-12-31', { covered_area: 4 }],
    ],
    [
      ['2024-10-01', 6, 'wheat'],
      ['2024-10-05', 4, 'barley'],
    ],
    '2024-10-25',
    'wheat',
  ],
  ['barley, though clover was sown under it', undersown, [['2025-04-01', 10, 'clover']], '2025-05-10', 'barley'],
  [
    'barley over clover of the next year',
    byYears('barley', 'clover'),
    [['2024-03-20', 10, 'clover']],
    '2024-05-10',
    'barley',
  ],
])(
  'once the next crop is sown, spraying is for that, harvest or not: %s',
  async (what, crops, sowings, day, paying) => {
    for (const isDivided of [false, true]) {
      const name = `Zaseto: ${what} ${isDivided}`
      const field = newField(name)
      for (const sown of crops) grow(field, ...sown)
      for (const [sownOn, hectares, seed] of sowings) {
        const input_id = seed && names[seed]
        const inputs = seed && [{ input_type: 'crop', input_id, dose: 20, dose_unit: 'kg/ha', store_item_id: '-1' }]
        work('planting', { [field]: hectares }, sownOn, inputs && { inputs })
      }
      const parts: [string, number][] = [
        [`${name} I`, 6],
        [`${name} II`, 4],
      ]
      const wasSown = sowings.every(([sownOn]) => sownOn < day)
      const [land = field] = isDivided && wasSown ? await arrange(name, parts, daysAfter(day, -5)) : []
      const announced = await inForm(land, day)
      const payers = await payersOf(work('spraying', { [land]: 6 }, day))
      expect({ isDivided, announced, payers }).toEqual({ isDivided, announced: paying, payers: [paying] })
    }
  },
)

const cardOf = (crop: Crop) =>
  asUser(jana.userId, () =>
    StoreItems.insert({ store_id: 'yard', name: crop, type: 'crop', crop_id: names[crop], unit: 't' }),
  )
test.each<[what: string, ofBarley: number, harvested: number, named: Crop | undefined, crop: Crop]>([
  ['all that it has', 4, 4, undefined, 'barley'],
  ['a little less', 4, 3.8, undefined, 'barley'],
  ['a little less, to its card', 4, 3.8, 'barley', 'barley'],
  ['one of two halves', 5, 5, 'barley', 'barley'],
  ['a first go', 4, 2, 'barley', 'barley'],
  ['as much as the other has', 4, 4, 'wheat', 'wheat'],
])('of crops side by side a harvest is that of its card, else of as many hectares: %s', async (...row) => {
  const [what, ofBarley, covered_area, named, crop] = row
  const field = newField(`Vedle sebe ${what}`)
  grow(field, 'wheat', '2024-09-25', '2025-07-31', { covered_area: 10 - ofBarley })
  grow(field, 'barley', '2025-03-01', '2025-07-31', { covered_area: ofBarley })
  const store_item_id = named && cardOf(named)
  const day = instant('2025-07-10')
  const id = work('harvesting', { [field]: covered_area }, '2025-07-10', named && { activity_data: { store_item_id } })
  const land_areas = [{ land_area_id: field, covered_area }]
  const asked = {
    fieldIds: [field],
    fromDate: day,
    toDate: day,
    activity_type: 'harvesting',
    land_areas,
    store_item_id,
  }
  const form = await jana.call<Record<string, CropThere>>('Orvana_Activities_GetCropsOfFields', asked)
  const paying = await jana.call<CropOfWorks[]>('Orvana_Reports_GetCropsOfWorks', { dateFrom: day, dateTo: day })
  expect({
    told: await inBook('GetFieldsActivitiesReport', field),
    paying: paying.flatMap(({ works, crop_name }) => (works.some(([each]) => each === id) ? crop_name : [])),
    form: form[field]?.crop_name,
  }).toEqual({ told: [crop], paying: [crop], form: crop })
})

test.each<[type: string, covered_area: number, crop: Crop]>([
  ['spraying', 4, 'barley'],
  ['spraying', 6, 'wheat'],
  ['fertilizing', 4, 'barley'],
  ['fertilizing', 3.5, 'barley'],
  ['spraying', 5.4, 'wheat'],
])('of crops side by side the form shows the one that has the hectares of the work: %s %d ha', async (...row) => {
  const [activity_type, covered_area, crop] = row
  const field = newField(`Vedle sebe ${activity_type} ${covered_area}`)
  grow(field, 'wheat', '2024-09-25', '2025-07-31', { covered_area: 6 })
  grow(field, 'barley', '2025-03-01', '2025-07-31', { covered_area: 4 })
  const day = instant('2025-04-10')
  const asked = { fieldIds: [field], fromDate: day, toDate: day, activity_type }
  const land_areas = [{ land_area_id: field, covered_area }]
  const form = await jana.call<Record<string, CropThere>>('Orvana_Activities_GetCropsOfFields', {
    ...asked,
    land_areas,
  })
  const fields = [{ fieldId: field, covered_area }]
  const [balance] = await jana.call<CropRow[]>('Orvana_Reports_GetCropsFertilizersReport', { day, fields })
  expect([form[field]?.crop_name, form[field]?.next, balance?.crop]).toEqual([crop, undefined, crop])
})

test.each<[what: string, goes: [day: string, hectares: number, product?: string][], crops: Crop[], ofBarley?: number]>([
  [
    'the barley, and a week later once more',
    [
      ['2025-04-10', 2],
      ['2025-04-11', 2],
      ['2025-04-18', 2],
      ['2025-04-19', 2],
    ],
    ['barley'],
  ],
  [
    'one go as large as what is bare beside the only crop',
    [
      ['2025-04-10', 4],
      ['2025-04-11', 2],
    ],
    ['wheat'],
    0,
  ],
  [
    'one go as large as the barley beside',
    [
      ['2025-04-10', 4],
      ['2025-04-11', 2],
    ],
    ['wheat'],
  ],
  [
    'the barley, then the wheat',
    [
      ['2025-04-10', 4],
      ['2025-04-11', 6],
    ],
    ['barley'],
  ],
  [
    'five days between, and some hours',
    [
      ['2025-04-10', 3],
      ['2025-04-15T14:00', 3],
    ],
    ['wheat'],
  ],
  [
    'two days',
    [
      ['2025-04-10', 3],
      ['2025-04-11', 3],
    ],
    ['wheat'],
  ],
  [
    'two days, each as large as the barley',
    [
      ['2025-04-10', 3],
      ['2025-04-11', 3],
    ],
    ['wheat'],
    3,
  ],
  [
    'two goes of three, though they come to what is beside',
    [
      ['2025-04-10', 2],
      ['2025-04-11', 2],
      ['2025-04-14', 2],
    ],
    ['wheat'],
  ],
  [
    'the wheat, then the barley',
    [
      ['2025-04-10', 3],
      ['2025-04-11', 3],
      ['2025-04-12', 2.5],
      ['2025-04-13', 1.5],
    ],
    ['wheat'],
  ],
  ['a go alone', [['2025-04-10', 3]], ['barley', 'wheat']],
  ['the barley but for its headlands', [['2025-04-10', 3.5]], ['barley']],
  [
    'both but for the headlands, the first go as large as the wheat may be',
    [
      ['2025-04-10', 5.2],
      ['2025-04-11', 3.8],
    ],
    ['barley', 'wheat'],
    3,
  ],
  [
    'a month between',
    [
      ['2025-04-10', 3],
      ['2025-05-10', 3],
    ],
    ['barley', 'wheat'],
  ],
  [
    'something else',
    [
      ['2025-04-10', 3],
      ['2025-04-11', 3, 'Mospilan'],
    ],
    ['barley', 'wheat'],
  ],
])('goes that come to the hectares of one crop were for that: %s', async (what, goes, crops, ofBarley = 4) => {
  const field = newField(`Nadvakrát ${what}`)
  grow(field, 'wheat', '2024-09-25', '2025-07-31', { covered_area: 6 })
  if (ofBarley) grow(field, 'barley', '2025-03-01', '2025-07-31', { covered_area: ofBarley })
  const [first] = goes.map(([day, hectares, input_name = 'Galera']) =>
    work('spraying', { [field]: hectares }, day, {
      inputs: [{ input_type: 'protection', input_name, dose: 0.3, dose_unit: 'l/ha', store_item_id: '-1' }],
    }),
  )
  expect(await payersOf(first!)).toEqual(crops)
  // also where only its day was asked for
  const day = { dateFrom: instant(`${goes[0]![0]}T00:00`), dateTo: instant(`${goes[0]![0]}T23:59`) }
  const paying = await jana.call<CropOfWorks[]>('Orvana_Reports_GetCropsOfWorks', day)
  const payers = paying.flatMap(({ works, crop_name }) => (works.some(([id]) => id === first) ? crop_name : []))
  expect(payers.sort()).toEqual(crops)
})

test.each<[type: string, day: string, hectares: number, shown: Crop, next: null | undefined, crop: string]>([
  ['spraying', '2025-07-20', 6, 'wheat', undefined, 'wheat'],
  ['spraying', '2025-07-20', 4, 'barley', null, 'none'],
  ['pressing', '2025-07-12', 4, 'barley', undefined, 'barley'],
  ['moving', '2025-07-12', 4, 'barley', undefined, 'barley'],
])('beside barley that was harvested form and books agree: %s on %s, %d ha', async (...row) => {
  const [activity_type, day, covered_area, shown, next, crop] = row
  const field = newField(`Vedle strniště ${activity_type} ${covered_area}`)
  grow(field, 'wheat', '2024-09-25', '2025-07-31', { covered_area: 6 })
  grow(field, 'barley', '2025-03-01', '2025-08-31', { covered_area: 4 })
  reap({ [field]: 4 }, '2025-07-10', 'barley')
  const [fromDate, land_areas] = [instant(day), [{ land_area_id: field, covered_area }]]
  const asked = { fieldIds: [field], fromDate, toDate: fromDate, activity_type, land_areas }
  const form = await jana.call<Record<string, CropThere>>('Orvana_Activities_GetCropsOfFields', asked)
  const id = work(activity_type, { [field]: covered_area }, day, { inputs: [] })
  expect([form[field]?.crop_name, form[field]?.next, await payersOf(id)]).toEqual([
    shown,
    next,
    crop === 'none' ? [] : [crop],
  ])
})

test.each<[type: string, day: string, hectares: number, crop: Crop]>([
  ['fertilizing', '2024-11-05', 7, 'beet'],
  ['spraying', '2025-04-06', 3, 'rye'],
  ['cutting', '2025-05-01', 3, 'rye'],
  ['pressing', '2025-05-03', 3, 'rye'],
  ['planting', '2025-05-06', 3, 'maize'],
])('each part of a field has its own crops, one after the other: %s on %s, %d ha', async (...row) => {
  const [type, day, hectares, crop] = row
  const field = newField(`Po částech ${type} ${day}`)
  grow(field, 'mustard', '2024-08-10', '2024-10-28', { covered_area: 7 })
  grow(field, 'beet', '2025-04-22', '2025-09-30', { covered_area: 7 })
  grow(field, 'rye', '2024-09-25', '2025-05-05', { covered_area: 3 })
  grow(field, 'maize', '2025-05-06', '2025-09-18', { covered_area: 3 })
  if (type !== 'cutting') work('cutting', { [field]: 3 }, '2025-05-01')
  const id = work(type, { [field]: hectares }, day)
  expect(await payersOf(id)).toEqual([crop])
})

const store_item_id = cardOf('beet')
test.each<[what: string, activity_data: object, crop: string]>([
  ['beet by its card', { store_item_id }, 'beet'],
  ['beet by its code', { crop_id: '2' }, 'beet'],
  ['beet by its name', { product_name: 'Beet' }, 'beet'],
  ['something else', { product_name: 'Kamení' }, 'wheat'],
])('what is carted from its heap in winter is what the work names: %s', async (what, activity_data, crop) => {
  const field = newField(`Hromada ${what}`)
  grow(field, 'beet', '2025-04-01', '2025-10-31')
  grow(field, 'wheat', '2025-11-01', '2026-08-15')
  reap({ [field]: 10 }, '2025-10-12')
  // of what is carted the form tells the card alone
  if ('store_item_id' in activity_data) {
    const day = instant('2025-12-10')
    const asked = { fieldIds: [field], fromDate: day, toDate: day, activity_type: 'moving', ...activity_data }
    const form = await jana.call<Record<string, CropThere>>('Orvana_Activities_GetCropsOfFields', asked)
    expect(form[field]?.crop_name).toBe(crop)
  }
  work('moving', { [field]: 10 }, '2025-12-10', { activity_data })
  expect(await inBook('GetFieldsActivitiesReport', field)).toEqual(['beet', crop])
})

test.each([
  ['Jetelotráva', '431', ['72', '359']],
  ['Obilní směska', '429', ['96', '100']],
])('a mixture is sown by its parts: %s', async (crop_name, crop_id, parts) => {
  const field = newField(crop_name)
  grow(field, 'cloverGrass', '2026-04-10', undefined, { crop_name, crop_id })
  const inputs = parts.map(input_id => ({
    input_type: 'crop',
    input_id,
    dose: 20,
    dose_unit: 'kg/ha',
    store_item_id: '-1',
  }))
  work('planting', { [field]: 10 }, '2026-04-12', { inputs })
  const rows = await jana.call<CropsReportRow[]>('Kelmora_CropsReport', { fieldIds: [field] })
  expect(rows.map(row => row.fromDate && dayOf(row.fromDate))).toEqual(['2026-04-12'])
})

type Entry = [crop: Crop, from: string, to?: string]
const openWheat: Entry = ['wheat', '2024-09-20']
test.each<[what: string, crops: Entry[], harvests: string[], years: Record<number, (string | undefined)[]>]>([
  [
    'wheat without an end, before the next crop is entered',
    [openWheat],
    ['2025-08-01'],
    { 2025: ['wheat'], 2026: ['wheat'] },
  ],
  [
    'wheat that ended as barley was sown',
    [
      ['wheat', '2024-09-20', '2026-03-14'],
      ['barley', '2026-03-15'],
    ],
    ['2025-08-01'],
    { 2025: ['wheat'], 2026: ['barley'] },
  ],
  [
    'wheat without an end, whose harvest nobody has written down',
    [openWheat, ['barley', '2026-03-15']],
    [],
    { 2025: ['wheat'], 2026: ['barley'] },
  ],
  [
    'maize of two years',
    [
      ['maize', '2024-04-20', '2026-03-14'],
      ['barley', '2026-03-15'],
    ],
    ['2024-09-25', '2025-09-25'],
    { 2024: ['maize'], 2025: ['maize'], 2026: ['barley'] },
  ],
  [
    'maize without an end, grown twice',
    [['maize', '2024-04-25']],
    ['2024-09-25', '2025-09-25'],
    { 2024: ['maize'], 2025: ['maize'], 2026: ['maize'] },
  ],
  [
    'wheat after wheat on one entry without an end',
    [['wheat', '2023-10-05']],
    ['2024-08-01', '2025-08-01'],
    { 2024: ['wheat'], 2025: ['wheat'], 2026: ['wheat'] },
  ],
  [
    'clover that stays',
    [['clover', '2024-04-10']],
    ['2025-06-01', '2025-08-01'],
    { 2024: ['clover'], 2025: ['clover'], 2026: ['clover'] },
  ],
  [
    'clover that was ploughed in spring',
    [
      ['clover', '2024-04-10', '2026-03-14'],
      ['barley', '2026-03-15'],
    ],
    ['2025-06-01', '2025-08-01'],
    { 2025: ['clover'], 2026: ['barley'] },
  ],
  [
    'clover that was mown before maize',
    [
      ['clover', '2024-04-10', '2026-05-14'],
      ['maize', '2026-05-15'],
    ],
    ['2025-06-01', '2026-05-12'],
    { 2025: ['clover'], 2026: ['clover', 'maize'] },
  ],
  [
    'clover that was ploughed for maize',
    [
      ['clover', '2024-04-10', '2026-04-19'],
      ['maize', '2026-04-20'],
    ],
    ['2025-06-01', '2025-09-10'],
    { 2025: ['clover'], 2026: ['maize'] },
  ],
  [
    'clover whose cuts nobody has written down, before rape',
    [
      ['clover', '2024-04-10', '2026-08-19'],
      ['rape', '2026-08-20'],
    ],
    [],
    { 2025: ['clover'], 2026: ['clover'] },
  ],
  [
    'mustard that froze',
    [
      ['mustard', '2025-08-20', '2026-03-14'],
      ['barley', '2026-03-15'],
    ],
    [],
    { 2026: ['barley', 'mustard'] },
  ],
])('a crop is in the sequence up to the year of its last harvest: %s', async (what, crops, harvests, years) => {
  const field = newField(what)
  for (const [crop, from, to] of crops) grow(field, crop, from, to)
  for (const day of harvests) reap({ [field]: 10 }, day)
  for (const [year, expected] of Object.entries(years)) {
    const period = { from: instant(`${year}-01-01T00:00`), to: instant(`${year}-12-31T23:59`), fieldIds: [field] }
    const rows = await jana.call<CropsReportRow[]>('Kelmora_CropsReport', period)
    expect([year, rows.map(row => row.crop).sort()]).toEqual([year, expected])
  }
})

test('maize that is sown again on its entry without an end grows there before it is harvested', async () => {
  const field = newField('Kukuřice po kukuřici')
  grow(field, 'maize', '2024-04-25')
  reap({ [field]: 10 }, '2024-09-25')
  const period = { from: instant('2025-01-01T00:00'), to: instant('2025-12-31T23:59'), fieldIds: [field] }
  const grown = async () => (await jana.call<CropsReportRow[]>('Kelmora_CropsReport', period)).map(row => row.crop)
  expect(await grown()).toEqual(['maize'])
  const seed = { input_type: 'crop', input_id: names.maize, dose: 20, dose_unit: 'kg/ha', store_item_id: '-1' }
  work('planting', { [field]: 10 }, '2025-04-20', { inputs: [seed] })
  expect(await grown()).toEqual(['maize'])
})

test.each<[what: string, end: string | undefined, harvested?: string]>([
  ['before barley is entered', undefined, '2025-08-01'],
  ['until barley was sown', '2026-03-14', '2025-08-01'],
  ['until barley was sown, without a harvest', '2026-03-14'],
])(
  'wheat of last summer is on fields that were divided in February until something else is: %s',
  async (what, valid_to, harvested) => {
    const field = newField(what)
    grow(field, 'wheat', '2024-10-05')
    if (harvested) reap({ [field]: 10 }, harvested)
    const parts = await arrange(
      what,
      [
        [`${what} I`, 6],
        [`${what} II`, 4],
      ],
      '2026-02-20',
    )
    for (const part of parts) {
      if (!valid_to) continue
      const wheat = asUser(jana.userId, () => FieldCrops.findOne({ land_area_id: part })!)
      asUser(jana.userId, () =>
        FieldCrops.update(wheat._id, { $set: { valid_to: new Date(`${valid_to}T23:59:59.999`) } }),
      )
      grow(part, 'barley', '2026-03-15')
    }
    const during = async (year: number) => {
      const period = { from: instant(`${year}-01-01T00:00`), to: instant(`${year}-12-31T23:59`) }
      const rows = await jana.call<CropsReportRow[]>('Kelmora_CropsReport', { ...period, fieldIds: [field, ...parts] })
      return rows.map(row => [row.crop, Math.round(row.coveredAreaHa!)]).sort()
    }
    expect(await during(2025)).toEqual([['wheat', 10]])
    const crop = valid_to ? 'barley' : 'wheat'
    expect(await during(2026)).toEqual([
      [crop, 4],
      [crop, 6],
    ])
  },
)

test('the sowing of winter wheat is not that of the maize before it, and grass grows on a meadow', async () => {
  const [field, meadow] = [newField('Za humny'), newField('Louka pod lesem')]
  asUser(jana.userId, () => Fields.update(meadow, { $set: { 'land_area.KULTURA': 'T' } }))
  grow(field, 'maize', '2025-01-01', '2025-12-31')
  grow(field, 'wheat', '2026-01-01')
  const seed = { input_type: 'crop', input_id: '105', dose: 180, dose_unit: 'kg/ha', store_item_id: '-1' }
  reap({ [field]: 10 }, '2025-12-20')
  work('planting', { [field]: 10 }, '2025-12-20T07:00', { inputs: [seed] })
  const during = async (year: number) => {
    const period = { from: instant(`${year}-01-01T00:00`), to: instant(`${year}-12-31T23:59`) }
    const asked = { ...period, fieldIds: [field, meadow] }
    const rows = await jana.call<CropsReportRow[]>('Kelmora_CropsReport', asked)
    return rows.map(row => [row.crop ?? row.isMeadow, row.fromDate && dayOf(row.fromDate)])
  }
  expect(await during(2025)).toEqual(
    expect.arrayContaining([
      ['maize', undefined],
      [true, undefined],
    ]),
  )
  expect(await during(2026)).toContainEqual(['wheat', '2025-12-20'])
})

test.each([
  ['ended by then', '2026-03-04'],
  ['is entered until its harvest', '2026-08-31'],
])('barley has what came since its sowing where frozen wheat %s', async (what, end) => {
  const field = newField(what)
  grow(field, 'wheat', '2025-09-20', end)
  grow(field, 'barley', dayOf(daysAfter(end, 1)), '2026-12-31')
  const seed = { input_type: 'crop', input_id: names.barley, dose: 180, dose_unit: 'kg/ha', store_item_id: '-1' }
  feed({ [field]: 10 }, '2026-02-05', 30)
  work('planting', { [field]: 10 }, '2026-03-05', { inputs: [seed] })
  feed({ [field]: 10 }, '2026-04-10', 60)
  expect(await fed([field])).toContain('barley 60')
})

test.each([
  ['has another one since the sowing was put right', ['Julie'], ['Turandot'], 'Turandot'],
  ['was entered without any', [], ['Adéla', 'Julie'], 'Adéla, Julie'],
  ['has the one that was entered where the sowing names none', ['Julie'], [], 'Julie'],
])('the crop sequence names the variety that was sown: wheat %s', async (what, entered, sown, told) => {
  const field = newField(what)
  const named = (varieties: string[]) => ({ varieties: varieties.map(variety => ({ variety, share: 50 })) })
  grow(field, 'wheat', '2025-09-20', '2026-08-31', named(entered))
  const seed = { input_type: 'crop', input_id: names.wheat, dose: 180, dose_unit: 'kg/ha', store_item_id: '-1' }
  work('planting', { [field]: 10 }, '2025-09-20', { inputs: [{ ...seed, seed: named(sown) }] })
  const [wheat] = await jana.call<CropsReportRow[]>('Kelmora_CropsReport', { fieldIds: [field] })
  expect(wheat!.variety).toBe(told)
})
