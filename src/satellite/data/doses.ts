import { round } from '../../core/data/numbers.ts'

/** The zone that the others are told by at first: the middle one. */
export const middleZone = (zones: number): number => Math.ceil((zones - 1) / 2)

/** The dose of each zone by that of the leading one and the others' differences from it, in percent. */
export const derivedDoses = (dose: number, leading: number, percentages: readonly number[]): number[] =>
  percentages.map((percentage, zone) => (zone === leading ? dose : Math.max(0, (dose * (100 + percentage)) / 100)))

/** How far the others lie from the leading zone, in percent; nothing if it gets nothing itself. */
export function differencesFrom(leading: number, doses: readonly number[]): number[] | undefined {
  const most = doses[leading] ?? 0
  return most > 0 ? doses.map(dose => round((dose / most) * 100 - 100, 6)) : undefined
}

export const totalDoses = (doses: readonly number[], areas: readonly number[]): number[] =>
  doses.map((dose, zone) => dose * (areas[zone] ?? 0))

export const sum = (amounts: readonly number[]): number => amounts.reduce((all, amount) => all + amount, 0)
export const mean = (amounts: readonly number[]): number => (amounts.length ? sum(amounts) / amounts.length : 0)

/** Places where the crop does poorly get more, the best ones less. */
const shares = [1.2, 1.1, 1, 0.9, 0.8]
/** Kilograms of nitrogen for a hectare of each of the five zones; the field as a whole gets what was ordered. */
export function nitrogenDoses(ordered: number, areas: readonly number[]): number[] {
  const spread = sum(shares.map((share, zone) => share * (areas[zone] ?? 0)))
  return shares.map(share => (ordered * share * sum(areas)) / spread)
}

/** Kilograms of anything for a hectare: more than the heaviest liming is a slip. */
const mostOnHectare = 100_000
export const isDose = (rate: unknown): rate is number => typeof rate === 'number' && rate >= 0 && rate <= mostOnHectare

/** What a fertiliser is told by here: its name, and percent of its mass. */
export interface Spread {
  NAZ?: string | undefined
  CH_CA?: number | undefined
  CH_K?: number | undefined
  CH_MG?: number | undefined
  CH_N?: number | undefined
  CH_P?: number | undefined
}
export const elements = ['ca', 'k', 'mg', 'n', 'p'] as const
const contents = { ca: 'CH_CA', k: 'CH_K', mg: 'CH_MG', n: 'CH_N', p: 'CH_P' } as const

/** Kilograms of each element on a hectare. */
export const nutrientDoses = (dose: number, fertilizer?: Spread): Record<(typeof elements)[number], number> =>
  Object.fromEntries(
    elements.map(element => [element, dose * Number(fertilizer?.[contents[element]] ?? 0) * 0.01]),
  ) as Record<(typeof elements)[number], number>
