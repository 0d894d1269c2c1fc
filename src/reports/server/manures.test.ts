/*
 * Books herds, land blocks and fields for farms on a test server and checks what the report of
 * manures makes of them: tonnes, hectares, nitrogen per hectare, what can't be counted and fields
 * without a block. Three tests share the farm of `jana`, whose blocks add up from one to the next,
 * so the later two measure differences from what was there before. The others sign in a farmer of
 * their own and may expect plain sums. The code lists filled in the first hook serve all of them.
 */
import type { Polygon } from 'geojson'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { Users } from '../../accounts/data/users.ts'
import '../../accounts/server/index.ts'
import { Activities, type ActivityDraft } from '../../activities/data/activities.ts'
import '../../activities/server/index.ts'
import { EagriFeedingCategories, EagriFertilizersNitro } from '../../eagri/data/codeLists/index.ts'
import { EagriLandAreas } from '../../eagri/data/landBlocks.ts'
import '../../eagri/server/index.ts'
import { Fields } from '../../fields/data/fields.ts'
import '../../fields/server/index.ts'
import { asUser } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import type { ManureAnswer } from '../data/manures.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  // The 0.5 is in percent: a tonne of this dung brings 5 kg of nitrogen, on which the sums per
  // hectare below rest.
  EagriFertilizersNitro.insert({ _id: 'dung', NAZ: 'Hnůj skotu', CH_N: 0.5 })
  // A cow of 650 kg makes the 1.3 units that the expected tonnes are reckoned with.
  EagriFeedingCategories.insert({ Kod: '9', Popis: 'Dojnice', PrumernaHmotnost: 650 })
})
afterAll(() => server.close())

/**
 * The barn and the code of the category are joined by a hyphen into one id. A herd with an id of
 * '-9' therefore names no barn, which other tests use.
 */
function stall(barn: string, from: string, to: string, stalling_type = 1, more: Partial<ActivityDraft> = {}) {
  const livestock = { feeding_category_id: `${barn}-9`, number: 100, number_unit: 'ks', stalling_type }
  const work = { from_date: new Date(from), to_date: new Date(to), inputs: [{ input_type: 'stalling', livestock }] }
  return asUser(jana.userId, () => Activities.insert({ activity_type: 'stalling', ...work, ...more } as ActivityDraft))
}
const block = (ZKOD: string, VYMERA: string, more: object = {}) => {
  const land_area = { ZKOD, CTVEREC: '640-1130', KULTURA: 'R', PLATNOSTOD: '2015-01-01', VYMERA, ...more }
  asUser(jana.userId, () => EagriLandAreas.insert({ land_area, size: Number(VYMERA) }))
}
/**
 * The last day is left out of a version that still holds, rather than written as undefined.
 */
const version = (VYMERA: string, PLATNOSTOD: string, PLATNOSTDO?: string) => ({
  KULTURA: 'R',
  VYMERA,
  PLATNOSTOD,
  ...(PLATNOSTDO && { PLATNOSTDO }),
})
const ask = (more: object = {}) => {
  const year = { from: new Date(2025, 0, 1), to: new Date(2025, 11, 31, 23, 59, 59) }
  return jana.call<ManureAnswer>('Orvana_Reports_GetManuresReport', { ...year, ...more })
}

test('the record counts what the herds of the farm gave, on its own land, and names what it can’t count', async () => {
  // 31 days of January, 28 of February and 14 of March are 73, a fifth of the year. The next herd
  // has 30 + 31 + 12, also 73; the day of leaving isn't counted.
  stall('CZ00120011/1', '2025-01-01T00:00', '2025-03-15T00:00')
  stall('CZ00990011/1', '2025-04-01T00:00', '2025-06-13T00:00')
  stall('CZ00120011/1', '2025-12-01T00:00', '2026-02-01T00:00') // of its days 31 are in this year
  // Twelve hours of it fall into 2025, so it gives no row, not even one with nothing in it.
  stall('CZ00120011/1', '2025-12-31T12:00', '2026-02-01T12:00') // none is whole
  stall('CZ00120011/1', '2025-05-01T00:00', '2025-06-01T00:00', 1, { archived: new Date() })
  const unknown = stall('CZ00120011/1', '2025-07-01T00:00', '2025-08-01T00:00', 3) // no slurry in the register
  block('1', '20')
  // Marked as a customer's. If its 500 hectares were counted, nitrogen per hectare would fall to a
  // small part of what is expected.
  block('2', '500', { customer: 1 })
  // what was written down counts, with an account at the ministry or without
  expect((await ask()).report).toHaveLength(3)

  // The number of the subject ends in the digits of the barn CZ00120011, not in those of
  // CZ00990011. The choice of the firm below leaves the barns of the first.
  const account = { username: '1', password: 'heslo', subjectId: '1000120011' }
  // whoever has just begun has named no firm
  Users.update(jana.userId, { $set: { 'profile.companies': [{ _id: 'own', eagri: account }] } })
  // The firm has an account but no name yet. Asking without a customer must still tell all three
  // herds, the one in the other barn included.
  const { report, overall, uncounted } = await ask()
  // 100 cows of 1.3 units, 73 of 365 days, 13 t each
  expect(report.map(row => row.yearly_manures_production)).toEqual(
    [338, 338, 143.5].map(tonnes => expect.closeTo(tonnes, 1)),
  )
  expect(overall).toMatchObject({ land_area_ha: 20, dzes6_threshold: 100, dzes6_passed: true })
  // 338 + 338 tonnes with 5 kg each on 20 ha are 169 kg per hectare, and the 143.5 tonnes of
  // December add 35.88.
  expect(overall.nitrogen_land_area_kg_ha).toBeCloseTo(169 + 35.88, 2)
  expect(uncounted).toMatchObject([{ activity_id: unknown, why: 'norm' }])

  const company = { _id: 'own', name: 'Farma Jana', id: '27481531', eagri: account }
  Users.update(jana.userId, { $set: { 'profile.companies': [company] } })
  const ofCompany = await ask({ customer: 'Farma Jana' })
  // The herd of April stood in the other barn and falls out, which leaves the one of winter and
  // the one of December.
  expect(ofCompany.report.map(row => row.barn)).toEqual(['CZ00120011/1', 'CZ00120011/1'])
  // A name that fits no firm gives an empty book, not that of the whole farm. The herd without a
  // norm isn't told there either.
  expect(await ask({ customer: 'Neznámá firma' })).toMatchObject({ report: [], uncounted: [] })
})

test('a herd that was chosen without the register of animals is the farm’s, and of its only firm', async () => {
  const farmer = await server.person('petr@farma.cz')
  const livestock = { feeding_category_id: '-9', number: 10, number_unit: 'ks', stalling_type: 1 }
  const time = { from_date: new Date(2025, 3, 1), to_date: new Date(2025, 4, 1) }
  const inputs = [{ input_type: 'stalling', livestock }]
  asUser(farmer.userId, () => Activities.insert({ activity_type: 'stalling', inputs, ...time } as ActivityDraft))
  const asked = { from: new Date(2025, 0, 1), to: new Date(2025, 11, 31, 23, 59, 59) }
  const inBook = (customer?: string) =>
    farmer.call<ManureAnswer>('Orvana_Reports_GetManuresReport', { ...asked, ...(customer && { customer }) })
  // 10 cows of 1.3 units, 30 of 365 days, 13 t each
  const counted = { report: [{ yearly_manures_production: expect.closeTo(13.89, 2) as number }], uncounted: [] }
  // 13 units for 30 of 365 days at 13 t make 13.89. Without any firm the herd is simply the
  // farm's.
  expect(await inBook()).toMatchObject(counted)

  const firms = [{ _id: 'a', name: 'Petr' }]
  Users.update(farmer.userId, { $set: { 'profile.companies': firms } })
  expect(await inBook('Petr')).toMatchObject(counted)
  Users.update(farmer.userId, { $set: { 'profile.companies': [...firms, { _id: 'b', name: 'Syn' }] } })
  // With a second firm nobody can tell whose herd it is. It mustn't vanish or be given to the
  // first, so it is named as uncounted for want of a barn.
  expect(await inBook('Petr')).toMatchObject({ report: [], uncounted: [{ why: 'barn' }] })
})

test('a farm’s only firm has its stalls and land also where the registers name no firm', async () => {
  const farmer = await server.person('ota@farma.cz')
  // This firm has a number but no account, so nothing ties the barn or the block below to it
  // except that it is the farm's one firm.
  Users.update(farmer.userId, { $set: { 'profile.companies': [{ _id: 'a', name: 'Ota', id: '27481531' }] } })
  const livestock = { feeding_category_id: 'CZ00120011/1-9', number: 10, number_unit: 'ks', stalling_type: 1 }
  const time = { from_date: new Date(2025, 3, 1), to_date: new Date(2025, 4, 1) }
  const land_area = { ZKOD: '1', CTVEREC: '640-1130', ...version('20', '2015-01-01') }
  asUser(farmer.userId, () => {
    const inputs = [{ input_type: 'stalling', livestock }]
    Activities.insert({ activity_type: 'stalling', inputs, ...time } as ActivityDraft)
    EagriLandAreas.insert({ land_area, size: 20 })
  })
  const asked = { from: new Date(2025, 0, 1), to: new Date(2025, 11, 31, 23, 59, 59), customer: 'Ota' }
  expect(await farmer.call('Orvana_Reports_GetManuresReport', asked)).toMatchObject({
    report: [{ barn: 'CZ00120011/1' }],
    overall: { land_area_ha: 20 },
    uncounted: [],
  })
})

test('a year is judged by the land that the farm had then', async () => {
  const year = (of: number) => ({ from: new Date(of, 0, 1), to: new Date(of, 11, 31, 23, 59, 59) })
  const hectares = async (of: number) => (await ask(year(of))).overall.land_area_ha
  // Earlier tests have left blocks on this farm, so both years are measured before the new ones
  // are added.
  const before = await hectares(2024)
  // half of one block went to a neighbour at New Year, and all of another
  asUser(jana.userId, () => {
    const land = { ZKOD: '3', CTVEREC: '640-1130' }
    // The block as it is now repeats the last of its versions, while the history holds both. The
    // year asked for decides which hectares count.
    const halved = [version('40', '2015-01-01', '2024-12-31'), version('20', '2025-01-01')]
    EagriLandAreas.insert({ land_area: { ...land, ...halved[1] }, land_area_hist: halved, size: 20 })
    // All that this block has is a version that ended with 2024. It isn't archived, so its last
    // day alone must keep it out of 2025.
    const given = version('10', '2015-01-01', '2024-12-31')
    EagriLandAreas.insert({ land_area: { ...land, ZKOD: '4', ...given }, land_area_hist: [given], size: 10 })
    // and a third one was leased in spring
    EagriLandAreas.insert({ land_area: { ...land, ZKOD: '7', ...version('5', '2025-03-10') }, size: 5 })
  })
  // 2024 has 40 + 10. 2025 has the halved 20 and the leased 5, counted in full though the lease
  // began in March.
  expect([(await hectares(2024))! - before!, (await hectares(2025))! - before!]).toEqual([50, 25])
})

/**
 * All strips have the same height, so the part of one that lies in another can be read from the
 * degrees of longitude. The ring ends at its first point, as GeoJSON demands.
 */
const strip = (from: number, to: number): Polygon => {
  const ring = [
    [from, 49],
    [to, 49],
    [to, 49.01],
    [from, 49.01],
    [from, 49],
  ]
  return { type: 'Polygon', coordinates: [ring] }
}

test('land that the registry has taken off the farm’s list since still counts for the years before, and once', async () => {
  const until = (year: number) => ({ from: new Date(year, 0, 1), to: new Date(year, 11, 31, 23, 59, 59) })
  const hectares = async () => {
    // The second year is the running one, so its sum shows the list as it stands now, without the
    // archived blocks.
    const years = await Promise.all([2024, new Date().getFullYear()].map(year => ask(until(year))))
    return years.map(({ overall }) => overall.land_area_ha!)
  }
  const before = await hectares()
  const land = { CTVEREC: '640-1130', KULTURA: 'R', PLATNOSTOD: '2015-01-01' }
  asUser(jana.userId, () => {
    // Archived now, so it was the farm's throughout 2024. Its outline is what links it to the
    // blocks that lie there today.
    const gone = { size: 40, polygon: strip(15, 15.01), archived: new Date() }
    EagriLandAreas.insert({ land_area: { ...land, ZKOD: '5/1', VYMERA: '40' }, ...gone })
    // a quarter of it has stayed, and nobody knows what it was before
    const left = { ...land, ZKOD: '5/2', VYMERA: '10', PLATNOSTOD: '2025-06-01' }
    // Begins in June 2025 without a history. For 2024 its quarter is already within the 40 ha of
    // the old block and mustn't be added again.
    EagriLandAreas.insert({ land_area: left, size: 10, polygon: strip(15, 15.0025) })
    // the rest was joined to a neighbour of 5 ha
    const grown = [version('5', '2015-01-01', '2025-05-31'), version('35', '2025-06-01')]
    // Its own history says 5 ha for 2024. The 30 ha that joined it belong to the old block in that
    // year.
    const land_area = { ...land, ZKOD: '6', ...grown[1] }
    EagriLandAreas.insert({ land_area, land_area_hist: grown, size: 35, polygon: strip(15.0025, 15.01) })
    // another one was called otherwise in 2020, and measured anew since
    const former = { ...land, ZKOD: '8', VYMERA: '40' }
    EagriLandAreas.insert({ land_area: former, size: 40, polygon: strip(15.02, 15.03), archived: new Date() })
    // The history reaches back to 2020 and tells 40 ha for 2024, the same land as the archived
    // block with the same outline. Either may count, but not both.
    const measured = [version('40', '2020-01-01', '2025-05-31'), version('39', '2025-06-01')]
    const later = { land_area: { ...land, ZKOD: '8/1', ...measured[1] }, land_area_hist: measured, size: 39 }
    EagriLandAreas.insert({ ...later, polygon: strip(15.02, 15.03) })
    // a third one was divided in two, of which one is lost in its turn
    const parts = { ...land, PLATNOSTOD: '2024-06-01', VYMERA: '5' }
    // At the end of 2024 this block and its two parts were all on the list, as it was archived in
    // April 2025. The 10 ha must count once.
    const divided = { size: 10, polygon: strip(15.04, 15.05), archived: new Date(2025, 3, 2) }
    EagriLandAreas.insert({ land_area: { ...land, ZKOD: '9', VYMERA: '10' }, ...divided })
    const lost = { size: 5, polygon: strip(15.04, 15.045), archived: new Date() }
    EagriLandAreas.insert({ land_area: { ...parts, ZKOD: '9/1' }, ...lost })
    EagriLandAreas.insert({ land_area: { ...parts, ZKOD: '9/2' }, size: 5, polygon: strip(15.045, 15.05) })
    // a fourth one had got land of a neighbour meanwhile, which has that again
    const more = [version('10', '2015-01-01', '2025-05-31'), version('11', '2025-06-01')]
    // The outline is that of the later 11 ha and reaches a tenth of its width into the neighbour.
    // In 2024 it had 10 ha, which count whole beside the neighbour's 4.
    const moved = { size: 11, polygon: strip(15.06, 15.071), archived: new Date() }
    EagriLandAreas.insert({ land_area: { ...land, ZKOD: '11', ...more[1] }, land_area_hist: more, ...moved })
    EagriLandAreas.insert({ land_area: { ...land, ZKOD: '12', VYMERA: '4' }, size: 4, polygon: strip(15.07, 15.074) })
    // a fifth one lay where the border of a large one has been measured since
    const small = { size: 4, polygon: strip(15.08, 15.084), archived: new Date() }
    EagriLandAreas.insert({ land_area: { ...land, ZKOD: '13', VYMERA: '4' }, ...small })
    // The outlines overlap by 0.0002 degrees, a twentieth of the small block. That is no sign that
    // its land lives on in the large one, so 4 and 12 both count in 2024.
    EagriLandAreas.insert({
      land_area: { ...land, ZKOD: '14', VYMERA: '12' },
      size: 12,
      polygon: strip(15.0838, 15.096),
    })
  })
  // For 2024: 40 + 5, then 40, then 10, then 10 + 4, then 4 + 12, in all 125. Today 10 + 35 + 39 +
  // 5 + 4 + 12 are 105.
  expect((await hectares()).map((sum, i) => sum - before[i]!)).toEqual([expect.closeTo(125, 1), 105])
})

test('fields where the farm has no block are named', async () => {
  const farmer = await server.person('eva@farma.cz')
  const land = { ZKOD: '1', CTVEREC: '640-1130', KULTURA: 'R', PLATNOSTOD: '2015-01-01', VYMERA: '80' }
  asUser(farmer.userId, () => {
    const field = (name: string, polygon: Polygon, size: number, land_area = {}) =>
      Fields.insert({ name, polygon, size, land_area, valid_from: new Date(2020, 0, 1) })
    EagriLandAreas.insert({ land_area: land, size: 80, polygon: strip(15, 15.01) })
    field('Lán', strip(15, 15.01), 80, land)
    // Lies wholly within the block but names none. The outline alone must be enough to keep it
    // from being reported.
    field('Roh', strip(15, 15.002), 16)
    field('Novina', strip(15.02, 15.03), 80)
    // Half of it reaches beyond the block's edge at 15.01, so 40 of its 80 hectares are to be
    // named.
    field('Půlka', strip(15.005, 15.015), 80)
    // a block that the farm has had until this year
    const gone = { ...land, ZKOD: '2' }
    // Archived at the time of the test, so it still counts for 2025. It makes the 160 ha together
    // with the first block, and the field on it isn't named.
    EagriLandAreas.insert({ land_area: gone, size: 80, polygon: strip(15.04, 15.05), archived: new Date() })
    field('Vrácené', strip(15.04, 15.05), 80)
    // It carries the codes of a block, but the farm has no such block. Codes alone don't prove
    // land, so it is named with all its hectares.
    field('Ze souboru', strip(15.06, 15.07), 80, { ZKOD: '9', CTVEREC: '640-1130' })
  })
  const year = { from: new Date(2025, 0, 1), to: new Date(2025, 11, 31, 23, 59, 59) }
  const { overall, withoutBlock } = await farmer.call<ManureAnswer>('Orvana_Reports_GetManuresReport', year)
  expect(overall.land_area_ha).toBe(160)
  expect(withoutBlock).toEqual([
    { name: 'Novina', hectares: 80 },
    { name: 'Půlka', hectares: expect.closeTo(40, 3) as number },
    { name: 'Ze souboru', hectares: 80 },
  ])
})

test('a farm without blocks is judged by its fields', async () => {
  const farmer = await server.person('iva@farma.cz')
  const livestock = { feeding_category_id: '-9', number: 50, number_unit: 'ks', stalling_type: 1 }
  // The end at 23:59 still makes the last day a whole one: the expected 84.5 needs all 365 days.
  const time = { from_date: new Date(2025, 0, 1), to_date: new Date(2025, 11, 31, 23, 59) }
  asUser(farmer.userId, () => {
    const inputs = [{ input_type: 'stalling', livestock }]
    Activities.insert({ activity_type: 'stalling', inputs, ...time } as ActivityDraft)
    const field = (size: number, more: object = {}) =>
      Fields.insert({ size, valid_from: new Date(2020, 0, 1), ...more })
    // Just this field says what it is used as, so the arable land is 20 ha while all the land is
    // 50.
    field(20, { land_area: { KULTURA: 'R' } })
    field(30)
    // Neither a customer's field nor an archived one may count. Either would bring the nitrogen
    // far below the expected value.
    field(500, { land_area: { customer: 1 } })
    field(500, { archived: new Date() })
  })
  const year = { from: new Date(2025, 0, 1), to: new Date(2025, 11, 31, 23, 59, 59) }
  const answer = await farmer.call<ManureAnswer>('Orvana_Reports_GetManuresReport', year)
  // 50 cows of 1.3 units give 13 t each with 5 kg
  expect(answer).toMatchObject({
    overall: { land_area_ha: 50, arable_land_area_ha: 20, nitrogen_land_area_kg_ha: 84.5, nitrogen_rule_passed: true },
    withoutBlock: [],
    isOfFields: true,
  })
})

test('land that changed hands since counts for whose it was', async () => {
  const farmer = await server.person('hana@farma.cz')
  const livestock = { feeding_category_id: '-9', number: 50, number_unit: 'ks', stalling_type: 1 }
  const time = { from_date: new Date(2024, 0, 1), to_date: new Date(2025, 11, 31, 23, 59) }
  asUser(farmer.userId, () => {
    const inputs = [{ input_type: 'stalling', livestock }]
    Activities.insert({ activity_type: 'stalling', inputs, ...time } as ActivityDraft)
    // The day of the change lies within 2025, so that year is expected to follow the later owner
    // and 2024 the earlier one.
    const since = new Date(2025, 2, 10)
    // the second was a customer's, the third is one's since
    for (const [IDDPB, size, before, after] of [
      ['1', 20, 0, 0],
      ['2', 5, 1, 0],
      ['3', 7, 0, 1],
    ] as const) {
      const codes = { IDDPB, ZKOD: IDDPB, CTVEREC: '640-1130', ...version(String(size), '2015-01-01') }
      // The block knows just whose the land is now. Whose it was before can be learned from the
      // two fields with the same codes.
      EagriLandAreas.insert({ land_area: { ...codes, customer: after }, size })
      const field = { size, valid_from: new Date(2015, 0, 1) }
      // Ends one millisecond before the next version begins, so the two neither overlap nor leave
      // a gap.
      Fields.insert({ ...field, land_area: { ...codes, customer: before }, valid_to: new Date(+since - 1) })
      Fields.insert({ ...field, land_area: { ...codes, customer: after }, valid_from: since })
    }
  })
  const landIn = async (year: number) => {
    const asked = { from: new Date(year, 0, 1), to: new Date(year, 11, 31, 23, 59, 59) }
    const { overall, withoutBlock } = await farmer.call<ManureAnswer>('Orvana_Reports_GetManuresReport', asked)
    return [overall.land_area_ha, withoutBlock]
  }
  // 2024 has 20 + 7, as the 5 ha were still a customer's. 2025 has 20 + 5, as the 7 ha are one's
  // since March.
  expect([await landIn(2024), await landIn(2025)]).toEqual([
    [27, []],
    [25, []],
  ])
})

const [long, spring] = ['2015-01-01', '2026-05-02']
// Each case gives blocks by their number, then fields by name with the block they point to now;
// all must come to 10 ha for 2025. First, the 14 ha of spring 2026 mustn't replace the archived
// 10. Second, the history has 10 ha until May 2026, and the new 4 ha mustn't be added to them.
// Third, a block that begins in 2026 without any history is taken as it is, rather than leaving
// the year without land.
test.each<[string, blocks: Record<string, Record<string, unknown>>, fields: Record<string, string>]>([
  [
    'leased land has joined its block under a new number',
    {
      1: {
        ...version('10', long),
        size: 10,
        polygon: strip(15, 15.01),
        archived: new Date(),
        created: new Date(2024, 0),
      },
      3: { ...version('14', spring), size: 14, polygon: strip(15, 15.014) },
    },
    { Lán: '3' },
  ],
  [
    'its joined blocks are divided again',
    {
      1: {
        land_area_hist: [
          version('6', long, '2025-05-01'),
          version('10', '2025-05-02', '2026-05-01'),
          version('6', spring),
        ],
        ...version('6', spring),
        size: 6,
        created: new Date(2024, 0),
      },
      3: { ...version('4', spring), size: 4 },
    },
    { Lán: '1', Díl: '3' },
  ],
  ['nobody has told what its block was before', { 1: { ...version('10', spring), size: 10 } }, { Lán: '1' }],
])('the land of a past year stays what it was when %s', async (how, blocks, fields) => {
  // The length of the title makes the name of the farmer, so each case has a farm of its own.
  // Titles of equal length would share one.
  const farmer = await server.person(`${how.length}.drive@farma.cz`)
  asUser(farmer.userId, () => {
    const codes = (IDDPB: string) => ({ IDDPB, ZKOD: IDDPB, CTVEREC: '640-1130' })
    // The values of the register go into `land_area` with the codes, while size, outline, history
    // and the archived day stay on the block itself.
    for (const [id, { KULTURA, VYMERA, PLATNOSTOD, created, ...block }] of Object.entries(blocks)) {
      const _id = EagriLandAreas.insert({
        ...block,
        land_area: { ...codes(id), KULTURA, VYMERA, PLATNOSTOD },
      } as object)
      // Written in a second step, so that the block bears this day whatever the insert has set.
      if (created) EagriLandAreas.update(_id, { $set: { created } })
    }
    // The fields have no outline and are tied to a block by its codes alone. In the first case
    // that is the new number, which didn't exist in the year asked for.
    for (const [name, id] of Object.entries(fields))
      Fields.insert({ name, size: 5, land_area: codes(id), valid_from: new Date(2015, 0, 1) })
  })
  const year = { from: new Date(2025, 0, 1), to: new Date(2025, 11, 31, 23, 59, 59) }
  const { overall, withoutBlock } = await farmer.call<ManureAnswer>('Orvana_Reports_GetManuresReport', year)
  // The empty list matters as much as the sum: a field whose block is newer than the year mustn't
  // be named as lying outside the farm's blocks.
  expect([overall.land_area_ha, withoutBlock]).toEqual([10, []])
})
