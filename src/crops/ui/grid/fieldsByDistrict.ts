import { sortedInCzech } from '../../../core/data/czech.ts'
import type { Field } from '../../../fields/data/fields.ts'
import { addUnder, t } from '../../../platform/data.ts'

/** "7204/3 560-1120" */
export const blockName = ({ land_area }: Field): string =>
  [land_area?.ZKOD, land_area?.CTVEREC].filter(Boolean).join(' ')

export const fieldAndYear = (field: Field, year: number): string =>
  `${field.name || blockName(field) || t('crops.unnamed')}, ${year}`

/** A few rows of the plan, which are drawn together. The first part of a cadastral area names it. */
export interface PlanRows {
  key: string
  district?: string
  fields: readonly Field[]
}
const ROWS = 4

/** Fields by their cadastral areas; those that lie in none that is known come last. */
export function partsOf(fields: readonly Field[]): PlanRows[] {
  const byDistrict = new Map<string, Field[]>()
  for (const field of fields) {
    const district = field.land_area?.district?.KUNAZEV ?? ''
    addUnder(byDistrict, district, field)
  }
  return sortedInCzech([...byDistrict], ([district]) => district).flatMap(([district, listed]) =>
    Array.from({ length: Math.ceil(listed.length / ROWS) }, (_, i) => ({
      key: `${district} ${i}`,
      ...(i === 0 && { district: district || t('crops.nowhere') }),
      fields: listed.slice(i * ROWS, (i + 1) * ROWS),
    })),
  )
}
