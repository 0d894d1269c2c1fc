import type { Life, LifeOfArea, Period } from '../../platform/testing.ts'
import { ActivitiesReportApi } from '../data/activitiesOnLand.ts'
import type { CropRow } from '../data/commonRows.ts'
import { CropsReportApi } from '../data/cropSequence.ts'
import { FieldsFertilizersReportApi } from '../data/fertilizers.ts'
import { FuelReportApi } from '../data/fuel.ts'
import { PlantsProtectionsReportApi } from '../data/protections.ts'

/** The books of the years that have begun in the period, each as far as it goes. */
const books = ({ from, to }: Period) =>
  [2025, 2026, 2027]
    .filter(season => new Date(season, 0, 1) >= from && new Date(season, 0, 1) <= to)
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

export const life: LifeOfArea = {
  figures: {
    'what each field was given': given,
    fertilisers: (life, period) => told(period, book => life.call(FieldsFertilizersReportApi.getReport, book)),
    'plant protection': (life, period) => told(period, book => life.call(PlantsProtectionsReportApi.getReport, book)),
    'works on land': (life, period) => told(period, book => life.call(ActivitiesReportApi.getReport, book)),
    diesel: (life, period) => life.call(FuelReportApi.getReport, period),
    'crop sequence': (life, { to }) => life.call(CropsReportApi.report, { datePlantingTo: to, dateHarvestingTo: to }),
  },
}
