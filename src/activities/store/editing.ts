/*
 * Store actions behind the form for one work: they open a stored record, a draft or a copy begun
 * elsewhere, change the working copy in `state.activity`, and fetch what the form shows beside it.
 * Records and drafts both end in `getActivity`, which sets `state.began` and the working copy
 * together and then completes fields, water lengths and product data. `state.began` is what edits
 * are later compared with, so whatever the form fills in by itself has to go there too.
 * `clearActivity` resets this shared state and must run before a new opening puts anything into
 * it.
 */
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { EagriFeedingCategories } from '../../eagri/data/codeLists/codeLists.ts'
import { RegisterLookUps } from '../../eagri/data/codeLists/lookUps.ts'
import { EagriPlantsProtections } from '../../eagri/data/codeLists/protections.ts'
import { PlantsProtectionInfoParser } from '../../eagri/data/codeLists/restrictions.ts'
import { Fields, FieldsApi } from '../../fields/data/fields.ts'
import { FieldsGroups, FieldsGroupsApi } from '../../fields/data/fieldsGroups.ts'
import type { ChosenField } from '../../fields/offers.ts'
import { MImplementsApi } from '../../machines/data/implements.ts'
import { MachinesApi } from '../../machines/data/machines.ts'
import { act, failureText, latest, mendedReason, recall } from '../../platform/browser.ts'
import { call, copy, Failure, only } from '../../platform/data.ts'
import { subsCache } from '../../shell/offers.ts'
import { StoreItems } from '../../stores/data/storeItems.ts'
import { Stores } from '../../stores/data/stores.ts'
import { feedback } from '../../widgets/offers.ts'
import { ActivitiesApi } from '../data/activities.ts'
import { isOfPlanDone } from '../data/carriedOut.ts'
import { fuelUnitsFor } from '../data/fuelUnits.ts'
import { turnedInto } from '../data/landAndInputsOfType.ts'
import { changedInFinished } from '../data/meantOfPlan.ts'
import type { TypeOption } from '../data/questions.ts'
import { WITH_OTHERS } from '../data/saving.ts'
import { UserActivitiesApi } from '../data/userActivities.ts'
import { ifThere } from './optionalAnswer.ts'
import { done } from './commands.ts'
import { type Began, began, withChanges, withNews } from './edits.ts'
import { hectaresIn, ownType } from './getters.ts'
import type { ActivitiesContext } from './mutations.ts'
import { activitiesMutationTypes as type } from './mutationTypes.ts'
import { landOfHarvest } from './nutrients.ts'
import { letGo } from './saving.ts'
import type { CustomObjectOption, GroupOption } from './state.ts'
import { type Draft, isMissing, writtenAnew } from './missingWork.ts'
import { unsentWork, withWaiting } from './waitingWorks.ts'
import {
  blankCopy,
  type CopiedInput,
  emptyRow,
  formCopy,
  isBlankRow,
  type LandAreaRow,
  newInput,
  type PickedField,
  withField,
  type WorkingCopy,
} from './workingCopy.ts'

/**
 * Either the record itself or a function that makes it, which is called only when loading begins.
 */
type Loadable = object | (() => object)

/**
 * Each kind of request has its own `latest()`, because they run side by side and a search must not
 * displace the opening of a record.
 */
const [opening, searching, askingLengths] = [latest(), latest(), latest()]
const [askingRestrictions, askingArea, askingTypes] = [latest(), latest(), latest()]

/** The record that the form is to hold. */
async function load(id: string | undefined, given: Loadable | undefined): Promise<object> {
  // What was handed in goes first, then work on this device that was not sent yet, and the server
  // is asked last. A function that returns nothing does not fall through to the other two but ends
  // as not found. The id may be asserted because `getActivity` refuses calls that have neither id
  // nor record.
  const found: object | undefined =
    typeof given === 'function'
      ? (given as () => object)()
      : (given ?? unsentWork(id!) ?? (await ActivitiesApi.getById.call(id!)))
  if (!found) throw new Failure(404, 'common.notFound')
  // Waiting works are looked up by id, so a record given without one, such as a new draft, is
  // returned as it stands.
  return id ? withWaiting(id, found) : found
}

/** Lengths of the fields along water; the form is there already, and nobody waits for them. */
async function findLengths(rows: LandAreaRow[]): Promise<void> {
  // The first pass uses the fields that the client holds already; only rows whose field is missing
  // there lead to a request.
  fillLengths(rows)
  const strange = rows.filter(({ land_area_id: field }) => field && !Fields.findOne(field))
  if (!strange.length) return
  // The same field can stand in several rows, not least because `getActivity` passes the rows of
  // the form and those of `began` together; it is asked for once.
  const ids = [...new Set(strange.map(row => row.land_area_id!))]
  await askingLengths(FieldsApi.getWaterLengths.call(ids), found => fillLengths(strange, found))
}

interface WaterLength {
  _id: string
  water_length?: number | null | undefined
}

function fillLengths(rows: LandAreaRow[], asked: readonly WaterLength[] = []): void {
  const lengths = new Map(asked.map(({ _id, water_length }) => [_id, water_length]))
  for (const row of rows) {
    const known = row.land_area_id ? Fields.findOne(row.land_area_id)?.water_length : undefined
    // The client's own field wins, then the answer, then what the row had. Only null and undefined
    // give way, so a length of 0 counts as known: with no local field, an answer of 120 replaces
    // 80 in the row, while an answer of null leaves the 80. The row object itself is altered,
    // without a commit.
    row.water_length = known ?? lengths.get(row.land_area_id ?? '') ?? row.water_length
  }
}

/**
 * An input without a product, or with one that the register doesn't find, yields undefined but
 * keeps its place, since `lookUpProducts` matches answers to inputs by index. If one lookup fails,
 * `Promise.all` fails as a whole and no input is filled.
 */
async function restrictionsOf({ input_id: id }: CopiedInput) {
  const product = id && (await RegisterLookUps.getPlantsProtection.call(id))
  if (!product) return undefined
  const { plantsProtectionToInfo, parsePlantsProtectionInfo } = PlantsProtectionInfoParser
  return parsePlantsProtectionInfo(plantsProtectionToInfo(EagriPlantsProtections.fixArrays(product)))
}
/** What the register restricts for the products; the form offers it as soon as it is known. */
const lookUpProducts = (inputs: CopiedInput[]) =>
  askingRestrictions(Promise.all(inputs.map(restrictionsOf)), found =>
    inputs.forEach((input, i) => (input.input_info = found[i])),
  )

/**
 * The merge is shallow: a list given here replaces the old one entirely, and a key given as
 * undefined overwrites what was there, which is how a work loses its land areas.
 */
const change = ({ state, commit }: ActivitiesContext, values: Partial<WorkingCopy>) =>
  commit(type.SET_ACTIVITY, { ...state.activity, ...values })

/** A field that was taken out is a new one when it comes back. */
function forget({ state, commit }: ActivitiesContext, fieldId: string): void {
  commit(type.SET_FIELD_CROPS, { fieldId })
  state.shownLand = state.shownLand.filter(id => id !== fieldId)
}

/** Rows of a group's fields, without those that the work has already. */
function rowsOf(group: GroupOption, present: readonly LandAreaRow[]): LandAreaRow[] {
  // Only rows in `present` are left out, so whoever adds several groups must pass the list as it
  // has grown so far.
  const known = new Set(present.map(row => row.land_area_id))
  return group.land_areas
    .filter(member => !known.has(member.land_area_id))
    .map(({ land_area_id: id, covered_area: coveredArea, water_length: waterLength }) =>
      withField(emptyRow(), { id, coveredArea, waterLength, fieldsGroupId: group._id }),
    )
}

/** Why a change may be refused whose record isn't there for whoever made it, though nobody has deleted it. */
const NOT_DELETED = [WITH_OTHERS, 'shell.connection.followed', 'common.unauthorized']

const asOption = (group: object) => group as GroupOption

export const editingActions = {
  async openActivity({ state, commit }: ActivitiesContext, { id }: { id: string }): Promise<boolean> {
    // the form that opens with the dialog leaves this record alone
    Object.assign(state.activityForm, { id, loading: true })
    // Clearing drops an opening that is under way, so it has to be started before `getActivity`
    // begins its own.
    void act('activitiesStore/clearActivity')
    await act('activitiesStore/loadActivityTypes')
    commit(type.SHOW_ACTIVITY_DIALOG, true)
    return act('activitiesStore/getActivity', { id })
  },

  /** A work that was typed earlier and could not be stored. Of a stored one it holds what was changed. */
  async openDraft(context: ActivitiesContext, { _id, before, opened, ...typed }: Draft): Promise<void> {
    // Custom attributes are taken out because they must be merged one by one; spread with the
    // other values, the few that were changed would replace the whole set.
    const { custom_attributes: attributes, ...values } = typed
    // Without `opened` there is no whole work to write anew, so such a draft goes on as a change
    // to its record even if that one is gone.
    if (_id && opened && (await isMissing(_id))) {
      const reason = mendedReason()
      feedback(reason && NOT_DELETED.includes(reason) ? reason : 'activities.form.deletedMeanwhile', 10_000)
      return act('activitiesStore/openDraft', writtenAnew(opened, typed))
    }
    if (_id) {
      // When the record didn't open, the user has been told already or has moved on, and the draft
      // must not be laid over another form.
      if (!(await act('activitiesStore/openActivity', { id: _id }))) return
      // of the farm's own attributes too only those that were changed
      const all = { ...context.state.activity.custom_attributes, ...attributes }
      const { began: now } = context.state
      // Here the form stays with the stored record, and nothing of the draft is laid over it.
      if (now && isOfPlanDone({ done: typed.done, opened }, now.stored)) return
      const seen = before && now ? changedInFinished(now.stored, opened, before, typed) : []
      // For the fields in `seen` the values from the time of opening are put back first; what was
      // typed comes after them and wins where both have a field.
      const work = { ...(opened && only({ ...formCopy(opened) }, seen)), ...values }
      change(context, { ...work, ...(attributes && { custom_attributes: all }) })
      // it was written over these: what a colleague has put there since is to be asked about
      if (before && now) {
        // Say the note was A, the draft says B and a colleague has written C since. With A put
        // back into `began`, the edit is sent as B with A as its `before`, which no longer fits
        // the stored C. Left alone, `before` would be C, and the colleague's note would be
        // replaced without a question.
        const { from } = withNews(now, before)
        context.state.began = opened ? { ...from, stored: withChanges(opened, before) } : from
      }
      return
    }
    // the form that opens with the dialog leaves this record alone
    Object.assign(context.state.activityForm, { id: 'draft', loading: true })
    void act('activitiesStore/clearActivity')
    // Clearing has just set this to undefined, so null tells a draft without a driver from no
    // draft at all. This and the next line would be lost if they came before the clearing.
    context.state.broughtBackDriver = values.driver_id ?? null
    context.state.shownLand = landOfHarvest(values)
    await act('activitiesStore/loadActivityTypes')
    context.commit(type.SHOW_ACTIVITY_DIALOG, true)
    await act('activitiesStore/getActivity', {
      loadActivity: { ...values, ...(attributes && { custom_attributes: attributes }) },
    })
  },

  /** Takes up what another page had begun to write. */
  goOn(context: ActivitiesContext, { activity, began }: { activity: WorkingCopy; began: Began | undefined }): void {
    // The base comes along as it was. Made anew from `activity`, it would hold what was typed so
    // far, and those changes would no longer count as edits.
    context.state.began = began
    context.state.broughtBackDriver = activity.driver_id ?? null
    context.state.shownLand = landOfHarvest(activity)
    context.commit(type.SET_ACTIVITY, activity)
    void act('activitiesStore/loadActivityCropInfo')
  },

  /** True once the record is there to be edited. */
  async getActivity(
    context: ActivitiesContext,
    { id, loadActivity }: { id?: string; loadActivity?: Loadable } = {},
  ): Promise<boolean> {
    const { state, commit } = context
    if (!id && !loadActivity) return false
    state.activityForm.loading = true
    const isThere = await opening(load(id, loadActivity), record => {
      // Only a record with an `_id` has something stored to compare with. `began` works on copies,
      // so typing in the form can't alter the base.
      state.began = (record as WorkingCopy)._id ? began(record) : undefined
      commit(type.SET_ACTIVITY, formCopy(record))
    })
    const { failure } = opening.state
    // Without a failure the loading sign stays as it is too, since the opening that took over may
    // need it.
    if (!isThere) {
      // somebody has opened another one meanwhile
      if (!failure) return false
      state.activityForm.loading = false
      const gone = failure.error === 404
      feedback(
        gone ? 'packages.ui-vue-store.components.activitiesStore.feedbacks.activityDoesNotExist' : failureText(failure),
        5000,
      )
      void act('activitiesStore/closeActivity')
      return false
    }
    state.activityForm.loading = false

    const { land_areas_groups = [], inputs = [], land_areas = [] } = state.activity
    const first = state.began?.form
    // The base gets the same lengths as the form; otherwise a length found here could pass for an
    // edit by the user.
    void findLengths([...land_areas, ...(first?.land_areas ?? [])])
    // A field that belongs to two groups gets its row from the first one handled, which is
    // therefore the larger. A group without an area counts as 0 and comes last.
    const largestFirst = [...land_areas_groups].sort(
      (one, other) => (other.covered_area ?? 0) - (one.covered_area ?? 0),
    )
    // A group that the client doesn't hold is passed over.
    const groups = largestFirst.flatMap(({ land_areas_group_id: group }) => FieldsGroups.findOne(group) ?? [])
    // Each group sees the rows added before it. If the work has field A and the groups hold A, B
    // and B, C, the result is A, B from the first group and C from the second.
    const rows = groups.reduce((all, group) => [...all, ...rowsOf(asOption(group), all)], land_areas)
    if (rows.length > land_areas.length) {
      change(context, { land_areas: rows })
      // The rows of the groups go into the base as well, so that merely opening the work isn't an
      // edit. They are copied, because later changes to the form's rows must not reach the base.
      if (first) first.land_areas = copy(rows)
    }
    // From here on nothing is awaited: the form can be used while crops, fertilizers and
    // restrictions are still coming in.
    void act('activitiesStore/loadActivityCropInfo')
    for (const { input_type, input_id } of inputs)
      if (input_type === 'fertilizer')
        void act('activitiesStore/loadFertilizerToClientCollection', { fertilizerId: input_id ?? undefined })
    void lookUpProducts(inputs.filter(input => input.input_type === 'protection'))
    return true
  },

  closeActivity: ({ commit }: ActivitiesContext) => commit(type.SHOW_ACTIVITY_DIALOG, false),
  clearActivity({ state, commit }: ActivitiesContext): void {
    // An answer still on its way would otherwise fill the form that is being emptied.
    opening.drop()
    letGo(state)
    commit(type.SET_SAVING, false)
    state.began = undefined
    state.broughtBackDriver = undefined
    state.chosenCard = undefined
    state.fieldCrops = {}
    state.shownLand = []
    commit(type.SET_ACTIVITY, blankCopy())
  },

  /** Whatever the form names. Fields and their crops are asked for as far as the work has them. */
  subscribeData(): void {
    for (const { name } of [
      UserActivitiesApi.PUB.ALL,
      FieldsGroupsApi.PUB.ALL_LIST,
      EagriFeedingCategories.PUB.ALL,
      Stores.PUB.ALL,
      StoreItems.PUB.ALL,
      MachinesApi.PUB.ALL_LIST,
      MImplementsApi.PUB.ALL_LIST,
    ])
      subsCache.subscribe(name)
  },

  fillWaterLengths(_: ActivitiesContext, given: { land_areas: LandAreaRow[]; wlData?: WaterLength[] }): void {
    fillLengths(given.land_areas, given.wlData)
  },

  addLandArea(context: ActivitiesContext): void {
    change(context, { land_areas: [...(context.state.activity.land_areas ?? []), emptyRow()] })
    void act('activitiesStore/loadActivityCropInfo')
  },
  removeLandArea(context: ActivitiesContext, index: number): void {
    const rows = context.state.activity.land_areas ?? []
    // The field has to be read before the row goes, as `index` counts in the old list.
    const fieldId = rows[index]?.land_area_id
    if (fieldId) forget(context, fieldId)
    change(context, { land_areas: rows.filter((_, i) => i !== index) })
  },
  selectField(
    context: ActivitiesContext,
    { searchedFieldIndex, ...field }: PickedField & { searchedFieldIndex?: number },
  ): void {
    const rows = [...(context.state.activity.land_areas ?? [{}])]
    // Without a usable index the last row is meant: 2 in a list of three. In an empty list that
    // gives -1, which the next line turns into 0, so the field becomes the first row.
    const place = searchedFieldIndex === undefined || searchedFieldIndex < 0 ? rows.length - 1 : searchedFieldIndex
    rows[Math.max(0, place)] = withField(rows[place] ?? {}, field)
    change(context, { land_areas: rows })
  },
  /** All that the work is to have; fields that it has already keep what else is known of them. */
  chooseFields(context: ActivitiesContext, chosen: readonly ChosenField[]): void {
    const { land_areas = [] } = context.state.activity
    const hectares = new Map(chosen.map(field => [field.land_area_id, field.covered_area]))
    const known = new Set(land_areas.map(row => row.land_area_id))
    const kept = land_areas.flatMap(row => {
      const id = row.land_area_id
      // A row without a field stays if something was filled in there; only blank ones go.
      if (!id) return isBlankRow(row) ? [] : [row]
      // A chosen area of 0 or none keeps that of the row: 5.2 stays with 0 chosen and becomes 4
      // with 4 chosen.
      if (hectares.has(id)) return [{ ...row, covered_area: hectares.get(id) || row.covered_area }]
      // This field was in the work but is not among the chosen ones, so its row goes, and with it
      // what is remembered of the field.
      forget(context, id)
      return []
    })
    const added = chosen
      .filter(field => !known.has(field.land_area_id))
      .map(field => withField(emptyRow(), { id: field.land_area_id, coveredArea: field.covered_area }))
    change(context, { land_areas: [...kept, ...added] })
    void act('activitiesStore/loadActivityCropInfo')
  },
  async getSearchField({ commit }: ActivitiesContext, { search }: { search: string }): Promise<void> {
    const asked = { search, validIn: new Date(), limit: 20, skip: 0 }
    // A slow answer to an earlier text must not replace the fields found for a later one.
    await searching(FieldsApi.getFieldsFilteredList.call(asked), ({ fields }) =>
      commit(type.SET_SEARCHED_FIELDS, fields),
    )
  },

  addFieldsGroup(context: ActivitiesContext, group: GroupOption): void {
    // Blank rows go first, so that the group's fields don't follow an empty line; fields that are
    // there already are not added twice.
    const rows = (context.state.activity.land_areas ?? []).filter(row => !isBlankRow(row))
    change(context, { land_areas: [...rows, ...rowsOf(group, rows)] })
    void act('activitiesStore/loadActivityCropInfo')
  },
  openFieldsGroupsSearchDialog: ({ commit }: ActivitiesContext) => commit(type.SHOW_FIELDS_GROUP_SEARCH_DIALOG, true),
  closeFieldsGroupsSearchDialog: ({ commit }: ActivitiesContext) => commit(type.SHOW_FIELDS_GROUP_SEARCH_DIALOG, false),

  async loadCustomObjectsOptions({ commit }: ActivitiesContext): Promise<void> {
    // Without an answer the options become an empty list.
    const objects = await ifThere<CustomObjectOption[]>('Orvana_CustomObjects_GetCustomObjects')
    commit(type.ADD_CUSTOM_OBJECTS_OPTIONS, objects ?? [])
  },
  openCustomObjectsSearchDialog: ({ commit }: ActivitiesContext) =>
    commit(type.SHOW_CUSTOM_OBJECTS_SEARCH_DIALOG, true),
  closeCustomObjectsSearchDialog: ({ commit }: ActivitiesContext) =>
    commit(type.SHOW_CUSTOM_OBJECTS_SEARCH_DIALOG, false),
  addCustomObject: (
    { commit }: ActivitiesContext,
    { custom_object }: { custom_object: { custom_object_id: string } },
  ) => commit(type.ADD_CUSTOM_OBJECT, custom_object),
  removeCustomObject(context: ActivitiesContext, { custom_object_id: id }: { custom_object_id: string }): void {
    const objects = context.state.activity.custom_objects ?? []
    change(context, { custom_objects: objects.filter(object => object.custom_object_id !== id) })
  },

  addInput(context: ActivitiesContext, kind: string): void {
    change(context, { inputs: [...(context.state.activity.inputs ?? []), newInput(kind)] })
  },
  removeInput(context: ActivitiesContext, index: number): void {
    change(context, { inputs: (context.state.activity.inputs ?? []).filter((_, i) => i !== index) })
    // This comes after the commit, so that the removed input is no longer among those in the
    // state.
    void act('activitiesStore/recomputeNutrients')
  },

  handleActivityTypeChange(
    context: ActivitiesContext,
    { newType, oldType }: { newType?: string; oldType?: string },
  ): void {
    // Coming from moving, or with the type merely emptied, land and inputs stay as they are.
    if (oldType === ActivityType.MOVING || !newType) return
    const { activity } = context.state
    // A first choice of type has nothing to convert; only stalling takes the land areas away.
    if (!oldType) {
      if (newType === ActivityType.STALLING) change(context, { land_areas: undefined })
      return
    }
    // The old type is passed explicitly, so the conversion doesn't depend on whether the working
    // copy already has the new one.
    const { land_areas, inputs, left_behind } = turnedInto({ ...activity, activity_type: oldType }, newType)
    const isInStall = newType === ActivityType.STALLING
    change(context, { land_areas: isInStall ? undefined : (land_areas ?? []), inputs: inputs ?? [], left_behind })
  },
  getActivityFuelUnits: (_: ActivitiesContext, { activity }: { activity: { activity_type?: string | null } }) =>
    fuelUnitsFor(activity.activity_type, ownType(activity.activity_type ?? '')?.fuel_unit),

  async loadCoveredArea({ commit }: ActivitiesContext, { id }: { id?: string }): Promise<void> {
    if (!id) return
    await askingArea(ActivitiesApi.getCoveredArea.call(id), found =>
      commit(type.SET_ACTIVITY_COVERED_AREA, hectaresIn(found)),
    )
  },
  async loadActivityTypes({ state, commit }: ActivitiesContext): Promise<void> {
    const { getActivityTypesOptions: kinds } = ActivitiesApi
    // Types without `isOffered` count as offered; only an explicit false hides one.
    const show = (found: readonly TypeOption[]) =>
      commit(
        type.SET_ACTIVITY_TYPES,
        found.filter(({ isOffered }) => isOffered !== false),
      )
    // it takes a while until a line that lets nothing through is known for that
    if (!state.activityTypes.length)
      void recall().then(memory => {
        // The remembered answer is found by method name and arguments, so `[true]` has to match
        // the call below.
        const known = memory?.answer(kinds.name, [true])?.result as readonly TypeOption[] | undefined
        // The list is checked again because the server may have answered while the memory was
        // being read, and an older list must not replace its answer.
        if (known && !state.activityTypes.length) show(known)
      })
    await askingTypes(kinds.call(true), show)
  },
  /** True once the order is kept. */
  async updateActivitiyTypesOrder(
    { state }: ActivitiesContext,
    { order }: { order: readonly { value: string; order: number }[] },
  ): Promise<boolean> {
    // The order as the state has it is sent along with the wanted one. The state itself isn't
    // changed here.
    const activityTypes = state.activityTypes.map(({ value, order: place }) => ({ value, order: place }))
    return done(call('Orvana_User_UpdateActivityTypeOrder', { activityTypes, order }), failure =>
      feedback(failureText(failure), 5000),
    )
  },
}
