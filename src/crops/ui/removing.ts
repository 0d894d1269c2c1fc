import { computed, ref } from 'vue'
import { yearOf } from '../../core/data/clock.ts'
import { formatHectares, wholeNumber } from '../../core/data/formatting.ts'
import { type FieldCrop, FieldCrops } from '../../fields/data/fieldCrops.ts'
import { alive } from '../../fields/data/validity.ts'
import { act, loadStores, stateOf } from '../../platform/browser.ts'
import { t, userIsInRoleOrIsCompanyAdmin } from '../../platform/data.ts'
import { askToDelete, feedback } from '../../widgets/offers.ts'
import type { BulkEditItem } from '../data/cells.ts'
import type { PricedActivity } from '../data/economics/activityCosts.ts'
import { costsOfCrops } from '../data/economics/cropRows.ts'
import { seasonPeriod } from '../data/season.ts'
import { removalOf } from '../data/removing.ts'

/** So many kinds of crops are named. */
const NAMED = 4

const namesOf = (items: readonly BulkEditItem[]) => {
  const names = [...new Set(items.map(({ fieldCrop }) => fieldCrop?.crop_name ?? ''))]
  return names.slice(0, NAMED).join(', ') + (names.length > NAMED ? '…' : '')
}

/** Years of a large farm take seconds each; after so many of these no further one is begun. */
const PATIENCE = 20_000

/**
 * Kč of work that will be without a crop, as the economics of its years have it. Null when nobody can tell: years that are
 * asked for together would spread insurance otherwise, and a large farm's are too much for one answer.
 */
async function costsOf(grown: readonly FieldCrop[]): Promise<number | null> {
  const now = new Date()
  const last = Math.max(...grown.map(({ valid_to }) => yearOf(valid_to && valid_to < now ? valid_to : now)))
  const records = new Set(grown.map(({ _id }) => _id))
  const until = Date.now() + PATIENCE
  await loadStores(['businessEconomyStore'])
  let costs = 0
  for (let year = Math.min(...grown.map(({ valid_from }) => yearOf(valid_from))); year <= last; year++) {
    const { from: dateFrom, to: dateTo } = seasonPeriod(year)
    if (Date.now() > until || !(await act('businessEconomyStore/loadData', { dateFrom, dateTo }))) return null
    costs += costsOfCrops(stateOf('businessEconomyStore').activities as readonly PricedActivity[], records)
  }
  return costs
}

/** Asks before several crops go, and says how far that reaches. `seasons` were ticked as a whole. */
export async function askToRemoveCrops(
  items: readonly BulkEditItem[],
  { seasons = [], changed }: { seasons?: readonly number[]; changed?: () => void } = {},
): Promise<void> {
  const crops = FieldCrops.find({ ...alive, parent_id: null }).frozen()
  const { going, staying, ofGroups, lasting, grown, grownHectares } = removalOf(items, seasons, crops)
  const stays = staying.length > 0 && t('crops.removing.staying', { count: staying.length, names: namesOf(staying) })
  if (!going.length) return void feedback(stays || t('crops.ofGroupsStay'), 8000)
  const sown = going.flatMap(({ fieldCrop }) => (fieldCrop && fieldCrop.valid_from < new Date() ? [fieldCrop] : []))
  const maySeeCosts = sown.length > 0 && userIsInRoleOrIsCompanyAdmin('business_economy.view')
  const costs = ref(maySeeCosts && t('crops.removing.counting'))
  const message = computed(() =>
    [
      namesOf(going).replace(/[^…]$/, '$&.'),
      lasting > 0 && t('crops.removing.lasting', { count: lasting }),
      grown > 0 && t('crops.removing.grown', { count: grown, hectares: formatHectares(grownHectares) }),
      costs.value,
      stays,
      ofGroups > 0 && t('crops.ofGroupsStay'),
    ]
      .filter(Boolean)
      .join(' '),
  )
  const removed: BulkEditItem[] = []
  let known: readonly BulkEditItem[] = going
  askToDelete({
    title: t('crops.removing.title', { count: going.length }),
    message,
    button: t('crops.removeTickedButton'),
    // those that were refused are still ticked
    async remove() {
      await act('cropsStore/removeItems', { items: known, removed, returned: changed }).catch(failed => {
        // whoever was told that a colleague has changed them, and deletes them once more, means the crops as they are now
        void act('cropsStore/lookAgain', known).then(now => (known = now))
        throw failed
      })
      changed?.()
    },
  })
  if (!maySeeCosts) return
  const found = await costsOf(sown).catch(() => null)
  costs.value =
    found === null ? t('crops.removing.unknown') : found > 0 && t('crops.removing.costs', { price: wholeNumber(found) })
}
