import { worksByDriving } from '../../../machines/data/machines.ts'
import { t, textTable } from '../../../platform/data.ts'
import type { Refuelling } from '../../data/refueling.ts'

const reasons = ['missing_machine', 'first_transaction', 'not_diesel', 'invalid_quantity', 'missing_activities']
export const reasonName = textTable('packages.ui-refueling.components.RefuelingDistributionErrorCell.text.', reasons)
const explained = textTable('packages.ui-refueling.components.RefuelingDistributionErrorCell.tooltip.', reasons)

export const reasonOf = ({ fuel_distribution_error }: Refuelling) =>
  fuel_distribution_error as (typeof reasons)[number] | null | undefined

/** Why the fuel of a filling stands with no work, and what to do about it. */
export function explanationOf(filling: Refuelling): string {
  const reason = reasonOf(filling)
  if (!reason) return ''
  return reason === 'missing_activities' && worksByDriving(filling.machine?.type)
    ? t('refueling.distribution.noRides')
    : explained(reason)
}
