import type { GetterTree } from 'vuex'
import { readNumber, round } from '../../core/data/numbers.ts'
import { inputTypes } from '../../core/data/tables/inputTypes.ts'
import { type FieldsGroup, FieldsGroups } from '../../fields/data/fieldsGroups.ts'
import { ownedWhere, t } from '../../platform/data.ts'
import { StoreHelpers } from '../../stores/data/storeHelpers.ts'
import { Activities, ApplicationTypes } from '../data/activities.ts'
import { typeLooks } from '../data/typeLooks.ts'
import { UserActivities } from '../data/userActivities.ts'
import type { ActivitiesState } from './state.ts'
import type { LandAreaRow } from './workingCopy.ts'

/** Hectares as typed, or as stored. */
export const hectaresIn = (typed: number | string | null | undefined): number =>
  typeof typed === 'string' ? (readNumber(typed) ?? 0) : typed || 0
/** The fields of a work that is being written, without the row that waits for one. */
export const typedLand = (rows: readonly LandAreaRow[] = []): { land_area_id: string; covered_area: number }[] =>
  rows.flatMap(({ land_area_id, covered_area }) =>
    land_area_id ? { land_area_id, covered_area: hectaresIn(covered_area) } : [],
  )

export const coveredAreaSum = ({ activity }: Pick<ActivitiesState, 'activity'>): number =>
  Array.isArray(activity.land_areas)
    ? activity.land_areas.reduce((sum, row) => sum + round(hectaresIn(row.covered_area), 4), 0)
    : 0

const numberIn = (value: unknown) => (typeof value === 'string' ? readNumber(value) : Number(value)) || 0
/** A kind of work as the farm has set it up for itself. */
export const ownType = (code: string) => UserActivities.findOne(ownedWhere({ type_id: code }))
type State = ActivitiesState

export const getters = {
  coveredAreaSum,
  activitySumPrice: ({ activity }: State) => numberIn(activity.price) * (1 + numberIn(activity.price_vat) / 100),
  activityThemeByTypeId: (from: State) => (code: string) => typeLooks.activityThemeByTypeId(code, from.userActivities),

  fertilizerMovingToFieldStoresOptions: () => StoreHelpers.fertilizerMovingToFieldStoresOptions,

  isGeneralActivity: () => Activities.isGeneralActivity,
  isFieldActivity: () => Activities.isFieldActivity,
  isLivestockActivity: () => (code: string) => Activities.isLivestockActivity(code),
  isForcedFuelActivity: () => Activities.isForcedFuelActivity,
  hasActivitySpecificData: () => Activities.hasActivitySpecificData,
  // functions, as the mirror may change while the state does not
  userActivities: () => () => UserActivities.ofUser(),
  userActivityFuelUnit: () => (code: string) => ownType(code)?.fuel_unit,
  userActivityProductName: () => (code: string) => ownType(code)?.product_name,
  yieldUnits: () => (code: string) => UserActivities.getYieldUnits(code),
  fieldsGroup:
    () =>
    (id: string): Partial<FieldsGroup> =>
      FieldsGroups.findOne(id) ?? {},
  inputTypes: () => inputTypes,

  isBulkMode: (from: State) => from.activitiesBulkUpdateForm.showDialog,
  replaceInputs: (from: State) => from.activitiesBulkUpdateForm.replaceInputs,
  replaceInputsOptions: (from: State) => from.replaceInputsOptions,
  selected: (from: State) => from.selected,
  selectionEnabled: (from: State) => from.selectionEnabled,
  filtersChanged: (from: State) => from.filtersChanged,
  selectedClosed: (from: State) => from.selected.every(id => from.closed[id]),
  getYieldLevel: (from: State) => (fieldId: string) => from.nutrients[fieldId]?.yieldLevel,
  plantsProtectionsCount: (from: State) => from.plantsProtectionSearch.allCount,
  customObjectsOptions: (from: State) => from.customObjectsSearch.customObjectsOptions,
  applicationTypeOptions: () => [
    { value: ApplicationTypes.AIR, text: t('packages.ui-vue-store.components.activitiesStore.applicationTypes.air') },
    {
      value: ApplicationTypes.SERVICE,
      text: t('packages.ui-vue-store.components.activitiesStore.applicationTypes.service'),
    },
    { value: ApplicationTypes.OWN, text: t('packages.ui-vue-store.components.activitiesStore.applicationTypes.own') },
  ],
} satisfies GetterTree<State, unknown>
