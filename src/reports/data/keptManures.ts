import { addUnder } from '../../platform/data.ts'
import { calendarYear, judgedYear, leastManure, type ManureAnswer, type ManureRow, type ManureSums } from './manures.ts'
import type { ManuresReport } from './manuresReports.ts'

/** Rows of one value, in the order in which the values come. */
function by<Value>(rows: readonly ManureRow[], value: (row: ManureRow) => Value): [Value, ManureRow[]][] {
  const groups = new Map<Value, ManureRow[]>()
  for (const row of rows) addUnder(groups, value(row), row)
  return [...groups]
}

/** What is kept of a farm's manures: the sums, and how many livestock units stood in which stall of which premise. */
export const evidenceOf = (
  { report, overall }: ManureAnswer,
  of: { year: number; name: string; customer?: string },
) => ({
  ...of,
  last_update: new Date(),
  land_area_ha: overall.land_area_ha ?? 0,
  arable_land_area_ha: overall.arable_land_area_ha ?? 0,
  yearly_manures_t_y: overall.yearly_manures_production,
  area_nitrogen_kg_ha: overall.nitrogen_land_area_kg_ha ?? 0,
  nitrogen_rule: overall.nitrogen_rule_passed,
  dzes_rule: overall.dzes6_passed,
  categories_l1: by(report, row => row.barn).map(([id, inBarn]) => ({
    id,
    animals: by(inBarn, row => row.animal_id).map(([animal_id, herds]) => ({
      animal_id,
      manures_stock_units: by(herds, row => row.stalling_type).map(([type, rows]) => ({
        category_l3_id: String(type),
        fact: rows[0]!.yearly_manures_per_dj,
        stock_units: rows.reduce((sum, row) => sum + row.animal_units_year, 0),
      })),
    })),
  })),
})

/** The sums as they were when the evidence was kept. */
export function keptSums(kept: ManuresReport): ManureSums {
  const { area_nitrogen_kg_ha: nitrogen = 0, land_area_ha: land, arable_land_area_ha: arable } = kept
  return {
    yearly_manures_production: kept.yearly_manures_t_y ?? 0,
    nitrogen_input_kg: nitrogen * land,
    land_area_ha: land || undefined,
    arable_land_area_ha: arable || undefined,
    nitrogen_land_area_kg_ha: land ? nitrogen : undefined,
    dzes6_threshold: leastManure(arable || undefined),
    judged: judgedYear(calendarYear(kept.year), kept.last_update ?? new Date()),
    nitrogen_rule_passed: kept.nitrogen_rule,
    dzes6_passed: kept.dzes_rule,
  }
}

export interface KeptHerd {
  barn: string
  animal: string
  stall: string
  /** Livestock units on average over the year, and the tonnes that one gives. */
  units: number
  perUnit: number
}

/** By the names that the decree has for animals and stalls. */
export const keptHerds = (
  { categories_l1 }: Pick<ManuresReport, 'categories_l1'>,
  animalName: (id: string) => string,
  stallName: (type: string) => string,
): KeptHerd[] =>
  categories_l1.flatMap(({ id: barn = '', animals }) =>
    animals.flatMap(({ animal_id = '', manures_stock_units }) =>
      manures_stock_units.map(({ category_l3_id = '', fact = 0, stock_units = 0 }) => ({
        barn,
        animal: animalName(animal_id),
        stall: stallName(category_l3_id),
        units: stock_units,
        perUnit: fact,
      })),
    ),
  )
