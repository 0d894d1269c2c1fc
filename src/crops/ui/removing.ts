import { formatHectares } from '../../core/data/formatting.ts'
import { act } from '../../platform/browser.ts'
import { t } from '../../platform/data.ts'
import { askToDelete, feedback } from '../../widgets/offers.ts'
import type { BulkEditItem } from '../data/cells.ts'
import { removalOf } from '../data/removing.ts'

/** So many kinds of crops are named. */
const NAMED = 4

const namesOf = (items: readonly BulkEditItem[]) => {
  const names = [...new Set(items.map(({ fieldCrop }) => fieldCrop?.crop_name ?? ''))]
  return names.slice(0, NAMED).join(', ') + (names.length > NAMED ? '…' : '')
}

/** Asks before several crops go, and says how far that reaches. `seasons` were ticked as a whole. */
export function askToRemoveCrops(
  items: readonly BulkEditItem[],
  { seasons = [], changed }: { seasons?: readonly number[]; changed?: () => void } = {},
): void {
  const { going, staying, ofGroups, lasting, grown, grownHectares } = removalOf(items, seasons)
  const stays = staying.length > 0 && t('crops.removing.staying', { count: staying.length, names: namesOf(staying) })
  if (!going.length) return void feedback(stays || t('crops.ofGroupsStay'), 8000)
  askToDelete({
    title: t('crops.removing.title', { count: going.length }),
    message: [
      `${namesOf(going)}.`,
      lasting > 0 && t('crops.removing.lasting', { count: lasting }),
      grown > 0 && t('crops.removing.grown', { count: grown, hectares: formatHectares(grownHectares) }),
      stays,
      ofGroups > 0 && t('crops.ofGroupsStay'),
    ]
      .filter(Boolean)
      .join(' '),
    button: t('crops.removeTickedButton'),
    // those that were refused are still ticked
    async remove() {
      await act('cropsStore/removeItems', { items: going, returned: changed })
      changed?.()
    },
  })
}
