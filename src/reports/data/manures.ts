import type { Activity } from '../../activities/data/activities.ts'
import type { Rules } from '../../activities/data/decreeRules.ts'
import { AnimalHelpers } from '../../core/data/feeding.ts'
import type { LandStats } from '../../core/data/landBlocks.ts'
import { instantAt } from '../../core/data/clock.ts'
import { dayOf } from '../../core/data/dates.ts'
import { Units } from '../../core/data/units.ts'
import type { LandBelow } from '../../fields/data/countedTwice.ts'
import { as, date, method, record, text, textTable } from '../../platform/data.ts'
import { type ActivityInput, type FeedingCategory, type Times, wholeDays } from './fertilizerInputs.ts'
import { decimal } from './nutrients.ts'

/** What a herd in a stall gave. Manure in tonnes, its nitrogen in kilograms. */
export interface ManureRow {
  activity_id: string
  /** The whole time in the stall, also what of it lies in other years. */
  fromDate: Date
  toDate: Date
  /** Premise and stall, "CZ00120011/1". */
  barn: string
  stall: string
  /** Those within the period. */
  days_in_stall: number
  /** The decree's category, by its name and by what it is known by. */
  animal_name: string
  animal_id: string
  stalling_type: number
  animal_units: number
  /** The same averaged over a year. */
  animal_units_year: number
  yearly_manures_per_dj: number
  yearly_manures_production: number
  /** Per cent. */
  nitrogen_ratio: number
  nitrogen_input_kg: number
}

/** Both rules are about a calendar year: one that has ended, or one whose figures still grow. */
export type JudgedYear = 'ended' | 'running'

export interface ManureSums {
  yearly_manures_production: number
  nitrogen_input_kg: number
  land_area_ha?: number | undefined
  arable_land_area_ha?: number | undefined
  nitrogen_land_area_kg_ha?: number | undefined
  dzes6_threshold?: number | undefined
  /** The verdicts are missing where the period is no year. */
  judged?: JudgedYear | undefined
  nitrogen_rule_passed?: boolean | undefined
  dzes6_passed?: boolean | undefined
}

const reasons = ['animals', 'number', 'time', 'norm', 'barn'] as const
export type WhyUncounted = (typeof reasons)[number]
export const whyUncounted = textTable('reports.manures.uncounted.', reasons)

/** A herd that the sums lack; the reader has to know, and why. */
export interface UncountedHerd {
  activity_id: string
  fromDate: Date
  toDate: Date
  name?: string | undefined
  why: WhyUncounted
}

export interface ManureAnswer {
  report: ManureRow[]
  overall: ManureSums
  uncounted: UncountedHerd[]
  /** Fields that the farm's land lacks, as it has no block there. */
  withoutBlock: LandBelow[]
  /** No register has told of the farm's blocks, so its fields stand for them. */
  isOfFields?: boolean
}

/** Both ends included. */
export interface Period {
  from: Date
  to: Date
}
export const calendarYear = (year: number): Period => ({
  from: instantAt(year, 1),
  to: new Date(instantAt(year + 1, 1).getTime() - 1),
})

export function judgedYear({ from, to }: Period, now = new Date()): JudgedYear | undefined {
  const year = dayOf(from).slice(0, 4)
  if (dayOf(from) !== `${year}-01-01` || dayOf(to) !== `${year}-12-31`) return undefined
  return now > to ? 'ended' : 'running'
}

export const ManuresReportApi = {
  getReport: method('Orvana_Reports_GetManuresReport', {
    args: [record({ from: date().optional(), to: date().optional(), customer: text().optional() })],
    may: 'evidences.view',
    on: 'reader',
    gives: as<ManureAnswer>(),
  }),
}

/** Registers and the tables of the decree. */
export interface ManureTables {
  animals: typeof Rules.r377.a1A
  stalls: typeof Rules.r377.a1A_types
  feedingCategory(code: string): FeedingCategory | undefined
  /** Per cent of nitrogen in a manure. */
  nitrogenIn(fertilizerId: string): number | undefined
}

type TimedActivity = Times & Pick<Activity, '_id'>

/** Whole days in the stall that fall into the period. A winter's days in both of its years add up to the whole winter. */
function daysWithin({ from_date, to_date }: Times, { from, to }: Period): number {
  function until(day: Date) {
    const end = to_date < day ? to_date : day
    return end > from_date ? wholeDays({ from_date, to_date: end }) : 0
  }
  return until(to) - until(new Date(from.getTime() - 1))
}

/** Why nothing is known of a herd, where its record, a table or a register lacks what it needs. */
export function manureRow(
  work: TimedActivity,
  { livestock }: Pick<Partial<ActivityInput>, 'livestock'>,
  tables: ManureTables,
  period: Period,
): ManureRow | WhyUncounted {
  const { feeding_category_id: chosen, stalling_type, number, number_unit } = livestock ?? {}
  if (!chosen) return 'animals'
  if (!number) return 'number'
  const days_in_stall = daysWithin(work, period)
  if (!days_in_stall) return 'time'
  const code = AnimalHelpers.getFeedingCategoryIdFromSelectValue(chosen) ?? ''
  const animal = tables.animals.find(each => each.feeding_category_ids.includes(code))
  const stall = tables.stalls.find(({ value }) => value === stalling_type)
  const perUnit = stall && animal?.facts[stall.value]
  const manure = animal?.fertilizer.find(each => each.a1A_types_id === stalling_type)
  const nitrogen_ratio = manure && tables.nitrogenIn(manure.fertilizer_id)
  const weight = number_unit === Units.ITEMS.value ? tables.feedingCategory(code)?.PrumernaHmotnost : Units.AU_VALUE_KG
  if (!animal || !stall || perUnit === undefined || nitrogen_ratio === undefined || !weight) return 'norm'

  const animal_units = (number * weight) / Units.AU_VALUE_KG
  const animal_units_year = (animal_units / 365) * days_in_stall
  const yearly_manures_production = animal_units_year * perUnit
  return {
    activity_id: work._id,
    fromDate: work.from_date,
    toDate: work.to_date,
    barn: AnimalHelpers.getBarnIdFromSelectValue(chosen),
    stall: stall.label,
    stalling_type: stall.value,
    animal_name: animal.name,
    animal_id: animal._id,
    days_in_stall,
    animal_units,
    animal_units_year,
    yearly_manures_per_dj: perUnit,
    yearly_manures_production,
    nitrogen_ratio,
    nitrogen_input_kg: (nitrogen_ratio / 100) * yearly_manures_production * 1000,
  }
}

/** Kilograms of nitrogen from manures on a hectare of the farm, which it must stay below. */
const MOST_NITROGEN = 170

/** By DZES 6 each fifth of the arable land is to get 25 tonnes a hectare. */
export const leastManure = (arable: number | undefined) => (arable === undefined ? undefined : (arable / 5) * 25)

/** The farm against the nitrogen directive and DZES 6. */
export function manureSums(
  rows: readonly ManureRow[],
  land: LandStats | undefined,
  judged: JudgedYear | undefined,
): ManureSums {
  const sum = (of: (row: ManureRow) => number) => rows.reduce((all, row) => all + of(row), 0)
  const production = sum(row => row.yearly_manures_production)
  const nitrogen = sum(row => row.nitrogen_input_kg)
  const hectares = decimal(land?.land_area_ha)
  const arable = decimal(land?.land_area_types.R?.number)
  const perHectare = hectares ? nitrogen / hectares : undefined
  const threshold = leastManure(arable)
  return {
    yearly_manures_production: production,
    nitrogen_input_kg: nitrogen,
    land_area_ha: hectares,
    arable_land_area_ha: arable,
    nitrogen_land_area_kg_ha: perHectare,
    dzes6_threshold: threshold,
    ...(judged && {
      judged,
      nitrogen_rule_passed: perHectare !== undefined && perHectare < MOST_NITROGEN,
      dzes6_passed: threshold !== undefined && threshold < production,
    }),
  }
}
