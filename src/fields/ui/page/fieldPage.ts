import { computed, shallowRef, watch } from 'vue'
import { addDays, endOfDay, startOfDay } from '../../../core/data/dates.ts'
import { yearOf } from '../../../core/data/clock.ts'
import { currentRoute, useSubscription } from '../../../platform/browser.ts'
import { harvestYear } from '../../data/cropReports.ts'
import { TRACE } from '../../../crops/data/sharedField.ts'
import { shareOfField } from '../../../crops/data/enteredCrops.ts'
import { byLatestStart, namingField } from '../../data/cropRecords.ts'
import { type FieldCrop, FieldCrops, FieldCropsApi } from '../../data/fieldCrops.ts'
import { type Field, Fields, FieldsApi } from '../../data/fields.ts'
import { FieldsGroups, FieldsGroupsApi, groupOn } from '../../data/fieldsGroups.ts'
import { begunOn, eachOnce } from '../../data/passedOnCrops.ts'
import { useFormerLand } from './formerLand.ts'
import { eachSeason, isSameSeason } from './seasons.ts'
import { withoutCrop } from './seasonWork.ts'

export interface FieldOrGroup {
  id: string
  isGroup: boolean
}

/** The address says which field or group; while a note lies over the page its last part is the note's. */
function placeOf({ params, query }: ReturnType<typeof currentRoute>, before?: FieldOrGroup): FieldOrGroup {
  const id = params.id as string
  const isSame = before?.id === id && params.type !== undefined
  return { id, isGroup: params.type === 'g' || !!query.land_areas_group_id || (isSame && before.isGroup) }
}

/** A field, or a group of fields as one, with its crops, of which one season is looked at. */
export function useFieldPage() {
  const place = shallowRef(placeOf(currentRoute()))
  watch(currentRoute, route => {
    if (route.name !== 'Field_edit_page') return
    const next = placeOf(route, place.value)
    if (next.id !== place.value.id || next.isGroup !== place.value.isGroup) place.value = next
  })
  const groupId = computed(() => (place.value.isGroup ? place.value.id : undefined))

  const groups = useSubscription(FieldsGroupsApi.PUB.ALL_LIST)
  const drawnGroup = useSubscription(FieldsGroupsApi.PUB.ALL, () => (groupId.value ? [groupId.value] : undefined))
  const stored = computed(() => (groupId.value ? FieldsGroups.findOne(groupId.value) : undefined))
  const group = computed(() => stored.value && groupOn(stored.value))
  const idsOf = (of: typeof group.value) =>
    groupId.value ? (of?.land_areas.map(member => member.land_area_id) ?? []) : [place.value.id]
  const ids = computed(() => idsOf(group.value))
  const members = computed(() => idsOf(stored.value))
  const { former, shares, ready: formerReady } = useFormerLand(() => ids.value)
  /** Where the work and the crops of this land stand. */
  const worked = computed(() => [...ids.value, ...former.value])
  const land = useSubscription(FieldsApi.PUB.ALL, () => (members.value.length ? [members.value] : undefined))
  const fields = computed<readonly Field[]>(() =>
    Fields.find({ _id: { $in: ids.value } }, { sort: { size: -1 } }).frozen(),
  )
  const field = computed(() => fields.value[0])

  const grown = useSubscription(FieldCropsApi.PUB.FIELDS_ALL, () =>
    groupId.value ? [undefined, groupId.value] : [worked.value],
  )
  useSubscription(FieldCropsApi.PUB.FIELDS_ALL, () =>
    groupId.value && worked.value.length ? [worked.value] : undefined,
  )
  const recorded = computed<FieldCrop[]>(() => {
    const all = worked.value.flatMap(id => FieldCrops.findByLandAreaIdWithGroups(id).fetch())
    const own = groupId.value ? FieldCrops.find({ land_areas_group_id: groupId.value, archived: null }).fetch() : []
    const each = new Map([...all, ...own].map(crop => [crop._id, crop]))
    const byStart = (one: FieldCrop, other: FieldCrop) => Number(one.valid_from) - Number(other.valid_from)
    return [...each.values()].sort(groupId.value ? byStart : (one, other) => byLatestStart(other, one))
  })
  /** The oldest first. */
  const crops = computed(() => eachOnce(recorded.value, former.value))
  /** Of a field that has ended its last day. */
  const day = computed(() => {
    const end = field.value?.valid_to
    return end && end < new Date() ? end : new Date()
  })
  const chosen = shallowRef<string>()
  watch(place, () => (chosen.value = undefined))
  const standingOn = (day: Date, grown: readonly FieldCrop[]) =>
    grown.filter(({ valid_from, valid_to }) => valid_from <= day && (!valid_to || valid_to >= day))
  const current = computed(() => {
    const standing = standingOn(day.value, crops.value)
    return groupId.value ? standing.at(-1) : namingField(place.value.id, standing)
  })
  const crop = computed(() => crops.value.find(({ _id }) => _id === chosen.value) ?? current.value)
  const season = computed(() => (crop.value ? harvestYear(crop.value, day.value) : yearOf(day.value)))
  /** Between which one steps. */
  const seasons = computed(() => (groupId.value ? eachSeason(crops.value) : crops.value))
  const isShown = (each: FieldCrop) =>
    !!crop.value && (groupId.value ? isSameSeason(each, crop.value) : each._id === crop.value._id)
  /** All that the fields of a group grow for one harvest, else the one that is shown. */
  const shown = computed(() => crops.value.filter(isShown))
  const begun = (crop: FieldCrop) => begunOn(crop, recorded.value)
  /** Hectares of a crop that has a part of the field alone. */
  function partOf(crop: FieldCrop): number | undefined {
    const [land, size] = [field.value, field.value?.size]
    if (!land || !size || crop.land_area_id !== place.value.id) return undefined
    const part = shareOfField(crop, crops.value, land)
    return part > 1 - TRACE ? undefined : part * size
  }
  const period = computed(() => {
    if (!shown.value.length) return withoutCrop(crops.value, day.value)
    const ends = shown.value.map(({ valid_to }) => valid_to)
    const first = Math.min(...shown.value.map(each => begun(each).getTime()))
    const last = ends.every(end => !!end) ? new Date(Math.max(...ends.map(Number))) : undefined
    return { from: startOfDay(new Date(first)), to: last && endOfDay(last) }
  })

  return {
    place,
    group,
    ids,
    worked,
    /** How much of each former field is land of these. */
    shares,
    fields,
    field,
    crops,
    crop,
    day,
    season,
    /** What is asked for of a season: the time of its crop, or that since the last one left. */
    period,
    begun,
    partOf,
    seasons,
    shownSeason: computed(() => seasons.value.find(isShown)?._id),
    /** The last whole day of a field that the farm doesn't have any more: one that was divided ended in the course of a day. */
    lastDay() {
      const end = day.value === field.value?.valid_to ? day.value : undefined
      return end && endOfDay(end) > end ? addDays(end, -1) : end
    },
    /** Where in a group a crop grows, if not on all its land. */
    fieldOf: ({ land_area_id }: FieldCrop) => fields.value.find(({ _id }) => _id === land_area_id)?.name,
    /** The crop that is shown grows there today: no other season's, and none of a field that has ended. */
    growsNow: () => !!crop.value && crop.value === current.value && day.value !== field.value?.valid_to,
    shown,
    /** What a field of the group grows in the season that is shown. */
    cropOf(fieldId: string) {
      const own = shown.value.filter(({ land_area_id }) => !land_area_id || land_area_id === fieldId)
      return standingOn(day.value, own).at(-1) ?? own[0]
    },
    choose: (cropId: string) => (chosen.value = cropId),
    /** Until then a crop may seem to have begun with the field, and to be its first. */
    cropsReady: () => grown.ready() && groups.ready() && formerReady(),
    state: computed(() => ({
      ready: land.ready() || (!!groupId.value && drawnGroup.ready() && !ids.value.length),
      failure: land.refused() ?? drawnGroup.refused(),
    })),
  }
}
