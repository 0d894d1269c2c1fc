/*
 * Books works of one tractor through the real collections and reads them back through the report
 * of machines, as a signed-in person would. The first hook sets up the firm, the machine and three
 * fields that the tests share, so each test takes a day of its own and asks for that day alone.
 * What is checked is how a work is divided into rows, which rows a choice of field, customer or
 * kind of work leaves, and what the sums say.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import { Users } from '../../accounts/data/users.ts'
import { Activities, type ActivityDraft } from '../../activities/data/activities.ts'
import '../../activities/server/index.ts'
import '../../eagri/server/index.ts'
import { Fields } from '../../fields/data/fields.ts'
import '../../fields/server/index.ts'
import { MImplements } from '../../machines/data/implements.ts'
import { Machines } from '../../machines/data/machines.ts'
import '../../machines/server/index.ts'
import { asUser } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import type { MachinesReportApi } from '../data/machines.ts'
import './index.ts'

type Answer = Awaited<ReturnType<typeof MachinesReportApi.getReport.call>>

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
let zetor: string
let fields: string[]
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  // `asJana` is declared further down. That works because this hook runs after the whole module
  // has been read, and `jana` must be signed in before it is called.
  asJana(() => {
    const companies = [{ _id: 'branch', name: 'Rostlinná výroba' }]
    Users.update(jana.userId, { $set: { 'profile.companies': companies, 'profile.company_branch_id': 'branch' } })
    zetor = Machines.insert({ name: 'Zetor', company_branch_id: 'branch' })
    // The third field is a customer's, with another land user. It stands in the machines' book all
    // the same, and the choice of customer can be tried on it.
    fields = ['Velká', 'Malá', 'Cizí'].map((name, i) =>
      Fields.insert({
        name,
        size: 5,
        valid_from: new Date(2015, 0, 1),
        land_area:
          i < 2 ? { UZIVATEL: { OBCHODNIJMENO: 'Novák' } } : { customer: 1, UZIVATEL: { OBCHODNIJMENO: 'Dvořák' } },
      }),
    )
  })
})
afterAll(() => server.close())

const asJana = <R>(what: () => R): R => asUser(jana.userId, what)
/** 130 minutes, unless it says otherwise. */
const work = (day: string, hectares: readonly number[], more: ActivityDraft = {}) =>
  asJana(() =>
    Activities.insert({
      activity_type: 'tilling',
      machine_id: zetor,
      driver_id: jana.userId,
      from_date: new Date(`${day}T08:00`),
      to_date: new Date(`${day}T10:10`),
      land_areas: hectares.map((covered_area, i) => ({ land_area_id: fields[i]!, covered_area })),
      ...more,
    }),
  )
const book = async (day: string, more: object = {}) => {
  // Both ends are the same midnight though the works begin at 08:00, so the tests count on the
  // last day being taken whole.
  const at = new Date(`${day}T00:00`)
  return (await jana.call<Answer>('Orvana_Reports_GetMachinesReport', { from: at, to: at, ...more })).report
}

test('time, way, fuel and repairs of a work are shared out among its fields, and nothing is lost', async () => {
  const plough = asJana(() => MImplements.insert({ name: 'Pluh', activity_type: 'tilling' }))
  const id = work('2026-03-02', [3, 1, 1], {
    fuel: { consumed: 50, unit: 'l' },
    distance: 10_000,
    machine_repair_price: 100.01,
    machine_repair_hours: 2,
    price: 100,
    price_vat: 21,
    implements: [plough, 'sold'],
    mth_start: 1200,
    mth_end: 1206.5,
    first_record_id: 'told by its unit',
    inputs: [{ input_type: 'fertilizer', dose: 1000, dose_unit: 'kg', store_item_id: '-1' }],
  })
  const { report, machines, overall } = await book('2026-03-02')
  // The fields have 3, 1 and 1 of 5 hectares. Of 130 minutes, which are 7800 seconds, they get
  // 4680, 1560 and 1560; of 50 litres 30, 10 and 10.
  expect(report.map(row => [row.fieldName, row.duration, row.trueDistance, row.fuel_consumed])).toEqual([
    ['Velká', 4680, 6, 30],
    ['Malá', 1560, 2, 10],
    ['Cizí', 1560, 2, 10],
  ])
  // 100.01 would be 60.006 + 20.002 + 20.002. Rounding must not lose the odd hundredth, so it goes
  // to the largest field.
  expect(report.map(row => row.machine_repair_price)).toEqual([60.01, 20, 20])
  // With 21 % of tax the price is 121, of which three fifths are 72.6.
  expect(report.map(row => row.sum_price)).toEqual([72.6, 24.2, 24.2])
  // The implement 'sold' is in no list and leaves just the name of the plough. 1000 kg on 5 ha are
  // 200 kg/ha, and `first_record_id` makes the address one with `zaznam`.
  expect(report[0]).toMatchObject({
    driver: 'jana',
    driver_company_branch: 'Rostlinná výroba',
    machine_company_branch: 'Rostlinná výroba',
    implement_name: 'Pluh',
    mth_end: 1206.5,
    amount: 200,
    amount_unit: 'kg/ha',
    activity_record_url: expect.stringMatching(`^http.*/aktivity/\\?zaznam=${id}$`) as string,
  })
  const sums = {
    duration: 7800,
    formattedDuration: '2\u00a0h 10\u00a0min',
    machine_repair_price: expect.closeTo(100.01) as number,
  }
  expect(machines).toMatchObject([
    { key: 'Zetor', value: { ...sums, fuel_consumed: 50, covered_area: 5, full_area: 5 } },
  ])
  expect(overall).toMatchObject({ ...sums, consumption: 50, trueDistance: 10 })
  // one field has its share, whichever others are asked for
  expect((await book('2026-03-02', { fieldIds: [fields[0]] })).overall).toMatchObject({ duration: 4680 })
  expect((await book('2026-03-02', { customer: 'Dvořák' })).report).toMatchObject([{ fieldName: 'Cizí' }])
})

test('a field that was drawn anew had for a work what was noted then', async () => {
  // The field itself has a size of 5; the 9 noted in the work has to win.
  const land_areas = [{ land_area_id: fields[0]!, covered_area: 2, full_area: 9 }]
  work('2026-03-04', [], { land_areas })
  expect((await book('2026-03-04')).report).toMatchObject([{ fieldAreaHa: 9, coveredAreaHa: 2 }])
})

test('drives are listed when they are asked for, and a group adds its kinds of work', async () => {
  const day = '2026-03-03'
  work(day, [1])
  // A drive without land: it shows what becomes of works that no field and no customer can claim.
  work(day, [], { activity_type: 'transport', machine_repair_price: 10 })
  work(day, [1], { activity_type: 'pasturing' })
  const [first] = (await book(day)).report
  expect(first?.activity_record_url).toMatch(/\/aktivity\/\?activity_id=\w+$/)
  const types = async (more: object) => (await book(day, more)).report.map(row => row.activity_type).sort()
  const animals = { activityGroup: 'activity.filter.group.animals' }
  expect(await types({})).toEqual(['pasturing', 'tilling'])
  // The customer '-1' counts as none chosen, so the drive without land stays.
  expect(await types({ customer: '-1', showTransports: true })).toEqual(['pasturing', 'tilling', 'transport'])
  expect(await types({ showTransports: 'activity.filter.only_transports' })).toEqual(['transport'])
  // Naming the drive as a kind of work isn't enough: without `showTransports` drives are shut out,
  // and nothing is left.
  expect(await types({ activityTypes: ['transport'] })).toEqual([])
  expect(await types({ activityTypes: ['tilling'], ...animals })).toEqual(['pasturing', 'tilling'])
  // A group without chosen kinds doesn't bring in the drives, even when they are to be shown.
  expect(await types({ showTransports: true, ...animals })).toEqual(['pasturing'])
  // Once a customer is chosen, a drive that names no land belongs to nobody's book.
  expect(await types({ showTransports: true, customer: 'Novák' })).toEqual(['pasturing', 'tilling'])
})
