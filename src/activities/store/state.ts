import type { Option } from '../../eagri/data/codeLists/index.ts'
import type { Product } from '../../eagri/data/codeLists/protections.ts'
import { Rules } from '../data/activities.ts'
import type { FoundCrop, FoundFertilizer, FoundProduct } from '../data/inputSearch.ts'
import type { CropThere, TypeOption, TypeStatistics } from '../data/questions.ts'
import type { UserActivity } from '../data/userActivities.ts'
import type { Began } from './edits.ts'
import type { FeedingGroup } from './feeding.ts'
import type { Balance, FertilizingActivity } from './nutrients.ts'
import { type CopiedInput, initialCopy, type WorkingCopy } from './workingCopy.ts'

const PAGE = 30

/** For which input a product is looked for, and the first page that the next question skips to. */
const searching = () => ({
  showDialog: false,
  selectedInput: null as CopiedInput | null,
  selectedInputIndex: null as number | null,
  allCount: 0,
  skip: 0,
  limit: PAGE,
  loading: false,
})
export interface TextSearch {
  search?: string
  onlyStores?: boolean
}
export interface ProductSearch {
  name?: string
  active_component?: string
  crop_id?: string
  pp_function?: string
  eco?: string
  waters_2lvl?: string
  onlyStores?: boolean
}
export interface FieldFound {
  _id: string
  name?: string | undefined
  size?: number | undefined
}
export interface CustomObjectOption {
  _id: string
  name?: string
  area?: number
}
export interface GroupOption {
  _id: string
  name: string
  covered_area: number
  land_areas: readonly { land_area_id: string; covered_area?: number; water_length?: number }[]
}

export const state = () => ({
  activity: initialCopy(),
  saving: false,
  /** `id` is of the record that the dialog was opened for; `loading` until it is there. */
  activityForm: { showDialog: false, id: undefined as string | undefined, loading: false },
  /** Nothing while a new record is written. */
  began: undefined as Began | undefined,
  /** The record of what the saved harvest has left out. */
  next: undefined as string | undefined,
  /** On how many fields the plan that was saved last as carried out is still to be done. */
  stillPlanned: 0,
  /** Who did a work that is brought back as it was typed; it says itself that there was no machine. */
  broughtBackDriver: undefined as string | null | undefined,
  /** Where somebody sends a harvest himself; otherwise its card follows the crop that the fields are said to have. */
  chosenCard: undefined as string | undefined,
  activitiesBulkUpdateForm: { showDialog: false, bulkMode: false, replaceInputs: null as boolean | null },
  activitiesBulkMergeForm: { showDialog: false },
  replaceInputsOptions: [
    { label: 'packages.ui-vue-store.components.activitiesStore.labels.replaceInputs', value: true },
    { label: 'packages.ui-vue-store.components.activitiesStore.labels.addInputs', value: false },
  ],
  activityTypes: [] as TypeOption[],
  userActivities: [] as UserActivity[],
  harmfulOrganisms: [] as Option[],
  Rules,
  selectionEnabled: false,
  selected: [] as string[],
  closed: {} as Record<string, boolean>,
  /** Those of the selected that were proposals when somebody chose them. */
  proposals: [] as string[],
  filtersChanged: {},
  statistics: [] as TypeStatistics[],
  statisticsFilters: null as object | null,
  statisticsLoading: false,
  fieldCrops: {} as Record<string, CropThere>,
  /** Fields whose hectares somebody has seen in the form of a harvest: nothing is proposed for them any more. */
  shownLand: [] as string[],
  nutrients: {} as Record<string, Balance>,
  /** No crop is recorded there that the work would feed. */
  fieldsWithoutBalance: [] as string[],
  nutrientsLoading: {} as Record<string, boolean>,
  remoteNutrients: {} as Record<string, Balance>,
  clientNutrients: {} as Record<string, Balance>,
  searchedFields: [] as FieldFound[],
  searchedFieldIndex: undefined as number | undefined,
  fertilizerSearch: {
    ...searching(),
    search: undefined as TextSearch | undefined,
    fertilizers: [] as FoundFertilizer[],
    selectedFertilizer: null as FoundFertilizer | null,
  },
  plantsProtectionSearch: {
    ...searching(),
    search: {} as ProductSearch,
    items: [] as FoundProduct[],
    selectedPlantsProtection: null as FoundProduct | null,
  },
  cropSearch: {
    ...searching(),
    search: {} as TextSearch,
    crops: [] as FoundCrop[],
    selectedCrop: null as FoundCrop | null,
  },
  otherSearch: { ...searching(), search: {} as TextSearch, other: [] as { _id: string; name: string }[] },
  feedingCategorySearch: {
    ...searching(),
    limit: 1000,
    feedingCategories: [] as FeedingGroup[] | null | undefined,
    selectedCategory: null as object | null,
  },
  fieldsGroupSearch: { showDialog: false },
  customObjectsSearch: {
    showDialog: false,
    loading: false,
    customObjectsOptions: [] as CustomObjectOption[],
  },
  plantsProtectionInfo: { showDialog: false, item: null as Product | null },
  fertilizingsActivitiesInfo: { showDialog: false, activities: null as readonly FertilizingActivity[] | null },
  loading: true,
  items: [] as unknown[],
  totalItems: 0,
  rowsPerPageItems: [5, 10, 25, 100],
  pagination: { sortDesc: [true], page: 1, itemsPerPage: 10, sortBy: ['valid_to'], totalItems: 0 },
})
export type ActivitiesState = ReturnType<typeof state>
export type { WorkingCopy }
