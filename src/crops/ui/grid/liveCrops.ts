import { computed, onScopeDispose, readonly, type Ref, type ShallowRef, shallowRef } from 'vue'
import { type FieldCrop, FieldCrops, FieldCropsApi } from '../../../fields/data/fieldCrops.ts'
import { FieldsGroups, FieldsGroupsApi } from '../../../fields/data/fieldsGroups.ts'
import { alive } from '../../../fields/data/validity.ts'
import { useSubscription } from '../../../platform/browser.ts'
import { seasonPeriod } from '../../data/season.ts'
import { byLatestEnd } from '../../data/seasonCrops.ts'

export interface LiveCrops {
  /** Reactive: a field's own crops and those of its groups, the latest end first. */
  of(fieldId: string): readonly FieldCrop[]
  /** Reactive: counts what was changed, here or by a colleague, since all crops arrived. */
  changes: Readonly<Ref<number>>
  /** Reactive. Until then a cell that looks free may have a crop. */
  ready(): boolean
}

const none: readonly FieldCrop[] = []

/**
 * The farm's crops in order by where they grow: what is saved on one field concerns its row alone, and no cell has to look
 * through all of them.
 */
export function useLiveCrops(seasons: () => readonly number[]): LiveCrops {
  // a phone shows few seasons, and all of a large farm's are megabytes
  const following = useSubscription(FieldCropsApi.PUB.ALL_FOR_CROPS, () => [
    { from: seasonPeriod(seasons()[0]!).from, to: seasonPeriod(seasons().at(-1)!).to },
  ])
  useSubscription(FieldsGroupsApi.PUB.ALL_LIST)

  const places = new Map<string, ShallowRef<readonly FieldCrop[]>>()
  function at(place: string) {
    let crops = places.get(place)
    if (!crops) places.set(place, (crops = shallowRef(none)))
    return crops
  }
  const changes = shallowRef(0)
  function replace({ _id, land_area_id, land_areas_group_id }: FieldCrop, now?: FieldCrop) {
    const crops = at(land_area_id ?? land_areas_group_id ?? '')
    const others = crops.value.filter(crop => crop._id !== _id)
    crops.value = now ? [...others, now].sort(byLatestEnd) : others
    if (following.ready()) changes.value++
  }
  onScopeDispose(
    FieldCrops.find({ ...alive, parent_id: null }).observe({
      added: crop => replace(crop, crop),
      changed(crop, before) {
        replace(before)
        replace(crop, crop)
      },
      removed: crop => replace(crop),
    }),
  )

  const groupsOf = computed(() => {
    const groups = new Map<string, string[]>()
    for (const { _id, land_areas } of FieldsGroups.find(alive).frozen())
      for (const { land_area_id } of land_areas) groups.set(land_area_id, [...(groups.get(land_area_id) ?? []), _id])
    return groups
  })
  return {
    of(fieldId) {
      const own = at(fieldId).value
      const shared = groupsOf.value.get(fieldId)?.flatMap(group => at(group).value) ?? []
      return shared.length ? [...own, ...shared].sort(byLatestEnd) : own
    },
    changes: readonly(changes),
    ready: following.ready,
  }
}
