import { watch } from 'vue'
import { ActivityType } from '../../../core/data/tables/activityTypes.ts'
import { EagriFeedingCategories, feedingCategoryName } from '../../../eagri/data/codeLists/codeLists.ts'
import { FieldCropsApi } from '../../../fields/data/fieldCrops.ts'
import { act, useSubscription } from '../../../platform/browser.ts'
import { ActivitiesApi } from '../../data/activities.ts'
import { editedActivity } from '../editedActivity.ts'

/**
 * What is known of a new work is filled in while its form stands there already; what somebody has typed meanwhile stays.
 * `herd` is the category of animals that the work begins with.
 */
export function useLookedUp(isOpen: () => boolean, herd: () => string | undefined): void {
  const categories = useSubscription(EagriFeedingCategories.PUB.ALL, () => (herd() ? [] : undefined))
  watch(
    () => isOpen() && categories.ready(),
    isKnown => isKnown && void countHerd(herd()!),
  )
  watch(
    () => isOpen() && herd(),
    category => category && void findStall(category).catch(() => undefined),
  )
  watch(isOpen, isThere => isThere && void nameVarieties().catch(() => undefined))
}

/** How many animals there were on a usual day of the work, as the registry counts them. */
async function countHerd(category: string): Promise<void> {
  const place = editedActivity().inputs?.findIndex(input => input.livestock?.feeding_category_id === category) ?? -1
  const input = editedActivity().inputs?.[place]
  if (!input) return
  input.livestock = { ...input.livestock, feeding_category_name: feedingCategoryName(category) || category }
  await act('activitiesStore/getFeedingCategoriesOptions')
  const { livestock } = editedActivity().inputs?.[place] ?? {}
  if (livestock?.feeding_category_id === category && !livestock.number)
    await act('activitiesStore/updateAnimalsNumber', place)
}

/** What manure comes of it depends on how the animals are kept, which hardly ever changes. */
async function findStall(category: string): Promise<void> {
  if (editedActivity().activity_type !== ActivityType.STALLING) return
  const former = await ActivitiesApi.getTimeline.call({ activityType: ActivityType.STALLING, limit: 50 })
  const herds = former.flatMap(({ inputs }) => inputs?.map(input => input.livestock) ?? [])
  const last = herds.find(known => known?.feeding_category_id === category && known.stalling_type)
  const input = editedActivity().inputs?.find(({ livestock }) => livestock?.feeding_category_id === category)
  if (last && input && !input.livestock?.stalling_type)
    input.livestock = { ...input.livestock, stalling_type: last.stalling_type ?? null }
}

/** The field's plan may say which varieties are to be sown there. */
async function nameVarieties(): Promise<void> {
  const { activity_type, land_areas, from_date, to_date } = editedActivity()
  const fieldId = land_areas?.[0]?.land_area_id
  if (activity_type !== ActivityType.PLANTING || !fieldId || !from_date || !to_date) return
  const crop = await FieldCropsApi.getFieldCropsByDate.call({ fieldId, fromDate: from_date, toDate: to_date })
  const input = editedActivity().inputs?.find(({ input_type }) => input_type === 'crop')
  if (input && crop?.varieties?.length && !input.seed?.varieties?.length) input.seed = { varieties: crop.varieties }
}
