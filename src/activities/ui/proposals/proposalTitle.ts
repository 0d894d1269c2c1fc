/*
 * Joins the machine's name and the place of the work into one line; whichever is missing is left
 * out, so with neither the title is empty.
 */
import { t } from '../../../platform/data.ts'
import { placeOf } from '../card/cardTexts.ts'
import type { Proposal } from './proposal.ts'

/** "Zetor Forterra 135 na poli Za humny" */
export function titleOf({ activity, machine }: Pick<Proposal, 'activity' | 'machine'>): string {
  const fields = activity && placeOf(activity)?.names
  const count = activity?.land_areas?.length ?? 0
  const place = fields && count ? t('activities.proposal.onFields', { count, fields }) : fields
  return [machine?.name, place].filter(Boolean).join(' ')
}
