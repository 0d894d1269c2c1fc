/*
 * Exercises the functions gathered in `FieldHelpers` through that one object, as screens call
 * them: names of fields and places, records of the land registry, sums of land and written
 * periods. Plain objects stand in for registry records and collections, and the fixtures at the
 * top are spread into variants, so changing one of them alters the expected texts of several
 * tests.
 */
import { describe, expect, test } from 'vitest'
import { addTexts } from '../../platform/data.ts'
import { FieldHelpers } from './fieldHelpers.ts'

const block = { KULTURA: 'R', KULTURANAZEV: 'orná půda', CTVEREC: '680-1120', ZKOD: '4203/1' }
/**
 * The larger overlap, 5 against 1, although it is second in the list: names must show Lhota and
 * not Hůrka.
 */
const lhota = { KUNAZEV: 'Lhota', VYMPREKRYV: '5' }
const field = {
  _id: 'f1',
  name: 'Za humny',
  size: '12.3456',
  land_area: { ...block, PREKRYVKATUZE: [{ KUNAZEV: 'Hůrka', VYMPREKRYV: '1' }, lhota] },
}

describe('names', () => {
  test('a field is told by its size, place and name', () => {
    // The two spaces after Lhota are expected: the land use brings its own space on either side.
    // The short form drops the land use, and a field without a size has no name at all.
    expect(FieldHelpers.getName(field)).toBe('12,35 ha Lhota  orná půda "Za humny"')
    expect(FieldHelpers.getName({ ...field, name: '' }, true)).toBe('12,35 ha Lhota 680-1120 - 4203/1')
    expect(FieldHelpers.getName({ name: 'Nové' })).toBe('')
  })

  // Only the lookups that `getFullName` makes are imitated, and an id other than "f1" or "g1"
  // finds nothing, as for a deleted record.
  const fields = { findOne: (id: string) => (id === 'f1' ? field : undefined) }
  const groups = { findOne: (id: string) => (id === 'g1' ? { name: 'U lesa', covered_area: 30 } : undefined) }
  const crops = { findByLandAreaIdWithGroups: () => ({ fetch: () => [{ crop_name: 'Řepka ozimá' }] }) }
  const land = (count: number, id = 'f1') => Array.from({ length: count }, () => ({ land_area_id: id }))

  // The first entry gives the name and the rest are only counted: two fields leave 1 and "dalším",
  // six leave 5 and "dalších", which starts above 4. A first field that isn't found ends in the
  // prompt before anything is counted, so three of them show no number.
  test.each([
    [land(1), [], '12,35 ha Lhota orná půda Za humny - Řepka ozimá'],
    [land(2), [], '12,35 ha Lhota orná půda Za humny - Řepka ozimá (a 1 dalším)'],
    [land(6), [], '12,35 ha Lhota orná půda Za humny - Řepka ozimá (a 5 dalších)'],
    [[], [{ land_areas_group_id: 'g1' }], 'areálu 30,00 ha U lesa'],
    [land(3, 'gone'), undefined, 'Vyberte pole'],
    [undefined, undefined, 'Vyberte pole'],
  ])('place of an activity %#', (landAreas, landGroups, name) => {
    // The prompt is looked up by its key, so its text has to be registered before the call.
    addTexts('cs', { 'packages.farm-lib.FieldHelpers.selectArealOrParcel': 'Vyberte pole' })
    expect(FieldHelpers.getFullName(landAreas, landGroups, fields, groups, crops)).toBe(name)
  })

  test('owners are shown as text, whatever their names hold', () => {
    // The owner's name goes into markup, so its angle brackets, quotes and ampersand must come out
    // escaped.
    const owner = { OPRAVNENYSUBJEKT: { NAZEV: '<b>"Agro" & syn</b>' }, DATUMVZNIKUVLA: '2004-05-01', PODIL: '1/2' }
    expect(FieldHelpers.buildKNParcelOwnersLabel(owner)).toBe(
      '<span title="Vlastník od 01.05.2004 00:00, podíl 1/2">&lt;b&gt;&quot;Agro&quot; &amp; syn&lt;/b&gt;</span>',
    )
  })
})

describe('land registry', () => {
  // One shared day is enough: a record that starts on 31 December 2020 is kept, one that ends on
  // 31 December 2019 isn't. A missing end, or one in the year 3000, leaves the record open.
  test.each([
    ['2019-05-01', undefined, true],
    ['2019-05-01', '2020-01-01', true],
    ['2020-12-31', '2021-03-01', true],
    ['2019-05-01', '3000-01-01', true],
    ['2019-01-01', '2019-12-31', false],
    ['2021-01-01', undefined, false],
  ])('a record from %s to %s in the season 2020: %s', (OSEVOD, OSEVDO, kept) => {
    expect(FieldHelpers.filterBySeason([{ OSEVOD, OSEVDO }], 2020, 'OSEVOD', 'OSEVDO')).toHaveLength(kept ? 1 : 0)
  })

  // The versions adjoin without a gap: one ends on 30 June 2018, the next begins on 1 July and,
  // with a null end, still holds.
  const versions = [
    {
      KULTURA: 'T',
      KULTURANAZEV: 'travní porost',
      PLATNOSTOD: '2015-01-01',
      PLATNOSTDO: '2018-06-30',
      VYMERA: '10',
      polygon: 'old',
    },
    { KULTURA: 'R', PLATNOSTOD: '2018-07-01', PLATNOSTDO: null, VYMERA: '9.5', polygon: 'new' },
  ]
  // A function, so that each call gives a new field to compare with after the sums are made.
  const changed = () => ({ size: 9.5, polygon: 'new', land_area: { ...block }, land_area_hist: versions })

  // The last day of a version still belongs to it. A day before the first version, as in 2001,
  // leaves the field as it is today.
  test.each([
    ['2018-06-30', 'T', 10],
    ['2018-07-01', 'R', 9.5],
    ['2001-01-01', 'R', 9.5],
  ])('a field on %s', (day, landUse, size) => {
    expect(FieldHelpers.transformFieldByDate(changed(), day)).toMatchObject({ size, land_area: { KULTURA: landUse } })
  })

  test('land is summed as it was on the day, and the fields stay as they are', () => {
    const organic = {
      ...changed(),
      land_area_hist: [],
      land_area: { ...block, ZAKLADNI: [{ KOD: 'EKO', HODNOTAINT: '3' }] },
    }
    const fields = [changed(), organic]
    // In 2016 the first field was 10 ha of T; the second has no history and counts with its
    // present 9.5 ha of R, which makes 19.5. `fieldTypes` is keyed by the EKO value, 3 here, and
    // by -1 for a field without one.
    expect(FieldHelpers.createStats(fields, '2016-01-01')).toMatchObject({
      land_area_ha: 19.5,
      land_area_types: {
        T: { number: 10, title: 'travní porost' },
        R: { number: 9.5, unit: 'ha', title: 'orná půda' },
      },
      fieldTypes: { [-1]: { T: { number: 10 } }, 3: { R: { number: 9.5 } } },
    })
    // Looking at an earlier day must not write the old land use or size back into the caller's
    // fields.
    expect(fields).toEqual([changed(), organic])
    expect(FieldHelpers.createStats([], '2016-01-01')).toEqual({ land_area_ha: 0, land_area_types: {} })
  })

  test('of a block that is what it is today, what holds today is shown', () => {
    // The second item ended in 2015. The EKO item still holds and is left out all the same, so
    // being in force isn't enough to be shown.
    const item = (KOD: string, PLATNOSTOD: string, PLATNOSTDO?: string) => ({ KOD, PLATNOSTOD, PLATNOSTDO })
    const items = [
      item('SVAZITOST', '2020-01-01', '3000-01-01'),
      item('NADMVYSKA', '2010-01-01', '2015-01-01'),
      item('EKO', '2020-01-01'),
    ]
    expect(FieldHelpers.filterMainInfoToDisplay(items)).toEqual([items[0]])
  })

  test('soil units are written with their points', () => {
    expect(FieldHelpers.formatBPEJ('50100')).toBe('5.01.00')
  })
})

/**
 * Months count from 0, so 2 is March. These dates are built in the zone of the test process but
 * written by the farm's clock, so the expected texts need the two to agree.
 */
const morning = new Date(2021, 2, 5, 7, 30)
const noon = new Date(2021, 2, 5, 12)
const nextDay = new Date(2021, 2, 6, 1)

test.each([
  [undefined, 'od 05.03.2021 07:30', '05.03.2021', 'od 05.03. 07:30'],
  [morning, '05.03.2021 07:30', '05.03.2021', 'od 05.03. 07:30'],
  [noon, '05.03.2021 07:30 - 12:00', '05.03.2021', '05.03. 07:30 - 12:00'],
  [nextDay, '05.03.2021 07:30 - 06.03.2021 01:00', '05.03.2021 - 06.03.2021', '05.03. 07:30 - 06.03. 01:00'],
])('from a morning to %s', (to, long, short, noYear) => {
  expect(FieldHelpers.formatDatesFromTo(morning, to)).toBe(long)
  expect(FieldHelpers.formatDatesFromToShort(morning, to)).toBe(short)
  expect(FieldHelpers.formatDatesFromToNoYear(morning, to)).toBe(noYear)
})

// A start without a time is read as local midnight, hence 00:00 once the time is asked for.
test('an end in the year 3000 is none', () => {
  expect(FieldHelpers.formatDatesFromToShort('2021-03-05', '3000-01-01', true)).toBe('05.03.2021 00:00')
})
