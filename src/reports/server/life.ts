import { Activities, type Activity } from '../../activities/data/activities.ts'
import { computeActivityCompleteArea } from '../../core/data/workedArea.ts'
import type { Life, LifeOfArea, Period } from '../../platform/testing.ts'
import { readCsv, sheetCell } from '../../widgets/data/sheets.ts'
import { ActivitiesReportApi } from '../data/activitiesOnLand.ts'
import type { CropRow } from '../data/commonRows.ts'
import { CropsReportApi } from '../data/cropSequence.ts'
import { activitiesCsv } from '../data/exports/activitiesOnLand.ts'
import { fertilizersCsv } from '../data/exports/fertilizers.ts'
import { FieldsFertilizersReportApi } from '../data/fertilizers.ts'
import { FuelReportApi } from '../data/fuel.ts'
import { fuelCsv, fuelSummaryCsv } from '../data/fuelExports.ts'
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
      let name = `${book.season} ${row.fieldName} ${row.crop ?? ''}`
      while (name in rows) name += ' again'
      const activities = row.activities.map(work => ({ ...work, formerField: undefined }))
      // until when a crop grows is told once it has ended
      rows[name] = { ...row, activities, crop_to: row.crop_to && row.crop_to <= book.to ? row.crop_to : undefined }
    }
  return rows
}

/** What the inspector asks of a field: how much it got of what, and why. In how many works doesn't matter. */
async function given(life: Life, period: Period) {
  const sums = new Map<string, number>()
  const add = (what: string, amount: number) => sums.set(what, (sums.get(what) ?? 0) + amount)
  for (const book of books(period)) {
    for (const { fieldName, crop, activities } of await life.call(PlantsProtectionsReportApi.getReport, book))
      for (const { inputs, coveredAreaHa } of activities)
        for (const { name, doseUnit, dose, purposes, isEfficient } of inputs)
          add(`${fieldName} ${crop} ${name} ${doseUnit} ${purposes.join()} ${isEfficient}`, dose * coveredAreaHa)
    // what the autumn before has brought stands in the book of the whole year
    for (const { fieldName, crop, nutrients, activities } of await life.call(
      FieldsFertilizersReportApi.getReport,
      book,
    ))
      if (activities.length) add(`${book.season} ${fieldName} ${crop} nitrogen a hectare`, nutrients.N)
  }
  return Object.fromEntries([...sums].sort())
}

/** Minutes by field and crop, in however many works. */
async function took(life: Life, period: Period) {
  const minutes: Record<string, number> = {}
  for (const book of books(period))
    for (const { fieldName, crop, activities } of await life.call(ActivitiesReportApi.getReport, book)) {
      const name = `${book.season} ${fieldName} ${crop}`
      const sum = (minutes[name] ?? 0) + sumOf(activities, work => work.fieldDuration)
      if (sum) minutes[name] = sum
    }
  return minutes
}

const sumOf = <T>(all: readonly T[], of: (one: T) => number) => all.reduce((sum, one) => sum + of(one), 0)

/** Urea is all that is spread here. */
const NITROGEN = 0.46
const nitrogenOf = (work: Activity) =>
  sumOf(work.inputs ?? [], ({ input_type, dose, dose_unit }) => {
    const hectares = dose_unit === 'kg' ? 1 : computeActivityCompleteArea(work)
    return input_type === 'fertilizer' ? Number(dose) * hectares * NITROGEN : 0
  })

/** What a spreadsheet counts with in each line of the file. */
const numbersIn = (csv: string) =>
  readCsv(csv).map(cells =>
    cells.map(cell => {
      const read = sheetCell(cell)
      return read && typeof read === 'object' ? read.value : 0
    }),
  )

/** The hectares of a work stand beside the first of its inputs; the line of a crop has their sum and no dose. */
function nitrogenInFile(csv: string): number {
  let hectares = 0
  return sumOf(numbersIn(csv), cells => {
    hectares = cells[8] || hectares
    return cells[12] || cells[13] ? hectares * (cells[16] ?? 0) : 0
  })
}

/** Files round line by line. */
const rounding = (amount: number) => 0.1 + amount * 0.002
function mustBeOne(what: string, told: Readonly<Record<string, number>>) {
  const amounts = Object.values(told)
  if (Math.max(...amounts) - Math.min(...amounts) < rounding(Math.max(...amounts))) return
  throw new Error(
    `${what}: ${Object.entries(told)
      .map(([where, amount]) => `${amount.toFixed(2)} ${where}`)
      .join(', ')}`,
  )
}

export const life: LifeOfArea = {
  figures: {
    'what each field was given': given,
    'how long each field took': took,
    fertilisers: (life, period) => told(period, book => life.call(FieldsFertilizersReportApi.getReport, book)),
    'plant protection': (life, period) => told(period, book => life.call(PlantsProtectionsReportApi.getReport, book)),
    'works on land': (life, period) => told(period, book => life.call(ActivitiesReportApi.getReport, book)),
    diesel: (life, period) => life.call(FuelReportApi.getReport, period),
    'crop sequence': (life, { to }) => life.call(CropsReportApi.report, { datePlantingTo: to, dateHarvestingTo: to }),
  },

  laws: {
    async 'what was done counts once, on each page, in its file and in its sums'(life) {
      const all = { season: new Date().getFullYear() }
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
      mustBeOne('Nitrogen', {
        'in works': sumOf(works, nitrogenOf),
        'in the book': sumOf(fertilised, row =>
          sumOf(row.activities, work => work.coveredAreaHa * sumOf(work.inputs, input => input.nutrients.N ?? 0)),
        ),
        'in its file': nitrogenInFile(fertilizersCsv(fertilised)),
      })
      mustBeOne('Diesel', {
        'in the book': sumOf(fuel.report, row => row.fuel_consumed),
        'in its file': sumOf(numbersIn(fuelCsv(fuel)), cells => cells[16] ?? 0),
        'of all machines': sumOf(numbersIn(fuelSummaryCsv(fuel)), cells => cells[5] ?? 0),
        'in brief': briefReport.overallConsumption,
      })
    },
  },
}
