import type { Activity } from '../../../activities/data/activities.ts'
import { yearOf } from '../../../core/data/clock.ts'
import { round } from '../../../core/data/numbers.ts'
import type { CropsOf, GrownCrop } from './land.ts'
import { depreciationShare, shareOf, type WorkingMachine } from './machineCosts.ts'

type LandArea = Pick<NonNullable<Activity['land_areas']>[number], 'land_area_id' | 'covered_area'> & {
  /** What part of the work falls on it. */
  divider_coefficient: number
}

/** What the costs of a work are made of. */
export type ActivityToPrice = Pick<
  Activity,
  '_id' | 'activity_type' | 'from_date' | 'to_date' | 'machine_id' | 'driver_id'
> &
  Pick<Activity, 'coworkers' | 'shifts' | 'private_track' | 'price' | 'machine_repair_price'> & {
    fuel?: { item_move_id?: string | undefined } | undefined
    inputs?: readonly { item_move_id?: string | undefined }[] | undefined
    land_areas: readonly LandArea[]
  }

/** A work with its price, all in Kč. */
export interface PricedActivity extends ActivityToPrice {
  /** One for each piece of its land on which something grew; more where crops stood side by side. */
  crops: readonly (GrownCrop & { divider_coefficient: number; land_area: LandArea })[]
  fuel_price: number
  input_price: number
  user_price: number
  total_machine_repair_price: number
  /** Hired work, and what the machine loses in value and costs in insurance meanwhile. */
  activity_price: number
  total_price: number
}

export interface PriceList {
  /** Kč for the people of each work. */
  wages: ReadonlyMap<string, number>
  cropsOf: CropsOf
  /** Kč that the goods of a move have cost. */
  priceOfMove: (id: string) => number
  machineById: (id: string) => WorkingMachine | null | undefined
  /** Kč in the period. */
  insuranceOf: (machineId: string) => number
}

const MINUTE = 60_000
const wholeMinutes = (date: Date) => new Date(Math.floor(date.getTime() / MINUTE) * MINUTE)

export function priceWork(given: ActivityToPrice, prices: PriceList): PricedActivity {
  const work = { ...given, from_date: wholeMinutes(given.from_date), to_date: wholeMinutes(given.to_date) }
  const { from_date, land_areas, fuel, inputs = [], machine_id } = work
  const crops = land_areas.flatMap(land_area =>
    prices.cropsOf(work._id, land_area.land_area_id).map(({ crop, part }) => {
      return { ...crop, divider_coefficient: land_area.divider_coefficient * part, land_area }
    }),
  )
  const machine = (machine_id && prices.machineById(machine_id)) || undefined
  const year = yearOf(from_date)
  const machineCosts = land_areas.reduce((sum, { covered_area = 0 }) => {
    if (!machine) return sum
    const insurance = round(prices.insuranceOf(machine._id) * shareOf(machine, covered_area), 2)
    return sum + depreciationShare(machine, year, covered_area) + insurance
  }, 0)

  const fuel_price = fuel?.item_move_id ? prices.priceOfMove(fuel.item_move_id) : 0
  const input_price = inputs.reduce((sum, { item_move_id: id }) => sum + (id ? prices.priceOfMove(id) : 0), 0)
  const user_price = prices.wages.get(work._id) ?? 0
  const total_machine_repair_price = round(work.machine_repair_price ?? 0, 2)
  const activity_price = round((work.price ?? 0) + machineCosts, 2)
  return {
    ...work,
    crops,
    fuel_price,
    input_price,
    user_price,
    total_machine_repair_price,
    activity_price,
    total_price: fuel_price + input_price + user_price + activity_price + total_machine_repair_price,
  }
}

/** Each delivery of diesel costs a little more or less than the last one. */
export const SMALL_SHARE = 0.05
/** Kč by which the costs of joined works may differ: hired work is paid in round sums, and hours are written down by halves. */
export const roundingOf = (costs: number): number => Math.max(100, SMALL_SHARE * costs)
