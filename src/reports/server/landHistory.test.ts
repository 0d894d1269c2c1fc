/*
 * Plays random but repeatable histories of farms, whose land is divided, joined, sown, worked and
 * harvested, and checks that the reports neither lose nor double a hectare or an amount. Farm
 * writes each step to the database and remembers the ids; its two subclasses also keep their own
 * account of what the books should say. Each test builds its farms under a person of its own, so
 * that they do not mix, then asks the reports and gathers the deviations in a list that has to be
 * empty.
 */
import * as fc from 'fast-check'
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import '../../activities/server/index.ts'
import { Activities, type Activity } from '../../activities/data/activities.ts'
import { addDays } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { EagriFertilizersNitro } from '../../eagri/data/codeLists/index.ts'
import '../../eagri/server/index.ts'
import { FieldCrops } from '../../fields/data/fieldCrops.ts'
import { type Field, Fields } from '../../fields/data/fields.ts'
import { fieldDivided, fieldsMerged } from '../../fields/data/hangsOnField.ts'
import { ownPart } from '../../fields/data/ownPart.ts'
import { mayBeOtherLand } from '../../fields/data/sizeChange.ts'
import '../../fields/server/index.ts'
import { Machines } from '../../machines/data/machines.ts'
import '../../machines/server/index.ts'
import { asUser, transact } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import type { LandActivitiesRow } from '../data/activitiesOnLand.ts'
import type { CropsReportRow } from '../data/cropSequence.ts'
import { subsidiesCsv } from '../data/exports/cropSequence.ts'
import type { FertilizerReportRow } from '../data/fertilizerRows.ts'
import type { FuelReportApi } from '../data/fuel.ts'
import type { MachinesReportApi } from '../data/machines.ts'
import type { PlantProtectionRow } from '../data/protections.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
let machine_id: string
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  // The 27 here and the dose of 200 kg/ha in Farm.work make the 54 kg of nitrogen per hectare that
  // the first test expects (200 × 27 / 100), so they change together.
  EagriFertilizersNitro.insert({ _id: 'nitrate', NAZ: 'LAV 27', CH_N: 27, KOEFPREP: 1 })
  machine_id = asUser(jana.userId, () => Machines.insert({ name: 'Zetor' }))
})
afterAll(() => server.close())

const begin = new Date('2023-01-01T00:00')
const onDay = (day: number) => addDays(begin, day)
/**
 * The first fields begin years before day 0, so no step can fall before them.
 */
const [EVER, DAYS] = [new Date('2015-01-01T00:00'), 3 * 365]

/** A step picks its fields among those that there are by their number. */
interface Step {
  what: 'divide' | 'join' | 'measure' | 'sow' | 'work' | 'reap'
  day: number
  pick: number
  share: number
}
/**
 * Repeated names weigh the draw: of nine chances work has three, sowing two and the others one
 * each. A share runs from 0.1 to 0.9, so both parts of a divided field have some land.
 */
const step: fc.Arbitrary<Step> = fc.record({
  what: fc.constantFrom('divide', 'join', 'measure', 'sow', 'sow', 'work', 'work', 'work', 'reap'),
  day: fc.integer({ min: 0, max: DAYS }),
  pick: fc.nat(1000),
  share: fc.integer({ min: 1, max: 9 }).map(tenths => tenths / 10),
})
const crops = ['105', '97', '96', '260', '433', '2', '250', '72', '392']

/** What a farmer writes down in any order: land may be divided or joined from a past day. */
class Farm {
  /**
   * The fields that there are now. Steps pick from these by index, so their order decides what a
   * history does.
   */
  fields: Field[] = []
  /**
   * Ended fields stay here too; the index of a field never changes, and the subclasses use it as
   * the number that picks its crop.
   */
  readonly all: Field[] = []
  readonly works: string[] = []
  private readonly isOneCrop: boolean

  constructor(isOneCrop = false) {
    this.isOneCrop = isOneCrop
    // Together 14 ha. Dividing and joining keep that sum, and the second test counts on it.
    for (const size of [10, 4]) this.begin(size, EVER)
    if (isOneCrop) for (const field of this.fields) this.grow(field, '72', EVER)
  }

  protected begin(size: number, valid_from: Date, more: object = {}): Field {
    const land_area = { ZKOD: '1', CTVEREC: '640-1130', KULTURA: 'R' }
    const name = `Lán ${this.all.length}`
    // The stored field is read back, and this object is then kept: later steps take its size and
    // valid_from from memory, not from the database.
    const field = Fields.findOne(Fields.insert({ name, size, valid_from, land_area, ...more }))!
    this.fields.push(field)
    this.all.push(field)
    return field
  }
  protected grow(field: Field, crop_id: string, valid_from: Date, more: object = {}) {
    FieldCrops.insert({ land_area_id: field._id, crop_id, crop_name: crop_id, valid_from, ...more })
  }
  protected end(fields: Field[], at: Date) {
    this.fields = this.fields.filter(field => !fields.includes(field))
    // A field ends one millisecond before its successors begin, so the two never overlap and leave
    // no gap.
    for (const { _id } of fields) Fields.update(_id, { $set: { valid_to: new Date(at.getTime() - 1) } })
  }
  /** The day, or the one after the last of the fields began. */
  protected after(fields: Field[], day: number): Date {
    // Steps come in any order of days, so a field may be younger than the step that divides it. If
    // it began on day 400 and the step says day 100, the change happens on day 401.
    return new Date(Math.max(onDay(day).getTime(), ...fields.map(field => addDays(field.valid_from, 1).getTime())))
  }

  take({ what, day, pick, share }: Step): void {
    // The remainder keeps any pick within the list: with two fields, pick 7 takes the second and
    // its neighbour is the first. With a single field both are the same one, and joining is
    // skipped.
    const field = this.fields[pick % this.fields.length]!
    const other = this.fields[(pick + 1) % this.fields.length]!
    const size = field.size!
    if (what === 'divide') {
      const at = this.after([field], day)
      // The parts must exist before fieldDivided can be told of them, and the old field is ended
      // last. A share of 0.3 makes 3 and 7 ha out of 10.
      const parts = [share, 1 - share].map(part => this.begin(size * part, at, { previous_field_id: field._id }))
      fieldDivided({ field, parts, at })
      this.end([field], at)
    }
    if (what === 'join' && other !== field) {
      const at = this.after([field, other], day)
      const made = this.begin(size + other.size!, at)
      fieldsMerged({ fields: [field, other], made, at })
      this.end([field, other], at)
    }
    if (what === 'measure' && !this.isOneCrop) {
      // The factor runs from 0.92 to 1.08. The field stays the same one and works already written
      // keep their hectares. The size is changed in memory as well as in the database, since later
      // steps read it from the object.
      field.size = size * (0.9 + share / 5)
      Fields.update(field._id, { $set: { size: field.size } })
    }
    if (what === 'sow' && !this.isOneCrop) {
      // The one number pick decides several things at once: each fifth has no end and the others
      // last 90 to 389 days, each third covers half of the field, and the odd ones also write down
      // a planting.
      const valid_to = pick % 5 ? addDays(onDay(day), 90 + (pick % 300)) : undefined
      const covered_area = pick % 3 ? size : size / 2
      const crop = crops[pick % crops.length]!
      this.grow(field, crop, onDay(day), { covered_area, ...(valid_to && { valid_to }) })
      if (pick % 2) this.work([field], day, covered_area / size, { activity_type: 'planting' }, crop)
    }
    // The Set keeps the only field of a farm from being listed twice in one work.
    if (what === 'work') this.work(pick % 2 ? [field] : [...new Set([field, other])], day, share)
    if (what === 'reap') this.work([field], day, 1, { activity_type: 'harvesting', inputs: [] })
  }

  protected work(fields: Field[], day: number, share: number, more: object = {}, seed?: string): void {
    const from_date = addDays(onDay(day), 0)
    // A work begins between 6:00 and 17:00 and takes ten hours, so some run past midnight: day 11
    // begins at 17:00 and ends at 3:00 the next day. The books still have to tell 600 minutes.
    from_date.setHours(6 + (day % 12))
    // The doses below differ in kind: the fertiliser is given per hectare, the protection as 7 l
    // for the whole work, however many fields it has. The expected amounts in the first test
    // repeat these numbers.
    const used = { input_id: 'nitrate', store_item_id: '-1' }
    const work = {
      machine_id,
      fuel: { consumed: 12, unit: 'l/ha' },
      activity_type: 'fertilizing',
      from_date,
      to_date: new Date(from_date.getTime() + 600 * 60_000),
      land_areas: fields.map(({ _id, size = 0 }) => ({
        land_area_id: _id,
        covered_area: this.isOneCrop ? size : size * share,
        full_area: size,
      })),
      inputs: [
        { ...used, input_type: 'fertilizer', dose: 200, dose_unit: 'kg/ha' },
        { ...used, input_type: 'protection', dose: 7, dose_unit: 'l' },
        ...(seed ? [{ ...used, input_type: 'crop', input_id: seed, dose: 20, dose_unit: 'kg/ha' }] : []),
      ],
      ...more,
    }
    this.works.push(Activities.insert(work as Parameters<typeof Activities.insert>[0]))
  }
}

/** Of each work by its id: hectares, and minutes, litres or kilograms. */
type Sums = Map<string, { hectares: number; amount: number }>

/**
 * A work may be spread over several rows, so its parts are added up: rows of 3 and 7 ha give 10.
 * Rows that tell no hectares add 0 to them and still add their amount.
 */
function sumsOf<A extends { activity_id: string; coveredAreaHa?: number }>(
  works: readonly A[],
  amountOf: (work: A) => number,
): Sums {
  const sums: Sums = new Map()
  for (const work of works) {
    const { hectares, amount } = sums.get(work.activity_id) ?? { hectares: 0, amount: 0 }
    sums.set(work.activity_id, {
      hectares: hectares + (work.coveredAreaHa ?? 0),
      amount: amount + amountOf(work),
    })
  }
  return sums
}
const worksIn = <A>(rows: readonly { activities: A[] }[]): A[] => rows.flatMap(row => row.activities)

type Given<Call extends (...asked: never[]) => unknown> = Awaited<ReturnType<Call>>

/**
 * What the work itself says was covered, on all its fields together; the books are measured
 * against this.
 */
const hectaresOf = ({ land_areas = [] }: Activity) =>
  land_areas.reduce((sum, area) => sum + (area.covered_area ?? 0), 0)

test('each hectare, minute, litre and kilogram of a work stands in every book once, whatever became of its land', async () => {
  // The fixed seed gives the same histories in each run, so the number of a history in a failure
  // can be looked up again.
  const histories = await fc.sample(fc.array(step, { minLength: 8, maxLength: 20 }), { numRuns: 200, seed: 7 })
  const farms = asUser(jana.userId, () =>
    transact(() =>
      histories.map((steps, i) => {
        // Each fourth farm bears a single crop and is never measured or sown anew, which the count
        // of nitrogen at the end of this test needs.
        const farm = new Farm(i % 4 === 0)
        steps.forEach(each => farm.take(each))
        return farm
      }),
    ),
  )
  // a book of each year, as work stands with what its field became later, and is written down on what had ended before
  const years = [2023, 2024, 2025].map(year => ({
    season: year,
    from: new Date(`${year}-01-01T00:00`),
    to: new Date(`${year}-12-31T23:59`),
  }))
  const ask = async <Row>(name: string, periods: object[] = years) =>
    (await Promise.all(periods.map(asked => jana.call<Row[]>(`Orvana_Reports_${name}`, asked)))).flat()
  const works = await ask<LandActivitiesRow>('GetFieldsActivitiesReport')
  const sprayed = await ask<PlantProtectionRow>('GetPlantsProtectionReport')
  // Asked for one season and without dates, yet the check below looks here for the fertilised
  // works of all three years.
  const spread = await ask<FertilizerReportRow>('GetFieldsFertilizersReport', [{ season: 2024 }])
  for (const { activities } of [...works, ...sprayed, ...spread]) {
    // Within one row a work may stand more than once only if its lines differ in the former or
    // later field.
    const lines = activities.map(each => `${each.activity_id} ${each.formerField ?? each.laterField}`)
    expect(new Set(lines).size).toBe(lines.length)
  }
  const fuel = await jana.call<Given<typeof FuelReportApi.getReport.call>>('Orvana_Reports_GetFuelReport', {})
  const machines = await jana.call<Given<typeof MachinesReportApi.getReport.call>>(
    'Orvana_Reports_GetMachinesReport',
    {},
  )

  // the diary of diesel tells no more than two decimals
  const litresOf = (work: Activity) => round(12 * hectaresOf(work), 2)
  // Each entry has the name of a book, what it tells of each work, and what that work should
  // amount to. Protection is told per hectare and multiplied back to the 7 l; the duration of
  // machines is divided by 60 to compare it with 600 minutes.
  const books: [string, Sums, (work: Activity) => number][] = [
    ['works', sumsOf(worksIn(works), work => work.fieldDuration), () => 600],
    ['protection', sumsOf(worksIn(sprayed), ({ inputs, coveredAreaHa }) => inputs[0]!.dose! * coveredAreaHa), () => 7],
    [
      'fertilising',
      sumsOf(worksIn(spread), ({ inputs }) => inputs[0]!.absoluteValueInput!.dose),
      work => 200 * hectaresOf(work),
    ],
    ['fuel', sumsOf(fuel.report.report, row => row.fuel_consumed), litresOf],
    ['machines', sumsOf(machines.report.report, row => row.duration / 60), () => 600],
  ]
  const counted = Activities.find({ user_id: jana.userId }).fetch()
  // Guards against a check that passes because hardly any work was written.
  expect(counted.length).toBeGreaterThan(500)
  const wrong = books.flatMap(([book, sums, amountOf]) =>
    counted.flatMap(work => {
      // Harvests are written with no inputs, so these two books owe them nothing.
      if (['protection', 'fertilising'].includes(book) && !work.inputs?.length) return []
      // A work that the book does not have at all counts as zero and so lands among the wrong
      // ones.
      const { hectares, amount } = sums.get(work._id) ?? { hectares: 0, amount: 0 }
      const [land, used] = [hectaresOf(work), amountOf(work)]
      if (Math.abs(hectares - land) < 1e-6 && Math.abs(amount - used) < 1e-4) return []
      const farm = farms.findIndex(each => each.works.includes(work._id))
      return [`${book}: history ${farm} has ${hectares} of ${land} ha and ${amount} of ${used}`]
    }),
  )
  expect(wrong).toEqual([])

  // whoever asks for the fields of today one by one meets each litre once, also those burned before they were fields
  for (const farm of farms.slice(1, 4)) {
    const asked = farm.fields.map(({ _id }) =>
      jana.call<Given<typeof FuelReportApi.getReport.call>>('Orvana_Reports_GetFuelReport', { fieldIds: [_id] }),
    )
    const litres = (await Promise.all(asked)).flatMap(({ report }) => report.report.map(row => row.fuel_consumed))
    const own = counted.filter(work => farm.works.includes(work._id))
    // the book of each field rounds its own part of what was burned on them together
    expect(litres.reduce((sum, each) => sum + each, 0)).toBeCloseTo(
      own.reduce((sum, work) => sum + litresOf(work), 0),
      0,
    )
  }

  // where one crop stands on all land, what was spread on a hectare is what its rows say
  for (const farm of farms.filter((_, i) => i % 4 === 0)) {
    const sizes = new Map(farm.all.map(field => [field._id, field.size!]))
    // A row tells nitrogen per hectare of its field, so it is multiplied by the size of that
    // field. Rows of other farms find no size here and add 0. Ended fields are in the map too, as
    // rows may stand under them.
    const kilograms = spread.reduce((sum, row) => sum + (sizes.get(row.field_id) ?? 0) * row.nutrients.N, 0)
    const given = counted.filter(work => work.inputs?.length && farm.works.includes(work._id))
    expect(kilograms).toBeCloseTo(
      given.reduce((sum, work) => sum + 54 * hectaresOf(work), 0),
      4,
    )
  }
})

/**
 * Its fields are sown by the calendar, so that it is known what each crop has in a year. Wheat comes after wheat, and is
 * entered from its sowing or from New Year, until its harvest or the end of that year.
 */
class SownFarm extends Farm {
  /** Hectares by the year of the harvest and the crop. */
  readonly sown = new Map<string, number>()
  /** It was divided near to where a crop ends: that has the hectares of its part since. */
  isDrawnNear = false

  /**
   * Looks at the crops before super.take, which ends the field and begins its parts. The parts are
   * only sketched here with the sizes that they will have, and a farm marked in this way is left
   * out of the comparison by year.
   */
  override take(change: Step): void {
    const field = this.fields[change.pick % this.fields.length]!
    const parts = [change.share, 1 - change.share].map(share => ({ _id: `${share}`, size: field.size! * share }))
    const isNear = ({ covered_area = 0 }) => {
      const own = ownPart(covered_area, { field, parts, at: EVER })
      return !!own && mayBeOtherLand(own.size!, covered_area)
    }
    if (change.what === 'divide' && FieldCrops.find({ land_area_id: field._id }).fetch().some(isNear))
      this.isDrawnNear = true
    super.take(change)
  }

  spring(year: number): void {
    const at = new Date(`${year}-03-15T00:00`)
    // A field is free unless a crop on it that is not archived ends after 15 March. Wheat sown in
    // the autumn before lasts at least until the end of July, so its field is passed over.
    const isFree = ({ _id }: Field) => !FieldCrops.findOne({ land_area_id: _id, archived: null, valid_to: { $gt: at } })
    this.sow(this.fields.filter(isFree), () => at, year, ['96', '433', undefined, '2'], year % 2 ? '08-20' : '12-31')
  }
  autumn(year: number): void {
    const [october, newYear] = [new Date(`${year}-10-01T00:00`), new Date(`${year + 1}-01-01T00:00`)]
    // Fields numbered 0, 3, 6 and so on have their crop entered from New Year, the others from
    // October.
    const from = (number: number) => (number % 3 ? october : newYear)
    // Sows all fields, even those whose crop of this year is entered until the end of December:
    // the new crop belongs to the harvest of the next year.
    this.sow(this.fields, from, year + 1, ['105', '105', '260', undefined], year % 2 ? '07-31' : '12-31')
  }
  private sow(
    fields: Field[],
    from: (number: number) => Date,
    year: number,
    ids: (string | undefined)[],
    until: string,
  ): void {
    for (const field of fields) {
      const number = this.all.indexOf(field)
      // The crop moves on by field and year: in spring 2024 field 0 takes the first of four, field
      // 1 the second. An undefined one leaves the field unsown.
      const crop = ids[(number + year) % ids.length]
      if (!crop) continue
      // A change may have begun the field a day later than its step said, and a crop must not
      // begin before its field.
      const since = new Date(Math.max(from(number).getTime(), field.valid_from.getTime()))
      this.grow(field, crop, since, { valid_to: new Date(`${year}-${until}T23:59:59.999`), covered_area: field.size })
      // Counted once at sowing. Later divisions and joins move these hectares to other fields but
      // do not change their sum.
      this.sown.set(`${year} ${crop}`, (this.sown.get(`${year} ${crop}`) ?? 0) + field.size!)
    }
  }
}

test('each hectare stands in the sequence of crops and the application for subsidies with what grew there, or bare', async () => {
  const karel = await server.person('karel@statek.cz')
  // Only the land changes at random here; the crops come from spring and autumn.
  const change = fc.record({
    what: fc.constantFrom('divide' as const, 'join' as const),
    day: fc.integer({ min: 0, max: DAYS }),
    pick: fc.nat(1000),
    share: fc.constantFrom(0.1, 0.4, 0.5),
  })
  const years = [2023, 2024, 2025]
  const histories = await fc.sample(fc.array(change, { minLength: 1, maxLength: 8 }), { numRuns: 150, seed: 7 })
  const farms = asUser(karel.userId, () =>
    transact(() =>
      histories.map(changes => {
        const farm = new SownFarm()
        const dayOfYear = (year: number, day: number) => (year - 2023) * 365 + day
        const events = [
          ...changes.map(each => ({ day: each.day, happen: () => farm.take(each) })),
          ...years.map(year => ({ day: dayOfYear(year, 73), happen: () => farm.spring(year) })),
          ...years.map(year => ({ day: dayOfYear(year, 273), happen: () => farm.autumn(year) })),
        ]
        // Unlike in the first test, the events happen in the order of their days, since sowing
        // depends on which fields there are by then. The sort is stable, so a change on the day of
        // sowing comes first.
        for (const { happen } of events.sort((one, other) => one.day - other.day)) happen()
        return farm
      }),
    ),
  )
  const wrong: string[] = []
  for (const year of years) {
    const asked = { from: new Date(`${year}-01-01T00:00`), to: new Date(`${year}-12-31T23:59:59.999`) }
    const rows = await karel.call<CropsReportRow[]>('Kelmora_CropsReport', asked)
    for (const [i, farm] of farms.entries()) {
      if (farm.isDrawnNear) continue
      const own = rows.filter(row => farm.all.some(field => field._id === row._id))
      const applied = subsidiesCsv(own).split('\n').slice(0, -1)
      // Of each line of the export only the third and fourth columns are read, the hectares and
      // the crop.
      const lines = applied.map(line => line.split(';')).map(([, , hectares = '', crop = '']) => ({ hectares, crop }))
      const crops = ['96', '433', '2', '105', '260']
      const expected = crops.map(crop => farm.sown.get(`${year} ${crop}`) ?? 0)
      // What is left of the 14 ha after the sown crops has to be listed without a crop.
      const bare = 14 - expected.reduce((sum, hectares) => sum + hectares, 0)
      for (const [at, crop] of [...crops, undefined].entries()) {
        const listed = lines
          .filter(line => line.crop === (crop ?? ''))
          .reduce((sum, line) => sum + Number(line.hectares.replace(',', '.')), 0)
        // The list of crops has one more entry, undefined, for bare land. No expected number
        // stands at its index, so it falls back to bare.
        const hectares = expected[at] ?? bare
        if (Math.abs(listed - hectares) > 0.01) wrong.push(`history ${i}, ${year}: ${listed} of ${hectares} ha ${crop}`)
      }
    }
  }
  expect(wrong).toEqual([])

  // whoever asks for the fields of today one by one meets the same crops
  const [from, to] = [new Date('2024-01-01T00:00'), new Date('2024-12-31T23:59:59.999')]
  for (const farm of farms.slice(0, 10)) {
    const asked = farm.fields.map(({ _id }) =>
      karel.call<CropsReportRow[]>('Kelmora_CropsReport', { from, to, fieldIds: [_id] }),
    )
    const rows = (await Promise.all(asked)).flat()
    for (const crop of ['96', '433', '2', '105', '260']) {
      const hectares = rows.reduce((sum, row) => (row.crop_id === crop ? sum + row.coveredAreaHa! : sum), 0)
      expect(hectares).toBeCloseTo(farm.sown.get(`2024 ${crop}`) ?? 0, 2)
    }
    // With the bare land the rows of the single fields still make 14 ha, so no hectare is told
    // under two of them.
    expect(rows.reduce((sum, row) => sum + row.coveredAreaHa!, 0)).toBeCloseTo(14, 2)
  }
})

/** What each field bears, and the hectares of the works done there since the last harvest. */
interface Land {
  /**
   * The crop with the year of its harvest, such as "105 2024", or undefined while the land is
   * bare.
   */
  crop: string | undefined
  waiting: Map<string, number>
}

/** Every harvest is written down, so that it is known which crop a work was for: the next that was harvested there. */
class FedFarm extends Farm {
  /** Hectares by the work, the crop and the year of its harvest. */
  readonly fed = new Map<string, number>()
  /**
   * Field initialisers run after the constructor of Farm, so the first two fields are already
   * there.
   */
  private readonly lands = new Map(this.fields.map(({ _id }): [string, Land] => [_id, bare()]))

  change(step: Step): void {
    const [before, { pick }] = [[...this.fields], step]
    const [crop, other] = [pick, pick + 1].map(i => this.land(before[i % before.length]!).crop)
    // Fields are joined only if they bear the same crop and year, or both nothing, as the account
    // keeps one crop for a field. The neighbour is found by the same remainder as in take.
    if (step.what === 'join' && crop !== other) return
    this.take(step)
    // Comparing the fields before and after shows what take really did; if it changed nothing,
    // both lists are empty and so is the loop.
    const ended = before.filter(field => !this.fields.includes(field)).map(field => this.land(field))
    const begun = this.fields.filter(field => !before.includes(field))
    const size = begun.reduce((sum, field) => sum + field.size!, 0)
    for (const field of begun) {
      const land = { ...bare(), crop }
      // Waiting hectares pass to the new fields by their size: 10 ha of a work on land divided by
      // 0.4 become 4 and 6. A joined field takes them whole from both, and a work done on both
      // adds up.
      for (const [work, hectares] of ended.flatMap(({ waiting }) => [...waiting]))
        add(land.waiting, work, (hectares * field.size!) / size)
      this.lands.set(field._id, land)
    }
  }
  spread(day: number, pick: number): void {
    // The length before the step is the index at which take will put the new work.
    const [work, hectares] = [this.works.length, (field: Field) => field.size!]
    this.take({ what: 'work', day, pick, share: 1 })
    // Take chooses one field or two, so the fields are read back from the work. The share of 1
    // means that each is covered whole.
    const { land_areas = [] } = Activities.findOne(this.works[work]!)!
    for (const field of this.fields)
      if (land_areas.some(area => area.land_area_id === field._id))
        add(this.land(field).waiting, this.works[work]!, hectares(field))
  }
  sow(day: number, year: number, crops: (string | undefined)[]): void {
    for (const field of this.fields) {
      const number = this.all.indexOf(field)
      const crop = crops[(number + year) % crops.length]
      // Land that still bears a crop is not sown over, and an undefined crop leaves it bare.
      if (this.land(field).crop || !crop) continue
      // whoever sows in autumn may enter it from New Year, and an entry ends with the harvest or that year
      const since = crop === '105' && number % 3 === 0 ? new Date(`${year}-01-01T00:00`) : onDay(day)
      const until = crop === '433' || number % 2 ? '12-31' : '08-15'
      this.grow(field, crop, since, { valid_to: new Date(`${year}-${until}T23:59:59.999`), covered_area: field.size })
      this.work([field], day, 1, { activity_type: 'planting' }, crop)
      this.land(field).crop = `${crop} ${year}`
    }
  }
  reap(day: number, crops: string[]): void {
    for (const [i, field] of this.fields.entries()) {
      const land = this.land(field)
      if (!crops.includes(land.crop?.split(' ')[0] ?? '')) continue
      // The index i is smaller than the number of fields, so take picks this very field.
      this.take({ what: 'reap', day, pick: i, share: 1 })
      // The waiting works are credited to the crop before the land is made bare; works after this
      // harvest belong to the next crop.
      this.count(land)
      this.lands.set(field._id, bare())
    }
  }
  finish(): void {
    // Works after the last harvest go to the crop that still stands, such as wheat sown for 2026,
    // or to bare land.
    for (const field of this.fields) this.count(this.land(field))
  }
  private count({ crop, waiting }: Land): void {
    for (const [work, hectares] of waiting) add(this.fed, `${work} ${crop ?? 'bare'}`, hectares)
  }
  private land = ({ _id }: Field) => this.lands.get(_id)!
}
const bare = (): Land => ({ crop: undefined, waiting: new Map() })
const add = (sums: Map<string, number>, key: string, more: number) => sums.set(key, (sums.get(key) ?? 0) + more)

test('each work stands with the crop that was harvested next on its land, whatever became of the field', async () => {
  const petr = await server.person('petr@dvur.cz')
  // land is changed in the last days of a month, and worked before
  const month = fc.record({
    change: fc.constantFrom(undefined, undefined, 'divide' as const, 'join' as const),
    pick: fc.nat(1000),
    share: fc.constantFrom(0.2, 0.4, 0.5),
    day: fc.integer({ min: 7, max: 18 }),
  })
  const histories = await fc.sample(fc.array(month, { minLength: 36, maxLength: 36 }), { numRuns: 30, seed: 7 })
  const farms = asUser(petr.userId, () =>
    transact(() =>
      histories.map(history => {
        const farm = new FedFarm()
        for (const [i, { change, day, ...how }] of history.entries()) {
          // Month 14, counted from 0, is March 2024 and begins about day 426.
          const [year, first] = [2023 + Math.floor(i / 12), Math.round((i * 365.25) / 12)]
          // Within a month the days rise in the order of the calls: sowing on 4, work on 7 to 18,
          // harvest on 20, change of land on 25. The account follows the order of calls and the
          // books follow the dates, so the two must agree.
          if (i % 12 === 3) farm.sow(first + 4, year, ['96', '433'])
          if (i % 12 === 9) farm.sow(first + 4, year + 1, ['105', '105', undefined])
          farm.spread(first + day, how.pick)
          if (i % 12 === 6) farm.reap(first + 20, ['96', '105'])
          if (i % 12 === 8) farm.reap(first + 20, ['433'])
          if (change) farm.change({ what: change, day: first + 25, ...how })
        }
        farm.finish()
        return farm
      }),
    ),
  )
  // Reaches to the end of 2026, because the wheat sown in autumn 2025 ends only in that year.
  const asked = { season: 2026, from: new Date('2023-01-01T00:00'), to: new Date('2026-12-31T23:59') }
  const rows = await petr.call<FertilizerReportRow[]>('Orvana_Reports_GetFieldsFertilizersReport', asked)
  const told = new Map<string, number>()
  const names = new Map(FieldCrops.find({ user_id: petr.userId }).map(({ _id, crop_id }) => [_id, crop_id]))
  for (const { field_crop_id, crop_to, activities } of rows)
    for (const { activity_id, coveredAreaHa } of activities) {
      // Builds the same key as FedFarm.count. The end of a crop always lies in the year of its
      // harvest here, so crop_to gives that year.
      const crop = field_crop_id ? `${names.get(field_crop_id)} ${crop_to!.getFullYear()}` : 'bare'
      add(told, `${activity_id} ${crop}`, coveredAreaHa)
    }
  const wrong = farms.flatMap(({ fed }, i) =>
    [...fed].flatMap(([key, hectares]) => {
      const found = told.get(key) ?? 0
      return Math.abs(found - hectares) < 0.01 ? [] : [`history ${i}: ${found} of ${hectares} ha for ${key}`]
    }),
  )
  expect(wrong).toEqual([])
})
