import type { ActionContext } from 'vuex'
import { readNumber } from '../../core/data/numbers.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { Units } from '../../core/data/units.ts'
import { EagriFeedingCategories } from '../../eagri/data/codeLists/codeLists.ts'
import { RegisterLookUps } from '../../eagri/data/codeLists/lookUps.ts'
import { EagriPlantsProtections } from '../../eagri/data/codeLists/protections.ts'
import { PlantsProtectionInfoParser } from '../../eagri/data/codeLists/restrictions.ts'
import { Fields, FieldsApi } from '../../fields/data/fields.ts'
import { FieldsGroups, FieldsGroupsApi } from '../../fields/data/fieldsGroups.ts'
import { MImplementsApi } from '../../machines/data/implements.ts'
import { MachinesApi } from '../../machines/data/machines.ts'
import { answered, failureText, latest } from '../../platform/browser.ts'
import { call, Failure, t } from '../../platform/data.ts'
import { subsCache } from '../../shell/offers.ts'
import { StoreItems } from '../../stores/data/storeItems.ts'
import { Stores } from '../../stores/data/stores.ts'
import { feedback } from '../../widgets/offers.ts'
import { Activities, ActivitiesApi, ActivityLabels, ApplicationTypes } from '../data/activities.ts'
import { UserActivitiesApi } from '../data/userActivities.ts'
import { ifThere } from './asking.ts'
import { hectaresIn } from './getters.ts'
import { activitiesMutationTypes as type } from './mutationTypes.ts'
import type { ActivitiesState, GroupOption } from './state.ts'
import {
  blankCopy,
  emptyRow,
  fuelUnitsFor,
  isBlankRow,
  type LandAreaRow,
  newInput,
  type PickedField,
  toSave,
  withField,
  type WorkingCopy,
} from './workingCopy.ts'

type Context = ActionContext<ActivitiesState, unknown>
type Loadable = object | (() => object)

const lengthOf = (typed: LandAreaRow['water_length']): number =>
  typeof typed === 'string' ? (readNumber(typed) ?? NaN) : (typed ?? NaN)
const [opening, searching] = [latest(), latest()]

/** The record with all that the form expects of one. */
async function load(id: string | undefined, given: Loadable | undefined): Promise<WorkingCopy> {
  const found: object | undefined =
    typeof given === 'function' ? (given as () => object)() : (given ?? (await ActivitiesApi.getById.call(id!)))
  if (!found) throw new Failure(404, 'common.notFound')
  const record = { ...found } as WorkingCopy
  record.fuel ??= { unit: Units.L_HA.value }
  record.activity_data = { product_quality: {}, ...record.activity_data }
  record.application_type ||= ApplicationTypes.OWN
  if (record.land_areas) record.land_areas = record.land_areas.map(row => ({ ...row }))
  return record
}

/** Lengths of the fields along water; the form is there already, and nobody waits for them. */
async function findLengths(rows: LandAreaRow[]): Promise<void> {
  const strange = rows.flatMap(({ land_area_id: field }) => (field && !Fields.findOne(field) ? field : []))
  fillLengths(rows, strange.length ? (await answered(FieldsApi.getWaterLengths.call(strange)))?.answer : undefined)
}

interface WaterLength {
  _id: string
  water_length?: number | null | undefined
}

function fillLengths(rows: LandAreaRow[], asked: readonly WaterLength[] = []): void {
  const lengths = new Map(asked.map(({ _id, water_length }) => [_id, water_length]))
  for (const row of rows) {
    const known = row.land_area_id ? Fields.findOne(row.land_area_id)?.water_length : undefined
    row.water_length = known ?? lengths.get(row.land_area_id ?? '') ?? row.water_length
  }
}

/** What the register restricts for the product; the form offers it as soon as it is known. */
async function lookUpProduct(input: NonNullable<WorkingCopy['inputs']>[number]) {
  const product = input.input_id && (await answered(RegisterLookUps.getPlantsProtection.call(input.input_id)))?.answer
  if (!product) return
  const { plantsProtectionToInfo, parsePlantsProtectionInfo } = PlantsProtectionInfoParser
  input.input_info = parsePlantsProtectionInfo(plantsProtectionToInfo(EagriPlantsProtections.fixArrays(product)))
  input.protection = { ...input.protection, selected_rules: input.protection?.selected_rules ?? [] }
}

const change = ({ state, commit }: Context, values: Partial<WorkingCopy>) =>
  commit(type.SET_ACTIVITY, { ...state.activity, ...values })

/** Rows of a group's fields, without those that the work has already. */
function rowsOf(group: GroupOption, present: readonly LandAreaRow[]): LandAreaRow[] {
  const known = new Set(present.map(row => row.land_area_id))
  return group.land_areas
    .filter(member => !known.has(member.land_area_id))
    .map(({ land_area_id: id, covered_area: coveredArea, water_length: waterLength }) =>
      withField(emptyRow(), { id, coveredArea, waterLength, fieldsGroupId: group._id }),
    )
}
const asOption = (group: object) => group as GroupOption

export const editingActions = {
  async openActivity({ state, dispatch, commit }: Context, { id }: { id: string }): Promise<boolean> {
    // the form that opens with the dialog leaves this record alone
    Object.assign(state.activityForm, { id, loading: true })
    void dispatch('clearActivity')
    await dispatch('loadActivityTypes')
    commit(type.SHOW_ACTIVITY_DIALOG, true)
    return (await dispatch('getActivity', { id })) as boolean
  },

  /** True once the record is there to be edited. */
  async getActivity(
    context: Context,
    { id, loadActivity }: { id?: string; loadActivity?: Loadable } = {},
  ): Promise<boolean> {
    const { state, commit, dispatch } = context
    if (!id && !loadActivity) return false
    state.activityForm.loading = true
    const isThere = await opening(load(id, loadActivity), record => commit(type.SET_ACTIVITY, record))
    const { failure } = opening.state
    if (!isThere) {
      // somebody has opened another one meanwhile
      if (!failure) return false
      state.activityForm.loading = false
      const gone = failure.error === 404
      feedback(
        gone ? 'packages.ui-vue-store.components.activitiesStore.feedbacks.activityDoesNotExist' : failureText(failure),
        5000,
      )
      void dispatch('closeActivity')
      return false
    }
    state.activityForm.loading = false

    const { land_areas_groups = [], inputs = [], land_areas = [] } = state.activity
    void findLengths(land_areas)
    const largestFirst = [...land_areas_groups].sort(
      (one, other) => (other.covered_area ?? 0) - (one.covered_area ?? 0),
    )
    const groups = largestFirst.flatMap(({ land_areas_group_id: group }) => FieldsGroups.findOne(group) ?? [])
    const rows = groups.reduce((all, group) => [...all, ...rowsOf(asOption(group), all)], land_areas)
    if (rows.length > land_areas.length) change(context, { land_areas: rows })
    void dispatch('loadActivityCropInfo')
    for (const input of inputs) {
      if (input.input_type === 'fertilizer')
        void dispatch('loadFertilizerToClientCollection', { fertilizerId: input.input_id })
      if (input.input_type === 'protection') void lookUpProduct(input)
    }
    return true
  },

  closeActivity: ({ commit }: Context) => commit(type.SHOW_ACTIVITY_DIALOG, false),
  clearActivity({ commit }: Context): void {
    opening.drop()
    commit(type.SET_ACTIVITY, blankCopy())
  },

  /** Whatever the form names. Fields and their crops are asked for as far as the work has them. */
  subscribeData(): void {
    for (const { name } of [
      ...[UserActivitiesApi.PUB.ALL, FieldsGroupsApi.PUB.ALL_LIST, EagriFeedingCategories.PUB.ALL],
      ...[Stores.PUB.ALL, StoreItems.PUB.ALL, MachinesApi.PUB.ALL_LIST, MImplementsApi.PUB.ALL_LIST],
    ])
      subsCache.subscribe(name)
  },

  /** Nothing when it is saved, else what went wrong. Without a connection it waits until there is one. */
  async saveActivity({ state, commit, dispatch }: Context): Promise<unknown> {
    // a second click would write the work down twice
    if (state.saving) return new Failure('activity.not_saved', 'activities.form.savingAlready')
    commit(type.SET_SAVING, true)
    try {
      const copy = toSave(state.activity)
      await dispatch('saveWaterLengths', copy.land_areas ?? [])
      await ActivitiesApi.submitActivity.call(copy as Parameters<typeof ActivitiesApi.submitActivity.call>[0])
    } catch (failure) {
      const { error } = failure as Partial<Failure>
      if (error === undefined) {
        console.error(failure)
        feedback('packages.ui-vue-store.components.activitiesStore.feedbacks.activityNotSaved', 5000)
      } else {
        const [before, after] = [
          t('packages.ui-vue-store.components.activitiesStore.feedbacks.activityNotSavedErr1'),
          t('packages.ui-vue-store.components.activitiesStore.feedbacks.activityNotSavedErr2'),
        ]
        feedback(`${before} ${error} ${after}`)
      }
      return failure
    } finally {
      commit(type.SET_SAVING, false)
    }
    void dispatch('closeActivity')
    void dispatch('clearActivity')
    void dispatch('loadStatistics')
    return undefined
  },

  /** Only those that have been typed anew: whoever writes down grazing may not change fields. */
  async saveWaterLengths(_: Context, rows: readonly LandAreaRow[]): Promise<void> {
    const typed = rows.flatMap(({ land_area_id, water_length }) => {
      const metres = lengthOf(water_length)
      const isNew = land_area_id && Number.isFinite(metres) && Fields.findOne(land_area_id)?.water_length !== metres
      return isNew ? [{ land_area_id, water_length: metres }] : []
    })
    if (typed.length) await FieldsApi.updateWaterLengths.call(typed)
  },
  fillWaterLengths(_: Context, given: { land_areas: LandAreaRow[]; wlData?: WaterLength[] }): void {
    fillLengths(given.land_areas, given.wlData)
  },

  addLandArea(context: Context): void {
    change(context, { land_areas: [...(context.state.activity.land_areas ?? []), emptyRow()] })
    void context.dispatch('loadActivityCropInfo')
  },
  removeLandArea(context: Context, index: number): void {
    const rows = context.state.activity.land_areas ?? []
    const fieldId = rows[index]?.land_area_id
    if (fieldId) context.commit(type.SET_FIELD_CROPS, { fieldId })
    change(context, { land_areas: rows.filter((_, i) => i !== index) })
  },
  selectField(context: Context, { searchedFieldIndex, ...field }: PickedField & { searchedFieldIndex?: number }): void {
    const rows = [...(context.state.activity.land_areas ?? [{}])]
    const place = searchedFieldIndex === undefined || searchedFieldIndex < 0 ? rows.length - 1 : searchedFieldIndex
    rows[Math.max(0, place)] = withField(rows[place] ?? {}, field)
    change(context, { land_areas: rows })
  },
  /** Several at once; those that the work has already stay as they are. */
  selectFields(context: Context, fields: readonly PickedField[]): void {
    const rows = (context.state.activity.land_areas ?? []).filter(row => !isBlankRow(row))
    const known = new Set(rows.map(row => row.land_area_id))
    const added = fields.filter(({ id }) => !known.has(id)).map(field => withField(emptyRow(), field))
    change(context, { land_areas: [...rows, ...added] })
    void context.dispatch('loadActivityCropInfo')
  },
  async getSearchField({ commit }: Context, { search }: { search: string }): Promise<void> {
    const asked = { search, validIn: new Date(), limit: 20, skip: 0 }
    await searching(FieldsApi.getFieldsFilteredList.call(asked), ({ fields }) =>
      commit(type.SET_SEARCHED_FIELDS, fields),
    )
  },

  addFieldsGroup(context: Context, group: GroupOption): void {
    const rows = (context.state.activity.land_areas ?? []).filter(row => !isBlankRow(row))
    change(context, { land_areas: [...rows, ...rowsOf(group, rows)] })
    void context.dispatch('loadActivityCropInfo')
  },
  openFieldsGroupsSearchDialog({ commit }: Context): void {
    const groups = FieldsGroups.find({ archived: null }, { sort: { name: 1 } }).fetch()
    commit(type.SET_FIELDS_GROUPS_SEARCH_RESULTS, groups)
    commit(type.SHOW_FIELDS_GROUP_SEARCH_DIALOG, true)
  },
  closeFieldsGroupsSearchDialog: ({ commit }: Context) => commit(type.SHOW_FIELDS_GROUP_SEARCH_DIALOG, false),

  async loadCustomObjectsOptions({ commit }: Context): Promise<void> {
    const objects = await ifThere<object[]>('Orvana_CustomObjects_GetCustomObjects')
    commit(type.ADD_CUSTOM_OBJECTS_OPTIONS, objects ?? [])
  },
  openCustomObjectsSearchDialog: ({ commit }: Context) => commit(type.SHOW_CUSTOM_OBJECTS_SEARCH_DIALOG, true),
  closeCustomObjectsSearchDialog: ({ commit }: Context) => commit(type.SHOW_CUSTOM_OBJECTS_SEARCH_DIALOG, false),
  addCustomObject: ({ commit }: Context, { custom_object }: { custom_object: { custom_object_id: string } }) =>
    commit(type.ADD_CUSTOM_OBJECT, custom_object),
  removeCustomObject(context: Context, { custom_object_id: id }: { custom_object_id: string }): void {
    const objects = context.state.activity.custom_objects ?? []
    change(context, { custom_objects: objects.filter(object => object.custom_object_id !== id) })
  },

  addInput(context: Context, kind: string): void {
    change(context, { inputs: [...(context.state.activity.inputs ?? []), newInput(kind)] })
  },
  removeInput(context: Context, index: number): void {
    change(context, { inputs: (context.state.activity.inputs ?? []).filter((_, i) => i !== index) })
    void context.dispatch('recomputeNutrients')
  },

  handleActivityTypeChange(context: Context, { newType, oldType }: { newType?: string; oldType?: string }): void {
    if (oldType === ActivityType.MOVING) return
    const copy = { ...context.state.activity }
    const withAnimals = (code: string) => Activities.isLivestockActivity(code)
    if (newType && oldType && withAnimals(newType) !== withAnimals(oldType)) copy.inputs = []
    if (newType === ActivityType.STALLING) copy.land_areas = undefined
    else if (oldType === ActivityType.STALLING && !Array.isArray(copy.land_areas)) copy.land_areas = []
    context.commit(type.SET_ACTIVITY, copy)
  },
  getActivityFuelUnits: ({ getters }: Context, { activity }: { activity: { activity_type?: string | null } }) => {
    const ownUnit = getters as { userActivityFuelUnit: (code: string) => string | undefined }
    return fuelUnitsFor(activity.activity_type, ownUnit.userActivityFuelUnit(activity.activity_type ?? ''))
  },

  async loadCoveredArea({ commit }: Context, { id }: { id?: string }): Promise<void> {
    const found = id && (await answered(ActivitiesApi.getCoveredArea.call(id)))
    if (found) commit(type.SET_ACTIVITY_COVERED_AREA, hectaresIn(found.answer))
  },
  async loadActivityTypes({ commit }: Context): Promise<void> {
    const found = await answered(ActivitiesApi.getActivityTypesOptions.call())
    if (!found) return
    const named = found.answer.map(option => {
      const label = ActivityLabels.getTypeLabel(option.value)
      // names of the farm's own kinds of work may not be among the texts yet
      return label === option.value.toLowerCase() ? option : { ...option, label }
    })
    commit(type.SET_ACTIVITY_TYPES, named)
  },
  async updateActivitiyTypesOrder(
    { state }: Context,
    { order }: { order: readonly { value: string; order: number }[] },
  ): Promise<void> {
    const activityTypes = state.activityTypes.map(({ value, order: place }) => ({ value, order: place }))
    await answered(call('Orvana_User_UpdateActivityTypeOrder', { activityTypes, order }))
  },
}
