import { computed, ref, watchEffect } from 'vue'
import { userId, useSubscription } from '../../../platform/browser.ts'
import { latinise } from '../../../platform/data.ts'
import { FieldCrops, FieldCropsApi } from '../../data/fieldCrops.ts'
import { createQueryFromUserFilters } from '../../data/fieldFilters.ts'
import { type Field, Fields, FieldsApi } from '../../data/fields.ts'
import { FieldsGroupsApi } from '../../data/fieldsGroups.ts'
import { fieldOn } from '../../data/pastLand.ts'

export interface ListedLand {
  validIn: Date
  archived?: boolean | undefined
  search?: string | undefined
  /** Only fields with this crop; "0" for those that have none. */
  cropId?: string | undefined
  /** "landAreaAsc" goes by square and block; otherwise the largest come first. */
  sort?: string | undefined
  /** Listed though they may have ended. */
  ids?: readonly string[] | undefined
}

const largestFirst = { size: -1 } as const
const byBlock = { 'land_area.CTVEREC': 1, 'land_area.ZKOD': 1, size: -1 } as const

/**
 * The farm's fields of a day with what grows on them. They are here as a whole, without their outlines, so that a search
 * answers at once, also without a signal, and what a colleague writes shows by itself.
 */
export function useFieldList(asked: () => ListedLand) {
  // the day and the archive alone are the server's business
  const day = computed(() => asked().validIn)
  const ids = computed(() => asked().ids ?? [])
  const list = useSubscription(FieldsApi.PUB.LIST_FILTERED, () => [{ validIn: day.value, archived: asked().archived }])
  const others = useSubscription(FieldsApi.PUB.ALL_LIST, () => (ids.value.length ? [[...ids.value]] : undefined))
  const grown = useSubscription(FieldCropsApi.PUB.FIELDS_ALL_LIST, () => [undefined, undefined, day.value])
  useSubscription(FieldsGroupsApi.PUB.ALL_LIST)

  const crops = computed(() => FieldCrops.currentCrops(day.value))
  /** Names are found without their accents too, and those of crops like those of fields. */
  const named = (search: string | undefined) => {
    const text = latinise(search?.trim() ?? '')
    if (!text) return undefined
    const grown = [...crops.value].filter(([, crop]) => latinise(crop.crop_name ?? '').includes(text))
    return { $or: [{ name_na: { $contains: text } }, { _id: { $in: grown.map(([id]) => id) } }] }
  }
  // who may not see crops gets the list without them
  const ready = computed(
    () => list.ready() && (grown.ready() || !!grown.refused()) && (!ids.value.length || others.ready()),
  )
  // half a farm has wrong sums, and a field whose crop is still on its way isn't bare
  const arrived = ref(false)
  watchEffect(() => void (arrived.value ||= ready.value))
  const fields = computed<readonly Field[]>(() => {
    if (!arrived.value) return []
    const { cropId, sort, ...filters } = asked()
    const selector = createQueryFromUserFilters({ ...filters, ids: [...ids.value] }, userId(), named(filters.search))
    const found = Fields.find(selector, { sort: sort === 'landAreaAsc' ? byBlock : largestFirst })
      .frozen()
      .map(field => fieldOn(field, day.value))
    return cropId ? found.filter(({ _id }) => (crops.value.get(_id)?.crop_id ?? '0') === cropId) : found
  })

  return {
    fields,
    crops,
    /** As `ListStates` takes it. */
    state: computed(() => ({ ready: ready.value, failure: list.refused() })),
  }
}
