/*
 * Checks, through the server's own calls, which crop a work on a field counts for, and which
 * fields and crops the reports list for a period. A test enters crops with grow and works with
 * work or feed on fields it has made, then compares a report with short values such as "wheat
 * 100", a crop and its nitrogen. The farm is made once and nothing is cleared between tests, so
 * answers for the whole farm are narrowed to the ids of the test's own fields or works. The calls
 * run as one user, jana, and records written directly are wrapped in asUser with her id.
 */
import { afterAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import '../../activities/server/index.ts'
import '../../eagri/server/index.ts'
import { type CropsCoverages, FieldCrops } from '../../fields/data/fieldCrops.ts'
import { Fields } from '../../fields/data/fields.ts'
import { FieldsGroups } from '../../fields/data/fieldsGroups.ts'
import '../../fields/server/index.ts'
import { Machines } from '../../machines/data/machines.ts'
import { asUser } from '../../platform/server.ts'
import type { CropOfWorks } from '../data/cropsOfWorks.ts'
import type { CropsReportRow } from '../data/cropSequence.ts'
import { sownAgain } from '../data/exports/cropSequence.ts'
import type { FertilizerReportRow } from '../data/fertilizerRows.ts'
import { fieldChoice, type OfferedField } from '../data/landOffered.ts'
import './index.ts'
import { type Crop, instant, names, testFarm } from './testFarm.ts'

const { server, jana, newField, grow, work, feed, fed } = await testFarm()
afterAll(() => server.close())

/**
 * Without the second day the crop has no end. The last item holds further properties of the entry,
 * such as covered_area for a crop on only a part of the field.
 */
type Said = [crop: Crop, from: string, to?: string, more?: object]
/**
 * A bare day is a harvest of all ten hectares. The longer form names the kind of work and may give
 * fewer hectares.
 */
type Taken = string | [type: string, day: string, hectares?: number]
/**
 * The rye is entered up to the day before the maize begins, so manure of 14 May lies within the
 * dates of the rye. It can reach the maize only because the rye was mown on 10 May.
 */
const rye: Said = ['rye', '2024-09-25', '2025-05-31']
const maize: Said = ['maize', '2025-06-01', '2025-10-15']
/**
 * The two entries overlap from April to December, so their dates alone do not tell whose the
 * manure is. The harvest or the cutting has to decide.
 */
const undersown: Said[] = [
  ['barley', '2025-03-15', '2025-12-31'],
  ['clover', '2025-04-01', '2026-12-31'],
]
// Each row gives crops, harvests or other takings, works as day and nitrogen, and the expected
// sums in their order. A sum without a name, "60", belongs to no crop. For rye mown at 8:00 on 10
// May, the 60 of March stays with the rye, while the 20 spread at 14:00 that day and the 80 of 14
// May make "maize 100". Part cuts add up: 4, 3 and 3 ha on three days end the rye, as do 4.9 and
// 4.9 of 10, but 0.5 ha does not.
test.each<[what: string, crops: Said[], harvests: Taken[], works: [string, number][], expected: string[]]>([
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
    'manure between two goes of a harvest',
    [
      ['wheat', '2024-10-01', '2025-08-15'],
      ['rape', '2025-08-25', '2026-07-31'],
    ],
    ['2025-07-20', '2025-08-05'],
    [['2025-07-25', 60]],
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
    'the day of the harvest, and the day before it',
    [
      ['wheat', '2024-10-01', '2025-12-31'],
      ['barley', '2026-01-01', '2026-12-31'],
    ],
    ['2025-07-25T12:00'],
    [
      ['2025-07-24T15:00', 10],
      ['2025-07-25T06:00', 60],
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
    'autumn manure for wheat without an end, though the beet before it was lifted later',
    [
      ['beet', '2025-04-01', '2025-08-31'],
      ['wheat', '2025-09-01'],
    ],
    ['2025-10-20'],
    [
      ['2025-06-10', 100],
      ['2025-10-25', 60],
    ],
    ['beet 100', 'wheat 60'],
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
    'barley of which a part was cut green',
    [['barley', '2025-03-15', '2025-12-31']],
    [['harvesting', '2025-06-05', 2.5]],
    [['2025-06-08', 60]],
    ['barley 60'],
  ],
  [
    'clover that was undersown in barley',
    undersown,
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
  [
    'green rye that was mown for silage before maize',
    [rye, maize],
    [['cutting', '2025-05-10T08:00']],
    [
      ['2025-03-10', 60],
      ['2025-05-10T14:00', 20],
      ['2025-05-14', 80],
    ],
    ['rye 60', 'maize 100'],
  ],
  [
    'green rye that was mown over young clover',
    [rye, ['clover', '2025-04-01', '2026-12-31']],
    [['cutting', '2025-05-10']],
    [
      ['2025-03-10', 60],
      ['2025-05-14', 80],
    ],
    ['rye 60', 'clover 80'],
  ],
  [
    'green rye beside a strip of grass that was mown alone',
    [
      ['rye', '2024-09-25', '2025-05-31', { covered_area: 8 }],
      ['grass', '2020-04-01', '2026-12-31', { covered_area: 2 }],
    ],
    [['cutting', '2025-04-20', 2]],
    [['2025-04-28', 60]],
    ['rye 60', 'grass 60'],
  ],
  [
    'mustard that was grazed in autumn',
    [
      ['mustard', '2024-08-10', '2024-12-31'],
      ['maize', '2025-04-20', '2025-10-15'],
    ],
    [
      ['pasturing', '2024-10-10', 3.3],
      ['pasturing', '2024-10-20', 3.3],
      ['pasturing', '2024-10-30', 3.3],
    ],
    [
      ['2024-08-12', 20],
      ['2024-11-10', 80],
    ],
    ['mustard 20', 'maize 80'],
  ],
  [
    'green rye whose edge was mown before',
    [rye, maize],
    [
      ['cutting', '2025-04-10', 0.5],
      ['cutting', '2025-05-10'],
    ],
    [
      ['2025-04-20', 60],
      ['2025-05-14', 80],
    ],
    ['rye 60', 'maize 80'],
  ],
  [
    'green rye that two people have mown, but for the edges',
    [rye, maize],
    [
      ['cutting', '2025-05-10', 4.9],
      ['cutting', '2025-05-10', 4.9],
    ],
    [['2025-05-14', 80]],
    ['maize 80'],
  ],
  [
    'green rye that was mown in three days',
    [rye, maize],
    [
      ['cutting', '2025-05-10', 4],
      ['cutting', '2025-05-11', 3],
      ['cutting', '2025-05-12', 3],
    ],
    [['2025-05-14', 80]],
    ['maize 80'],
  ],
  [
    'barley that was mown green over clover, and its edges before',
    undersown,
    [
      ['cutting', '2025-05-05'],
      ['cutting', '2025-06-18'],
    ],
    [
      ['2025-05-20', 40],
      ['2025-06-25', 30],
    ],
    ['barley 40', 'clover 30'],
  ],
  [
    'a part where rye stands before maize, beside what is to be beet and soya',
    [
      ['rye', '2024-09-25', '2025-05-10', { covered_area: 3 }],
      ['maize', '2025-05-15', '2025-09-18', { covered_area: 3 }],
      ['beet', '2025-04-22', '2025-10-30', { covered_area: 4 }],
      ['soya', '2025-04-25', '2025-09-30', { covered_area: 3 }],
    ],
    [],
    [['2025-03-20', 60]],
    ['rye 60', 'soya 60', 'beet 60'],
  ],
  [
    'wheat whose stubble was mown',
    [
      ['wheat', '2024-10-01', '2025-12-31'],
      ['maize', '2026-04-20', '2026-10-15'],
    ],
    [['cutting', '2025-08-10']],
    [
      ['2025-03-10', 60],
      ['2025-08-05', 80],
    ],
    ['wheat 60', 'maize 80'],
  ],
  [
    'wheat whose edges were mown, though somebody has written down the whole field',
    [['wheat', '2024-10-01', '2025-07-31']],
    [['cutting', '2025-05-05']],
    [['2025-05-20', 60]],
    ['wheat 60'],
  ],
])('%s', async (what, crops, harvests, works, expected) => {
  const field = newField(what)
  for (const crop of crops) grow(field, ...crop)
  // Both forms are brought to a kind, a day and hectares. Hectares that are left out become 10,
  // the same area that is fertilised below, so a case has to name a smaller one to test a partial
  // cut.
  for (const [type, day, hectares = 10] of harvests.map((each): Exclude<Taken, string> =>
    typeof each === 'string' ? ['harvesting', each] : each,
  ))
    work(type, { [field]: hectares }, day)
  // The ids are kept because the check of costs below has to find these works again among those of
  // the whole farm.
  const fertilised = works.map(([day, nitrogen]) => feed({ [field]: 10 }, day, nitrogen))
  // The order counts here as well as the sums, since the list is compared unsorted.
  expect(await fed([field])).toEqual(expected)

  // so that what a crop got is also what it costs
  const period = { dateFrom: instant('2024-01-01'), dateTo: instant('2026-12-31') }
  // The period holds every work of the table, from 12 August 2024 to 5 November 2025, so a crop
  // that is missing from the answer is not missing because of the dates.
  const paying = await jana.call<CropOfWorks[]>('Orvana_Reports_GetCropsOfWorks', period)
  // The answer covers all fields, also those of the cases that ran before, so only crops that
  // carry a work of this case are kept.
  const payers = paying.filter(crop => crop.works.some(([id]) => fertilised.includes(id)))
  // Only names are compared, not amounts. The pattern takes the letters at the start, so "wheat
  // 100" gives "wheat" and "60" gives nothing: manure that belongs to no crop must have no payer
  // either. A crop listed twice would fail.
  expect(payers.map(crop => crop.crop_name).sort()).toEqual(
    expected.flatMap(each => /^[a-zA-Z]+/.exec(each) ?? []).sort(),
  )
})

test('a group that is changed or given up keeps the seasons that it had', async () => {
  const [first, left, joined] = ['Areál A', 'Areál B', 'Areál C'].map(name => newField(name)) as [
    string,
    string,
    string,
  ]
  // Without an _id in the second argument this makes the group; with one it changes the fields of
  // that group.
  const submit = (fieldIds: string[], more: object = {}) => {
    const land_areas = fieldIds.map(land_area_id => ({ land_area_id, covered_area: 10 }))
    return jana.call('Orvana_FieldsGroups_SubmitFieldsGroup', { name: 'Areál', land_areas, ...more })
  }
  await submit([first, left])
  const { _id } = FieldsGroups.findOne({ name: 'Areál' })!
  // The entry names the group and no field, so which fields had the crop has to be worked out from
  // the group's members.
  const entered = { land_areas_group_id: _id, crop_id: names.barley, crop_name: 'barley' }
  // The entry is inserted when this is called, and the test relies on that: 2025 is sown before
  // the group changes and 2027 after it.
  const sow = (year: number) =>
    asUser(jana.userId, () =>
      FieldCrops.insert({ ...entered, valid_from: instant(`${year}-03-01`), valid_to: instant(`${year}-12-31`) }),
    )
  sow(2025)
  // All three fields get manure in both years, also the one outside the group. A field without the
  // crop therefore shows up as "30" and not as an empty answer.
  for (const year of [2025, 2027]) feed({ [first]: 10, [left]: 10, [joined]: 10 }, `${year}-04-20`, 30)
  // Each field is asked for by itself, so the place in the result tells which field it is. Only
  // the first sum of each answer is looked at.
  const of = (year: number) =>
    Promise.all(
      [first, left, joined].map(async id => {
        const period = { from: new Date(`${year}-01-01T00:00`), to: new Date(`${year}-12-31T23:59`) }
        return (await fed([id], period))[0]
      }),
    )
  expect(await of(2025)).toEqual(['barley 30', 'barley 30', '30'])
  // The second field leaves the group and the third one joins it. The crop of 2025 was entered
  // before this and must stay on the two fields that were members then.
  await submit([first, joined], { _id })
  expect(await of(2025)).toEqual(['barley 30', 'barley 30', '30'])
  sow(2027)
  // The crop entered after the change follows the new members, so now the second field has its
  // manure under no crop.
  expect(await of(2027)).toEqual(['barley 30', '30', 'barley 30'])
  // Once the group is gone its fields can no longer be looked up from it, yet the season of 2025
  // has to read the same.
  await jana.call('Orvana_FieldsGroups_RemoveFieldsGroup', { _id })
  expect(await of(2025)).toEqual(['barley 30', 'barley 30', '30'])
})

test('a filter offers the land of the period, also what was sold in it', async () => {
  const [kept, sold] = [newField('Zůstalo', 10, '42'), newField('Prodáno', 10, '43')]
  // The field is on block 42 now and was on 41 until 10 January 2026, so its label depends on the
  // year that is asked for.
  const former_blocks = [{ ZKOD: '41', CTVEREC: '660-1120', PLATNOSTDO: '2026-01-10' }]
  asUser(jana.userId, () => {
    Fields.update(kept, { $set: { former_blocks } })
    // The land ends with the last millisecond of 31 May 2025, so it overlaps the period of 2025
    // and lies wholly before that of 2026.
    Fields.update(sold, { $set: { valid_to: new Date('2025-05-31T23:59:59.999') } })
  })
  const offered = async (year: number, more: object = {}) => {
    const period = { from: new Date(`${year}-01-01T00:00`), to: new Date(`${year}-12-31T00:00`), ...more }
    const land = await jana.call<OfferedField[]>('Orvana_Reports_GetLandOfPeriod', period)
    // Going through the two ids fixes the order and drops the fields of other tests. All matches
    // are kept, so a field that was offered twice would be noticed.
    return [kept, sold].flatMap(id => land.filter(field => field._id === id).map(field => fieldChoice(field).label))
  }
  // rows of the books begin with the block of their year
  expect(await offered(2025)).toEqual([
    'Zůstalo · 660-1120 41',
    expect.stringMatching(/^Prodáno \(.+\) · 660-1120 43$/),
  ])
  // The old block still held for the first ten days of 2026, but the year goes by the new one.
  expect(await offered(2026)).toEqual(['Zůstalo · 660-1120 42'])
  // A field that is already chosen stays on offer although it ended before the period, which makes
  // two. Null in place of a list acts like no choice at all.
  expect(await offered(2026, { chosen: [sold] })).toHaveLength(2)
  expect(await offered(2026, { chosen: null })).toHaveLength(1)
})

test('whoever applies for subsidies is told which fields had one crop after another', async () => {
  const [resown, halves] = [newField('Přeseté'), newField('Napůl')]
  grow(resown, 'wheat', '2021-09-25', '2022-04-20')
  grow(resown, 'maize', '2022-04-28', '2022-10-15')
  // Both crops have the same days and half of the field each, so they stood side by side. On the
  // other field maize begins eight days after the wheat ends, and that alone counts as sown again.
  for (const crop of ['wheat', 'barley'] as const) grow(halves, crop, '2022-03-10', '2022-08-10', { covered_area: 5 })
  const asked = { from: new Date('2022-01-01T00:00'), to: new Date('2022-12-31T23:59'), fieldIds: [resown, halves] }
  const rows = await jana.call<CropsReportRow[]>('Kelmora_CropsReport', asked)
  // Four rows, one for each crop on each field, show that the halves were in the answer and were
  // still not counted.
  expect([rows.length, sownAgain(rows)]).toEqual([4, 1])
})

test('what was done and has grown on a field stays in the books when that is archived', async () => {
  const field = newField('Omylem archivované')
  grow(field, 'barley', '2025-03-15', '2025-12-31')
  const machine_id = asUser(jana.userId, () => Machines.insert({ name: 'Zetor' }))
  // The fuel is given per hectare, so the report has to multiply it: 12 l/ha on 10 ha makes the
  // 120 expected below.
  const fuel = { consumed: 12, unit: 'l/ha' }
  const inputs = [{ input_type: 'fertilizer', input_id: 'nitrate', dose: 100, dose_unit: 'kg/ha', store_item_id: '-1' }]
  const id = work('fertilizing', { [field]: 10 }, '2025-04-20', { machine_id, fuel, inputs })
  const year = { from: new Date('2025-01-01T00:00'), to: new Date('2025-12-31T23:59') }
  const crops = async () => (await jana.call<CropsReportRow[]>('Kelmora_CropsReport', year)).map(row => row._id)
  // This field has a crop but no work, which is the one difference that decides whether it stays
  // in the books after archiving.
  const mistaken = newField('Zadané dvakrát')
  grow(mistaken, 'barley', '2025-03-15', '2025-12-31')
  // Both are listed at first, so the absence of one of them at the end can only come from the
  // archiving.
  expect(await crops()).toEqual(expect.arrayContaining([field, mistaken]))
  asUser(jana.userId, () => Fields.archiveFields([field, mistaken]))

  for (const book of ['GetFieldsFertilizersReport', 'GetFieldsActivitiesReport']) {
    const rows = await jana.call<FertilizerReportRow[]>(`Orvana_Reports_${book}`, { season: 2025, ...year })
    // Rows are picked by the id of the work and not by field. The result must hold the crop
    // exactly once, so a work listed in two rows would fail.
    expect(rows.flatMap(row => (row.activities.some(each => each.activity_id === id) ? row.crop : []))).toEqual([
      'barley',
    ])
  }
  const { report } = await jana.call<{ report: { report: object[] } }>('Orvana_Reports_GetFuelReport', year)
  // The list must have this one entry and no more, so another test of this file that records fuel
  // in 2025 would break it.
  expect(report.report).toMatchObject([{ activity_id: id, fuel_consumed: 120 }])
  expect(await crops()).toContain(field)
  expect(await crops()).not.toContain(mistaken)
})

test('a meadow that was archived in spring is in the crops of the years that it was mown, and in none since', async () => {
  const meadow = newField('Louka u potoka')
  // The grass has no end of its own, so only the archiving can take it out of the later year.
  grow(meadow, 'grass', '2023-03-15')
  work('harvesting', { [meadow]: 10 }, '2024-06-10')
  // The day is written directly because it has to lie between the harvest of June 2024 and the
  // harvest time of 2025.
  asUser(jana.userId, () => Fields.change({ _id: meadow }, { $set: { archived: new Date('2025-03-01') } }))
  const isListed = async (year: number) => {
    const asked = { from: new Date(`${year}-01-01T00:00`), to: new Date(`${year}-12-31T23:59`) }
    return (await jana.call<CropsReportRow[]>('Kelmora_CropsReport', asked)).some(row => row._id === meadow)
  }
  expect([await isListed(2024), await isListed(2025)]).toEqual([true, false])
})

// The wheat is entered until 10 August 2025 in both cases, so the end of the land decides: given
// up in March it drops out of 2025, given up in July it stays.
test.each([
  ['2025-03-31', [2024]],
  ['2025-07-31', [2024, 2025]],
])('land that was given up on %s is in the plan and the application of the years %j', async (end, expected) => {
  const field = newField(`Pacht do ${end}`)
  grow(field, 'rape', '2023-08-25', '2024-07-20')
  grow(field, 'wheat', '2024-09-25', '2025-08-10')
  asUser(jana.userId, () => Fields.update(field, { $set: { valid_to: new Date(`${end}T23:59:59.999`) } }))
  // No crop reaches into 2026, which shows that the later year is left out as well.
  const years = [2024, 2025, 2026]
  // All years are asked for at once. Promise.all keeps their order, so the answer at place i
  // belongs to the year at place i.
  const of = async (ids: (season: number) => Promise<string[]>) => {
    const found = await Promise.all(years.map(ids))
    return years.filter((_, i) => found[i]!.includes(field))
  }
  const planned = await of(async season => {
    const { crops } = await jana.call<CropsCoverages>('Orvana_FieldCrops_GetCropsCoverages', { season })
    return crops.flatMap(crop => crop.land_areas.map(({ _id }) => _id))
  })
  const applied = await of(async year => {
    const asked = { from: new Date(`${year}-01-01T00:00`), to: new Date(`${year}-12-31T23:59`) }
    return (await jana.call<CropsReportRow[]>('Kelmora_CropsReport', asked)).map(({ _id }) => _id)
  })
  // The plan is asked by season and the application by calendar days, and both have to name the
  // same years.
  expect([planned, applied]).toEqual([expected, expected])
})
