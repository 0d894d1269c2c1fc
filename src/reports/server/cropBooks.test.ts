/*
 * Asks the record books of a farm through a running test server and compares their rows with sums
 * worked out by hand. Fields, crops and works are mostly inserted straight into the collections as
 * the farm's user, and the reports are then called as a client would call them. The server starts
 * once and nothing is cleared between tests, so what one test writes is there for the next. That
 * is why tests narrow their books with fieldIds or use a year of their own. The modules imported
 * without names are there for their effects alone.
 */
import type { MultiPolygon, Polygon } from 'geojson'
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import '../../activities/server/index.ts'
import { Activities, type Activity, type ActivityDraft } from '../../activities/data/activities.ts'
import { dayOf } from '../../core/data/dates.ts'
import { CustomObjects } from '../../definitions/data/customObjects.ts'
import { EagriFertilizersNitro, EagriPlantsProtections } from '../../eagri/data/codeLists/index.ts'
import { EagriLandAreas } from '../../eagri/data/landBlocks.ts'
import '../../eagri/server/index.ts'
import { FieldCrops } from '../../fields/data/fieldCrops.ts'
import { type Field, Fields } from '../../fields/data/fields.ts'
import { FieldsGroups } from '../../fields/data/fieldsGroups.ts'
import '../../fields/server/index.ts'
import { createFieldsFromPolygons } from '../../fields/server/splitting.ts'
import { Machines } from '../../machines/data/machineRecords.ts'
import { t } from '../../platform/data.ts'
import { asUser } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import { readCsv } from '../../widgets/data/sheets.ts'
import type { CropsReportRow } from '../data/cropSequence.ts'
import { fertilizersCsv } from '../data/exports/fertilizers.ts'
import { protectionsCsv } from '../data/exports/protections.ts'
import type { FertilizerReportRow } from '../data/fertilizerRows.ts'
import type { LandActivitiesRow } from '../data/activitiesOnLand.ts'
import type { PlantProtectionRow } from '../data/protections.ts'
import './index.ts'

/**
 * Both are assigned in beforeAll, so the helpers below may use them only when called from inside a
 * test. A call at the top level of the module, or in the table of a test.each, would run before
 * there is a server or a user.
 */
let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
/**
 * Without a time zone the text is read as local midnight. The string of the day alone would be
 * read as midnight in UTC, which can fall on another local day.
 */
const date = (day: string) => new Date(`${day}T00:00:00`)
const since = date('2015-01-01')

// The contents behind the sums of the tests: 27 % nitrogen in nitrate; 30 % in the solution, whose
// litre weighs 1.3 kg; 0.5 % in manure, of which 40 % counts. So 100 l/ha of the solution are 130
// kg and 39 kg of nitrogen, and 30 t/ha of manure hold 150 kg, of which 60 count. Changing a
// number here changes the expected sums all through the tests.
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  EagriFertilizersNitro.insert({ _id: 'nitrate', NAZ: 'LAV 27', CH_N: 27, KOEFPREP: 1 })
  EagriFertilizersNitro.insert({ _id: 'solution', NAZ: 'DAM 390', CH_N: 30, KOEFPREP: 1.3 })
  EagriFertilizersNitro.insert({ _id: 'manure', NAZ: 'Hnůj skotu', CH_N: 0.5, CH_K: 0.7, NS: { KOEF: 40 } })
})
afterAll(() => server.close())

/**
 * Inserts made on the server need to know whose they are, so they run as this user. The books
 * asked by the same user later find them as the farm's own.
 */
const asJana = <R>(what: () => R): R => asUser(jana.userId, what)
const level = (VYNOSHLADINAKOD: string) => [{ VYNOSHLADINAKOD, PLATNOSTOD: '2015-01-01' }]
/**
 * What is given in `more` goes into land_area and wins over the defaults, so block('4', { KULTURA:
 * 'T' }) is the same block with another use. It can't set anything on the field itself; for that,
 * the result is spread next to other properties of the field.
 */
const block = (ZKOD: string, more: object = {}) => ({
  land_area: { ZKOD, CTVEREC: '640-1130', KULTURA: 'R', VYNOSHLADINA: level('1'), ...more },
})
/**
 * `more` comes last and may replace valid_from, as the tests of divided fields do. Otherwise the
 * field begins in 2015, and a book of an earlier year has no field of this kind on its own
 * account.
 */
const newField = (name: string, size: number, more: object = {}) =>
  asJana(() => Fields.insert({ name, size, valid_from: since, ...more }))
/**
 * Without `to` the crop gets no valid_to at all, and so has no end. As `more` stands between the
 * two dates, it could replace valid_from but not a valid_to that was given.
 */
const grow = (land_area_id: string, crop_name: string, crop_id: string, from: string, to?: string, more: object = {}) =>
  asJana(() =>
    FieldCrops.insert({
      land_area_id,
      crop_name,
      crop_id,
      valid_from: date(from),
      ...more,
      ...(to && { valid_to: date(to) }),
    }),
  )

/** Each of the fields is covered with so many hectares. */
function spread(day: string, areas: Record<string, number>, product: string, dose: number, unit: string, more = {}) {
  // One input of the fertiliser kind, for the usual case. Works without a product, or with others,
  // replace the whole list through `more`, so the product, dose and unit given to spread don't
  // matter then.
  const input = { input_type: 'fertilizer', input_id: product, dose, dose_unit: unit, store_item_id: '-1' }
  // The work lasts from 8:00 to 17:00, nine hours, which the test of shared hours counts on.
  // `more` is spread last and replaces whole properties: a land_areas in it takes the place of the
  // list made from `areas` and isn't merged with it.
  const work: ActivityDraft = {
    activity_type: 'fertilizing',
    from_date: new Date(`${day}T08:00`),
    to_date: new Date(`${day}T17:00`),
    land_areas: Object.entries(areas).map(([land_area_id, covered_area]) => ({ land_area_id, covered_area })),
    inputs: [input],
    ...more,
  }
  // The id of the new work is returned, for tests that later leave this work out or look for it in
  // a row.
  return asJana(() => Activities.insert(work))
}

/**
 * Asks for a single crop, or for a field on a day where `more` says so. The answer may be null,
 * hence the optional chaining or the assertion where a test reads from it.
 */
const balance = (fieldCropId: string, more: object = {}) =>
  jana.call<FertilizerReportRow | null>('Orvana_Reports_GetCropFertilizersReport', { fieldCropId, ...more })
/**
 * The season is the same for whatever years are asked, unless `more` replaces it; the tests choose
 * their time by `from` and `to`. Without fieldIds the book is that of all the farm's land, with
 * what earlier tests have left there.
 */
const book = (from: string, to: string, more: object = {}) =>
  jana.call<FertilizerReportRow[]>('Orvana_Reports_GetFieldsFertilizersReport', {
    season: 2026,
    from: date(from),
    to: date(to),
    ...more,
  })
/**
 * Sums of parts of hectares are seldom exact in floating point, so they are compared to within
 * half a millionth. The cast lets the matcher stand in an expected object where the types want a
 * number.
 */
const near = (value: number) => expect.closeTo(value, 6) as number

test('a winter crop takes along the manure before its sowing, and passes all on when its field is divided', async () => {
  // A closed ring of five points. The third and fourth have the northern latitude and the rest the
  // southern, so it runs along the south, up the east side, back along the north and down to where
  // it began. All of them are equally high, so their areas are nearly as their widths: here 0.002
  // to 0.003 degrees.
  const rectangle = (west: number, east: number): Polygon => ({
    type: 'Polygon',
    coordinates: [[west, east, east, west, west].map((x, i) => [x, i === 2 || i === 3 ? 49.003 : 49])],
  })
  // The size of 0 is only for a start. It is replaced once the parts are known.
  const whole = newField('Lán', 0, { ...block('1'), polygon: rectangle(15, 15.005) as Polygon | MultiPolygon })
  // the parts are measured anew, so the whole must be what they are together
  const [west, east] = [rectangle(15, 15.002), rectangle(15.002, 15.005)]
  const barley = grow(whole, 'Ječmen ozimý', '97', '2024-09-25', '2025-07-10')
  const wheat = grow(whole, 'Pšenice ozimá', '105', '2025-09-20', '2026-07-31')
  // The division has to come first, as the sizes of the parts are only known from its result.
  // Their sum is then written to the old field, so that half of `hectares` is just half of the
  // field. With a size that differed a little, 54 kg on a half would not come to 27 kg per
  // hectare.
  const sizes = asJana(() => {
    const parts = createFieldsFromPolygons(jana.userId, whole, [west, east], date('2026-06-15'))
    const size = parts.reduce((sum, part) => sum + part.size!, 0)
    Fields.update(whole, { $set: { size } })
    return parts.map((part: Field) => ({ id: part._id, size: part.size! }))
  })
  const hectares = sizes[0]!.size + sizes[1]!.size
  spread('2025-06-01', { [whole]: hectares }, 'nitrate', 500, 'kg/ha') // 135 kg, the barley's
  spread('2025-08-05', { [whole]: hectares }, 'manure', 30, 't/ha') // 60 kg that count
  spread('2026-03-10', { [whole]: hectares / 2 }, 'nitrate', 200, 'kg/ha') // 54 kg on a half
  // 100 l/ha are 130 kg of the solution, with 39 kg of nitrogen. On a half of the first part this
  // adds 19.5 to its average, but the whole 39 to limitN.
  spread('2026-06-20', { [sizes[0]!.id]: sizes[0]!.size / 2 }, 'solution', 100, 'l/ha') // 39 kg on a half

  expect(await balance(barley)).toMatchObject({ limitN: near(135), nitrogenInputLimit: 130 })
  const until = await balance(wheat)
  // The two sums differ in how they take work on a part of the field. limitN has the full dose, 60
  // + 54 = 114, while the average spreads the second dose over the whole field, 60 + 27 = 87. The
  // potassium is 0.7 % of 30 t, with nothing taken off. The barley's 135 kg of June must not
  // appear in either.
  expect(until).toMatchObject({ limitN: near(114), nutrients: { N: near(87), K: near(210) } })
  expect(until).toMatchObject({ nitrogenInputLimit: 170, nitrogenInputLimitVersion: 2016, yieldLevel: 1 })

  // the division has ended no crop in the book of the year before
  const autumn = await book('2025-01-01', '2025-12-31', { fieldIds: [whole] })
  // The field was divided in June 2026, after this book ends, so the wheat still has its row on
  // the old field. Its crop_to is the day of the harvest, not the day of the division.
  expect(autumn.map(row => dayOf(row.crop_to))).toEqual(['2025-07-10', '2026-07-31'])

  // Asked without fieldIds, and the rows must be the two parts and nothing else. A field that an
  // earlier test had left on the farm in 2026 would get a row here too, even without any work, so
  // this test has to stay the first.
  const rows = await book('2026-01-01', '2026-12-31')
  expect(rows.map(row => row.field_id).sort()).toEqual(sizes.map(part => part.id).sort())
  // The rows are looked up by field, since the order of two parts on the same land isn't what is
  // tested.
  const [first, second] = sizes.map(part => rows.find(row => row.field_id === part.id)!)
  // The first part has what the old field got, 114 and 87, and its own 39 and 19.5 on top: 153 and
  // 106.5. The second has what was passed on to it and no more.
  expect(first).toMatchObject({ limitN: near(153), nutrients: { N: near(106.5) }, nitrogenInputLimit: 170 })
  expect(second).toMatchObject({ limitN: near(114), nutrients: { N: near(87) } })
  // the work on the old field stands once in the book, shared among its parts
  const march = rows.flatMap(row => row.activities.filter(each => each.formerField === 'Lán'))
  // Months count from 0, so 2 is March: the one work appears once on each part. The August manure
  // belongs to the same wheat and is in its sums, but it was done before this book begins and
  // isn't listed.
  expect(march.map(each => each.fromDate.getMonth())).toEqual([2, 2])
  expect(march.reduce((sum, each) => sum + each.coveredAreaHa, 0)).toBeCloseTo(hectares / 2, 3)
})

test('fields that were merged bring along what each of them got', async () => {
  const at = date('2026-05-01')
  // The two old fields and the merged one hold no id of each other. What they share is the soil
  // block and the day on which the old ones end and the new one begins, and that has to be enough
  // to bring the works along.
  const old = { ...block('10'), valid_to: at, archived: at }
  const [one, other] = [newField('Horní', 4, old), newField('Dolní', 6, old)]
  for (const field of [one, other]) grow(field, 'Řepka', '260', '2025-08-20', '2026-05-01', { passed_on: true })
  const merged = newField('Celé', 10, { ...block('10'), valid_from: at })
  const rape = grow(merged, 'Řepka', '260', '2026-05-01', '2026-07-20')
  spread('2026-03-01', { [one]: 4 }, 'nitrate', 500, 'kg/ha') // 135 kg on 4 of the 10 ha
  spread('2026-03-02', { [other]: 3 }, 'nitrate', 200, 'kg/ha') // 54 kg on 3 of them
  spread('2026-05-05', { [merged]: 10 }, 'nitrate', 100, 'kg/ha') // 27 kg on all
  const row = await balance(rape)
  // Each dose counts by its share of the 10 ha: 135 × 4/10 = 54, then 54 × 3/10 = 16.2, and 27 on
  // the whole. Averaging over the old fields of 4 and 6 ha would give more than the land has had.
  expect(row).toMatchObject({ nutrients: { N: near(54 + 16.2 + 27) }, nitrogenInputLimit: 230 })
  // Works from before the merger name the field they were done on. The last was done on the merged
  // field itself, so it has no former one. The areas stay those that were worked, not scaled to
  // the new field.
  expect(row?.activities.map(each => [each.formerField, each.coveredAreaHa])).toEqual([
    ['Horní', near(4)],
    ['Dolní', near(3)],
    [undefined, near(10)],
  ])
})

test('a crop of a group has a balance on each of its fields', async () => {
  const [one, other] = [newField('U lesa', 4, block('2')), newField('U cesty', 6, block('3'))]
  const land_areas = [one, other].map((land_area_id, i) => ({ land_area_id, covered_area: [4, 6][i] }))
  const group = asJana(() => FieldsGroups.insert({ name: 'Hon', land_areas, covered_area: 10 }))
  // The crop is entered for the group and has no land_area_id of its own. A question must
  // therefore name the field together with the crop to say which balance is meant.
  const maize = asJana(() =>
    FieldCrops.insert({
      land_areas_group_id: group,
      crop_name: 'Kukuřice',
      crop_id: '433',
      valid_from: date('2026-04-20'),
      valid_to: date('2026-09-15'),
    }),
  )
  // 2 t on 10 ha are 200 kg; on the second field only 3 of 6 ha got any of the solution
  const edited = spread('2026-04-10', { [one]: 4, [other]: 6 }, 'nitrate', 2, 't')
  spread('2026-05-20', { [other]: 3 }, 'solution', 100, 'l/ha')
  const asked = { fields: [one, other].map(fieldId => ({ fieldId, fieldCropId: maize })) }
  const ask = (more: object = {}) =>
    jana.call<(FertilizerReportRow | null)[]>('Orvana_Reports_GetCropsFertilizersReport', { ...asked, ...more })
  // Both fields have 54 from the nitrate, which was given in tonnes for all ten hectares. The
  // solution adds 39 on 3 of 6 ha, so 19.5 on the second field: 73.5.
  expect((await ask()).map(row => row?.nutrients.N)).toEqual([near(54), near(73.5)])
  // Leaving out a work takes its nitrogen from both fields, as it would while somebody edits it. A
  // field left with nothing has 0 and still gets its row.
  expect((await ask({ omitActivityId: edited })).map(row => row?.nutrients.N)).toEqual([0, near(19.5)])
  // before the sowing nothing grows there, and what is spread is for the maize
  const unsown = { day: date('2026-04-10'), fields: [{ fieldId: one }, { fieldId: 'gone' }] }
  // The answers keep the order and number of the questions: an unknown field has null in its
  // place. The maize is found by the day alone, ten days before its sowing on 20 April, as this
  // question names no crop.
  expect(await ask(unsown)).toMatchObject([
    { field_crop_id: maize, crop: 'Kukuřice', nutrients: { N: near(54) } },
    null,
  ])

  const karel = await server.person('karel@statek.cz')
  // A user of another farm gets null for each field, neither an error nor any numbers, just as for
  // a field that doesn't exist.
  expect(await karel.call('Orvana_Reports_GetCropsFertilizersReport', asked)).toEqual([null, null])
})

test('a meadow is judged by the year, and by what the registry says of its land', async () => {
  const land_area_hist = [
    { VYMERA: '5.00', PLATNOSTOD: '2015-01-01', PLATNOSTDO: '2025-12-31' },
    { VYMERA: '4.00', PLATNOSTOD: '2026-01-01' },
  ]
  const meadow = block('4', { KULTURA: 'T', VYMERA: '4.00' })
  asJana(() => EagriLandAreas.insert({ ...meadow, land_area_hist }))
  // The same two periods once more, under the names that the field's own parcel uses. The block
  // had 5 ha to the end of 2025 and 4 ha since, while the field record knows only the 4.
  const PARCELAVERZE = land_area_hist.map(({ VYMERA, PLATNOSTOD, PLATNOSTDO }) => ({
    VYMERA,
    PARCELAVERZEOD: PLATNOSTOD,
    PARCELAVERZEDO: PLATNOSTDO,
  }))
  const field = newField('Louka', 4, { ...meadow, can_update: true, parcel: { PARCELAVERZE } })
  const grass = grow(field, 'Travní porost', '426', '2015-01-01')
  spread('2025-05-02', { [field]: 5 }, 'nitrate', 400, 'kg/ha') // 108 kg on all that there was
  spread('2025-12-31', { [field]: 2.5 }, 'manure', 20, 't/ha') // 40 kg on a half of it
  spread('2026-05-02', { [field]: 4 }, 'nitrate', 300, 'kg/ha') // 81 kg
  const of = async (day: string) => (await balance(grass, { day: date(day) }))!
  // The dose of 31 December still belongs to 2025, although the day asked for is in July. It was
  // on 2.5 of the 5 ha of that year, so 108 + 20 = 128. Measured by today's 4 ha it would come out
  // too high.
  expect(await of('2025-07-01')).toMatchObject({ nutrients: { N: near(128) }, nitrogenInputLimit: 160 })
  // The new year starts from nothing: 300 kg/ha on 4 of 4 ha are 81, with none of the manure
  // spread the day before New Year.
  expect(await of('2026-07-01')).toMatchObject({ nutrients: { N: near(81) }, nitrogenInputLimit: 160 })
})

test('what was spread on a meadow without a crop stands there as on grass, in the file too', async () => {
  const field = newField('Louka za vodou', 6, { land_area: { KULTURA: 'T' } })
  spread('2026-05-02', { [field]: 6 }, 'nitrate', 100, 'kg/ha')
  const rows = await book('2026-01-01', '2026-12-31', { fieldIds: [field] })
  expect(fertilizersCsv(rows)).toContain(t('reports.sequence.meadow'))
})

// In each case a field of 20 ha gets 500 kg/ha, then its size is corrected, then its works are
// saved again with the hectares of the last column. The average has to stay 135. In the fourth
// case just one of two works is corrected, 11 × 19.2/20 = 10.56, and the other keeps the 9 ha of
// before.
test.each<[what: string, size: number, goes: number[], corrected: number[]]>([
  ['done at once', 10, [20], [20]],
  ['done at once, and corrected too', 10, [20], [10]],
  ['done in two goes', 19.2, [11, 9], [11, 9]],
  ['done in two goes, of which one was corrected too', 19.2, [11, 9], [10.56, 9]],
  ['done on a field that has more', 21.5, [20], [20]],
  ['done on all that there is, which was taken for a half', 10, [10], [10]],
])('a hectare has what was spread there after its field is corrected: %s', async (what, size, goes, corrected) => {
  const name = `Opravené: ${what}`
  // The field is created, resized and worked through the server's methods here, not by inserts,
  // since the test is about what those calls do to the hectares already written down.
  await jana.call('Orvana_Fields_CreateField', { name, size: 20, valid_from: since })
  const field = Fields.findOne({ name })!._id
  grow(field, 'Pšenice ozimá', '105', '2025-09-20', '2026-07-31')
  const input = { input_type: 'fertilizer', input_id: 'nitrate', dose: 500, dose_unit: 'kg/ha', store_item_id: '-1' }
  const on = (covered_area: number) => [{ land_area_id: field, covered_area }]
  for (const [i, hectares] of goes.entries()) {
    const time = { from_date: new Date(2026, 2, 10 + i, 8), to_date: new Date(2026, 2, 10 + i, 9) }
    const work = { activity_type: 'fertilizing', ...time, land_areas: on(hectares), inputs: [input] }
    await jana.call('Kelmora_Activities_SubmitActivity', work)
  }
  await jana.call('Orvana_Fields_ResizeField', { _id: field, size })
  // Sorted by time, so that the first work meets the first number in `corrected`. The works were
  // made on successive days for this.
  const works = Activities.find({ 'land_areas.land_area_id': field }, { sort: { from_date: 1 } }).fetch()
  for (const [i, work] of works.entries()) {
    // The rest of each stored area is sent back as it was read, and only covered_area is replaced,
    // as when somebody opens a work and changes this one number.
    const land_areas = work.land_areas!.map(area => ({ ...area, covered_area: corrected[i] }))
    await jana.call('Kelmora_Activities_SubmitActivity', { ...work, land_areas })
  }
  const [row] = await book('2026-01-01', '2026-12-31', { fieldIds: [field] })
  expect(row!.averageN).toEqual(near(135))
})

// The mistyped size is once equal to the 10 ha that were worked, once more and once less. Where it
// is 10 or 8, the work would seem to cover the whole field, and the half must still be a half when
// the size is 20 again.
test.each([10, 12, 8])(
  'hectares that were mistyped for a while, as %d, leave a half of the field a half',
  async size => {
    const name = `Překlep ${size}`
    await jana.call('Orvana_Fields_CreateField', { name, size: 20, valid_from: since })
    const field = Fields.findOne({ name })!._id
    grow(field, 'Pšenice ozimá', '105', '2025-09-20', '2026-07-31')
    // The work says itself that it was 10 ha of a field of 20. This list replaces the one that
    // spread makes from the areas. A half of 135 is the 67.5 expected at the end.
    spread('2026-03-10', { [field]: 10 }, 'nitrate', 500, 'kg/ha', {
      land_areas: [{ land_area_id: field, covered_area: 10, full_area: 20 }],
    })
    for (const typed of [size, 20]) await jana.call('Orvana_Fields_ResizeField', { _id: field, size: typed })
    const [row] = await book('2026-01-01', '2026-12-31', { fieldIds: [field] })
    expect(row!.averageN).toEqual(near(67.5))
  },
)

// The doses are 74 and 37 kg/ha in 2025, which are 19.98 + 9.99 or about 30 kg, and 200 in 2026,
// which are 54. The book of half a year still tells 30: its row has the sum of the calendar year,
// though the April work is before the book begins.
test.each([
  ['a year', '2025-01-01', '2025-12-31', [30]],
  ['half a year', '2025-07-01', '2025-12-31', [30]],
  ['two years', '2025-01-01', '2026-12-31', [30, 54]],
])('nitrogen on a meadow is that of each calendar year in the book of %s, entered or not', async (...row) => {
  const [what, from, to, nitrogen] = row
  for (const [name, isEntered] of [
    [`${what} bez zápisu`, false],
    [`${what} se zápisem`, true],
  ] as const) {
    const field = newField(name, 10, block(name, { KULTURA: 'T' }))
    if (isEntered) grow(field, 'Travní porost', '426', '2015-01-01')
    for (const [day, dose] of [
      ['2025-04-05', 74],
      ['2025-10-05', 37],
      ['2026-04-05', 200],
    ] as const)
      spread(day, { [field]: 10 }, 'nitrate', dose, 'kg/ha')
    // No crop is named, only the field and a day. The same question thus works for the meadow that
    // nobody has entered as for the entered one.
    const now = { fieldId: field, day: date('2026-05-01') }
    const shown = await jana.call<FertilizerReportRow>('Orvana_Reports_GetCropFertilizersReport', now)
    expect(shown.averageN).toEqual(near(54))
    const rows = await book(from, to, { fieldIds: [field] })
    // The name is compared along with the numbers so that a failure tells which of the two meadows
    // was wrong.
    expect([name, rows.map(each => Math.round(each.averageN!))]).toEqual([name, nitrogen])
  }
})

test.each([
  ['', 'nothing'],
  ['Luh III', 'grass on a part'],
  ['Luh I + II', 'grass on what was joined'],
])('a meadow passes on what it got in a year when it is divided and joined (%s entered: %s)', async entered => {
  const at = date('2026-05-15')
  const meadow = block('Luh', { KULTURA: 'T' })
  // The joined field is made first, because the two parts that go into it need its id for
  // joined_into.
  const made = newField('Luh I + II', 5, { ...meadow, valid_from: date('2026-08-01') })
  const whole = newField('Luh', 10, { ...meadow, valid_to: at })
  // The old field is divided on 15 May into 2, 3 and 5 ha; the first two are joined again on 1
  // August. All three carry previous_field_id, and `joined` adds the end and the field that they
  // became.
  const part = { ...meadow, valid_from: at, previous_field_id: whole }
  const joined = { ...part, valid_to: date('2026-08-01'), joined_into: made }
  const [one, other, stayed] = [
    newField('Luh I', 2, joined),
    newField('Luh II', 3, joined),
    newField('Luh III', 5, part),
  ]
  for (const [name, field] of Object.entries({ 'Luh III': stayed!, 'Luh I + II': made }))
    if (name === entered) grow(field, 'Travní porost', '426', '2026-01-01', '2026-12-31')
  spread('2025-10-05', { [whole]: 10 }, 'nitrate', 100, 'kg/ha') // 27 kg of the year before
  spread('2026-04-05', { [whole]: 10 }, 'nitrate', 200, 'kg/ha') // 54 kg on all
  spread('2026-06-05', { [one!]: 2, [stayed!]: 5 }, 'nitrate', 100, 'kg/ha') // 27 kg on each
  spread('2026-09-05', { [made]: 5 }, 'nitrate', 100, 'kg/ha') // 27 kg
  const rows = await book('2026-01-01', '2026-12-31', { fieldIds: [whole, one, other, stayed, made] })
  // The 54 kg of April reach both fields in full, as they were on all the land. Those of June were
  // on 2 of the 5 joined hectares, so 27 × 2/5 = 10.8, and 54 + 10.8 + 27 = 91.8. The 27 kg of
  // 2025 are nowhere, and the fields that ended have no rows of their own.
  expect(Object.fromEntries(rows.map(row => [row.fieldName, row.averageN]))).toEqual({
    'Luh I + II': near(54 + (27 * 2) / 5 + 27),
    'Luh III': near(81),
  })
})

// In the first case the land was arable until New Year, so what it got in 2025 isn't the meadow's.
// In the second the meadow keeps the 27 kg of April, and the wheat has 27 of October with 54 of
// March. It has these 81 in the book of 2025 too, which ends before March.
test.each<[what: string, more: object, sown: string | undefined, nitrogen: Record<string, number[]>]>([
  ['is one since New Year', { former_use: 'R', KULTURAOD: '2026-01-01' }, undefined, { 2026: [54] }],
  ['is ploughed for wheat', {}, '2025-10-01', { 2025: [27, 81], 2026: [81] }],
])('a meadow that nobody has entered has what it got in its own years: it %s', async (what, more, sown, nitrogen) => {
  const field = newField(what, 10, block(what, { KULTURA: 'T', ...more }))
  if (sown) grow(field, 'Pšenice ozimá', '105', sown, '2026-07-31')
  spread('2025-04-05', { [field]: 10 }, 'nitrate', 100, 'kg/ha')
  spread('2025-10-05', { [field]: 10 }, 'nitrate', 100, 'kg/ha')
  spread('2026-03-05', { [field]: 10 }, 'nitrate', 200, 'kg/ha')
  for (const [year, rows] of Object.entries(nitrogen)) {
    const found = await book(`${year}-01-01`, `${year}-12-31`, { fieldIds: [field] })
    expect([year, found.map(row => Math.round(row.averageN!))]).toEqual([year, rows])
  }
})

// Each field gets 27 kg in April 2025, 27 in October and 54 the next March. Where the land was
// still a meadow that summer, its year has the first and the next crop the rest, 81. In the last
// case maize was harvested on it in 2025 already, so April is the maize's and no meadow is told.
// What came later has no crop, hence the key `undefined`.
test.each<[next: string, since: string, crop: [id: string, from: string, to?: string], expected: object]>([
  ['wheat that autumn', '2025-09-01', ['105', '2025-10-10', '2026-07-31'], { meadow: 27, 105: 81 }],
  ['clover that autumn', '2025-09-01', ['72', '2025-09-10'], { meadow: 27, 72: 81 }],
  ['wheat entered by the year', '2025-09-01', ['105', '2026-01-01', '2026-12-31'], { meadow: 27, 105: 81 }],
  ['barley next spring', '2025-09-01', ['96', '2026-03-20', '2026-08-05'], { meadow: 27, 96: 81 }],
  ['wheat sown before the registry knows', '2025-11-01', ['105', '2025-09-20', '2026-07-31'], { meadow: 27, 105: 81 }],
  ['maize that spring', '2025-04-10', ['433', '2025-04-25', '2025-09-25'], { 433: 27, undefined: 81 }],
])('a meadow has its own year until it is arable land, before %s', async (next, since, [crop, from, to], expected) => {
  const field = newField(next, 10, block(next, { former_use: 'T', KULTURAOD: since }))
  grow(field, crop, crop, from, to)
  for (const [day, dose] of [
    ['2025-04-05', 100],
    ['2025-10-05', 100],
    ['2026-03-05', 200],
  ] as const)
    spread(day, { [field]: 10 }, 'nitrate', dose, 'kg/ha')
  const rows = await book('2025-01-01', '2026-12-31', { fieldIds: [field] })
  expect(Object.fromEntries(rows.map(row => [row.isMeadow ? 'meadow' : row.crop, Math.round(row.averageN!)]))).toEqual(
    expected,
  )
  const period = { from: date('2025-01-01'), to: new Date('2025-12-31T23:59'), fieldIds: [field] }
  const sequence = await jana.call<CropsReportRow[]>('Kelmora_CropsReport', period)
  // The sequence of crops must agree with the book about 2025: one row, which is the meadow, or
  // the maize where that was harvested in the year. A crop that was only sown that autumn has no
  // row yet.
  expect(sequence.map(row => (row.isMeadow ? 'meadow' : row.crop))).toEqual([crop === '433' ? crop : 'meadow'])
})

test('a meadow has its own year also where wheat was sown that autumn and went on to parts of the field', async () => {
  const land = block('Dělené', { former_use: 'T', KULTURAOD: '2025-09-01' })
  const at = date('2025-10-15')
  const whole = newField('Dělené', 10, { ...land, valid_to: at })
  const part = newField('Dělené I', 10, { ...land, valid_from: at, previous_field_id: whole })
  grow(whole, 'Pšenice ozimá', '105', '2025-09-20', '2025-10-15', { passed_on: true })
  grow(part, 'Pšenice ozimá', '105', '2025-10-15', '2026-08-05')
  spread('2025-04-05', { [whole]: 10 }, 'nitrate', 100, 'kg/ha')
  spread('2025-09-25', { [whole]: 10 }, 'nitrate', 200, 'kg/ha')
  const rows = await book('2025-01-01', '2025-12-31', { fieldIds: [whole, part] })
  // The old field has the 27 kg of April for its meadow. The 54 kg of September were spread on it
  // too, but for the wheat, and move with that to the new field. No wheat is told on the old one,
  // as it was passed on before the book's end.
  expect(rows.map(row => [row.fieldName, !!row.isMeadow, Math.round(row.averageN!)])).toEqual([
    ['Dělené', true, 27],
    ['Dělené I', false, 54],
  ])
})

// The land was on block 2010 until 9 March 2026 and is on 2030 since. The block is taken on the
// day of the harvest, or on the book's last day if that is earlier. A book of 2025 stops on 31
// December and has 2010; the others reach the harvest of 31 October 2026 and have 2030.
test.each([
  ['2025-01-01', '2025-12-31', '2010'],
  ['2026-01-01', '2026-12-31', '2030'],
  ['2025-01-01', '2026-12-31', '2030'],
])('what grows over the winter stands on the last soil block of its land in the book from %s to %s', async (...row) => {
  const [from, to, code] = row
  const former = { ZKOD: '2010', CTVEREC: '640-1130', VYMERA: '10', PLATNOSTDO: '2026-03-09' }
  // for the law it is what it has become by its harvest
  const land = block('2030', { former_use: 'T', KULTURAOD: '2026-01-01' })
  const field = newField(from + to, 10, { ...land, former_blocks: [former] })
  grow(field, 'Jetel', '72', '2025-09-25', '2026-10-31')
  for (const day of ['2025-10-05', '2026-04-05']) spread(day, { [field]: 10 }, 'nitrate', 100, 'kg/ha')
  const rows = await book(from, to, { fieldIds: [field] })
  // Just the clover's rows are compared, so the meadow of before may have one beside it. The
  // clover has both doses, 27 + 27, in all three books, whichever of them lies in the book's own
  // time.
  const clover = rows.filter(({ crop }) => crop === 'Jetel')
  expect(clover).toMatchObject([{ code, averageN: near(54), nitrogenInputLimit: 40 }])
})

test('a field that was made after its land had become arable was never a meadow', async () => {
  const land = block('Nové', { former_use: 'T', KULTURAOD: '2025-09-01' })
  const field = newField('Nové', 10, { ...land, valid_from: date('2025-10-01') })
  spread('2025-10-05', { [field]: 10 }, 'nitrate', 100, 'kg/ha')
  const rows = await book('2025-01-01', '2025-12-31', { fieldIds: [field] })
  // The land was a meadow until September, but this field began in October. Its former use must
  // not make a row for a meadow that the field never had; the one work stands without it.
  expect(rows.map(row => [row.isMeadow, row.activities.length])).toEqual([[undefined, 1]])
  const period = { from: date('2025-01-01'), to: new Date('2025-12-31T23:59'), fieldIds: [field] }
  const sequence = await jana.call<CropsReportRow[]>('Kelmora_CropsReport', period)
  expect(sequence.map(row => row.isMeadow)).toEqual([undefined])
})

// Two groups each hold 5 ha of the same field, and each has its own crop there. The area alone
// can't tell which half a work was on, so the group's id in the land area decides. Both averages
// are over those 5 ha: 27 and 54, not halves of them over 10.
test('of two halves a work is on that whose group was chosen', async () => {
  const field = newField('Půlené', 10, block('Půlené'))
  const land_areas = [{ land_area_id: field, covered_area: 5 }]
  const groups = ['97', '433'].map(crop_id =>
    asJana(() => {
      const land_areas_group_id = FieldsGroups.insert({ name: crop_id, land_areas, covered_area: 5 })
      const time = { valid_from: date('2026-04-01'), valid_to: date('2026-10-10') }
      FieldCrops.insert({ land_areas_group_id, crop_id, crop_name: crop_id, ...time } as never)
      return land_areas_group_id
    }),
  )
  for (const land_areas_group_id of groups) {
    const chosen = { land_areas: [{ ...land_areas[0]!, land_areas_group_id }] }
    spread('2026-05-05', {}, 'nitrate', land_areas_group_id === groups[0] ? 100 : 200, 'kg/ha', chosen)
  }
  const rows = await book('2026-01-01', '2026-12-31', { fieldIds: [field] })
  expect(Object.fromEntries(rows.map(row => [row.crop, row.averageN]))).toEqual({ 97: near(27), 433: near(54) })
})

const ploughed = { KULTURA: 'R', KULTURAOD: '2026-01-01', former_use: 'T' }
// The two doses of 54 kg lie on either side of New Year 2025. Wheat sown in September 2024 has
// both, 108, while grass and meadow count by the year and have 54. The limits also follow the use
// of that time: 170 for the wheat, though the land is a meadow now, and 160 for the grass, though
// it is ploughed.
test.each([
  ['wheat on land that is a meadow since', { KULTURA: 'T' }, '105', { averageN: near(108), nitrogenInputLimit: 170 }],
  ['grass on what was ploughed since', ploughed, '426', { averageN: near(54), nitrogenInputLimit: 160 }],
  ['a meadow that was ploughed since', ploughed, '', { isMeadow: true, averageN: near(54), nitrogenInputLimit: 160 }],
])('a past year goes by what its land was used for then: %s', async (what, land, crop, told) => {
  const field = newField(what, 10, block(what, land))
  // An empty crop enters nothing, which leaves the third case to be recognised as a meadow from
  // the land's former use alone.
  if (crop) grow(field, crop, crop, crop === '105' ? '2024-09-25' : '2022-01-01', '2025-12-31')
  for (const day of ['2024-10-10', '2025-04-01']) spread(day, { [field]: 10 }, 'nitrate', 200, 'kg/ha')
  expect(await book('2025-01-01', '2025-12-31', { fieldIds: [field] })).toMatchObject([told])
})

test('sums stay whole whatever is shown, and nothing that was spread is left out', async () => {
  const field = newField('Paseka', 10, block('5', { district: { KUKOD: '1', KUNAZEV: 'Ámerika' } }))
  // the registry lets a crop run to New Year, and its harvest says when it was over
  grow(field, 'Cukrovka', '2', '2026-04-01', '2026-12-31')
  spread('2026-10-10', { [field]: 10 }, '', 0, 'kg', { activity_type: 'harvesting', inputs: [] })
  grow(field, 'Hořčice', '250', '2026-10-12', '2026-11-20', { fertilizer: true })
  spread('2026-03-20', { [field]: 10 }, 'nitrate', 200, 'kg/ha') // 54 kg, before the sowing
  spread('2026-05-20', { [field]: 10 }, 'nitrate', 100, 'kg/ha') // 27 kg
  spread('2026-05-21', { [field]: 0 }, 'nitrate', 900, 'kg/ha') // nobody has said where
  spread('2026-05-22', { [field]: 10 }, 'nitrate', 900, 'kg/ha', { planned: true, done: false })
  spread('2026-10-13', { [field]: 10 }, 'nitrate', 100, 'kg/ha')
  spread('2026-12-02', { [field]: 10 }, 'manure', 10, 't/ha') // no crop is known that it is for
  // Reduces each row to its sums and a short text per work: the month, and what was missing to
  // count its input. So '5 area' is a work of May whose hectares nobody has written.
  const rows = async (from: string, to: string, more?: object) =>
    (await book(from, to, { fieldIds: [field], ...more })).map(row => ({
      crop: row.crop,
      N: Math.round(row.nutrients.N),
      limitN: Math.round(row.limitN),
      shown: row.activities.map(({ fromDate, inputs }) =>
        `${fromDate.getMonth() + 1} ${inputs[0]?.missing ?? ''}`.trim(),
      ),
    }))
  const beet = { crop: 'Cukrovka', N: 81, limitN: 81 }
  // The beet has 54 + 27; the work without an area is listed but adds nothing, and the planned one
  // isn't there at all. The harvest of 10 October ends the beet, so the dose of 13 October is the
  // mustard's, where it counts in N but not in limitN. The manure of December has a row without a
  // crop, with 20 kg.
  expect(await rows('2026-01-01', '2026-12-31')).toEqual([
    { ...beet, shown: ['3', '5', '5 area'] },
    { crop: 'Hořčice', N: 27, limitN: 0, shown: ['10'] },
    { crop: undefined, N: 20, limitN: 20, shown: ['12'] },
  ])
  // A book of March alone lists the one work of that month, but its sums are still those of the
  // whole harvest, 81.
  expect(await rows('2026-03-01', '2026-03-31')).toEqual([{ ...beet, shown: ['3'] }])
  // No work was done with that machine, so nothing is listed. The row stays, because the beet's
  // harvest touches the period and its name was asked for, in small letters. Asking for a crop
  // also drops the row of the work without one.
  expect(await rows('2026-01-01', '2026-12-31', { cropNames: ['cukrovka'], machinesIds: ['another'] })).toEqual([
    { ...beet, shown: [] },
  ])
})

test('a crop without work stands where it was harvested, on the block of that day, and no other is told beside it', async () => {
  const former_blocks = [{ ...block('61').land_area, PLATNOSTDO: '2023-09-30' }]
  const field = newField('U Lomu', 10, { ...block('62'), former_blocks, valid_to: date('2025-03-01') })
  const later = newField('Lom', 10, { ...block('62'), valid_from: date('2025-03-01'), previous_field_id: field })
  grow(field, 'Hrách', '20', '2023-04-01', '2023-08-10')
  grow(field, 'Pšenice ozimá', '105', '2024-10-01', '2025-02-28', { passed_on: true })
  grow(later, 'Pšenice ozimá', '105', '2025-03-01', '2025-08-01')
  const rows = async (year: number, more = {}) =>
    (await book(`${year}-01-01`, `${year}-12-31`, { fieldIds: [field], ...more })).map(row => [row.crop, row.code])
  // The peas were harvested in August 2023 and the block changed at the end of September. The row
  // has the block of the harvest, not that of the year's last day.
  expect(await rows(2023)).toEqual([['Hrách', '61']])
  // The wheat went on to the later field in March 2025, which this book doesn't reach, so it is
  // still told on the old one. As there is a harvest to tell, no empty row without a crop joins
  // it.
  expect(await rows(2024)).toEqual([['Pšenice ozimá', '62']])
  const bare = { fieldIds: [newField('Ladem', 3, block('63'))] }
  expect(await rows(2024, bare)).toEqual([[undefined, '63']])
  // Idle land has a row of its own only in a book of everything. Once crops are asked for by name,
  // there is nothing on it that could match.
  expect(await rows(2024, { ...bare, cropNames: ['hrách'] })).toEqual([])
})

test('without a written harvest, manure of the autumn is for the next crop, once', async () => {
  const field = newField('Pod Hrází', 10, block('78'))
  grow(field, 'Pšenice ozimá', '105', '2025-09-20', '2026-12-31')
  spread('2026-03-10', { [field]: 10 }, 'nitrate', 600, 'kg/ha') // 162 kg
  spread('2026-09-15', { [field]: 10 }, 'manure', 30, 't/ha') // 60 kg
  const asked = async () => {
    const rows = await book('2026-01-01', '2027-12-31', { fieldIds: [field] })
    return rows.map(row => [row.crop, Math.round(row.nutrients.N)])
  }
  const wheat = ['Pšenice ozimá', 162]
  // The wheat is entered until New Year, but manure in September is no longer taken for it. With
  // no later crop known, it stands in a row of its own, and the wheat keeps its 162.
  expect(await asked()).toEqual([wheat, [undefined, 60]])
  const barley = grow(field, 'Ječmen jarní', '96', '2027-03-15', '2027-12-31')
  expect(await asked()).toEqual([wheat, ['Ječmen jarní', 60]])
  // Now the barley's time begins before the manure and overlaps the rest of the wheat's. The 60 kg
  // must still be told once, with the barley and not with both.
  asJana(() => FieldCrops.update(barley, { $set: { valid_from: date('2026-09-10') } }))
  expect(await asked()).toEqual([wheat, ['Ječmen jarní', 60]])
})

test('a field that was divided after the harvest begins with its next crop', async () => {
  const at = date('2026-10-01')
  const whole = newField('Za mlýnem', 10, { ...block('80'), valid_to: at })
  // the registry lets it run to New Year, so it passes to the part with the rest of its time
  grow(whole, 'Ječmen jarní', '96', '2026-03-15', '2026-10-01', { passed_on: true })
  const part = newField('Za mlýnem I', 10, { ...block('80'), valid_from: at, previous_field_id: whole })
  grow(part, 'Ječmen jarní', '96', '2026-10-01', '2026-12-31')
  grow(part, 'Kukuřice', '433', '2027-04-20', '2027-09-15')
  spread('2026-04-10', { [whole]: 10 }, 'nitrate', 200, 'kg/ha') // 54 kg
  spread('2026-10-20', { [part]: 10 }, 'manure', 30, 't/ha') // 60 kg
  const asked = async () => {
    const rows = await book('2026-01-01', '2026-12-31', { fieldIds: [whole, part] })
    return rows.map(row => [row.crop, Math.round(row.nutrients.N)])
  }
  // The maize is sown in April 2027, after the book's end, and has a row all the same, because
  // manure was spread for it in October 2026. The barley entered on the new part is only the rest
  // of a harvest that is over, and gets no second row.
  const expected = [
    ['Ječmen jarní', 54],
    ['Kukuřice', 60],
  ]
  expect(await asked()).toEqual(expected)
  // A written harvest must change nothing: the division in October is after the harvest whether
  // that is written down or has to be concluded.
  spread('2026-07-25', { [whole]: 10 }, '', 0, 'kg', { activity_type: 'harvesting', inputs: [] })
  expect(await asked()).toEqual(expected)
})

test('work written down on a field that was divided from a past day stands once in the book', async () => {
  const at = date('2026-04-01')
  const whole = newField('U Boží muky', 25, { ...block('79'), valid_to: at })
  grow(whole, 'Pšenice ozimá', '105', '2025-09-20', '2026-04-01', { passed_on: true })
  const [large, small] = [15, 10].map(size =>
    newField(`Díl ${size}`, size, { ...block('79'), valid_from: at, previous_field_id: whole }),
  ) as [string, string]
  const largeCrop = grow(large, 'Pšenice ozimá', '105', '2026-04-01', '2026-07-31')
  const smallCrop = grow(small, 'Pšenice ozimá', '105', '2026-04-01', '2026-07-31')
  // The work is dated 20 April but names the field that ended on the first. Its 25 ha are to be
  // shared among the parts, 15 and 10, and the old field is to have no row.
  spread('2026-04-20', { [whole]: 25 }, 'nitrate', 200, 'kg/ha')
  const asked = async () => {
    const rows = await book('2026-01-01', '2026-12-31', { fieldIds: [whole, large, small] })
    return rows.flatMap(row => row.activities.map(each => [row.field_id, row.crop, Math.round(each.coveredAreaHa)]))
  }
  const onLarge = [large, 'Pšenice ozimá', 15]
  expect(await asked()).toEqual([onLarge, [small, 'Pšenice ozimá', 10]])
  // where nothing of it grows on, its share stays with the old field
  asJana(() => FieldCrops.update(smallCrop, { $set: { archived: new Date() } }))
  expect(await asked()).toEqual([[whole, undefined, 10], onLarge])
  asJana(() => FieldCrops.update(largeCrop, { $set: { archived: new Date() } }))
  // With both crops gone no part has anything for the work to belong to, so all 25 ha are back on
  // the old field. The crop is left out of the comparison.
  expect((await asked()).map(([id, , hectares]) => [id, hectares])).toEqual([[whole, 25]])
})

test('what was sprayed is written down with its substances, also once the register has lost it', async () => {
  const [field, other] = [newField('Záhumenek', 3, block('6')), newField('Hony', 1, block('7'))]
  grow(field, 'Ječmen jarní', '96', '2026-03-15', '2026-07-20')
  // The register has two decisions on the product, each with its substance. The row must name the
  // one of the last, 'glyfosát', and its two organisms.
  EagriPlantsProtections.insert({
    _id: 'herbicide',
    OJP: 'Travin',
    ROZHODNUTI: [
      { UL: { NAZEV: 'stará látka' } },
      { UL: { NAZEV: 'glyfosát', MNOZSTVI: '360', MJ: 'g/l' }, POUZITI: [{ SO: 'pýr' }, { SO: 'bodlák' }] },
    ],
  })
  // An input of a product, whose store card can be replaced through `more`. Cards matter below,
  // because the same product taken from two of them is still one product.
  const product = (input_id: string, dose: number, dose_unit: string, more: object = {}) => ({
    input_type: 'protection',
    input_id,
    dose,
    dose_unit,
    store_item_id: '-1',
    ...more,
  })
  // 2 l on 4 ha of stubble, long before the barley is sown
  spread('2025-09-10', { [field]: 3, [other]: 1 }, '', 0, 'l', {
    activity_type: 'spraying',
    inputs: [
      product('herbicide', 2, 'l', { protection: { reason: 'výdrol', is_efficient: false } }),
      product('lost', 0.1, 'l/ha', { input_name: 'Smáčedlo' }),
      product('herbicide', 1, 'l/ha', { protection: { reason: 'pýr, bodlák', targetOrganism: 'bodlák' } }),
      product('herbicide', 1, 'l/ha'),
    ],
  })
  // The two doses are added up to 0.3 as one input, so the work is a 'tank' and no 'tank-mix'. The
  // match below is exact, while 0.1 + 0.2 in floating point is a little more than 0.3, so the sum
  // has to come rounded.
  const fromCards = [0.1, 0.2].map(dose => product('herbicide', dose, 'l/ha', { store_item_id: `card ${dose}` }))
  spread('2025-09-11', { [field]: 3 }, '', 0, 'l', { activity_type: 'spraying', inputs: fromCards })
  // Two more cards of the product without a dose. They become one input that lacks its dose, next
  // to the 0.3 and not added to it, which would hide that something is unknown.
  const unknown = [1, 2].map(card => ({ ...product('herbicide', 0, 'l/ha', { store_item_id: `${card}` }), dose: null }))
  spread('2025-09-12', { [field]: 3 }, '', 0, 'l', { activity_type: 'spraying', inputs: [...fromCards, ...unknown] })
  const asked = { season: 2025, from: date('2025-09-01'), to: date('2025-09-30'), fieldIds: [field], machineId: '-1' }
  const rows = await jana.call<PlantProtectionRow[]>('Orvana_Reports_GetPlantsProtectionReport', asked)
  // The organisms come from the most precise that was said: the one that was chosen, else the
  // reason, else all that the register has for the product. The lost product isn't in the
  // register, so it keeps the name written in the work and has null for its substances.
  expect(rows).toMatchObject([
    {
      crop: 'Ječmen jarní',
      activities: [
        {
          coveredAreaHa: 3,
          applicationType: 'tank-mix',
          inputs: [
            {
              name: 'Travin',
              dose: 0.5,
              doseUnit: 'l/ha',
              reason: 'výdrol',
              purposes: ['výdrol'],
              isEfficient: false,
              targetOrganism: 'pýr, bodlák',
              activeSubs: [{ name: 'glyfosát', dose: '360', unit: 'g/l' }],
            },
            { name: 'Smáčedlo', dose: 0.1, doseUnit: 'l/ha', purposes: [], activeSubs: null },
            { purposes: ['bodlák'] },
            { purposes: ['pýr', 'bodlák'] },
          ],
        },
        { applicationType: 'tank', inputs: [{ name: 'Travin', dose: 0.3 }] },
        { inputs: [{ dose: 0.3 }, { name: 'Travin', lacksDose: true }] },
      ],
    },
  ])
  expect(protectionsCsv(rows)).toContain('"Travin";;;"glyfosát')
})

test('the hours of a work are shared out among its fields', async () => {
  const [large, small] = [newField('Velká', 6, block('8')), newField('Malá', 3, block('9'))]
  // The two fields are worked 6 to 3, so nine hours, or 540 minutes, are 360 on the large one and
  // 180 on the small one.
  const at = (day: string, type: string, more: object = {}) =>
    spread(day, { [large]: 6, [small]: 3 }, '', 0, 'kg', { activity_type: type, inputs: [], ...more })
  at('2026-08-10', 'tilling', { activity_data: { tilling_type: 2 } }) // nine hours
  at('2026-08-11', 'scout_undecided')
  at('2026-08-12', 'pasturing')
  const ask = async (more: object = {}) => {
    const asked = { season: 2026, fieldIds: [large, small], ...more }
    const rows = await jana.call<LandActivitiesRow[]>('Orvana_Reports_GetFieldsActivitiesReport', asked)
    return rows.map(row => row.activities.map(each => [each.activity_type, each.fieldDuration]))
  }
  const grazed = [
    ['pasturing', 360],
    ['pasturing', 180],
  ]
  // The undecided scouting of 11 August is in neither row, while tilling and pasturing are, by
  // date.
  expect(await ask()).toEqual([
    [['tilling', 360], grazed[0]],
    [['tilling', 180], grazed[1]],
  ])
  // The group and the types contradict each other, and the group decides: the grazing is told and
  // the tilling isn't.
  expect(await ask({ activityGroup: 'activity.filter.group.animals', activityTypes: ['tilling'] })).toEqual(
    grazed.map(each => [each]),
  )
})

test('sums hold the work of all colleagues, which is listed only for those who may see it', async () => {
  const { companyId } = await jana.call<{ companyId: string }>('Orvana_User_Me')
  // The colleagues are put into the company of the first user, with roles there. They read the
  // same fields and differ only in which works they may see.
  const colleague = (name: string, ...roles: string[]) =>
    server.person(`${name}@farma.cz`, { companyId, roles: { [companyId]: ['companyUser', ...roles] } })
  const storekeeper = await colleague('skladnik', 'stores.view')
  const driver = await colleague('ridic', 'activities.view', 'activities.owner.view', 'evidences.view')
  const field = newField('Za sýpkou', 10, block('77'))
  const wheat = grow(field, 'Pšenice ozimá', '105', '2025-09-20', '2026-07-31')
  spread('2026-03-10', { [field]: 10 }, 'nitrate', 100, 'kg/ha')
  const his = spread('2026-04-10', { [field]: 10 }, 'nitrate', 100, 'kg/ha', { driver_id: driver.userId })

  const of = (row: FertilizerReportRow) => [Math.round(row.nutrients.N), row.activities.map(each => each.activity_id)]
  const told = async (who: Client) => {
    const asked = { fields: [{ fieldId: field, fieldCropId: wheat }], day: date('2026-05-01') }
    const [row] = await who.call<FertilizerReportRow[]>('Orvana_Reports_GetCropsFertilizersReport', asked)
    return of(row!)
  }
  // Both doses of 27 kg are in the sum for everyone. The storekeeper may see no works and gets an
  // empty list; the driver gets the one he drove. A sum of the visible works alone would give him
  // 27 and a wrong idea of what the wheat may still get.
  expect(await told(storekeeper)).toEqual([54, []])
  expect(await told(driver)).toEqual([54, [his]])
  expect((await told(jana))[1]).toHaveLength(2)
  const asked = { season: 2026, from: date('2026-01-01'), to: date('2026-12-31'), fieldIds: [field] }
  const rows = await driver.call<FertilizerReportRow[]>('Orvana_Reports_GetFieldsFertilizersReport', asked)
  expect(rows.map(of)).toEqual([[54, [his]]])
})

test('the sequence of crops has each harvest once, with a sowing that the whole field had', async () => {
  const whole = newField('Díly', 10, { ...block('90'), valid_to: date('2026-05-01') })
  grow(whole, 'Ječmen jarní', '96', '2025-03-10', '2025-07-30', { varieties: [{ variety: 'Bojos', share: 100 }] })
  grow(whole, 'Pšenice ozimá', '105', '2025-09-20', '2026-05-01', { passed_on: true })
  const parts = ['Díly I', 'Díly II'].map(name =>
    newField(name, 5, { ...block('90'), valid_from: date('2026-05-01'), previous_field_id: whole }),
  )
  for (const part of parts) grow(part, 'Pšenice ozimá', '105', '2026-05-01', '2026-12-31')
  const bare = newField('Úhor', 2, { land_area: { ZKOD: '91', CTVEREC: '640-1130', VYMERA: '2.5' } })
  const group = newField('Ve skupině', 3, block('92'))
  const land_areas = [{ land_area_id: group, covered_area: 3 }]
  const land_areas_group_id = asJana(() => FieldsGroups.insert({ name: 'Hon II', land_areas, covered_area: 3 }))
  asJana(() =>
    FieldCrops.insert({ land_areas_group_id, crop_name: 'Hrách', crop_id: '6', valid_from: date('2026-03-15') }),
  )
  // Writes a work without products. Each field gets 1 ha, whatever its size, as these tests look
  // at which work belongs to which crop and not at how much was covered.
  const did = (day: string, activity_type: string, fields: string[], more: object = {}) => {
    const areas = Object.fromEntries(fields.map(id => [id, 1]))
    return spread(day, areas, '', 0, 'kg', { activity_type, inputs: [], ...more })
  }
  // An archived sowing a day before the real one. The rows must name the second, so this one has
  // to be passed over.
  did('2025-09-25', 'planting', [whole], { archived: new Date() })
  const sowing = did('2025-09-26', 'planting', [whole])
  const harvest = did('2026-07-20', 'harvesting', [parts[0]!])
  // Sown after the harvest, for a crop of the next year. It must not be taken for the sowing of
  // the wheat that stands in the book of 2026.
  did('2026-09-20', 'planting', parts)

  const fieldIds = [whole, ...parts, bare, group]
  const of = async (year: number, more: object = {}) => {
    const asked = { from: date(`${year}-01-01`), to: new Date(`${year}-12-31T23:59:59.999`), fieldIds, ...more }
    return jana.call<CropsReportRow[]>('Kelmora_CropsReport', asked)
  }
  const inShort = (rows: CropsReportRow[]) =>
    rows.map(row => [row.fieldName, row.crop, row.coveredAreaHa, row.planting_activity_id, row.harvesting_activity_id])
  // Both parts have the sowing that was done on the field before its division. The harvest was on
  // the first part alone, so the second has none. The idle field and the crop of a group have one
  // row each.
  expect(inShort(await of(2026))).toEqual([
    ['Díly I', 'Pšenice ozimá', 5, sowing, harvest],
    ['Díly II', 'Pšenice ozimá', 5, sowing, undefined],
    ['Úhor', undefined, 2, undefined, undefined],
    ['Ve skupině', 'Hrách', 3, undefined, undefined],
  ])
  // The size of the field, 2 ha, and that of its land in the registry, 2.5, are told apart.
  expect((await of(2026))[2]).toMatchObject({ landAreaHa: 2.5 })
  // wheat sown in autumn belongs to the next year's harvest
  expect((await of(2025)).map(row => [row.crop, row.variety])).toContainEqual(['Ječmen jarní', 'Bojos'])
  expect((await of(2025)).map(row => row.crop)).not.toContain('Pšenice ozimá')
  // Just one of the four rows has a harvest written down, on 20 July, and just one is left when
  // harvests since 1 July are asked for.
  expect(inShort(await of(2026, { dateHarvestingFrom: date('2026-07-01') }))).toHaveLength(1)
  expect(await of(2026, { customer: 'Jiný uživatel' })).toEqual([])
  expect(await jana.call('Kelmora_CropsReport_Csv', { season: 2026 })).toMatch(/^[0-9ab]{40}$/)
})

test('works on objects are found by their objects, kinds and products', async () => {
  const on = (id: string) => ({ custom_objects: [{ custom_object_id: id, name: id }] })
  const heap = spread('2026-02-01', {}, 'manure', 10, 't', on('heap'))
  const stack = spread('2026-02-02', {}, '', 0, 't', { activity_type: 'turning', inputs: [], ...on('stack') })
  spread('2026-02-03', {}, '', 0, 't', { custom_objects: [] })
  // The same object, but archived, only planned or not confirmed yet: none of the three may be
  // found, although each names the heap.
  for (const undone of [{ archived: new Date() }, { planned: true, done: false }, { is_not_confirmed: true }])
    spread('2026-02-04', {}, '', 0, 't', { ...on('heap'), ...undone })
  const found = async (asked: object) => {
    const works = await jana.call<{ _id: string }[]>('Orvana_Reports_GetCustomObjectsActivitiesReport', asked)
    return works.map(work => work._id)
  }
  // Asked without any filter, so works on objects that an earlier test had written could turn up
  // as well. The tests below that write such works therefore come later. The work with an empty
  // list of objects is left out.
  expect(await found({})).toEqual([heap, stack])
  expect(await found({ from: date('2026-02-02'), to: date('2026-02-03') })).toEqual([stack])
  expect(await found({ customObjects: ['heap'] })).toEqual([heap])
  expect(await found({ activityType: ['turning'] })).toEqual([stack])
  expect(await found({ inputItems: [{ _id: 'manure' }] })).toEqual([heap])
})

// The farm's own book leaves out land marked as a customer's, so it is empty. openedBook then asks
// again for customers' land and sets isForCustomers if there is work on it. No other test may
// write works in 2018, or the first answer would not be empty. No spraying was done, so the third
// book has no such flag.
test.each([
  ['FieldsFertilizers', 'nitrate'],
  ['FieldsActivities', 'nitrate'],
  ['PlantsProtection', undefined],
])('the empty book %s tells when its works were done for customers alone', async (name, product) => {
  const neighbour = newField('Sousedovo', 5, { land_area: { ZKOD: '77', customer: 1 } })
  if (product) spread('2018-04-01', { [neighbour]: 5 }, product, 100, 'kg/ha')
  const asked = { season: 2018, from: date('2018-01-01'), to: date('2018-12-31') }
  expect(await jana.call(`Orvana_Reports_Get${name}Overview`, asked)).toEqual({
    answer: [],
    ...(product && { isForCustomers: true }),
  })
})

test('of a work on own land and a customer’s, the books of that customer have his', async () => {
  const UZIVATEL = { OBCHODNIJMENO: 'Karel Beneš' }
  const theirs = newField('Benešovo', 5, { land_area: { ZKOD: '79', customer: 1, UZIVATEL } })
  const own = newField('Naše', 3, { land_area: { ZKOD: '80' } })
  spread('2017-04-01', { [theirs]: 5, [own]: 3 }, 'nitrate', 100, 'kg/ha')
  const asked = { season: 2017, from: date('2017-01-01'), to: date('2017-12-31') }
  for (const book of ['FieldsFertilizers', 'FieldsActivities']) {
    const worked = async (customer: string) => {
      const rows = await jana.call<FertilizerReportRow[]>(`Orvana_Reports_Get${book}Report`, { ...asked, customer })
      // Keeps the names of the fields that have works listed, as flatMap drops the empty arrays of
      // the others.
      return rows.flatMap(({ fieldName, activities }) => (activities.length ? fieldName : []))
    }
    // One work covers both fields, and each book must have its own side of it. Asking for a
    // customer by name opens land that the farm's own book leaves out, and the other question
    // gives the farm's field alone.
    expect([await worked('Karel Beneš'), await worked('-1')]).toEqual([['Benešovo'], ['Naše']])
  }
})

test('of a work in two cadastral areas the book of one has the land there alone', async () => {
  const inArea = (KUKOD: string) =>
    newField(KUKOD, 5, { land_area: { ZKOD: KUKOD, district: { KUKOD, KUNAZEV: KUKOD } } })
  const [lhota, ujezd] = [inArea('Lhota'), inArea('Újezd')]
  spread('2014-04-02', { [lhota]: 5, [ujezd]: 5 }, 'nitrate', 100, 'kg/ha')
  const asked = (districts: string[]) => book('2014-01-01', '2014-12-31', { districts })
  const told = (rows: FertilizerReportRow[]) => rows.map(row => [row.field_id, row.activities.length])
  // The work is found through the one area and also covers land in the other, but that land must
  // not bring a row. The fields begin in 2015, after this book, so their rows are here for the
  // sake of the work alone.
  expect(told(await asked(['Lhota']))).toEqual([[lhota, 1]])
  expect(told(await asked(['Lhota', 'Újezd']))).toEqual([
    [lhota, 1],
    [ujezd, 1],
  ])
})

test.each([
  ['a customer’s since', 0, ['2013-10-05']],
  ['the farm’s own since', 1, ['2014-03-25']],
] as const)(
  'what was done for a crop whose land is %s stands in the book of whose it was',
  async (whose, customer, own) => {
    const field = (is: number, more: object) => newField(whose, 4, { land_area: { ZKOD: '78', customer: is }, ...more })
    // The first field ends in the last millisecond of 9 March and the next begins at midnight. The
    // owner changes with it: 1 - customer turns 0 into 1 and 1 into 0, so the two cases mirror
    // each other.
    const former = field(customer, { valid_from: date('2010-01-01'), valid_to: new Date('2014-03-09T23:59:59.999') })
    const later = field(1 - customer, { valid_from: date('2014-03-10'), previous_field_id: former })
    grow(former, 'Pšenice ozimá', '105', '2013-09-20', '2014-03-10', { passed_on: true })
    grow(later, 'Pšenice ozimá', '105', '2014-03-10', '2014-07-31')
    spread('2013-10-05', { [former]: 4 }, 'nitrate', 100, 'kg/ha')
    spread('2014-03-25', { [later]: 4 }, 'nitrate', 100, 'kg/ha')
    // The wheat runs over New Year, so the autumn's work is in the book of 2013 and the spring's
    // in that of 2014. Only one of them was on the farm's own land, and only that one may be
    // listed.
    const rows = await Promise.all([2013, 2014].map(season => book(`${season}-01-01`, `${season}-12-31`, { season })))
    const found = rows.flat().filter(row => row.fieldName === whose && row.activities.length)
    expect(found.flatMap(row => row.activities.map(work => dayOf(work.fromDate)))).toEqual(own)
    // the crop has had both, whoever it grew for
    expect(found.map(row => row.nutrients.N)).toEqual([54])
  },
)

test('an object is called what it is called now, and by its last name once it is gone', async () => {
  const drawn = { custom_object_type_id: 'heap', polygon: { type: 'Point' as const, coordinates: [15, 50] } }
  const id = asJana(() => CustomObjects.insert({ ...drawn, name: 'U lesa' }))
  const custom_objects = ['gone', id].map(custom_object_id => ({ custom_object_id, name: 'Hnojiště' }))
  spread('2024-02-01', {}, '', 0, 't', { activity_type: 'turning', inputs: [], custom_objects })
  const asked = { from: date('2024-02-01'), to: date('2024-02-02') }
  const [work] = await jana.call<Activity[]>('Orvana_Reports_GetCustomObjectsActivitiesReport', asked)
  // Both objects have the same name in the work. The one that no longer exists keeps it, and the
  // other has the name of its record.
  expect(work!.custom_objects).toMatchObject([{ name: 'Hnojiště' }, { name: 'U lesa' }])
})

test('what was sprayed on a yard or a pit stands in the book and its file, unless that is about some land alone', async () => {
  // a hectare is some 100 by 100 metres
  const [east, north] = [0.0014, 0.0009]
  const corners = [
    [0, 0],
    [east, 0],
    [east, north],
    [0, north],
    [0, 0],
  ].map(([x, y]) => [15 + x!, 50 + y!])
  const objects = asJana(() => [
    CustomObjects.insert({ name: 'Dvůr', polygon: { type: 'Polygon', coordinates: [corners] } }),
    CustomObjects.insert({ name: 'Jáma', polygon: { type: 'Point', coordinates: [15, 50] } }),
  ])
  const product = { input_type: 'protection', store_item_id: '-1' }
  const [yard, pit] = objects
  const land = newField('U dvora', 2)
  for (const [day, custom_object_id, areas, dose_unit] of [
    ['2019-05-01', yard, {}, 'l'],
    ['2019-05-02', pit, {}, 'l'],
    ['2019-05-03', yard, { [land]: 2 }, 'l'], // nobody knows how much of it went where
    ['2019-05-04', pit, {}, 'l/ha'], // of a point on the map
  ] as const)
    spread(day, areas, '', 0, 'l', {
      activity_type: 'spraying',
      inputs: [{ ...product, input_id: 'x', input_name: 'Totál', dose: 3, dose_unit }],
      custom_objects: [{ custom_object_id }],
    })
  const asked = { season: 2019, from: date('2019-01-01'), to: date('2019-12-31') }
  const book = (more: object = {}) =>
    jana.call<PlantProtectionRow[]>('Orvana_Reports_GetPlantsProtectionReport', { ...asked, ...more })
  const rows = (await book()).filter(row => row.activities.length)
  // The first line is the heading, and the next five are one for each product. The columns taken
  // are the land, the crop, the product, its dose and its total.
  const lines = readCsv(protectionsCsv(rows, true)).slice(1, 6)
  const ownObject = t('reports.book.ownObject')
  // 3 l on the 2 ha field are 1.5 l/ha. The yard has an area, so its dose can be given per
  // hectare; the pit is a point and keeps the plain 3 l. Where a work was on the yard and the
  // field at once, its line for the yard has no amounts. A dose per hectare on a point has no
  // total.
  expect(lines.map(cells => [cells[1], cells[4], ...cells.slice(11, 14)])).toEqual([
    ['U dvora', t('reports.protections.noCrop'), 'Totál', '1,5000 l/ha', '3 l'],
    ['Dvůr', ownObject, 'Totál', expect.stringMatching(/^\d,\d+ l\/ha$/), '3 l'],
    ['', '', 'Totál', '', ''],
    ['Jáma', ownObject, 'Totál', '3,0000 l', '3 l'],
    ['', '', 'Totál', '3,0000 l/ha', ''],
  ])
  // The area is measured from the drawn corners, so it is only about one hectare, and one decimal
  // is enough.
  expect(rows[1]!.activities[0]!.coveredAreaHa).toBeCloseTo(1, 1)
  // An object belongs to no field, crop or customer, so a book narrowed to one of these must leave
  // such works out.
  for (const land of [{ fieldIds: [newField('Jinde', 1)] }, { cropNames: ['Ječmen jarní'] }, { customer: 'Soused' }])
    expect((await book(land)).flatMap(row => row.activities)).toEqual([])
})

test('the report of tracks names the farm’s own machines alone', async () => {
  const machine = asJana(() => Machines.insert({ name: 'Zetor' } as Parameters<typeof Machines.insert>[0]))
  const asked = { from: date('2026-01-01'), to: date('2026-02-01') }
  const report = [{ machine_name: 'Zetor' }]
  expect(await jana.call('Orvana_Reports_GetTracksReport', asked)).toEqual({ report })
  // The machine has no tracks here, and both methods still name it.
  expect(await jana.call('Orvana_Reports_GetTracks', { machineId: machine })).toEqual({ report })
  const neighbour = await server.person('soused@statek.cz')
  // The same question from another farm is answered with an empty report, not with an error.
  expect(await neighbour.call('Orvana_Reports_GetTracksReport', asked)).toEqual({ report: [] })
})
