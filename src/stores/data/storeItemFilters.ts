import { chosen } from '../../core/data/schemas/defs.ts'
import { list, record, type Selector, text } from '../../platform/data.ts'

const ids = () => list(text()).optional()

/** What the filters of a store send; an empty list restricts nothing. */
export const StoreItemFiltersSchema = record({
  companyBranches: ids(),
  /** The branch that cards without one belong to. */
  defaultCompanyBranch: text().optional(),
  storeItemTypes: ids(),
  fuels: ids(),
  units: ids(),
  crops: ids(),
  fertilizers: ids(),
  landAreas: chosen().optional(),
  plantsProtections: ids(),
})

const fields = {
  storeItemTypes: 'type',
  fuels: 'fuel',
  units: 'unit',
  crops: 'crop_id',
  fertilizers: 'fertilizer_id',
  landAreas: 'land_area_id',
  plantsProtections: 'plants_protection_id',
} as const

export type StoreItemFilters = { [K in keyof typeof fields | 'companyBranches']?: readonly string[] | null } & {
  defaultCompanyBranch?: string | null
}

export function storeItemFilters(filters: StoreItemFilters | null | undefined): Selector[] {
  const conditions = Object.entries(fields).flatMap(([name, field]) => {
    const chosen = filters?.[name as keyof typeof fields]
    return chosen?.length ? [{ [field]: { $in: [...chosen] } }] : []
  })
  const { companyBranches, defaultCompanyBranch } = filters ?? {}
  if (!companyBranches?.length) return conditions
  const withoutBranch = !!defaultCompanyBranch && companyBranches.includes(defaultCompanyBranch)
  return [...conditions, { company_branch_id: { $in: [...companyBranches, ...(withoutBranch ? [null] : [])] } }]
}

interface Placed {
  company_branch_id?: string | undefined
  order: number
  created: Date
}

/** Cards of the default branch first, then the others' by their branches; within one as the farm has put them. */
export function byBranch(defaultBranch: string | null | undefined) {
  const branchOf = ({ company_branch_id: id }: Placed) => (!id || id === defaultBranch ? '' : id)
  return (a: Placed, b: Placed): number => {
    const [one, other] = [branchOf(a), branchOf(b)]
    if (one !== other) return one < other ? -1 : 1
    return a.order - b.order || a.created.getTime() - b.created.getTime()
  }
}
