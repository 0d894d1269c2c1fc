import { round } from '../../core/data/numbers.ts'

export type Unit = 'm2' | 'ha'
const HECTARE = 10_000

/** Square metres as people write the area in their unit, and back. */
export const areaIn = (unit: Unit, area: number): number => (unit === 'ha' ? area / HECTARE : area)
export const areaFrom = (unit: Unit, shown: number): number => round(unit === 'ha' ? shown * HECTARE : shown, 4)

/** Kč for a square metre as a price for the unit, and back. */
export const priceIn = (unit: Unit, price: number): number => round(unit === 'ha' ? price * HECTARE : price, 8)
export const priceFrom = (unit: Unit, shown: number): number => round(unit === 'ha' ? shown / HECTARE : shown, 8)

/** The same of prices that are kept for a hectare. */
export const hectarePriceIn = (unit: Unit, price: number): number => (unit === 'ha' ? price : price / HECTARE)
export const hectarePriceFrom = (unit: Unit, shown: number): number => (unit === 'ha' ? shown : shown * HECTARE)

export const unitText = (unit: Unit): string => (unit === 'ha' ? 'ha' : 'm²')
