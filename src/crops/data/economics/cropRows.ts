import { isWithHerd } from '../../../activities/data/workTime.ts'
import { sortedInCzech } from '../../../core/data/czech.ts'
import type { ItemMove } from '../../../stores/data/itemMoves.ts'
import type { GrownCrop } from './land.ts'
import type { PricedActivity } from './activityCosts.ts'

export type Sale = Pick<ItemMove, '_id' | 'store_item_id' | 'amount' | 'unit_price' | 'date' | 'activity_from_date'> & {
  total_price: number
}
/** What a crop was sold for. */
export interface SalesGroup {
  price: number
  items: readonly Sale[]
}

/** What a crop has cost and brought in a period, in Kč. */
export interface CropEconomics {
  name: string
  id: string
  costs: number
  revenues: number
  yield: number
  /** The works that it bears a part of, each with its whole price. */
  cost_items?: readonly PricedActivity[]
  revenue_items?: readonly Sale[]
}

/** Sales by the crop that their card holds; under null what is no crop. */
export function salesByCrop(
  moves: readonly Omit<Sale, 'total_price'>[],
  cropOfCard: (storeItemId: string) => string | null,
): Map<string | null, SalesGroup> {
  const groups = new Map<string | null, { price: number; items: Sale[] }>()
  for (const move of moves) {
    const crop = cropOfCard(move.store_item_id)
    const group = groups.get(crop) ?? { price: 0, items: [] }
    groups.set(crop, group)
    // a sale whose price nobody has written down yet brings nothing
    const sale = { ...move, total_price: (move.unit_price ?? 0) * move.amount }
    group.price += sale.total_price
    group.items.push(sale)
  }
  return groups
}

/** A row of zeros for each crop that grew or was sold, by their names. */
export const emptyRows = (crops: readonly Pick<GrownCrop, 'crop_id' | 'crop_name'>[]): Map<string, CropEconomics> =>
  new Map(
    sortedInCzech(crops, crop => crop.crop_name).map(
      ({ crop_id: id, crop_name: name = '' }) => [id, { name, id, costs: 0, revenues: 0, yield: 0 }] as const,
    ),
  )

type Row = CropEconomics & { cost_items: PricedActivity[] }

/** The crops that were worked for: each bears of a work what falls on its land. */
export function worksByCrop(
  works: readonly PricedActivity[],
  salesOf: (cropId: string) => SalesGroup,
): Map<string, CropEconomics> {
  const rows = new Map<string, Row>()
  for (const work of works)
    for (const { crop_id: id, crop_name: name = '', divider_coefficient } of work.crops) {
      let row = rows.get(id)
      if (!row) {
        const { price: revenues, items } = salesOf(id)
        row = { name, id, costs: 0, revenues, yield: 0, cost_items: [], revenue_items: items }
        rows.set(id, row)
      }
      row.costs += work.total_price * divider_coefficient
      row.yield = row.revenues - row.costs
      // the land of a work comes in a row
      if (row.cost_items.at(-1) !== work) row.cost_items.push(work)
    }
  return rows
}

/** The same rows with what came out for those that were worked for; last year's harvest is sold without any work for it. */
export const filledRows = (
  empty: ReadonlyMap<string, CropEconomics>,
  worked: ReadonlyMap<string, CropEconomics>,
  sales: ReadonlyMap<string | null, SalesGroup>,
): Map<string, CropEconomics> =>
  new Map([
    ...[...empty].map(([id, row]): [string, CropEconomics] => {
      const sold = sales.get(id)
      return [id, sold ? { ...row, revenues: sold.price, yield: sold.price, revenue_items: sold.items } : row]
    }),
    ...worked,
  ])

/** Kč that some records of crops bear, whose fields would be without a crop if these went. */
export const costsOfCrops = (works: readonly PricedActivity[], records: ReadonlySet<string>): number =>
  works
    .flatMap(({ crops, total_price }) =>
      crops.flatMap(crop => (records.has(crop._id) ? total_price * crop.divider_coefficient : [])),
    )
    .reduce((sum, share) => sum + share, 0)

/** How much of a work no crop bears; fractions leave a trace. */
function unborneOf({ crops }: PricedActivity): number {
  const rest = crops.reduce((left, crop) => left - crop.divider_coefficient, 1)
  return rest > 1e-9 ? rest : 0
}
/** The stay of a herd in its stall is no work that anybody has paid for, unless it says so. */
const isUnborne = (work: PricedActivity): boolean =>
  work.land_areas.length ? unborneOf(work) > 0 : !isWithHerd(work.activity_type) || work.total_price > 0

const KINDS = ['user_price', 'fuel_price', 'input_price', 'total_machine_repair_price', 'activity_price'] as const

/** What the costs of a row are made of, in Kč: of each of its works only what falls on it. The row of what no crop bears has no id. */
export function costsByKind({
  id,
  cost_items = [],
}: Pick<CropEconomics, 'id' | 'cost_items'>): Record<(typeof KINDS)[number], number> {
  const shareOf = (work: PricedActivity) =>
    id
      ? work.crops.reduce((sum, crop) => (crop.crop_id === id ? sum + crop.divider_coefficient : sum), 0)
      : unborneOf(work)
  const sum = (kind: (typeof KINDS)[number]) =>
    cost_items.reduce((total, work) => total + work[kind] * shareOf(work), 0)
  return Object.fromEntries(KINDS.map(kind => [kind, sum(kind)])) as Record<(typeof KINDS)[number], number>
}

/**
 * What no crop bears: work without land, or for nothing that grew there, and sales of what is no crop.
 * With it the rows come to all that the period has cost and brought.
 */
export function restOf(
  works: readonly PricedActivity[],
  sales: ReadonlyMap<string | null, SalesGroup>,
  rows: ReadonlyMap<string, CropEconomics>,
): Omit<CropEconomics, 'name' | 'id'> {
  const cost_items = works.filter(isUnborne)
  const costs = cost_items.reduce((sum, work) => sum + work.total_price * unborneOf(work), 0)
  const unborne = [...sales].flatMap(([crop, group]) => (crop !== null && rows.get(crop)?.revenue_items ? [] : [group]))
  const revenues = unborne.reduce((sum, { price }) => sum + price, 0)
  const revenue_items = unborne.flatMap(({ items }) => items)
  return { costs, revenues, yield: revenues - costs, cost_items, revenue_items }
}
