/*
 * Checks that a farm with two firms of its own gets its books, diesel figures and statements firm
 * by firm. One farm is set up before the tests and shared by them: 10 ha of the main firm, 4 ha of
 * the other and 5 ha of a customer, with work in March 2026. Reports are asked for by a firm's
 * name, or by -1 for the own firms together. Tests about land that changes hands add fields with
 * work or crops of earlier years and archive them at their end.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { Users } from '../../accounts/data/users.ts'
import '../../accounts/server/index.ts'
import '../../activities/server/index.ts'
import { EagriLandAreas } from '../../eagri/data/landBlocks.ts'
import '../../eagri/server/index.ts'
import { Fields } from '../../fields/data/fields.ts'
import '../../fields/server/index.ts'
import { Machines } from '../../machines/data/machines.ts'
import '../../machines/server/index.ts'
import { asUser } from '../../platform/server.ts'
import type { LandActivitiesRow } from '../data/activitiesOnLand.ts'
import type { CropsReportRow } from '../data/cropSequence.ts'
import type { FuelBook } from '../data/fuel.ts'
import { FuelReportPdf } from '../data/fuelRefund.ts'
import type { ManureAnswer } from '../data/manures.ts'
import './index.ts'
import { testFarm } from './testFarm.ts'

let farm: Awaited<ReturnType<typeof testFarm>>
const AGRO = { OBCHODNIJMENO: 'Agro Dvůr s.r.o.', IC: '27481531' }
/** The farmer calls him otherwise than the registry. */
const SON = { OBCHODNIJMENO: 'Petr Dvůr ml.', IC: '12345679' }
/**
 * The second firm's name differs from the one on its land, so its number is what ties the two
 * together. The first entry is also set as the profile's current company, which the statement
 * takes when no firm is named.
 */
const firms = [
  { _id: 'agro', name: AGRO.OBCHODNIJMENO, id: AGRO.IC },
  { _id: 'son', name: 'Petr', id: SON.IC, city: 'Lhota' },
]

beforeAll(async () => {
  farm = await testFarm()
  const { jana, newField, work, feed } = farm
  Users.update(jana.userId, { $set: { 'profile.companies': firms, 'profile.company': firms[0] } })
  // Gives the field and EagriLandAreas the same block. What the caller passes is spread last, so
  // it adds the user and could override the block's defaults.
  const land = (name: string, size: number, more: object) => {
    const id = newField(name, size)
    const block = { IDDPB: name, ZKOD: name, CTVEREC: '660-1120', KULTURA: 'R', PLATNOSTOD: '2015-01-01' }
    asUser(jana.userId, () => {
      Fields.update(id, { $set: { land_area: { ...block, ...more } } })
      EagriLandAreas.insert({ size, land_area: { ...block, VYMERA: String(size), ...more } })
    })
    return id
  }
  const large = land('Velká', 10, { UZIVATEL: AGRO })
  const small = land('Malá', 4, { UZIVATEL: SON })
  // Its customer mark keeps these 5 ha out of -1, which comes to 14 ha and not 19.
  const hired = land('Cizí', 5, { customer: 1, UZIVATEL: { OBCHODNIJMENO: 'Soused', IC: '00012343' } })
  const machine_id = asUser(jana.userId, () => Machines.insert({ name: 'Zetor' }))
  const burned = (consumed: number) => ({ machine_id, fuel: { consumed, unit: 'l' } })
  feed({ [large]: 10, [small]: 4, [hired]: 5 }, '2026-03-02', 50)
  // Litres are for the whole work and are shared by area: 140 l over 14 ha make 100 l and 40 l,
  // and the next 14 l make 10 l and 4 l.
  work('tilling', { [large]: 10, [small]: 4 }, '2026-03-03', burned(140))
  work('transport', { [large]: 10, [small]: 4 }, '2026-03-04', burned(14))
  // With no field there is no firm to charge, so these 3 l count in the book of -1 alone.
  work('transport', {}, '2026-03-05', burned(3))
  // Areas of zero give no ratio. The 5 l stay whole with the son, whose field is listed first.
  work('transport', { [small]: 0, [large]: 0 }, '2026-03-06', burned(5)) // can't be shared out
})
afterAll(() => farm.server.close())

const year = { from: new Date(2026, 0, 1), to: new Date(2026, 11, 31, 23, 59, 59, 999) }
interface Row {
  fieldName?: string
}

test('filters offer the farm’s own firms beside its customers, and nobody removes their land as a customer’s', async () => {
  const { jana, server } = farm
  const names = [AGRO.OBCHODNIJMENO, SON.OBCHODNIJMENO, 'Soused']
  expect(await jana.call('Orvana_Fields_GetCustomers')).toEqual(names)
  expect(await jana.call('Orvana_Fields_GetCustomersCid')).toMatchObject([{ name: 'Soused' }])

  const other = await server.person('ota@farma.cz')
  const add = (UZIVATEL: object) =>
    asUser(other.userId, () => Fields.insert({ name: 'Lán', size: 1, valid_from: year.from, land_area: { UZIVATEL } }))
  // One number under two names is still a single firm, and a user with an empty or missing name
  // counts for none, so this farm has nothing to choose between and the filter stays empty.
  for (const user of [AGRO, { ...AGRO, OBCHODNIJMENO: 'Agro Dvůr a.s.' }, { OBCHODNIJMENO: '' }, {}]) add(user)
  expect(await other.call('Orvana_Fields_GetCustomers')).toEqual([])
})

test.each([
  ['-1', ['Malá', 'Velká'], 14, firms],
  [AGRO.OBCHODNIJMENO, ['Velká'], 10, [firms[0]]],
  [SON.OBCHODNIJMENO, ['Malá'], 4, [firms[1]]],
])('the books of %s have its land alone, and name it', async (customer, fields, hectares, named) => {
  const { jana } = farm
  // Some books answer with bare rows and others wrap them in a report. Names are made distinct and
  // sorted, so neither repeated rows nor their order matters to the comparison.
  const of = async (book: string, season?: number) => {
    const answer = await jana.call<Row[] | { report: Row[] }>(book, { ...year, customer, ...(season && { season }) })
    const rows = Array.isArray(answer) ? answer : answer.report
    return [...new Set(rows.flatMap(({ fieldName }) => fieldName || []))].sort()
  }
  expect(await of('Orvana_Reports_GetFieldsFertilizersReport', 2026)).toEqual(fields)
  expect(await of('Orvana_Reports_GetFieldsActivitiesReport', 2026)).toEqual(fields)
  expect(await of('Kelmora_CropsReport')).toEqual(fields)
  const manures = await jana.call<ManureAnswer>('Orvana_Reports_GetManuresReport', { ...year, customer })
  expect(manures.overall.land_area_ha).toBe(hectares)
  const whose = await jana.call<object[]>('Orvana_Reports_GetFirms', ...(customer === '-1' ? [] : [customer]))
  expect(whose).toMatchObject(named.map(firm => ({ name: firm?.name, id: firm?.id })))
})

// The firms' books add up to 159 l: 100 + 10 for the main one and 40 + 4 + 5 for the son. The 3 l
// without land bring -1 to 162.
test.each([
  ['-1', 162, [AGRO.OBCHODNIJMENO, SON.OBCHODNIJMENO]],
  [AGRO.OBCHODNIJMENO, 110, [AGRO.OBCHODNIJMENO]],
  [SON.OBCHODNIJMENO, 49, [SON.OBCHODNIJMENO]],
])('the fuel book of %s has its share of drives, and none that name no land', async (customer, litres, claimants) => {
  const asked = { ...year, customer, showTransports: true }
  const book = await farm.jana.call<FuelBook>('Orvana_Reports_GetFuelReport', asked)
  expect(book.report.overall.consumption).toBeCloseTo(litres, 6)
  expect(book.claimants).toEqual(claimants)
})

// Months count from zero, so month 2 is March, which holds all the fixture's drives; that is why
// the litres equal those of the year's book.
test.each([
  ['the main firm, where none is named', {}, firms[0]!, '10', '110'],
  ['another that is named', { firm: SON.OBCHODNIJMENO }, firms[1]!, '4', '49'],
])('of several firms the statement is for %s, with the diesel of its land', async (_, asked, firm, area, litres) => {
  const hash = await farm.jana.call<string>('Orvana_FuelReport_Pdf', { month: 2, year: 2026, ...asked })
  // The call returns just a hash; the stored statement is looked up by it as its owner. Area and
  // litres are kept there as text.
  const { report, user } = asUser(farm.jana.userId, () => FuelReportPdf.findOne({ hash }))!
  expect(user).toMatchObject({ name: firm.name, id: firm.id })
  expect(report).toMatchObject({ area, consumption: litres })
})

test.each([
  ['had it', AGRO.OBCHODNIJMENO, 2025],
  ['had it by its former name', 'Statek Dvůr', 2024],
])('work on land that passes to the other firm stays in the books and the claim of the one that %s', async (...row) => {
  const { jana, newField, work, feed } = farm
  // This year hides the file's range of the same name. It differs between the two cases, so the
  // diesel of one can't add to the April figures of the other.
  const [, then, year] = row
  const id = newField('Předaná', 6)
  const ended = newField('Rozdělená', 3)
  asUser(jana.userId, () => {
    const land_area = { ZKOD: 'Předaná/1', CTVEREC: '660-1120', KULTURA: 'R', UZIVATEL: SON }
    const former_blocks = [{ ...land_area, ZKOD: 'Předaná', PLATNOSTDO: `${year}-04-14` }]
    const UZIVATEL = { ...AGRO, OBCHODNIJMENO: then }
    // The day in until still belongs to the former firm: the 30 l of the 14th are its own, the 7 l
    // of the 15th go to the son.
    const former_users = [{ UZIVATEL, until: `${year}-04-14` }]
    Fields.update(id, { $set: { land_area, former_blocks, former_users } })
    // nobody tells it a new name
    Fields.update(ended, { $set: { 'land_area.UZIVATEL': UZIVATEL, valid_to: new Date(2023, 0, 1) } })
    const machine_id = Machines.insert({ name: 'Fendt' })
    for (const [day, consumed] of [
      [`${year}-04-14`, 30],
      [`${year}-04-15`, 7],
    ] as const)
      work('tilling', { [id]: 6 }, day, { machine_id, fuel: { consumed, unit: 'l' } })
  })
  feed({ [id]: 6 }, `${year}-04-10`, 50)
  const april = { from: new Date(year, 3, 1), to: new Date(year, 3, 30) }
  const works = async (customer: string) => {
    const asked = { ...april, season: year, customer, fieldIds: [id] }
    const rows = await jana.call<LandActivitiesRow[]>('Orvana_Reports_GetFieldsActivitiesReport', asked)
    return rows.flatMap(({ code, activities }) => activities.map(({ blockThen }) => [code, blockThen]))
  }
  // Asked for together, the land stands under its present block, and work done before the change
  // also names the block of that time. A single firm's book uses the block it had itself, so there
  // blockThen is undefined.
  const before = ['Předaná/1', '660-1120 Předaná']
  expect(await works('-1')).toEqual([before, before, ['Předaná/1', undefined]])
  for (const [customer, litres, blocks] of [
    [AGRO.OBCHODNIJMENO, '30', ['Předaná', 'Předaná']],
    [then, '30', ['Předaná', 'Předaná']], // as a kept filter may still call it
    [SON.OBCHODNIJMENO, '7', ['Předaná/1']],
  ] as const) {
    const { consumption } = await jana.call<{ consumption: string }>('Orvana_FuelReport_GetFigures', {
      month: 3,
      year,
      firm: customer,
    })
    expect(consumption).toBe(litres)
    expect(await works(customer)).toEqual(blocks.map(code => [code, undefined]))
  }
  // Later tests use the same farm, so both fields are put away; an expectation that fails earlier
  // leaves them in place.
  asUser(jana.userId, () =>
    Fields.update({ _id: { $in: [id, ended] } }, { $set: { archived: new Date() } }, { multi: true }),
  )
})

test('land is in the books of each firm that had it as a period began or ended, on the block where it worked last', async () => {
  const { jana, newField, work } = farm
  const id = newField('Odevzdaná', 5)
  const block = (ZKOD: string) => ({ ZKOD, CTVEREC: '660-1120', KULTURA: 'R' })
  const former_blocks = [
    { ...block('první'), PLATNOSTDO: '2022-02-28' },
    { ...block('druhý'), PLATNOSTDO: '2022-04-14' },
  ]
  const former_users = [{ UZIVATEL: AGRO, until: '2022-04-14' }]
  asUser(jana.userId, () =>
    Fields.update(id, { $set: { land_area: { ...block('třetí'), UZIVATEL: SON }, former_blocks, former_users } }),
  )
  const codes = async (customer: string, from: number, to: number) => {
    const asked = { season: 2022, from: new Date(2022, from, 1), to: new Date(2022, to, 28), fieldIds: [id], customer }
    const rows = await jana.call<LandActivitiesRow[]>('Orvana_Reports_GetFieldsActivitiesReport', asked)
    return rows.map(({ code }) => code)
  }
  const [agro, son] = [AGRO.OBCHODNIJMENO, SON.OBCHODNIJMENO]
  // March to May spans the handover on 14 April, so both firms list the field. No work is entered
  // yet, hence the present block for both. The next line asks for periods wholly after and wholly
  // before it, and gets nothing.
  expect([await codes(agro, 2, 4), await codes(son, 2, 4)]).toEqual([['třetí'], ['třetí']])
  expect([await codes(agro, 4, 5), await codes(son, 0, 1)]).toEqual([[], []])
  // These must come after the checks above, which rely on a field without work. The first falls on
  // první and the second on druhý, and the later one gives the block.
  work('tilling', { [id]: 5 }, '2022-02-10')
  work('tilling', { [id]: 5 }, '2022-04-10')
  expect(await codes(agro, 0, 4)).toEqual(['druhý'])
  asUser(jana.userId, () => Fields.update(id, { $set: { archived: new Date() } }))
})

test('a crop on land that was split off for the other firm stands once, with the firm that harvests it', async () => {
  const { jana, newField, grow } = farm
  const at = new Date('2024-04-10T00:00')
  const whole = newField('Dlouhý', 16)
  const parts = { [newField('Dlouhý', 10)]: AGRO, [newField('Dlouhý 2', 6)]: SON }
  asUser(jana.userId, () => {
    Fields.update(whole, { $set: { 'land_area.UZIVATEL': AGRO, valid_to: at } })
    for (const [id, UZIVATEL] of Object.entries(parts))
      Fields.update(id, { $set: { 'land_area.UZIVATEL': UZIVATEL, valid_from: at, previous_field_id: whole } })
  })
  // The same wheat is entered on the whole field until the split and on both parts from the next
  // day. Marked as passed on, the 16 ha stay out, leaving 10 and 6.
  grow(whole, 'wheat', '2023-10-01', '2024-04-09', { passed_on: true })
  for (const id of Object.keys(parts)) grow(id, 'wheat', '2024-04-10', '2024-08-01')
  for (const [customer, hectares] of [
    ['-1', [10, 6]],
    [AGRO.OBCHODNIJMENO, [10]],
    [SON.OBCHODNIJMENO, [6]],
  ] as const) {
    const asked = { from: new Date(2024, 0, 1), to: new Date(2024, 11, 31), cropNames: ['wheat'], customer }
    const rows = await jana.call<CropsReportRow[]>('Kelmora_CropsReport', asked)
    expect(rows.map(row => row.coveredAreaHa)).toEqual(hectares)
  }
  const all = { _id: { $in: [whole, ...Object.keys(parts)] } }
  asUser(jana.userId, () => Fields.update(all, { $set: { archived: new Date() } }, { multi: true }))
})

// Soused is a customer and not one of the farm's firms. The same month gives a statement when no
// firm is named, so an unknown name has to be refused and not replaced by the main firm.
test('nobody gets a statement for the land of another firm than he has named', async () => {
  const asked = { month: 2, year: 2026, firm: 'Soused' }
  await expect(farm.jana.call('Orvana_FuelReport_Pdf', asked)).rejects.toMatchObject({ error: 404 })
})
