import { computed, inject, type InjectionKey, provide, type Ref, ref } from 'vue'
import { store } from '../../platform/browser.ts'
import { Fields } from '../../fields/data/fieldRecords.ts'
import {
  canKeep,
  chosenDistances,
  chosenZones,
  offeredDistances,
  type ParcelParams,
  parcelParams,
  zonesWith,
} from '../data/protectedLand.ts'
import { t } from '../../platform/data.ts'
import type { getters as allGetters } from '../store/getters.ts'
import type { ActivitiesState } from '../store/state.ts'

// The sections of the form share the record that is being written; it lives in the store.

export const state = (): ActivitiesState => (store.state as { activitiesStore: ActivitiesState }).activitiesStore
export const work = (): ActivitiesState['activity'] => state().activity

export const dispatch = <Answer = unknown>(action: string, payload?: unknown): Promise<Answer> =>
  store.dispatch(`activitiesStore/${action}`, payload) as Promise<Answer>

const editable: InjectionKey<Readonly<Ref<boolean>>> = Symbol('editable')
/** Whoever may only read a record finds nothing in the form that would change it. */
export const provideMayEdit = (mayEdit: Readonly<Ref<boolean>>): void => provide(editable, mayEdit)
export const useMayEdit = (): Readonly<Ref<boolean>> => inject(editable, () => ref(true), true)

interface NamedField {
  name?: string | undefined
  land_area?: { ZKOD?: string; CTVEREC?: string } | undefined
}
/** A field without a name is called as its block in the registry. */
export const nameOfField = ({ name, land_area }: NamedField): string =>
  name || [land_area?.CTVEREC, land_area?.ZKOD].filter(Boolean).join(' ')

type Getters = typeof allGetters
export const getter = <Value>(name: keyof Getters & string): Value =>
  (store.getters as Record<string, Value>)[`activitiesStore/${name}`]!

/** What grows on the fields of the work; the store still knows the crops of others that were chosen before. */
export const cropsOfWork = computed(() => {
  const { fieldCrops } = state()
  return (work().land_areas ?? []).flatMap(row => fieldCrops[row.land_area_id ?? ''] ?? [])
})

export const filled = (value: unknown): true | string =>
  (value !== null && value !== undefined && value !== '') ||
  t('packages.ui-activities.components.ActivityForm.rules.itemRequired')

const fieldInfos = computed<ParcelParams[]>(() => {
  const rows = work().land_areas ?? []
  const named = { _id: { $in: rows.flatMap(row => row.land_area_id ?? []) } }
  const fields = new Map(
    Fields.find(named)
      .frozen()
      .map(field => [field._id, field]),
  )
  return rows.map(row => parcelParams(fields.get(row.land_area_id ?? '')))
})
const flatProtectionsRules = computed(() => chosenZones(work().inputs ?? [], work().drift_reduction))

/** What the land of the work demands of its products, and they of the land: worked out once for all who look at it. */
export const FieldParamsHelpers = {
  /** One for each row of fields, in their order. */
  fieldInfos,
  flatProtectionsRules,
  fertilizersRules: computed(() => chosenDistances(work().inputs ?? [])),
  fertilizersRulesOptions: computed(() => offeredDistances(fieldInfos.value, work().inputs ?? [])),
  /** Whether the marked zones can be kept, row by row. */
  canCompute: computed(() => {
    const zones = flatProtectionsRules.value
    // with nothing to keep, nobody has to look at hundreds of fields
    return (work().land_areas ?? []).map((_, row) => !zones.length || canKeep(zones, fieldInfos.value[row]!))
  }),
  filteredItems: computed(() => (work().inputs ?? []).map(input => zonesWith(work().drift_reduction, input))),
  hasPOR: computed(() => !!work().inputs?.some(input => input.input_type === 'protection')),
}
