/*
 * Plays the part of the reports in a simulated life of a farm. It first gives two fields to firms
 * and sets up the payroll lists, then offers a step that exports wages. The figures ask the report
 * APIs, mostly book by book, and reduce the answers to values by field and crop that leave out how
 * the work was cut into pieces. The laws reach the same total by several ways, or hold one report
 * against another, and throw where they differ by more than rounding.
 */
import * as fc from 'fast-check'
import { getUserName } from '../../accounts/data/userNames.ts'
import { Users } from '../../accounts/data/users.ts'
import { Activities, type Activity } from '../../activities/data/activities.ts'
import { computeActivityCompleteArea } from '../../core/data/workedArea.ts'
import { CustomAttributesApi } from '../../definitions/data/customAttributes.ts'
import { EnumerationsApi, EnumerationValuesApi } from '../../definitions/data/enumerations.ts'
import { EnumerationsMapApi } from '../../definitions/data/enumerationsMap.ts'
import { UserCompaniesApi } from '../../eagri/data/portal/companiesApi.ts'
import { Fields } from '../../fields/data/fields.ts'
import { AttendanceApi } from '../../people/data/attendance.ts'
import { type Life, type LifeOfArea, type Period, step } from '../../platform/testing.ts'
import { readCsv, sheetCell } from '../../widgets/data/sheets.ts'
import { ActivitiesReportApi } from '../data/activitiesOnLand.ts'
import type { CropRow } from '../data/commonRows.ts'
import { CropsReportApi } from '../data/cropSequence.ts'
import { activitiesCsv } from '../data/exports/activitiesOnLand.ts'
import { fertilizersCsv } from '../data/exports/fertilizers.ts'
import { FieldsFertilizersReportApi } from '../data/fertilizers.ts'
import { FuelReportApi } from '../data/fuel.ts'
import { fuelCsv, fuelSummaryCsv } from '../data/fuelExports.ts'
import { EkosoftApi, EkosoftExportApi } from '../data/payroll.ts'
import { checkErrors } from '../data/payrollColumns.ts'
import { PlantsProtectionsReportApi } from '../data/protections.ts'

/** The books of the years that have begun in the period, each as far as it goes; the next one begins in autumn. */
const books = ({ from, to }: Period) =>
  [2025, 2026, 2027]
    .filter(season => new Date(season, 0, 1) >= from && new Date(season, 0, 1) <= to)
    .filter(season => new Date(season - 1, 6, 1) <= new Date())
    .map(season => ({
      season,
      from: new Date(season, 0, 1),
      to: new Date(Math.min(new Date(season + 1, 0, 1).getTime() - 1, to.getTime())),
    }))

/** What has been done, by field and crop; land on which nothing has been done tells nothing, nor that it has ended since. */
async function told<R extends CropRow & { activities: readonly { formerField?: string | undefined }[] }>(
  period: Period,
  ask: (book: ReturnType<typeof books>[number]) => Promise<readonly R[]>,
) {
  const rows: Record<string, object> = {}
  for (const book of books(period))
    for (const row of await ask(book)) {
      if (!row.activities.length) continue
      // Two rows of a book may share field and crop. The second gets " again" and the third "
      // again again", as a repeated key would overwrite the row before it.
      let name = `${book.season} ${row.fieldName} ${row.crop ?? ''}`
      while (name in rows) name += ' again'
      const activities = row.activities.map(work => ({ ...work, formerField: undefined, laterField: undefined }))
      // until when a crop grows is told once it has ended
      rows[name] = { ...row, activities, crop_to: row.crop_to && row.crop_to <= book.to ? row.crop_to : undefined }
    }
  return rows
}

/** On land that is divided since, a later work counts in two pieces; what they bring to a hectare is told all the same. */
async function fertilised(life: Life, book: ReturnType<typeof books>[number]) {
  const rows = await life.call(FieldsFertilizersReportApi.getReport, book)
  // Only these three are dropped; whatever else the report returns, also a column added to it
  // later, goes into the figure.
  return rows.map(({ nutrientsValues: _, nutrientsCoveredAreaRates: __, limitN: ___, ...row }) => row)
}

/** What the inspector asks of a field: how much it got of what, and why. In how many works doesn't matter. */
async function given(life: Life, period: Period) {
  // The keys name no season, unlike those of nitrogen and took, so what a field and crop got in
  // several books adds up to one amount.
  const sums = new Map<string, number>()
  const add = (what: string, amount: number) => sums.set(what, (sums.get(what) ?? 0) + amount)
  for (const book of books(period)) {
    // A dose is multiplied by the hectares covered: 2 on 3.5 ha adds 7. An input without a dose
    // adds 0 but still gets its key, so it shows that something was used.
    for (const { fieldName, crop, activities } of await life.call(PlantsProtectionsReportApi.getReport, book))
      for (const { inputs, coveredAreaHa } of activities)
        for (const { name, doseUnit, dose, purposes, isEfficient } of inputs)
          add(`${fieldName} ${crop} ${name} ${doseUnit} ${purposes.join()} ${isEfficient}`, (dose ?? 0) * coveredAreaHa)
    // All fertilisers of a field and crop fold into one sum: inputs with 30 and 20 of nitrogen on
    // 2 ha add 100.
    for (const { fieldName, crop, activities } of await life.call(FieldsFertilizersReportApi.getReport, book))
      for (const { inputs, coveredAreaHa } of activities)
        add(`${fieldName} ${crop} nitrogen`, sumOf(inputs, ({ nutrients }) => nutrients.N ?? 0) * coveredAreaHa)
  }
  // Sorted as text, so the order of the keys doesn't depend on the order in which the reports list
  // their rows.
  return Object.fromEntries([...sums].sort())
}

/** As it is held against the limit. It changes with the hectares of a field that had some on a part of them. */
async function nitrogen(life: Life, period: Period) {
  const rows: Record<string, number> = {}
  for (const book of books(period))
    // what the autumn before has brought stands in the book of the whole year
    for (const row of await life.call(FieldsFertilizersReportApi.getReport, book)) {
      // Rows with the same season, field and crop are added up here, where told keeps them apart.
      const name = `${book.season} ${row.fieldName} ${row.crop}`
      // A row without works makes no entry, while one whose works brought no nitrogen stands there
      // with 0.
      if (row.activities.length) rows[name] = (rows[name] ?? 0) + row.nutrients.N
    }
  return rows
}

/** Minutes by field and crop, in however many works. */
async function took(life: Life, period: Period) {
  const minutes: Record<string, number> = {}
  for (const book of books(period))
    for (const { fieldName, crop, activities } of await life.call(ActivitiesReportApi.getReport, book)) {
      const name = `${book.season} ${fieldName} ${crop}`
      const sum = (minutes[name] ?? 0) + sumOf(activities, work => work.fieldDuration)
      // A sum of 0 is left out, so works without a duration leave no trace in the figure.
      if (sum) minutes[name] = sum
    }
  return minutes
}

const sumOf = <T>(all: readonly T[], of: (one: T) => number) => all.reduce((sum, one) => sum + of(one), 0)

/** Urea is all that is spread here. */
const NITROGEN = 0.46
const nitrogenOf = (work: Activity) =>
  sumOf(work.inputs ?? [], ({ input_type, dose, dose_unit }) => {
    // A dose in plain kg is the whole amount, any other unit is taken as an amount per hectare. So
    // 1000 in kg gives 1000 × 1 × 0.46 = 460, and 200 per hectare on 5 ha gives 200 × 5 × 0.46 =
    // 460 too.
    const hectares = dose_unit === 'kg' ? 1 : computeActivityCompleteArea(work)
    return input_type === 'fertilizer' ? Number(dose) * hectares * NITROGEN : 0
  })

/** What a spreadsheet counts with in each line of the file. */
const numbersIn = (csv: string) =>
  readCsv(csv).map(cells =>
    cells.map(cell => {
      // What isn't read as a number becomes 0 instead of being dropped, so the cells keep their
      // places and can be picked by a fixed index.
      const read = sheetCell(cell)
      return read && typeof read === 'object' ? read.value : 0
    }),
  )

/** The hectares of a work stand beside the first of its inputs; the line of a crop has their sum and no dose. */
function nitrogenInFile(csv: string): number {
  // Carried from line to line, so the lines must be read in their order. With 4 ha beside a first
  // input of 50 and an empty cell beside a second of 30, the work adds 4 × 50 + 4 × 30 = 320.
  let hectares = 0
  return sumOf(numbersIn(csv), cells => {
    hectares = cells[8] || hectares
    // A line with neither dose cell adds nothing. It has replaced the hectares by then, so the
    // first line of the next work has to bring its own.
    return cells[12] || cells[13] ? hectares * (cells[16] ?? 0) : 0
  })
}

/** Files round line by line. */
const rounding = (amount: number) => 0.1 + amount * 0.002
/**
 * Throws unless the largest and the smallest amount are closer than the rounding of the largest.
 * At 500 that is 0.1 + 1 = 1.1, so 499.2 passes and 498 doesn't. An amount that is NaN fails too,
 * as no comparison with it holds.
 */
function mustBeOne(what: string, told: Readonly<Record<string, number>>) {
  const amounts = Object.values(told)
  if (Math.max(...amounts) - Math.min(...amounts) < rounding(Math.max(...amounts))) return
  throw new Error(
    `${what}: ${Object.entries(told)
      .map(([where, amount]) => `${amount.toFixed(2)} ${where}`)
      .join(', ')}`,
  )
}

/** Litres of each work that stand in the book of a firm, or in that of the farm. */
async function litresIn(life: Life, customer?: string) {
  const { report, claimants } = await life.call(FuelReportApi.getReport, {
    showTransports: true,
    ...(customer && { customer }),
  })
  // A work may have several rows in the report, so its litres are added up by its id.
  const litres = new Map<string, number>()
  for (const { activity_id: id, fuel_consumed } of report.report) litres.set(id, (litres.get(id) ?? 0) + fuel_consumed)
  return { litres, claimants }
}

const WORKS = ['tilling', 'fertilizing', 'spraying', 'harvesting', 'planting', 'transport', 'stalling']

/** The accounting knows everybody who is there on the first day, and most of what they do. */
async function openPayroll(life: Life): Promise<void> {
  // Makes a list with a single code in it and returns the ids of both: attributes and the map of
  // works need the list as well as the value.
  const list = async (adapter: 'ekosoftWorkers' | 'ekosoftWagesTypes' | 'ekosoftWorks', value: object) => {
    const { _id: enumeration_id } = await life.call(EnumerationsApi.save, { name: adapter, adapter, label: ['name'] })
    const code = await life.call(EnumerationValuesApi.save, { enumeration_id, name: adapter, ...value })
    return { enumeration_id, value: code._id }
  }
  // The id of each new attribute with the id of its code. Both attributes must be saved before the
  // users are updated, since their ids are the keys.
  const ofPerson: Record<string, string> = {}
  for (const { enumeration_id, value } of [
    await list('ekosoftWorkers', { internal_id: '12' }),
    await list('ekosoftWagesTypes', { internal_id: '101', rate: 200, multiplication: 'hodiny' }),
  ]) {
    const asked = { name: value, type: 'enumeration', type_id: enumeration_id } as const
    ofPerson[(await life.call(CustomAttributesApi.save, { ...asked, context: ['user'] }))._id] = value
  }
  // Sets the whole object on everybody who exists at this moment: attributes they had before are
  // replaced, and whoever is added later gets no codes from here.
  Users.update({}, { $set: { 'profile.custom_attributes': ofPerson } }, { multi: true })
  const { enumeration_id, value } = await list('ekosoftWorks', { internal_id: '20' })
  const map = WORKS.map(context_id => ({
    context: 'activity' as const,
    context_id,
    enumeration_id,
    enumeration_values: [value],
  }))
  await life.call(EnumerationsMapApi.save, { map })
}

export const life: LifeOfArea = {
  after: ['eagri', 'fields', 'people'],
  // Needs the fields and users in place: an update that finds none changes nothing and raises no
  // error, so the firms would stay without land.
  async begin(life) {
    const firms = { Lán: ['Dvůr s.r.o.', '12345601'], Klínek: ['Petr Dvůr', '12345610'] } as const
    for (const [field, [name, id]] of Object.entries(firms)) {
      await life.call(UserCompaniesApi.save, { name, id })
      // The law on litres looks for this name among the claimants of the fuel report, so the field
      // has to carry the same one as the company saved above.
      Fields.update({ name: field }, { $set: { 'land_area.UZIVATEL': { OBCHODNIJMENO: name, IC: id } } })
    }
    await openPayroll(life)
  },

  steps: {
    'wages of some months go to the accounting': step({
      given: fc.integer({ min: 1, max: 11 }),
      weight: 2,
      keeps: 'everything',
      async take(life, months) {
        const today = new Date()
        // The first day of the month that many months back. Date carries a negative month into the
        // year before: in March, 3 months back gives month -1, which is 1 December.
        const dateFrom = new Date(today.getFullYear(), today.getMonth() - months, 1)
        const lines = await life.call(EkosoftExportApi.export, { dateFrom, dateTo: today })
        // Lines that went out before or that have errors are left alone. If no others remain, the
        // step does nothing and returns undefined.
        const fresh = lines.filter(line => !line.exported && !checkErrors(line).length)
        if (!fresh.length) return undefined
        // Each id goes with the version that was just read, and a refusal counts as a failure
        // because nothing else is meant to happen in between.
        const seen = fresh.map(({ _id: activity_id, version }) => ({ activity_id, version }))
        const { refused, reason } = await life.call(EkosoftExportApi.markActivitiesAsExported, seen)
        if (refused) throw new Error(`${refused} lines are refused: ${reason}`)
        return `${fresh.length} lines since ${dateFrom.toLocaleDateString('cs')}`
      },
    }),
  },

  figures: {
    'what each field was given': given,
    'nitrogen a hectare': nitrogen,
    'how long each field took': took,
    fertilisers: (life, period) => told(period, book => fertilised(life, book)),
    'plant protection': (life, period) => told(period, book => life.call(PlantsProtectionsReportApi.getReport, book)),
    'works on land': (life, period) => told(period, book => life.call(ActivitiesReportApi.getReport, book)),
    diesel: (life, period) => life.call(FuelReportApi.getReport, period),
    /** What was paid and no longer agrees with its work; whatever is taken back agrees again. */
    async 'changed wages'(life, { to }) {
      // The returned lines aren't used. The export comes before the question for unsettled wages,
      // in the same order as in the payroll law.
      await life.call(EkosoftExportApi.export, { dateFrom: new Date(to.getFullYear(), to.getMonth(), 1), dateTo: to })
      const changed = await life.call(EkosoftExportApi.unsettled)
      return changed.map(({ datpr, person_name }) => `${datpr} ${person_name}`)
    },
    async 'crop sequence'(life, { to }) {
      const rows = await life.call(CropsReportApi.report, { to, datePlantingTo: to, dateHarvestingTo: to })
      // An end after the last day of the period is hidden: asked up to 30 June, a crop that ends
      // on 15 July is told without an end.
      return rows.map(row => ({ ...row, crop_to: row.crop_to && row.crop_to <= to ? row.crop_to : undefined }))
    },
  },

  laws: {
    async 'what was done counts once, on each page, in its file and in its sums'(life) {
      const all = { season: new Date().getFullYear() }
      // The null also matches works that have no such field, and a work counts as done unless it
      // says false.
      const works = Activities.find({ archived: null, done: { $ne: false } }).fetch()
      const [land, fertilised, { report: fuel, briefReport }] = await Promise.all([
        life.call(ActivitiesReportApi.getReport, all),
        life.call(FieldsFertilizersReportApi.getReport, all),
        life.call(FuelReportApi.getReport, {}),
      ])
      mustBeOne('Hectares', {
        'in the book': sumOf(land, row => sumOf(row.activities, work => work.coveredAreaHa)),
        'in its file': sumOf(numbersIn(activitiesCsv(land)), cells => cells[8] ?? 0),
      })
      // The first amount is reckoned from the doses alone, without any report, so a fertiliser
      // with another share of nitrogen than NITROGEN would break this law.
      mustBeOne('Nitrogen', {
        'in works': sumOf(works, nitrogenOf),
        'in the book': sumOf(fertilised, row =>
          sumOf(row.activities, work => work.coveredAreaHa * sumOf(work.inputs, input => input.nutrients.N ?? 0)),
        ),
        'in its file': nitrogenInFile(fertilizersCsv(fertilised)),
      })
      // The cells are picked by position, so moving a column in one of the exports means changing
      // its index here.
      mustBeOne('Diesel', {
        'in the book': sumOf(fuel.report, row => row.fuel_consumed),
        'in its file': sumOf(numbersIn(fuelCsv(fuel)), cells => cells[16] ?? 0),
        'of all machines': sumOf(numbersIn(fuelSummaryCsv(fuel)), cells => cells[5] ?? 0),
        'in brief': briefReport.overallConsumption,
      })
    },
    async 'each litre that was burned on the land of the farm’s firms is claimed by one of them'(life) {
      const { litres, claimants } = await litresIn(life)
      // One book for each claimant, so that the claims on a work can be summed over the firms and
      // held against the farm's own book.
      const books = await Promise.all(claimants.map(firm => litresIn(life, firm)))
      for (const [id, burned] of litres) {
        const land = Activities.findOne(id)!.land_areas ?? []
        const isTheirs = land.map(({ land_area_id }) =>
          claimants.includes(Fields.findOne(land_area_id)?.land_area?.UZIVATEL?.OBCHODNIJMENO ?? ''),
        )
        const claimed = sumOf(books, book => book.litres.get(id) ?? 0)
        // The length is asked first because every is true for an empty list, and a work without
        // land would count as wholly theirs.
        const isAll = land.length && isTheirs.every(Boolean)
        // For 30 l burned, claims of 18 and 12 pass. 18 alone passes only if part of the land is
        // others', more than 30 never does, and on land of which nothing is theirs any claim
        // fails.
        if (claimed > burned + 0.01 || (isAll && claimed < burned - 0.01) || (claimed && !isTheirs.some(Boolean)))
          throw new Error(`Of ${burned} l of a work firms claim ${claimed} l`)
      }
    },
    async 'the payroll has the hours of the attendance, once changed wages are taken back'(life) {
      for (const year of [2025, 2026]) {
        const [from, to] = [new Date(year, 0, 1), new Date(year, 11, 31, 23, 59, 59, 999)]
        const exported = () => life.call(EkosoftExportApi.export, { dateFrom: from, dateTo: to })
        // The order matters: export, find what has changed, take that back, then export again. The
        // hours are compared with the second export, which is made after the changed wages were
        // taken back.
        await exported()
        const changed = await life.call(EkosoftExportApi.unsettled)
        const back = changed.map(({ _id, version }) => ({ _id, version }))
        if (back.length) await life.call(EkosoftApi.takeBack, back)
        const lines = await exported()
        const attended = await life.call(AttendanceApi.getWorkedHours, { from, to })
        for (const { userId, duration_in_hours: hours } of attended) {
          const his = lines.filter(({ person_id }) => person_id === userId)
          const paid = sumOf(his, line => line.hodiny ?? 0)
          const name = getUserName(Users.findOne(userId))
          // Allows 0.01 h for each line and once more for the total, so a person with 9 lines may
          // be 0.1 h off. Someone without lines is paid 0 h and may have attended for 0.01 h at
          // most.
          if (Math.abs(paid - hours) > 0.01 * (his.length + 1))
            throw new Error(`${name} was at work for ${hours} h in ${year} and is paid for ${paid} h`)
        }
      }
    },
  },
}
