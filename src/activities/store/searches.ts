import type { ActionContext } from 'vuex'
import type { Fertilizer } from '../../eagri/data/codeLists/fertilizers.ts'
import { RegisterLookUps } from '../../eagri/data/codeLists/lookUps.ts'
import { EagriPlantsProtections } from '../../eagri/data/codeLists/protections.ts'
import { PlantsProtectionInfoParser } from '../../eagri/data/codeLists/restrictions.ts'
import { answered, type Latest, latest } from '../../platform/browser.ts'
import { ClientFertilizers } from '../../shell/data/clientFertilizers.ts'
import { type Found, type FoundFertilizer, type FoundProduct, InputSearchApi } from '../data/inputSearch.ts'
import { ActivityHelpers, type FeedingOption } from './feeding.ts'
import { activitiesMutationTypes as type } from './mutationTypes.ts'
import type { ActivitiesState, ProductSearch, TextSearch } from './state.ts'
import type { CopiedInput } from './workingCopy.ts'

type Context = ActionContext<ActivitiesState, unknown>

interface SearchedInput {
  input?: CopiedInput
  index?: number
}

/** Searches without an input serve whoever opens them with a handler of his own. */
const opened = ({ input = undefined, index = undefined }: SearchedInput = {}) => ({
  showDialog: true,
  selectedInput: input ?? null,
  selectedInputIndex: index ?? null,
})

/** Asks for a page; an answer that a newer question has overtaken is nobody's. */
async function turn(
  asking: Latest,
  record: () => { loading: boolean },
  page: Promise<Found<object>>,
  take: (found: Found<object>) => void,
): Promise<void> {
  record().loading = true
  await asking(page, take)
  const { ready, failure } = asking.state
  if (ready || failure) record().loading = false
  if (failure) console.error(failure)
}
const [fertilizers, products, crops, others] = [latest(), latest(), latest(), latest()]
const [information, feeding] = [latest(), latest()]

/** Puts values into an input of the working copy. */
function fill({ state, commit }: Context, index: number | null, values: Partial<CopiedInput>): CopiedInput | undefined {
  const inputs = state.activity.inputs ?? []
  if (index === null || !inputs[index]) return undefined
  const filled = inputs.map((input, i) => (i === index ? { ...input, ...values } : input))
  commit(type.SET_ACTIVITY, { ...state.activity, inputs: filled })
  return state.activity.inputs?.[index]
}

export const searchActions = {
  openFertilizerSearchModal({ state, commit }: Context, given?: SearchedInput): void {
    const { search } = state.fertilizerSearch
    const last = { search: search ?? { search: '', onlyStores: false } }
    commit(type.SET_FERTILIZER_SEARCH, { ...state.fertilizerSearch, ...last, ...opened(given) })
  },
  closeFertilizerSearchModal: ({ state, commit }: Context) =>
    commit(type.SET_FERTILIZER_SEARCH, { ...state.fertilizerSearch, showDialog: false }),
  queryFertilizerSelection({ commit, dispatch }: Context, { search, onlyStores = false }: TextSearch): void {
    commit(type.SET_FERTILIZER_SEARCH_SKIP, 0)
    commit(type.SET_FERTILIZER_SEARCH_SEARCH, { search, onlyStores })
    void dispatch('loadMoreFertilizers', true)
  },
  loadMoreFertilizers({ state, commit }: Context, first?: boolean): Promise<void> {
    const { search, limit, skip } = state.fertilizerSearch
    return turn(
      fertilizers,
      () => state.fertilizerSearch,
      InputSearchApi.fertilizers.call({ ...search, limit, skip }),
      found => commit(first ? type.SET_FERTILIZER_SEARCH_RESULTS : type.ADD_FERTILIZER_SEARCH_RESULTS, found),
    )
  },
  async setFertilizerToInput(context: Context, { _id, NAZ }: FoundFertilizer): Promise<void> {
    fill(context, context.state.fertilizerSearch.selectedInputIndex, { input_id: _id, input_name: NAZ })
    await context.dispatch('loadFertilizerToClientCollection', { fertilizerId: _id })
  },
  /** The balance of the work that is being written looks up there what the fertiliser contains, as it is known now. */
  async loadFertilizerToClientCollection(
    { dispatch }: Context,
    { fertilizerId }: { fertilizerId?: string },
  ): Promise<void> {
    if (!fertilizerId) return
    const found = await answered(RegisterLookUps.getFertilizer.call(fertilizerId))
    const fertilizer: Fertilizer | undefined = found?.answer
    if (fertilizer && !ClientFertilizers.update(fertilizer._id, { $set: fertilizer }))
      ClientFertilizers.insert(fertilizer)
    void dispatch('recomputeNutrients')
  },

  openPlantsProtectionSearchModal: ({ state, commit }: Context, given?: SearchedInput) =>
    commit(type.SET_PLANTS_PROTECTION_SEARCH, { ...state.plantsProtectionSearch, ...opened(given) }),
  queryPlantsProtectionSelection({ commit, dispatch }: Context, search: ProductSearch): void {
    commit(type.SET_PLANTS_PROTECTION_SEARCH_SKIP, 0)
    commit(type.SET_PLANTS_PROTECTION_SEARCH_SEARCH, search)
    void dispatch('loadMorePlantsProtections', true)
  },
  loadMorePlantsProtections({ state, commit }: Context, first?: boolean): Promise<void> {
    const { search, limit, skip } = state.plantsProtectionSearch
    return turn(
      products,
      () => state.plantsProtectionSearch,
      InputSearchApi.plantsProtections.call({ search, limit, skip }),
      found =>
        commit(first ? type.SET_PLANTS_PROTECTION_SEARCH_RESULTS : type.ADD_PLANTS_PROTECTION_SEARCH_RESULTS, found),
    )
  },
  /** Its restrictions follow when the register has told them: the search gives no more of a product than its names. */
  async setPlantsProtectionToInput(context: Context, { _id, OJP }: FoundProduct): Promise<void> {
    const index = context.state.plantsProtectionSearch.selectedInputIndex
    const input = fill(context, index, { input_id: _id, input_name: OJP, input_info: null })
    const found = input && (await answered(RegisterLookUps.getPlantsProtection.call(_id)))
    const place = context.state.activity.inputs?.findIndex(({ id }) => id === input?.id) ?? -1
    const current = context.state.activity.inputs?.[place]
    if (!found?.answer || current?.input_id !== _id) return
    const product = EagriPlantsProtections.fixArrays(found.answer)
    const { plantsProtectionToInfo, parsePlantsProtectionInfo } = PlantsProtectionInfoParser
    fill(context, place, {
      input_info: parsePlantsProtectionInfo(plantsProtectionToInfo(product)),
      protection: {
        ...current.protection,
        reason: EagriPlantsProtections.extractTargetOrganism(product),
        // marked zones belonged to the former product
        selected_rules: [],
      },
    })
  },
  async openPlantsProtectionInfoModal(
    { commit }: Context,
    { plantsProtectionId }: { plantsProtectionId: string },
  ): Promise<void> {
    await information(RegisterLookUps.getPlantsProtection.call(plantsProtectionId), item =>
      commit(type.SET_PLANTS_PROTECTION_INFO, { showDialog: !!item, item: item ?? null }),
    )
  },
  closePlantsProtectionInfoModal: ({ state, commit }: Context) =>
    commit(type.SET_PLANTS_PROTECTION_INFO, { ...state.plantsProtectionInfo, showDialog: false }),

  openCropSearchModal: ({ state, commit }: Context, given?: SearchedInput) =>
    commit(type.SET_CROP_SEARCH, { ...state.cropSearch, ...opened(given) }),
  closeCropSearchModal: ({ state, commit }: Context) =>
    commit(type.SET_CROP_SEARCH, { ...state.cropSearch, showDialog: false }),
  queryCropSelection({ commit, dispatch }: Context, { search, onlyStores = false }: TextSearch): void {
    commit(type.SET_CROP_SEARCH_SKIP, 0)
    commit(type.SET_CROP_SEARCH_SEARCH, { search, onlyStores })
    void dispatch('loadMoreCrops', true)
  },
  loadMoreCrops({ state, commit }: Context, first?: boolean): Promise<void> {
    const { search, limit, skip } = state.cropSearch
    return turn(
      crops,
      () => state.cropSearch,
      InputSearchApi.crops.call({ ...search, limit, skip }),
      found => commit(first ? type.SET_CROP_SEARCH_RESULTS : type.ADD_CROP_SEARCH_RESULTS, found),
    )
  },

  openOtherSearchModal: ({ state, commit }: Context, given?: SearchedInput) =>
    commit(type.SET_OTHER_SEARCH, { ...state.otherSearch, ...opened(given) }),
  closeOtherSearchModal: ({ state, commit }: Context) =>
    commit(type.SET_OTHER_SEARCH, { ...state.otherSearch, showDialog: false }),
  queryOtherSelection({ commit, dispatch }: Context, { search }: TextSearch): void {
    commit(type.SET_OTHER_SEARCH_SKIP, 0)
    commit(type.SET_OTHER_SEARCH_SEARCH, { search })
    void dispatch('loadMoreOther', true)
  },
  loadMoreOther({ state, commit }: Context, first?: boolean): Promise<void> {
    const { search, limit, skip } = state.otherSearch
    return turn(
      others,
      () => state.otherSearch,
      InputSearchApi.other.call({ search: search.search, limit, skip }),
      found => commit(first ? type.SET_OTHER_SEARCH_RESULTS : type.ADD_OTHER_SEARCH_RESULTS, found),
    )
  },
  /** For crops and other cards, whose rows are taken as they are. */
  setProductToInput(
    context: Context,
    { index, ...product }: { index: number | null; input_id: string; input_name?: string },
  ): void {
    fill(context, index, product)
  },

  openFeedingCategoriesSearchDialog({ commit, dispatch }: Context, { input, index }: SearchedInput = {}): void {
    commit(type.SET_FEEDING_CATEGORY_SEARCH, { ...opened({ input, index }) })
    void dispatch('getFeedingCategoriesOptions')
  },
  closeFeedingCategoriesSearchDialog: ({ commit }: Context) => commit(type.SHOW_FEEDING_CATEGORY_SEARCH_DIALOG, false),
  async getFeedingCategoriesOptions({ state, commit }: Context): Promise<void> {
    const { from_date, to_date } = state.activity
    commit(type.SET_FEEDING_CATEGORIES_LOADING, true)
    const groups = ActivityHelpers.fetchAndCreateFeedingCategories(from_date ?? new Date(), to_date ?? new Date())
    if (await feeding(groups, found => commit(type.SET_FEEDING_CATEGORIES_OPTIONS, found)))
      commit(type.SET_FEEDING_CATEGORIES_LOADING, false)
  },
  async setFeedingCategoryToInput(context: Context, { value, label }: FeedingOption): Promise<void> {
    const { selectedInputIndex: index } = context.state.feedingCategorySearch
    const input = index === null ? undefined : context.state.activity.inputs?.[index]
    if (!input) return
    const livestock = { ...input.livestock, feeding_category_id: value, feeding_category_name: label }
    fill(context, index, { livestock })
    await context.dispatch('updateAnimalsNumber', index)
  },
  updateAnimalsNumber(context: Context, index: number): void {
    const { activity, feedingCategorySearch } = context.state
    const { livestock } = activity.inputs?.[index] ?? {}
    const { feeding_category_id: category, number_unit: unit } = livestock ?? {}
    const number = ActivityHelpers.getAnimalsNumber(feedingCategorySearch.feedingCategories, category, unit)
    // what the registry doesn't count is typed
    if (number !== null) fill(context, index, { livestock: { ...livestock, number } })
  },
}
