import { t } from '../../../platform/data.ts'
import { MImplements } from '../../data/implements.ts'
import { notDeleted } from '../../data/ownership.ts'

/** The farm's implements in its own order. One that is chosen already stays a choice after it was sold. */
export function implementChoices(chosen?: string | null) {
  const offered = MImplements.find(notDeleted, { sort: { order: 1, name: 1 } }).map(({ _id, name }) => ({
    value: _id,
    label: name,
  }))
  if (!chosen || offered.some(({ value }) => value === chosen)) return offered
  const label = MImplements.findOne(chosen)?.name ?? t('machines.page.soldImplement')
  return [...offered, { value: chosen, label }]
}
