/*
 * Checks how long an entered crop is taken to go on when its end is open or another crop follows.
 * A table of cases enters crops and works on a field of its own, spreads manure on three days and
 * reads from the reports which crop each manure was for. Two further tests follow wheat after
 * wheat, once over a division of the field and once through the crop sequence. All the tests share
 * one farm, so they keep apart by asking for their own fields.
 */
import { afterAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import '../../activities/server/index.ts'
import '../../eagri/server/index.ts'
import '../../fields/server/index.ts'
import { dayOf } from '../../core/data/dates.ts'
import type { CropsReportRow } from '../data/cropSequence.ts'
import type { FertilizerReportRow } from '../data/fertilizerRows.ts'
import './index.ts'
import { type Crop, instant, names, testFarm } from './testFarm.ts'

const { server, jana, newField, grow, work, reap, feed, arrange } = await testFarm()
afterAll(() => server.close())

/**
 * The arguments of grow after the field, in the same order, so an entry can be spread into the
 * call. Without the second date the crop has no entered end.
 */
type Entry = [crop: Crop, from: string, to?: string, more?: object]
/**
 * Without a crop, the work says nothing of what was sown or reaped.
 */
type Done = [type: 'harvesting' | 'planting', day: string, crop?: Crop]
const wheat: Entry = ['wheat', '2024-10-01']
const barley: Entry = ['barley', '2025-03-15']
const reaped: Done = ['harvesting', '2025-07-25']
const mustard: Entry = ['mustard', '2025-08-10', '2025-10-31']

/** What the manure of spring 2025, of the autumn after it, and of spring 2026 was for, and what grew in 2026. */
type Fed = [spring: Crop, autumn: Crop | undefined, next: Crop | undefined]
// The three crops in a case stand for 10 April 2025, 10 October 2025 and 10 April 2026. A harvest
// alone leaves October to no crop, yet wheat returns in spring; a sowing on 5 October comes before
// the manure and makes October wheat as well. Mustard that ends on 31 October takes the autumn,
// and the open barley has the field again in April.
test.each<[what: string, crops: Entry[], done: Done[], fed: Fed]>([
  ['nothing written down', [wheat], [], ['wheat', undefined, 'wheat']],
  ['its harvest alone', [wheat], [reaped], ['wheat', undefined, 'wheat']],
  ['its second sowing', [wheat], [reaped, ['planting', '2025-10-05', 'wheat']], ['wheat', 'wheat', 'wheat']],
  ['both harvests', [wheat], [reaped, ['harvesting', '2026-07-20']], ['wheat', 'wheat', 'wheat']],
  ['both, and the next crop', [wheat, ['rape', '2026-08-20']], [reaped], ['wheat', 'wheat', 'wheat']],
  [
    'both years on an entry with an end',
    [['wheat', '2024-10-01', '2026-08-10']],
    [reaped, ['harvesting', '2026-07-20']],
    ['wheat', 'wheat', 'wheat'],
  ],
  [
    'maize that waited for frost',
    [['maize', '2025-04-05']],
    [['harvesting', '2026-01-10']],
    ['maize', 'maize', 'maize'],
  ],
  ['another crop in spring', [wheat, ['barley', '2026-03-15']], [reaped], ['wheat', 'barley', 'barley']],
  [
    'another that nobody has entered',
    [wheat],
    [reaped, ['planting', '2026-03-20', 'barley']],
    ['wheat', undefined, undefined],
  ],
  [
    'its harvest alone, of another',
    [wheat],
    [reaped, ['harvesting', '2026-07-20', 'barley']],
    ['wheat', undefined, undefined],
  ],
  ['a catch crop', [barley, mustard], [reaped, ['planting', '2025-08-10', 'mustard']], ['barley', 'mustard', 'barley']],
  ['clover that was sown under it', [barley, ['clover', '2025-04-01']], [reaped], ['barley', 'clover', 'clover']],
  ['an end last summer', [['wheat', '2024-10-01', '2025-07-31']], [reaped], ['wheat', undefined, undefined]],
  ['clover', [['clover', '2024-04-01']], [], ['clover', 'clover', 'clover']],
])('an entry goes on as long as nothing else grows there, in each book: %s', async (what, crops, done, fed) => {
  const field = newField(what)
  for (const crop of crops) grow(field, ...crop)
  for (const [type, day, crop] of done) {
    // A sowing names its crop as an input, a harvest in its activity data; this is why the two are
    // filled in differently below.
    const inputs =
      type === 'planting' && crop ? [{ input_type: 'crop', input_id: names[crop], store_item_id: '-1' }] : []
    work(type, { [field]: 10 }, day, {
      inputs,
      ...(type === 'harvesting' && crop && { activity_data: { crop_id: names[crop] } }),
    })
  }
  // One day for each place in the expected three, so the results can be compared by position.
  const days = ['2025-04-10', '2025-10-10', '2026-04-10']
  for (const day of days) feed({ [field]: 10 }, day, 40)
  const asked = { season: 2026, fieldIds: [field] }
  const rows = await jana.call<FertilizerReportRow[]>('Orvana_Reports_GetFieldsFertilizersReport', asked)
  // Rows are found by the day of the manure and not by their order. If a manure is in no row,
  // reading its crop throws and the case fails.
  const rowOn = (day: string) => rows.find(row => row.activities.some(({ fromDate }) => dayOf(fromDate) === day))!
  expect(days.map(day => rowOn(day).crop)).toEqual(fed)
  // A limit for nitrogen is there exactly when a crop is: manure that belongs to none has nothing
  // to be measured against.
  expect(days.map(day => !!rowOn(day).nitrogenInputLimit)).toEqual(fed.map(crop => !!crop))
  // each harvest has a limit of its own
  expect(rowOn(days[0]!)).not.toBe(rowOn(days[2]!))

  const year = { from: instant('2026-01-01T00:00'), to: instant('2026-12-31T23:59'), fieldIds: [field] }
  const sequence = await jana.call<CropsReportRow[]>('Kelmora_CropsReport', year)
  // The calendar year 2026 must give a single row, for the same crop as the manure of that spring,
  // even where that crop is unknown.
  expect(sequence.map(row => row.crop)).toEqual([fed[2]])
})

test('wheat after wheat has the works of each year, also where the field was divided between them', async () => {
  const field = newField('Pšenice po pšenici')
  grow(field, ...wheat)
  feed({ [field]: 10 }, '2025-03-10', 40)
  reap({ [field]: 10 }, '2025-07-25')
  feed({ [field]: 10 }, '2025-10-10', 40)
  // The parts make up the 10 ha of the old field, 6 and 4.
  const parts: [string, number][] = [
    ['Pšenice po pšenici I', 6],
    ['Pšenice po pšenici II', 4],
  ]
  // The division falls between the autumn manure and the one in March, so the second year has
  // works both on the old field and on its parts.
  const [larger = '', smaller = ''] = await arrange('Pšenice po pšenici', parts, '2026-02-20')
  feed({ [larger]: 6, [smaller]: 4 }, '2026-03-10', 40)
  reap({ [larger]: 6, [smaller]: 4 }, '2026-07-20')
  // Just the two new parts are asked for; the works of 2025 have to be found through the field
  // that they came from.
  const asked = { season: 2026, to: instant('2026-12-31T23:59'), fieldIds: [larger, smaller] }
  const rows = await jana.call<FertilizerReportRow[]>('Orvana_Reports_GetFieldsActivitiesReport', asked)
  const second = ['2025-10-10', '2026-03-10', '2026-07-20']
  // The first wheat stands once, for the undivided field. The second stands once for each part,
  // and the manure of October, spread before the division, is in both.
  expect(rows.map(row => row.activities.map(({ fromDate }) => dayOf(fromDate)))).toEqual([
    ['2025-03-10', '2025-07-25'],
    second,
    second,
  ])
})

test('the crop sequence tells of wheat after wheat when each was sown and harvested', async () => {
  const field = newField('Dvakrát pšenice')
  // One entry without an end covers both years; the sowings and harvests alone separate them.
  grow(field, ...wheat)
  const inputs = [{ input_type: 'crop', input_id: names.wheat, store_item_id: '-1' }]
  for (const day of ['2024-10-02', '2025-10-05']) work('planting', { [field]: 10 }, day, { inputs })
  for (const day of ['2025-07-25', '2026-07-20']) reap({ [field]: 10 }, day)
  // Asks for one calendar year and gives the days of sowing and harvest in each row.
  const told = async (year: number) => {
    const period = { from: instant(`${year}-01-01T00:00`), to: instant(`${year}-12-31T23:59`), fieldIds: [field] }
    const rows = await jana.call<CropsReportRow[]>('Kelmora_CropsReport', period)
    return rows.map(({ fromDate, harvestingFromDate }) => [dayOf(fromDate), dayOf(harvestingFromDate)])
  }
  // The sowing lies in the autumn before the year that is asked for, so a row has to reach back
  // over the start of the period. Exactly one row is expected, without the sowing of October 2025,
  // which belongs to the next harvest.
  expect(await told(2025)).toEqual([['2024-10-02', '2025-07-25']])
  expect(await told(2026)).toEqual([['2025-10-05', '2026-07-20']])
})
