/*
 * Runs the fuel book, its CSV file and the refund statement against a running test server, with
 * fields, machines and works written straight into one farmer's account. Each test stores works,
 * asks for a span of days and compares rows, sums or groups. What is stored stays for the tests
 * after it, so they are mostly kept apart by their days or by the field asked for. The first asks
 * for all of March and has to run before the second, which writes into that month.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import { Activities, type Activity, type ActivityDraft } from '../../activities/data/activities.ts'
import { ActivitySystemTypes, UserActivities } from '../../activities/data/userActivities.ts'
import '../../activities/server/index.ts'
import { readNumber } from '../../core/data/numbers.ts'
import { TillingTypes } from '../../core/data/tables/tillingTypes.ts'
import '../../eagri/server/index.ts'
import { type Field, Fields } from '../../fields/data/fields.ts'
import '../../fields/server/index.ts'
import { Machines } from '../../machines/data/machines.ts'
import '../../machines/server/index.ts'
import { asUser } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import { readCsv } from '../../widgets/data/sheets.ts'
import type { FuelReportApi, FuelReportRow } from '../data/fuel.ts'
import { fuelCsv } from '../data/fuelExports.ts'
import { FuelReportPdf, REFUND_PDF } from '../data/fuelRefund.ts'
import './index.ts'

type Answer = Awaited<ReturnType<typeof FuelReportApi.getReport.call>>

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
let zetor: string
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  zetor = newMachine('Zetor', '1J3 0071')
})
afterAll(() => server.close())

const asJana = <R>(what: () => R): R => asUser(jana.userId, what)
const newMachine = (name: string, registration: string) => asJana(() => Machines.insert({ name, registration }))
const newField = (name: string, size: number, land_area?: Field['land_area']) =>
  asJana(() => Fields.insert({ name, size, valid_from: new Date(2015, 0, 1), ...(land_area && { land_area }) }))

/** Eight hours of tillage, unless it says otherwise. */
function work(day: string, litres: number, areas: Record<string, number>, more: ActivityDraft = {}): string {
  const land_areas = Object.entries(areas).map(([land_area_id, covered_area]) => ({ land_area_id, covered_area }))
  return asJana(() =>
    Activities.insert({
      activity_type: 'tilling',
      machine_id: zetor,
      fuel: { consumed: litres, unit: 'l' },
      from_date: new Date(`${day}T08:00`),
      to_date: new Date(`${day}T16:00`),
      land_areas,
      ...more,
    }),
  )
}

/**
 * Both ends are midnights, yet the last day counts in full: a span of one day finds works that
 * begin at 08:00 on it.
 */
const during = (from: string, to = from) => ({ from: new Date(`${from}T00:00`), to: new Date(`${to}T00:00`) })
const book = (asked: object) => jana.call<Answer>('Orvana_Reports_GetFuelReport', asked)
/**
 * Where works differ in whole litres, this number tells which work a row is.
 */
const litresOf = (row: FuelReportRow) => Math.round(row.fuel_consumed)

test('the book lists what each field took, and sums it by machines', async () => {
  const [large, small] = [newField('Velká', 2.5, { district: { KUNAZEV: 'Lhota' } }), newField('Malá', 1)]
  const hired = newField('Cizí', 5, { customer: 1 })
  const other = newMachine('Zetor', '5J1 2020')
  work('2026-03-02', 100, { [large]: 3, [small]: 1 }, { activity_data: { tilling_type: 2 } })
  work('2026-03-03', 8, {}, { activity_type: 'transport', distance: 20_000, machine_id: other })
  work('2026-03-04', 70, { [hired]: 5 }) // the neighbour claims it
  work('2026-03-05', 70, { [small]: 1 }, { is_not_confirmed: true })
  work('2026-03-05', 70, { [small]: 1 }, { planned: true, done: false })
  work('2026-03-05', 70, { [small]: 1 }, { archived: new Date() })
  // nobody can claim these, and the farmer is told so
  work('2026-03-05', 70, { [small]: 1, [large]: 1 }, { machine_id: 'of nobody' })
  work('2026-03-06', 5.5, { [small]: 1 }, { machine_id: undefined })
  work('2026-03-06', 0, { [small]: 1 }, { machine_id: undefined })
  work('2026-03-06', 9, { [hired]: 1 }, { machine_id: undefined })
  asJana(() => Machines.update(other, { $set: { deleted: true } })) // its fuel was burned all the same

  const { report, briefReport, taxReport } = await book(during('2026-03-01', '2026-03-31'))
  // 100 litres on 3 + 1 hectares make 75 and 25. The 25 per hectare rests on the 3 hectares
  // written down (75 / 3), while the area shown stops at the field's 2.5. toMatchObject also holds
  // an array to its length, so a work that belongs outside the book would fail as a fourth row.
  expect(report.report).toMatchObject([
    {
      fieldName: 'Velká',
      fuel_consumed: 75,
      fuel_consumed_ha: 25,
      coveredAreaHa: 2.5,
      distance: 0,
      specific_activity_type: TillingTypes.getLabel(2),
      formattedDuration: '8\u00a0h',
    },
    { fieldName: 'Malá', fuel_consumed: 25 },
    { activity_type: 'transport', fuel_consumed: 8, fuel_consumed_km: 40, distance: 20 },
  ])
  // Machines of the same name keep a line each. The covered area adds the capped hectares, 2.5 + 1
  // = 3.5.
  expect(report.machines).toMatchObject([
    { key: 'Zetor', value: { registration: '1J3 0071', covered_area: 3.5, fuel_consumed: 100, fuel_km: null } },
    { key: 'Zetor', value: { registration: '5J1 2020', distance: 20, fuel_km: 40, fuel_ha: null } },
  ])
  // 70 litres of the unknown machine and 5.5 of the work with none. The work of 0 litres and the
  // one on the customer's field are not counted.
  expect(report.withoutMachine).toEqual({ works: 2, litres: 75.5 })
  expect(briefReport).toEqual({ areas: ['Lhota'], activities: ['tilling', 'transport'], overallConsumption: 108 })
  // The rate is 4 380 for a thousand litres, as the statement further down shows, so 108 litres
  // give back 473,04.
  expect(taxReport).toMatchObject({ area: '3,5', consumption: '108', tax_back_amount: '473,04', month: 'březen' })
})

test('the sum of the book is that of its lines, and a work on several fields loses no drop', async () => {
  const [first, second, third] = ['Horní', 'Dolní', 'Prostřední'].map(name => newField(name, 9)) as [
    string,
    string,
    string,
  ]
  work('2026-03-11', 100, { [first]: 3, [second]: 3, [third]: 3 })
  // a field on which nothing was done takes nothing of the rounding
  work('2026-03-12', 0.01, { [first]: 7, [second]: 7, [third]: 0 })
  // each of these is a little less than two decimals tell
  for (const day of ['13', '14', '15'])
    work(`2026-03-${day}`, 0, { [first]: 1.5 }, { fuel: { consumed: 5.333, unit: 'l/ha' } })
  const { report, briefReport, taxReport } = await book(during('2026-03-11', '2026-03-16'))
  const told = readCsv(fuelCsv(report)).flatMap(cells => readNumber(cells[16] ?? '') ?? [])
  // A third of 100 is 33.33, and one row takes the hundredth left over, so the three still make
  // 100. 5.333 litres on each of 1.5 hectares are 7.9995, told as 8.
  expect(told).toEqual([33.33, 33.34, 33.33, 0.01, 8, 8, 8])
  // The sum adds the rounded lines: 100 + 0.01 + 3 × 8. The raw amounts would make 124.0085, which
  // a closeness of six decimals refuses.
  expect(report.overall.consumption).toBeCloseTo(124.01, 6)
  expect([briefReport.overallConsumption, taxReport.consumption]).toEqual([report.overall.consumption, '124,01'])
})

test.each([
  ['the registry', { can_update: true }],
  ['the farmer', {}],
])(
  'a work that is corrected and put right has its hectares again on a field that %s has measured anew',
  async (_, how) => {
    const _id = newField('Nově změřené', 12.21)
    const day = '2026-07-01'
    // The smaller size holds from the very day of the work, so the 12.21 hectares written down
    // exceed the field's new 11.96.
    const versions = [
      { PARCELAVERZEOD: '2015-01-01', PARCELAVERZEDO: '2026-06-30', VYMERA: '12.21' },
      { PARCELAVERZEOD: day, VYMERA: '11.96' },
    ]
    const time = { from_date: new Date(`${day}T08:00`), to_date: new Date(`${day}T09:00`) }
    const on = (covered_area: number) => [{ land_area_id: _id, covered_area }]
    const fuel = { consumed: 10, unit: 'l/ha' }
    const save = (work: object) => jana.call<Activity>('Kelmora_Activities_SubmitActivity', work)
    const work = await save({ activity_type: 'tilling', machine_id: zetor, fuel, ...time, land_areas: on(12.21) })
    asJana(() => Fields.update(_id, { $set: { size: 11.96, ...how, parcel: { PARCELAVERZE: versions } } }))
    // Taken after the new measuring, so only the two corrections lie between both answers. The
    // work that the other case left on this day is in both alike.
    const before = (await book(during(day))).report.report
    // Reassigned from each answer, because the next save sends as `before` what the server holds
    // by then.
    let { land_areas } = work
    for (const hectares of [6, 12.21]) {
      const now = land_areas!.map(area => ({ ...area, covered_area: hectares }))
      ;({ land_areas } = await save({ _id: work._id, before: { land_areas }, land_areas: now }))
    }
    expect((await book(during(day))).report.report).toEqual(before)
  },
)

// The first work runs from 08:00 to 16:00 in each case; a row gives the hours of the second, and
// its litres and machine where they matter. A default replaces only undefined, so the 0 litres
// stay 0.
test.each<[string, 'twice' | 'once', string[], number?, string?]>([
  ['is the same, written down by hand and confirmed from the GPS', 'twice', ['07:48-16:10']],
  ['is a part of it', 'twice', ['09:00-11:00']],
  ['began a little before the first one ended', 'once', ['15:30-18:00']],
  ['took no fuel of its own, as it was done in the same pass', 'once', ['08:00-16:00'], 0],
  ['was done by another machine', 'once', ['08:00-16:00'], 20, 'Fendt'],
  ['was merged, and the first fits into its pause', 'once', ['07:00-08:00', '16:00-18:00']],
])('of two works on a field the second %s: its fuel is counted %s', async (_, counted, times, litres = 20, by = '') => {
  const [field, day] = [newField('Za humny', 4), '2026-08-03']
  // Several spans make a merged work. Its outer times, 07:00 to 18:00, would cover the first work,
  // but its shifts only touch it at 08:00 and 16:00.
  const shifts = times.map(time => {
    const [from_date, to_date] = time.split('-').map(each => new Date(`${day}T${each}`)) as [Date, Date]
    return { work_id: time, from_date, to_date }
  })
  const first = work(day, 30, { [field]: 4 })
  const second = work(
    day,
    litres,
    { [field]: 4 },
    {
      from_date: shifts[0]!.from_date,
      to_date: shifts.at(-1)!.to_date,
      ...(shifts.length > 1 && { shifts }),
      ...(by && { machine_id: newMachine(by, '5J1 2020') }),
    },
  )
  // Each case has a new field and asks for it alone, as all cases store their works on the same
  // day.
  const { atOnce = [] } = (await book({ ...during(day), fieldIds: [field] })).report
  const found = atOnce.map(({ works }) => works.map(each => each.activity_id).sort())
  expect(found).toEqual(counted === 'twice' ? [[first, second].sort()] : [])
})

test('works of the same time stand in the same order in each page and file', async () => {
  const field = newField('Klínek', 4)
  const add = (_id: string, litres: number, to: string) =>
    work('2026-05-01', litres, { [field]: 4 }, { _id: _id.repeat(24), to_date: new Date(`2026-05-01T${to}`) })
  // All three begin at 08:00. The one that ends at 09:00 comes first; a and c have equal times, so
  // their ids decide, against the order in which they were stored.
  add('c', 1, '16:00')
  add('b', 2, '09:00')
  add('a', 3, '16:00')
  expect((await book(during('2026-05-01'))).report.report.map(litresOf)).toEqual([2, 3, 1])
})

test('who writes a work down may put it into the book or leave it out', async () => {
  const field = newField('Lán', 4, { UZIVATEL: { OBCHODNIJMENO: 'Novák' } })
  asJana(() =>
    UserActivities.insert({
      name: 'Odvoz sněhu',
      type_id: 'odvozsnehu',
      system_type: ActivitySystemTypes.TYPE.GENERAL,
      force_include_fuel_report: true,
    }),
  )
  const day = '2026-04-01'
  // The litres name the works in the lists below. For not_included_in_fuel_report, true keeps a
  // work out and false puts it in against its type; without it the type decides, so the plain book
  // has 3 but not 2.
  work(day, 1, { [field]: 4 })
  work(day, 2, { [field]: 4 }, { activity_type: 'scout_undecided' })
  work(day, 3, { [field]: 4 }, { activity_type: 'scout_undecided', not_included_in_fuel_report: false })
  work(day, 4, { [field]: 4 }, { not_included_in_fuel_report: true })
  work(day, 5, {}, { activity_type: 'transport' })
  work(day, 6, {}, { activity_type: 'stalling' })
  work(day, 7, {}, { activity_type: 'odvozsnehu' })
  work(day, 8, { [field]: 4 }, { activity_type: 'pasturing' })
  // sort() without a comparer orders numbers as text, which fits only while the litres have one
  // digit.
  const of = async (more: object) => (await book({ ...during(day), ...more })).report.report.map(litresOf).sort()

  expect(await of({})).toEqual([1, 3, 5, 6, 7, 8])
  // The transport (5) and the stalling (6) have no field and drop out, but the type that is forced
  // into the book (7) stays.
  expect(await of({ customer: '-1' })).toEqual([1, 3, 7, 8])
  expect(await of({ customer: '-1', showTransports: true })).toEqual([1, 3, 5, 7, 8])
  expect(await of({ customer: 'Dvořák' })).toEqual([7])
  expect(await of({ showTransports: 'activity.filter.only_transports' })).toEqual([5])
  // The work put in by hand (3) passes the filters of type and group; the one left out by hand (4)
  // passes none.
  expect(await of({ activityTypes: ['pasturing'] })).toEqual([3, 8])
  expect(await of({ activityGroup: 'activity.filter.group.animals' })).toEqual([3, 6, 8])
  expect(await of({ activityGroup: 'activity.filter.group.plants' })).toEqual([1, 2, 3, 5, 7])
  expect(await of({ fieldIds: ['another'] })).toEqual([])
})

test('works are found by the attributes of the farm, their own or those of their machine', async () => {
  const tatra = asJana(() => Machines.insert({ name: 'Tatra', custom_attributes: { colour: 'red' } }))
  const day = '2026-04-02'
  work(day, 1, {}, { machine_id: tatra, custom_attributes: { order: 'A1' } })
  work(day, 2, {}, { machine_id: tatra })
  work(day, 3, {}, { custom_attributes: { order: 'A1' } })
  const of = async (customAttributes: object) =>
    (await book({ ...during(day), customAttributes })).report.report.map(litresOf).sort()
  // Values in a list are alternatives, while different attributes must hold together. Works 1 and
  // 2 are red through their machine, 1 and 3 carry the order themselves, so both conditions leave
  // 1.
  expect(await of({ colour: ['red', 'blue'] })).toEqual([1, 2])
  expect(await of({ order: 'A1' })).toEqual([1, 3])
  expect(await of({ order: 'A1', colour: 'red' })).toEqual([1])
  expect(await of({ order: '' })).toEqual([1, 2, 3])
})

test('the statement is of the whole month that it names, and only its farmer can fetch it', async () => {
  const field = newField('Podzimní', 10)
  work('2025-10-01', 200, { [field]: 10 })
  work('2025-10-31', 50, { [field]: 10 })
  work('2025-11-01', 999, { [field]: 10 })
  // Months count from zero, so 9 is October. The span is shifted on purpose: 1 October lies before
  // it and still counts, 1 November lies within it and does not.
  const asked = { month: 9, year: 2025, ...during('2025-10-15', '2025-11-15') }
  const key = await jana.call<string>('Orvana_FuelReport_Pdf', asked)
  expect(key).toMatch(/^[0-9ab]{40}$/)
  // The field counts once for each work, 10 + 10 = 20, and 250 litres at 4 380 a thousand make 1
  // 095. The numbers hold no-break spaces, which a plain space would not match.
  expect(asJana(() => FuelReportPdf.findOne({ hash: key }))).toMatchObject({
    report: {
      area: '20',
      consumption: '250',
      tax_back_rate: '4\u00a0380',
      tax_back_amount: '1\u00a0095',
      month: 'říjen',
    },
    user: { name: 'jana' },
  })
  const fetched = (who: Client) =>
    fetch(`http://127.0.0.1:${server.port}${REFUND_PDF}${key}`, { headers: { authorization: `Bearer ${who.token}` } })
  const sheet = await fetched(jana)
  expect(Buffer.from(await sheet.arrayBuffer()).toString('latin1')).toMatch(/^%PDF/)
  // Knowing the key is not enough: another farmer's token gets 404.
  expect((await fetched(await server.person('karel@statek.cz'))).status).toBe(404)
})
