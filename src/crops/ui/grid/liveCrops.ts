import { dayOf } from '../../../core/data/dates.ts'
import { computed, onScopeDispose, readonly, type Ref, type ShallowRef, shallowRef } from 'vue'
import { type FieldCrop, FieldCrops, FieldCropsApi } from '../../../fields/data/fieldCrops.ts'
import type { Field } from '../../../fields/data/fields.ts'
import { type FieldsGroup, FieldsGroups, FieldsGroupsApi, membersEver } from '../../../fields/data/fieldsGroups.ts'
import { grownByGroup } from '../../../fields/data/grownCrops.ts'
import { alive, overlapping } from '../../../fields/data/validity.ts'
import { useAnswer, useSubscription } from '../../../platform/browser.ts'
import { addUnder, matcher } from '../../../platform/data.ts'
import { CropPlanApi } from '../../data/cropPlan.ts'
import { hectaresOnLand, type OtherLand, type PlannedLand } from '../../data/landOverTime.ts'
import { seasonPeriod } from '../../data/season.ts'
import { byLatestEnd, freeOnLand, grownOnLand } from '../../data/seasonCrops.ts'

export interface LiveCrops {
  /**
   * Reactive: a field's own crops, those that it had by its groups in the season, and what its land grew by then as another
   * field, or grows since; the latest end first.
   */
  of(field: Field, year: number): readonly FieldCrop[]
  /** Reactive: when a further crop can grow there in the season. */
  freeOn(field: Field, year: number): ReturnType<typeof freeOnLand>
  /** Reactive: the field that a crop was entered for, where that had the land of this one. */
  landOf(crop: FieldCrop, field: Field): PlannedLand
  /** Reactive: how much of the field a crop has in the season, if that is not all of it. */
  hectaresOf(crop: FieldCrop, field: Field, year: number): number | undefined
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
export function useLiveCrops(seasons: () => readonly number[], fieldIds: () => readonly string[]): LiveCrops {
  // a phone shows few seasons, and all of a large farm's are megabytes
  const following = useSubscription(FieldCropsApi.PUB.ALL_FOR_CROPS, () => [
    { from: seasonPeriod(seasons()[0]!).from, to: seasonPeriod(seasons().at(-1)!).to },
  ])
  useSubscription(FieldsGroupsApi.PUB.ALL_LIST)
  useSubscription(FieldsGroupsApi.PUB.FORMER)

  const fieldsOverTime = useAnswer(() => {
    const ids = fieldIds()
    return ids.length ? CropPlanApi.getFormerLand.call([...ids]) : undefined
  })
  const otherLand = computed(() => new Map(fieldsOverTime.value?.map(land => [land.fieldId, land])))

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
    const groups = new Map<string, Readonly<FieldsGroup>[]>()
    for (const group of FieldsGroups.find().frozen())
      for (const id of new Set(membersEver(group).map(member => member.land_area_id))) addUnder(groups, id, group)
    return groups
  })
  const landOverTime = ({ _id }: Field) => otherLand.value.get(_id) ?? { fieldId: _id, former: [], later: [] }
  const placesOf = ({ former, later }: OtherLand) => [...former, ...later]
  const onOtherLand = (field: Field) => placesOf(landOverTime(field)).flatMap(place => at(place._id).value)

  function ofGroups(field: Field, year: number): readonly FieldCrop[] {
    const groups = groupsOf.value.get(field._id) ?? []
    const { from, to } = seasonPeriod(year)
    const isOfSeason = matcher(overlapping(from, to))
    return groups.flatMap(group =>
      at(group._id).value.filter(crop => {
        const grown = isOfSeason(crop) && grownByGroup(crop, group, field, dayOf(to))
        // a field that was divided or joined has kept it as a crop of its own
        const isKept = (kept: FieldCrop) => kept.crop_id === crop.crop_id && +kept.valid_from === +crop.valid_from
        return grown && isOfSeason(grown) && !(field.valid_to && at(field._id).value.some(isKept))
      }),
    )
  }
  const allOn = (field: Field, year: number) => [
    ...at(field._id).value,
    ...ofGroups(field, year),
    ...onOtherLand(field),
  ]
  return {
    of: (field, year) => grownOnLand(allOn(field, year), landOverTime(field), year),
    freeOn: (field, year) => freeOnLand(allOn(field, year), landOverTime(field), year),
    landOf: (crop, field) => placesOf(landOverTime(field)).find(({ _id }) => _id === crop.land_area_id) ?? field,
    // a group has its fields as they are
    hectaresOf: (crop, field, year) =>
      crop.land_area_id
        ? hectaresOnLand(crop, [...at(field._id).value, ...onOtherLand(field)], field, landOverTime(field), year)
        : undefined,
    changes: readonly(changes),
    ready: () => following.ready() && (!!fieldsOverTime.value || !!fieldsOverTime.state.failure),
  }
}
