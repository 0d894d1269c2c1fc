import { writeNumber } from '../../../core/data/numbers.ts'
import { Units } from '../../../core/data/units.ts'
import { t } from '../../../platform/data.ts'

/** What an amount told for a hectare comes to on all the land: whoever mistook the unit sees it here. */
export function inAll(amount?: number | null, unit?: string | null, hectares?: number): string | undefined {
  if (!amount || !unit || !hectares) return undefined
  const { dose, dose_unit } = Units.transformToAbsolute(amount, unit, hectares)
  return dose_unit === unit ? undefined : t('activities.form.inAll', { amount: `${writeNumber(dose)} ${dose_unit}` })
}
