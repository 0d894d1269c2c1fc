import { computed, inject, type InjectionKey, provide, type Ref, ref } from 'vue'
import { stateOf } from '../../platform/browser.ts'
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
import type { CropThere } from '../data/questions.ts'
import type { WorkingCopy } from '../store/workingCopy.ts'

/** The record that is being written. The sections of the form share it, so it lives in the store. */
export const editedActivity = (): WorkingCopy => stateOf('activitiesStore').activity

const editable: InjectionKey<Readonly<Ref<boolean>>> = Symbol('editable')
/** Whoever may only read a record finds nothing in the form that would change it. */
export const provideMayEdit = (mayEdit: Readonly<Ref<boolean>>): void => provide(editable, mayEdit)
export const useMayEdit = (): Readonly<Ref<boolean>> => inject(editable, () => ref(true), true)

/** What grows on the fields of the work; the store still knows the crops of others that were chosen before. */
export const cropsOfWork = computed(() => {
  const { fieldCrops } = stateOf('activitiesStore')
  return (editedActivity().land_areas ?? []).flatMap(row => fieldCrops[row.land_area_id ?? ''] ?? [])
})

/** What a product must be approved for: on stubble that is the next crop, and nothing where none is known yet. */
export const treatedCrops = computed(() => cropsOfWork.value.flatMap(treatedOf))
export const treatedOf = (crop: CropThere) => (crop.next === undefined ? crop : (crop.next ?? []))

/** A rule of inputs. */
export const mustBeFilled = (value: unknown): true | string =>
  (value !== null && value !== undefined && value !== '') ||
  t('packages.ui-activities.components.ActivityForm.rules.itemRequired')

const fieldInfos = computed<ParcelParams[]>(() => {
  const rows = editedActivity().land_areas ?? []
  const named = { _id: { $in: rows.flatMap(row => row.land_area_id ?? []) } }
  const fields = new Map(
    Fields.find(named)
      .frozen()
      .map(field => [field._id, field]),
  )
  const day = editedActivity().from_date ?? new Date()
  return rows.map(row => parcelParams(fields.get(row.land_area_id ?? ''), day))
})
const flatProtectionsRules = computed(() =>
  chosenZones(editedActivity().inputs ?? [], editedActivity().drift_reduction),
)

/** What the land of the work demands of its products, and they of the land: worked out once for all who look at it. */
export const FieldParamsHelpers = {
  /** One for each row of fields, in their order. */
  fieldInfos,
  flatProtectionsRules,
  fertilizersRules: computed(() => chosenDistances(editedActivity().inputs ?? [])),
  fertilizersRulesOptions: computed(() => offeredDistances(fieldInfos.value, editedActivity().inputs ?? [])),
  /** Whether the marked zones can be kept, row by row. */
  canCompute: computed(() => {
    const zones = flatProtectionsRules.value
    // with nothing to keep, nobody has to look at hundreds of fields
    return (editedActivity().land_areas ?? []).map((_, row) => !zones.length || canKeep(zones, fieldInfos.value[row]!))
  }),
  filteredItems: computed(() =>
    (editedActivity().inputs ?? []).map(input => zonesWith(editedActivity().drift_reduction, input)),
  ),
  hasPOR: computed(() => !!editedActivity().inputs?.some(input => input.input_type === 'protection')),
}
