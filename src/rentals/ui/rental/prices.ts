import { watch } from 'vue'
import { round } from '../../../core/data/numbers.ts'
import type { FormState } from '../../../widgets/offers.ts'
import { sharedOut } from '../../data/instalments.ts'
import { pricedByKind } from '../../data/pricing.ts'
import type { Rental } from '../../data/rentals.ts'
import { priceSum, taxSum } from '../../data/sums.ts'

/**
 * Prices agreed for kinds of land go to the parcels, the parcels' to the whole lease, and that to its instalments. What
 * is stored stays until something is changed.
 */
export function followPrices(form: FormState<Partial<Rental>>): void {
  const follow = (path: string, before: unknown, now: unknown) => {
    if (form.changed && JSON.stringify(before) !== JSON.stringify(now)) form.set(path, now)
  }
  watch(
    () => JSON.stringify(form.values.land_type_prices),
    () => {
      const { plats = [], land_type_prices = [] } = form.values
      follow('plats', plats, pricedByKind(plats, land_type_prices))
    },
  )
  watch(
    () => [priceSum(form.values) + taxSum(form.values), form.values.calculate_total_price] as const,
    ([sum, isCalculated]) => {
      if (isCalculated) follow('total_price', form.values.total_price, round(sum, 2))
    },
  )
  watch(
    () => JSON.stringify([form.values.total_price, form.values.payments]),
    () => {
      const { payments = [], total_price = 0 } = form.values
      follow('payments', payments, sharedOut(payments, total_price))
    },
  )
}
