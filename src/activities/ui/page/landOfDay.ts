import { computed, type Ref, shallowRef, watch } from 'vue'
import { round } from '../../../core/data/numbers.ts'
import { Fields } from '../../../fields/data/fieldRecords.ts'
import { type FieldsGroup, FieldsGroups, fieldsGone, groupOn } from '../../../fields/data/fieldsGroups.ts'
import type { ChosenField } from '../../../fields/offers.ts'
import { groupsIn } from './chosenLand.ts'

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
 * A group that somebody has chosen stays chosen on another day, with the land that it had then. Fields that were in it on
 * both days keep the hectares that somebody may have typed; the others get as much of theirs as was chosen of the group.
 */
export function useGroupsOnDay(
  land: Ref<ChosenField[]>,
  day: Ref<Date>,
  groups: Ref<FieldsGroup[]>,
  isTicked: (groupId: string) => boolean,
) {
  /** Hectares of fields that went with the day, for when it comes back. */
  const left = new Map<string, number>()
  const idsOf = (group: FieldsGroup) => group.land_areas.map(member => member.land_area_id)
  watch(day, (_, before) => {
    const hectares = new Map(land.value.map(field => [field.land_area_id, field.covered_area]))
    let isChanged = false
    for (const now of groups.value.filter(({ _id }) => isTicked(_id))) {
      const then = groupOn(FieldsGroups.findOne(now._id) ?? now, before)
      const [chosen] = groupsIn(land.value, [then])
      if (!chosen || idsOf(then).join() === idsOf(now).join()) continue
      isChanged = true
      for (const id of idsOf(then).filter(id => !idsOf(now).includes(id))) {
        left.set(id, hectares.get(id)!)
        hectares.delete(id)
      }
      const share = then.covered_area ? chosen.covered_area / then.covered_area : 1
      for (const { land_area_id: id, covered_area = 0 } of now.land_areas)
        if (!hectares.has(id)) hectares.set(id, left.get(id) ?? round(covered_area * share, 4))
    }
    if (isChanged) land.value = [...hectares].map(([land_area_id, covered_area]) => ({ land_area_id, covered_area }))
  })
}
