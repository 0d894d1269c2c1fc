/*
 * Checks the rules of `PlatUserData` on a test server: when a watched extract is due, how filters
 * narrow, how sheets are listed, and which records a sheet's settings reach. Two people, `jana`
 * and `karel`, are made once for all tests, and `karel` mostly owns the record that must stay out
 * of the other's results. The records are removed before each test, so each builds its own with
 * `add`.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import { localInstant } from '../../core/data/dates.ts'
import { asUser } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import { cuzkData } from '../data/cuzkData.ts'
import { PlatUserData } from '../data/given.ts'
import { type PlatUserDataFilters } from '../data/platUserData.ts'
import './index.ts'
import { parcelDocument, sheetDocument } from './sample/documents.ts'
import { sampleRegister, type SampleSheet } from './sample/register.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
let karel: Client
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  karel = await server.person('karel@statek.cz')
})
afterAll(() => server.close())
// Some tests count records from zero, so leftovers would change their expected names. `void` keeps
// the result of `remove` from the test runner, which takes a returned function as a clean-up.
beforeEach(() => void PlatUserData.remove({}))

/**
 * The `plat_id` serves as a label here, by which the tests recognise the record in a result.
 */
const add = (plat_id: string, given: object = {}, who = jana) =>
  asUser(who.userId, () => PlatUserData.insert({ plat_id, ...given }))
const sheetOf = (sheet: SampleSheet) => ({ property_sheet_data: sheetDocument(sheet, new Date()) })

test('a check needs the day from which it runs', () => {
  expect(() => add('a', { check_property_sheet_changes: true })).toThrow()
  const _id = add('a', { property_sheet_period: 'monthly' })
  // The refused update must leave no trace, which the next line shows: the check is still off, and
  // the period nobody gave is 'yearly'.
  expect(() => PlatUserData.update(_id, { $set: { check_plat_detail_changes: true } })).toThrow()
  expect(PlatUserData.findOne(_id)).toMatchObject({ check_plat_detail_changes: false, plat_detail_period: 'yearly' })
})

/** Anchors of checks, and those of them that are due on a day. */
test.each<[string, string, string[], string[]]>([
  ['monthly', '2026-04-30', ['2026-01-29', '2026-01-30', '2026-01-31', '2026-05-30'], ['2026-01-30', '2026-01-31']],
  ['yearly', '2026-02-28', ['2024-02-28', '2024-02-29'], ['2024-02-28', '2024-02-29']],
  ['yearly', '2028-02-28', ['2024-02-28', '2024-02-29'], ['2024-02-28']],
  ['yearly', '2028-02-29', ['2024-02-28', '2024-02-29'], ['2024-02-29']],
  [
    'semi-annually',
    '2026-02-28',
    ['2025-02-28', '2024-02-29', '2025-08-28', '2025-08-31'],
    ['2025-02-28', '2024-02-29', '2025-08-28'],
  ],
  ['quarterly', '2026-05-28', ['2026-02-28'], ['2026-02-28']],
  // the end of February stands for four days of May, of which only the first counts
  ['quarterly', '2026-05-31', ['2026-02-28'], []],
  ['weekly', '2026-05-08', ['2026-05-01'], []],
])('a %s check on %s', (period, day, anchors, due) => {
  // Each anchor is also the `plat_id`, so the results compare directly with `due`. On 30 April the
  // anchors of 30 and 31 January are both due, as April has no 31st, while 30 May is still to
  // come. An anchor of 29 February is due on the 28th in 2026, but on its own day in 2028.
  for (const anchor of anchors) {
    const checks = { check_property_sheet_changes: true, property_sheet_period: period }
    add(anchor, { ...checks, property_sheet_changes_date: localInstant(anchor) })
  }
  const found = PlatUserData.findAllToCheckChanges(localInstant(day, '06:00'), 'PropertySheet')
  expect(found.map(({ plat_id }) => plat_id)).toEqual(due)
  // Only the sheet is watched, so the other kind of extract must stay empty on the same day.
  expect(PlatUserData.findAllToCheckChanges(localInstant(day, '06:00'), 'PlatDetail')).toEqual([])
})

test('filters: each narrows, and what is off says nothing', () => {
  const [sheet, other] = sampleRegister().sheets as [SampleSheet, SampleSheet]
  add('nothing')
  add('sheet', {
    ...sheetOf(sheet),
    check_property_sheet_changes: true,
    property_sheet_changes_date: new Date(2026, 0, 1),
  })
  add('other sheet', sheetOf(other))
  add('detail', { plat_detail_data: parcelDocument(sheet.parcels[0]!) })
  // The same sheet with another person: it may appear only where no user is given, as in the count
  // of 2 at the end.
  add('neighbour', sheetOf(sheet), karel)
  const found = (filters: PlatUserDataFilters) =>
    PlatUserData.findAllByFilters(filters, jana.userId)
      .map(({ plat_id }) => plat_id)
      .sort()

  // A flag that is false and an empty list of sheets must act as if they weren't there, not as a
  // demand for records without data.
  expect(found({ checkChanges: false, propertySheets: [] })).toEqual(['detail', 'nothing', 'other sheet', 'sheet'])
  expect(found({ checkChanges: true })).toEqual(['sheet'])
  expect(found({ downloadedPropertySheet: true })).toEqual(['other sheet', 'sheet'])
  expect(found({ downloadedPlatDetail: true })).toEqual(['detail'])
  // The ids are alternatives: '1' finds nothing and does no harm to the other.
  expect(found({ propertySheets: [sheet.id, '1'] })).toEqual(['sheet'])
  // Months count from 0, so this is 1 June 2026. The check that starts on 1 January 2026 has begun
  // by then, but not by 1 June 2025 in the next case.
  expect(found({ from: new Date(2026, 5, 1) })).toEqual(['sheet'])
  expect(found({ from: new Date(2025, 5, 1) })).toEqual([])
  expect(PlatUserData.findAllByFilters({ propertySheets: [sheet.id] }).count()).toBe(2)
})

test('the overview has each sheet once, in the order of its number', () => {
  const of = (number: string) => sampleRegister().sheets.find(sheet => sheet.number === number)!
  // The count before each insert makes the labels '100 0', '9 1', '99 2' and '100 3', so the two
  // records of sheet 100 can be told apart.
  for (const number of ['100', '9', '99', '100']) add(`${number} ${PlatUserData.find().count()}`, sheetOf(of(number)))
  add('detail', { plat_detail_data: parcelDocument(of('9').parcels[0]!) })
  const sorted = { sortBy: ['property_sheet_data.LIST_TEXT.TEXTY.ZAHLAVI_LV.CISLO_LV.0'], sortDesc: [true] }
  const listed = (filters: object) => {
    const page = PlatUserData.findByFiltersWithPropertySheetData({ ...sorted, ...filters }, { _id: jana.userId! })
    return [page.totalItems, ...page.items.map(({ plat_id }) => plat_id)]
  }
  // Numbers decide the order: descending text would put 99 and 9 before 100. Sheet 100 is listed
  // by its first record alone, hence 3 and not 4.
  expect(listed({ page: null, itemsPerPage: null })).toEqual([3, '100 0', '99 2', '9 1'])
  // The total stays 3 although the second page holds one sheet.
  expect(listed({ page: 2, itemsPerPage: 2 })).toEqual([3, '9 1'])
  expect(listed({ propertySheetId: '9' })).toEqual([2, '99 2', '9 1'])
  // The dot is searched for as a character; as a pattern it would match every number.
  expect(listed({ propertySheetId: '.' })).toEqual([0])
  const { items } = PlatUserData.findByFiltersWithPlatDetailData({}, { _id: jana.userId! })
  expect(items.map(({ plat_id }) => plat_id)).toEqual(['detail'])
})

test('a sheet is written to its own parcels, not to those of its namesake in another area', () => {
  const { sheets } = sampleRegister()
  const one = sheets.find(({ area }) => area.c_katuz === '643205')!
  const namesake = sheets.find(({ number, area }) => number === one.number && area !== one.area)!
  // The second record has no sheet, only a parcel that stands on it, and still has to be reached.
  // The last two share the number or the sheet, but not both area and owner.
  add('1 sheet', sheetOf(one))
  add('2 detail', { plat_detail_data: parcelDocument(one.parcels[0]!) })
  add('3 namesake', sheetOf(namesake))
  add('neighbour', sheetOf(one), karel)
  PlatUserData.updateAllByPropertySheetId(
    { property_sheet_period: 'monthly' },
    Number(one.number),
    { _id: jana.userId! },
    '643205',
  )
  // Searches the records of both people, so a write to the neighbour's would show.
  const written = PlatUserData.find({ property_sheet_period: 'monthly' }, { sort: { plat_id: 1 } })
  expect(written.map(({ plat_id }) => plat_id)).toEqual(['1 sheet', '2 detail'])

  // The calls inside take no user, so they run in the name of one.
  asUser(jana.userId, () => {
    expect(PlatUserData.parcelsOnSheets([namesake.id])).toEqual(
      namesake.parcels.map(({ plat: { plat_code, cadastral_area_code } }) => ({ plat_code, cadastral_area_code })),
    )
    // The number alone finds the sheets of both areas; only the area code tells them apart.
    const numbers = PlatUserData.sheetsOfNumber(one.number).map(sheet =>
      cuzkData.getCadastralAreaCode({ property_sheet_data: sheet }),
    )
    expect(numbers).toEqual(['643205', '643211'])
  })
})
