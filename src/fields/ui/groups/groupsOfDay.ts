/*
 * Subscribes to the groups first, then to the land of their members, and computes each group as it
 * stood on the given day. Both the groups and the state are computed, so they follow the stored
 * documents and whatever reactive value `day` reads.
 */
import { computed } from 'vue'
import { useSubscription } from '../../../platform/browser.ts'
import { inCzech } from '../../../core/data/czech.ts'
import { FieldsApi } from '../../data/fields.ts'
import { type FieldsGroup, FieldsGroups, FieldsGroupsApi, groupOn } from '../../data/fieldsGroups.ts'

/** The farm's groups with the land that they have on a day: that of the work, where somebody chooses what was worked. */
export function useGroupsOfDay(day: () => Date = () => new Date()) {
  const list = useSubscription(FieldsGroupsApi.PUB.ALL)
  const stored = computed(() =>
    FieldsGroups.find({ archived: null })
      .fetch()
      .sort((one, other) => inCzech(one.name, other.name)),
  )
  // Former members count too, since an earlier day may need land that has left the group.
  const members = computed(() => [
    ...new Set(
      stored.value.flatMap(({ land_areas, former = [] }) =>
        [land_areas, ...former.map(then => then.land_areas)].flat().map(member => member.land_area_id),
      ),
    ),
  ])
  // Without members there is nothing to ask for, and `ready` doesn't wait for this subscription.
  const land = useSubscription(FieldsApi.PUB.ALL_LIST, () => (members.value.length ? [members.value] : undefined))
  return {
    groups: computed<FieldsGroup[]>(() => stored.value.map(group => groupOn(group, day()))),
    state: computed(() => ({
      ready: list.ready() && (!members.value.length || land.ready()),
      failure: list.refused() ?? land.refused(),
    })),
  }
}
