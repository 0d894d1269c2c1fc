import { dayOf } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import type { Machine } from './machineRecords.ts'

export type Amortization = NonNullable<Machine['amortization']>
/** What may be written off in a year, in Kč. */
export type DepreciationRow = { year: number; price: number }

export const DEPRECIATION = { LINEAR: 'linear', ACCELERATED: 'accelerated' } as const
/** Nothing that a farm buys is written off for longer; a rate that would need more years is a slip. */
const MOST_YEARS = 100

const yearOf = (date: Date | string) => Number(dayOf(date).slice(0, 4))
/** Whole crowns, rounded up. 100 000 × 5.15 % is a hair over 5150 in binary, which must not cost another crown. */
const crowns = (amount: number) => Math.ceil(round(amount, 6))

const figuresOf = (known: Partial<Amortization>) =>
  [
    known.purchase_price,
    known.first_year_coefficient,
    known.next_year_coefficient,
    known.increased_coefficient,
  ] as const

/** Whether all is there that the years are worked out from. */
export const isFilledIn = (known: Partial<Amortization>): boolean =>
  !!known.purchase_date && !!known.depreciation_type && !figuresOf(known).includes(undefined)

/**
 * What may be written off year by year from the purchase on, until the price is reached. Linear rates are percents of the
 * price, accelerated ones are coefficients of the income tax act. A technical improvement raises the price in its year
 * and from then on has a rate of its own. Empty while something is missing, or when the price would never be reached.
 */
export function recountDepreciation(amortization: Partial<Amortization>): DepreciationRow[] {
  const { purchase_date, depreciation_type, valorization_date, valorization_price } = amortization
  if (!purchase_date || !isFilledIn(amortization)) return []

  // a field that was emptied holds null
  const [bought, first, next, increased] = figuresOf(amortization).map(Number) as [number, number, number, number]
  const isLinear = depreciation_type === DEPRECIATION.LINEAR
  const improvedIn = valorization_date && valorization_price ? yearOf(valorization_date) : undefined

  const rows: DepreciationRow[] = []
  let price = bought
  let written = 0
  let rate = next
  /** Years since the purchase, or since the improvement, which accelerated coefficients count from. */
  let counted = 0
  for (let year = yearOf(purchase_date); written < price; year++) {
    const isFirst = !rows.length
    const isImproved = year === improvedIn
    if (isImproved) price += valorization_price!
    if (isImproved && !isFirst) {
      rate = increased
      counted = 0
    }
    const rest = price - written
    const divisor = rate - counted
    let amount: number
    if (isFirst) amount = crowns(isLinear ? (price * first) / 100 : price / first)
    else if (isLinear) amount = crowns((price * rate) / 100)
    else amount = divisor === 0 ? rest : crowns((2 * rest) / divisor)
    if (!isFirst) amount = Math.min(amount, rest)

    const leadsOn = Number.isFinite(amount) && (isFirst ? amount >= 0 : amount > 0)
    if (!leadsOn || rows.length === MOST_YEARS) return []
    rows.push({ year, price: amount })
    written += amount
    counted++
  }
  return rows
}
