import { computed, type Ref, shallowRef, watch } from 'vue'
import { Fields } from '../../../fields/data/fieldRecords.ts'
import { type FieldsGroup, FieldsGroups, fieldsGone, groupOn } from '../../../fields/data/fieldsGroups.ts'
import type { ChosenField } from '../../../fields/offers.ts'
import { groupsIn, withGroups } from './chosenLand.ts'

/**
 * Chosen fields that the farm doesn't have on the day of the work go out of the choice, and come back with a day on which
 * it has them: a date may be mistyped. Gives the names of those that are out.
 */
export function useLandOfDay(land: Ref<ChosenField[]>, day: Ref<Date>) {
  const out = shallowRef<readonly (ChosenField & { name: string })[]>([])
  const leaving = computed(() => fieldsGone(land.value, day.value))
  const returning = computed(() => {
    const gone = fieldsGone(out.value, day.value)
    // lists of another day don't bring them along, and who isn't known here can't come back yet
    return new Set(out.value.map(field => field.land_area_id).filter(id => !gone.has(id) && Fields.findOne(id)))
  })
  function sortOut() {
    if (!leaving.value.size && !returning.value.size) return
    const isLeaving = ({ land_area_id }: ChosenField) => leaving.value.has(land_area_id)
    const isReturning = ({ land_area_id }: ChosenField) => returning.value.has(land_area_id)
    const staying = land.value.filter(field => !isLeaving(field) && !isReturning(field))
    const back = out.value.filter(isReturning).map(({ name: _, ...field }) => field)
    const left = land.value
      .filter(isLeaving)
      .map(field => ({ ...field, name: Fields.findOne(field.land_area_id)?.name ?? '' }))
    out.value = [...out.value.filter(field => !isReturning(field)), ...left]
    land.value = [...staying, ...back]
  }
  // the page that holds the choice has to hear of each change before the next is judged
  watch([leaving, returning], sortOut, { immediate: true, flush: 'post' })
  return computed(() => out.value.map(field => field.name).filter(Boolean))
}

/**
 * A group that somebody has chosen stays chosen on another day, with as much of the land that it had then. Its fields may
 * also have been chosen one by one: those stay what they are.
 */
export function useGroupsOnDay(
  land: Ref<ChosenField[]>,
  day: Ref<Date>,
  groups: Ref<FieldsGroup[]>,
  isTicked: (groupId: string) => boolean,
) {
  const idsOf = (group: FieldsGroup) => group.land_areas.map(member => member.land_area_id).join()
  watch(day, (_, before) => {
    const changed = groups.value.flatMap(now => {
      const then = groupOn(FieldsGroups.findOne(now._id) ?? now, before)
      return !isTicked(now._id) || idsOf(then) === idsOf(now) ? [] : [{ then, now }]
    })
    const former = changed.map(({ then }) => then)
    const chosen = groupsIn(land.value, former)
    if (!chosen.length) return
    const next = chosen.map(({ land_areas_group_id, covered_area }) => {
      const { then, now } = changed.find(group => group.now._id === land_areas_group_id)!
      const share = then.covered_area ? covered_area / then.covered_area : 1
      return { land_areas_group_id, covered_area: now.covered_area * share }
    })
    land.value = withGroups(withGroups(land.value, chosen, [], former), [], next, groups.value)
  })
}
