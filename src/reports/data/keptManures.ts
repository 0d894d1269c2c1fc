import type { ManureAnswer, ManureRow } from './manures.ts'

/** Rows of one value, in the order in which the values come. */
function by<Value>(rows: readonly ManureRow[], value: (row: ManureRow) => Value): [Value, ManureRow[]][] {
  const groups = new Map<Value, ManureRow[]>()
  for (const row of rows) groups.set(value(row), [...(groups.get(value(row)) ?? []), row])
  return [...groups]
}

/** What is kept of a farm's manures: the sums, and how many livestock units stood in which stall of which premise. */
export const evidenceOf = ({ report, overall }: ManureAnswer, year: number, name: string) => ({
  name,
  year,
  last_update: new Date(),
  land_area_ha: overall.land_area_ha ?? 0,
  arable_land_area_ha: overall.arable_land_area_ha ?? 0,
  yearly_manures_t_y: overall.yearly_manures_production,
  area_nitrogen_kg_ha: overall.nitrogen_land_area_kg_ha,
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
