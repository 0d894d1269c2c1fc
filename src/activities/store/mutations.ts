import type { MutationTree } from 'vuex'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { Units } from '../../core/data/units.ts'
import { type ModuleContext, put, userId } from '../../platform/browser.ts'
import type { CropThere } from '../data/questions.ts'
import { activitiesMutationTypes as type } from './mutationTypes.ts'
import type { Balance } from './nutrients.ts'
import type { ActivitiesState } from './state.ts'

type State = ActivitiesState
type Member<K extends keyof State> = Partial<State[K]>

/** Components hold on to lists and records, so a change gives them new ones. */
const putList =
  <K extends keyof State>(member: K) =>
  (to: State, rows: State[K] & readonly unknown[]): void =>
    void (to[member] = [...rows] as unknown as State[K])
const putCopy =
  <K extends keyof State>(member: K) =>
  (to: State, value: State[K] & object): void =>
    void (to[member] = { ...value })
/** Lays some fields over a record of the state. */
const change = <K extends keyof State>(to: State, member: K, values: Member<K>): void =>
  void (to[member] = { ...(to[member] as object), ...values } as State[K])
type Dialog =
  | (
      | 'activityForm'
      | 'activitiesBulkUpdateForm'
      | 'activitiesBulkMergeForm'
      | 'fieldsGroupSearch'
      | 'customObjectsSearch'
    )
  | ('feedingCategorySearch' | 'fertilizerSearch' | 'plantsProtectionSearch' | 'cropSearch' | 'otherSearch')
const set =
  <K extends Dialog, F extends keyof State[K]>(member: K, field: F) =>
  (to: State, value: State[K][F]): void =>
    void (to[member][field] = value)

/** By field; nothing takes the entry out. */
function putForField<Entry extends object>(
  entries: Record<string, Entry>,
  fieldId: string,
  entry: Entry | null | undefined,
) {
  if (entry) entries[fieldId] = { ...entry }
  else delete entries[fieldId]
}
interface OfField {
  fieldId: string
}

interface Page<Row> {
  results: Row[]
  allCount: number
}
type Search = 'fertilizerSearch' | 'plantsProtectionSearch' | 'cropSearch' | 'otherSearch'

const firstPage =
  (search: Search, rows: string, byRows: boolean) =>
  (to: State, page?: Page<unknown>): void => {
    const results = page?.results ?? []
    const skip = byRows ? results.length : to[search].limit
    change(to, search, { [rows]: [...results], skip, allCount: page?.allCount ?? 0 })
  }
const nextPage =
  (search: Search, rows: string, byRows: boolean) =>
  (to: State, { results, allCount }: Page<{ _id: string }>): void => {
    const record = to[search]
    const known = (record as unknown as Record<string, { _id: string }[]>)[rows]!
    const added = byRows ? results : results.filter(({ _id }) => !known.some(row => row._id === _id))
    const skip = record.skip + (byRows ? results.length : record.limit)
    change(to, search, { [rows]: [...known, ...added], skip, allCount })
  }

/** Ids with whether each record is closed, or since when, if that is known, and whether it is a proposal. */
type Chosen = readonly (readonly [id: string, closed: boolean | Date | null | undefined, isProposal?: boolean])[]
const NO_BULK: readonly string[] = [ActivityType.PASTURING, ActivityType.STALLING]

export const mutations = {
  [type.SET_ITEMS]: put('items'),
  [type.SET_PAGINATION]: (to, values: Member<'pagination'>) => change(to, 'pagination', values),
  [type.SET_LOADING]: put('loading'),
  [type.SET_SAVING]: put('saving'),
  [type.SET_TOTAL_ITEMS]: put('totalItems'),
  [type.SET_STATISTICS]: put('statistics'),
  [type.SET_STATISTICS_FILTERS]: put('statisticsFilters'),
  [type.SET_STATISTICS_LOADING]: put('statisticsLoading'),

  [type.SET_ACTIVITY]: putCopy('activity'),
  [type.SET_ACTIVITY_COVERED_AREA](to, hectares: number) {
    const [first] = to.activity.land_areas ?? []
    if (first) first.covered_area = hectares
    to.activity = { ...to.activity }
  },
  [type.SET_ACTIVITY_TYPES]: putList('activityTypes'),
  [type.TOGGLE_PLANNED](to) {
    const done = !to.activity.done
    const me = userId()
    to.activity = { ...to.activity, done, ...(!done && { assignees: me ? [me] : [], deadline: new Date() }) }
  },

  [type.SET_FEEDING_CATEGORY_SEARCH]: (to, values: Member<'feedingCategorySearch'>) =>
    change(to, 'feedingCategorySearch', values),
  [type.SET_FEEDING_CATEGORIES_OPTIONS]: (to, feedingCategories: State['feedingCategorySearch']['feedingCategories']) =>
    change(to, 'feedingCategorySearch', { feedingCategories }),
  [type.SET_FEEDING_CATEGORIES_LOADING]: set('feedingCategorySearch', 'loading'),
  [type.SHOW_FEEDING_CATEGORY_SEARCH_DIALOG]: set('feedingCategorySearch', 'showDialog'),
  [type.SET_SEARCHED_FIELDS]: putList('searchedFields'),
  [type.SET_SEARCHED_FIELD_INDEX]: put('searchedFieldIndex'),
  [type.SHOW_ACTIVITY_DIALOG](to, shown: boolean) {
    to.activityForm.showDialog = shown
    // the next one may be opened for a new activity
    if (!shown) to.activityForm.id = undefined
  },
  [type.SHOW_ACTIVITIES_BULK_UPDATE_DIALOG]: set('activitiesBulkUpdateForm', 'showDialog'),
  [type.SHOW_ACTIVITIES_BULK_MERGE_DIALOG]: set('activitiesBulkMergeForm', 'showDialog'),
  [type.SHOW_FIELDS_GROUP_SEARCH_DIALOG]: set('fieldsGroupSearch', 'showDialog'),
  [type.SHOW_CUSTOM_OBJECTS_SEARCH_DIALOG]: set('customObjectsSearch', 'showDialog'),
  [type.ADD_CUSTOM_OBJECTS_OPTIONS]: set('customObjectsSearch', 'customObjectsOptions'),
  /** An activity has one at most. */
  [type.ADD_CUSTOM_OBJECT]: (to, object: { custom_object_id: string }) => void (to.activity.custom_objects = [object]),

  [type.SET_FERTILIZER_SEARCH]: putCopy('fertilizerSearch'),
  [type.SET_FERTILIZER_SEARCH_LOADING]: set('fertilizerSearch', 'loading'),
  [type.SET_FERTILIZER_SEARCH_RESULTS]: firstPage('fertilizerSearch', 'fertilizers', false),
  [type.ADD_FERTILIZER_SEARCH_RESULTS]: nextPage('fertilizerSearch', 'fertilizers', false),
  [type.SET_FERTILIZER_SEARCH_SKIP]: set('fertilizerSearch', 'skip'),
  [type.SET_FERTILIZER_SEARCH_SEARCH]: (to, search: object) => void (to.fertilizerSearch.search = { ...search }),
  [type.SET_PLANTS_PROTECTION_SEARCH]: putCopy('plantsProtectionSearch'),
  [type.SET_PLANTS_PROTECTION_SEARCH_LOADING]: set('plantsProtectionSearch', 'loading'),
  [type.SET_PLANTS_PROTECTION_SEARCH_RESULTS]: firstPage('plantsProtectionSearch', 'items', false),
  [type.ADD_PLANTS_PROTECTION_SEARCH_RESULTS]: nextPage('plantsProtectionSearch', 'items', false),
  [type.SET_PLANTS_PROTECTION_SEARCH_SKIP]: set('plantsProtectionSearch', 'skip'),
  [type.SET_PLANTS_PROTECTION_SEARCH_SEARCH]: set('plantsProtectionSearch', 'search'),
  [type.SET_PLANTS_PROTECTION_INFO]: putCopy('plantsProtectionInfo'),
  [type.SET_FERTILIZINGS_ACTIVITIES_INFO]: putCopy('fertilizingsActivitiesInfo'),
  [type.SET_HARMFUL_ORGANISMS]: put('harmfulOrganisms'),
  [type.SET_CROP_SEARCH]: putCopy('cropSearch'),
  [type.SET_CROP_SEARCH_LOADING]: set('cropSearch', 'loading'),
  [type.SET_CROP_SEARCH_RESULTS]: firstPage('cropSearch', 'crops', true),
  [type.ADD_CROP_SEARCH_RESULTS]: nextPage('cropSearch', 'crops', true),
  [type.SET_CROP_SEARCH_SKIP]: set('cropSearch', 'skip'),
  [type.SET_CROP_SEARCH_SEARCH]: (to, search: object) => void (to.cropSearch.search = { ...search }),
  [type.SET_OTHER_SEARCH]: putCopy('otherSearch'),
  [type.SET_OTHER_SEARCH_RESULTS]: firstPage('otherSearch', 'other', true),
  [type.ADD_OTHER_SEARCH_RESULTS]: nextPage('otherSearch', 'other', true),
  [type.SET_OTHER_SEARCH_SKIP]: set('otherSearch', 'skip'),
  [type.SET_OTHER_SEARCH_SEARCH]: set('otherSearch', 'search'),

  [type.SET_SELECTED](to, chosen: Chosen) {
    to.selected = [...new Set([...to.selected, ...chosen.map(([id]) => id)])]
    to.closed = { ...to.closed }
    for (const [id, closed] of chosen) if (closed !== undefined) to.closed[id] ||= !!closed
    const proposals = chosen.flatMap(([id, , isProposal]) => (isProposal ? [id] : []))
    to.proposals = [...new Set([...to.proposals, ...proposals])]
  },
  [type.SET_ALL_SELECTED](to, ids: readonly string[]) {
    to.selected = [...ids]
    const chosen = new Set(ids)
    to.proposals = to.proposals.filter(id => chosen.has(id))
  },
  [type.DELETE_SELECTED](to, chosen: Chosen) {
    const gone = new Set(chosen.map(([id]) => id))
    to.selected = to.selected.filter(id => !gone.has(id))
    to.proposals = to.proposals.filter(id => !gone.has(id))
    to.closed = Object.fromEntries(Object.entries(to.closed).filter(([id]) => !gone.has(id)))
  },
  [type.DELETE_ALL_SELECTED](to) {
    to.selected = []
    to.proposals = []
    to.closed = {}
  },
  [type.SET_SELECTION]: put('selectionEnabled'),
  [type.SET_BULK_DEFAULTS](to) {
    to.activityTypes = to.activityTypes.filter(({ value }) => !NO_BULK.includes(value))
    to.activity = {
      ...to.activity,
      // each record keeps the type it has
      activity_type: ActivityType.SCOUT_UNDECIDED,
      land_areas: [],
      fuel: { unit: Units.getBulkUnit('L_BULK_ALL').value },
      from_date: null,
      to_date: null,
      activity_data: {},
    }
    to.activitiesBulkUpdateForm.replaceInputs = false
  },
  [type.NOTIFY_FILTERS_CHANGE]: to => void (to.filtersChanged = {}),

  [type.SET_FIELDS_WITHOUT_BALANCE]: putList('fieldsWithoutBalance'),
  [type.SET_NUTRIENTS]: (to, { fieldId, nutrients }: OfField & { nutrients?: Balance | null | undefined }) =>
    putForField(to.nutrients, fieldId, nutrients),
  [type.SET_REMOTE_NUTRIENTS]: (
    to,
    { fieldId, remoteNutrients }: OfField & { remoteNutrients?: Balance | null | undefined },
  ) => putForField(to.remoteNutrients, fieldId, remoteNutrients),
  [type.SET_CLIENT_NUTRIENTS]: (
    to,
    { fieldId, clientNutrients }: OfField & { clientNutrients?: Balance | null | undefined },
  ) => putForField(to.clientNutrients, fieldId, clientNutrients),
  [type.SET_NUTRIENTS_LOADING]: (to, { fieldId, loading }: { fieldId: string; loading: boolean }) =>
    void (to.nutrientsLoading[fieldId] = loading),
  [type.SET_FIELD_CROPS]: (to, { fieldId, fieldCrop }: OfField & { fieldCrop?: CropThere | null | undefined }) =>
    putForField(to.fieldCrops, fieldId, fieldCrop),
  [type.SET_USER_ACTIVITIES]: put('userActivities'),
} satisfies MutationTree<State>

/** What the actions are given. */
export type ActivitiesContext = ModuleContext<State, typeof mutations>
