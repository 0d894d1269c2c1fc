// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { computed, nextTick, ref } from 'vue'
import { type FieldsGroup, groupOn } from '../../../fields/data/fieldsGroups.ts'
import { startMirror } from '../../../platform/browser.ts'
import { setSent } from '../../../platform/documents/browser/mirror.ts'
import { useGroupsOnDay } from './landOfDay.ts'

test('hectares typed at a field of a group stay on another day, and come back with the day', async () => {
  const member = (land_area_id: string, covered_area: number) => ({ land_area_id, covered_area })
  const divided = new Date(2026, 5, 1)
  const group = {
    _id: 'g',
    name: 'Za vodou',
    covered_area: 20,
    land_areas: [member('lan', 10), member('east', 6), member('west', 4)],
    former: [{ until: divided, land_areas: [member('lan', 10), member('whole', 10)] }],
  } as unknown as FieldsGroup
  startMirror()
  // The day's watcher looks the group up in the mirror to work out which land it had on the day
  // before the change.
  setSent('Orvana.FieldsGroups', 'g', () => group)

  const day = ref(new Date(2026, 6, 1))
  // Here lan and east differ from the group's own 10 and 6, as if typed by hand, and other belongs
  // to no group.
  const land = ref([member('lan', 7.5), member('east', 5), member('west', 4), member('other', 3)])
  useGroupsOnDay(
    land,
    day,
    computed(() => [groupOn(group, day.value)]),
    () => true,
  )
  const on = async (date: Date) => {
    day.value = date
    // The watcher changes the land only when Vue flushes, so reading it earlier would give the old
    // day's fields.
    await nextTick()
    return Object.fromEntries(land.value.map(field => [field.land_area_id, field.covered_area]))
  }
  // Of the group's 20 hectares 7.5 + 5 + 4 = 16.5 were chosen, so whole gets 10 * 16.5 / 20 =
  // 8.25.
  expect(await on(new Date(2026, 3, 1))).toEqual({ lan: 7.5, other: 3, whole: 8.25 })
  // The 5 and 4 are remembered from before, not shared out anew.
  expect(await on(new Date(2026, 6, 1))).toEqual({ lan: 7.5, other: 3, east: 5, west: 4 })
})
