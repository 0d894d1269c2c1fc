/*
 * Runs the searches by which the inputs of an activity are chosen, and writes the choice into the
 * working copy. Asking a new question resets the paging, stores the question and then loads the
 * first page from the state, so the commits must come before the load. Opening a dialog notes the
 * input's place, and the choosing actions for fertilisers, products and feeding categories read it
 * back from there. These writes go through one helper, which replaces the list of inputs by a
 * commit. Register answers come later, so product details are written only if the same input still
 * has the same product.
 */
import type { Fertilizer } from '../../eagri/data/codeLists/fertilizers.ts'
import { RegisterLookUps } from '../../eagri/data/codeLists/lookUps.ts'
import { EagriPlantsProtections } from '../../eagri/data/codeLists/protections.ts'
import { PlantsProtectionInfoParser } from '../../eagri/data/codeLists/restrictions.ts'
import { act, answered, type Latest, latest } from '../../platform/browser.ts'
import { ClientFertilizers } from '../../shell/data/clientFertilizers.ts'
import { purposeOf } from '../data/approvedUse.ts'
import { type Found, type FoundFertilizer, type FoundProduct, InputSearchApi } from '../data/inputSearch.ts'
import { ActivityHelpers, type FeedingOption } from './feeding.ts'
import type { ActivitiesContext } from './mutations.ts'
import { activitiesMutationTypes as type } from './mutationTypes.ts'
import type { ProductSearch, TextSearch } from './state.ts'
import type { CopiedInput } from './workingCopy.ts'

interface SearchedInput {
  input?: CopiedInput
  /**
   * Place in the inputs of the working copy. 0 is a valid place, so absence is told by null or
   * undefined and not by truthiness.
   */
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
  // The record is fetched through a function each time, because opening or closing a dialog
  // commits a new object while the answer is still out. A reference kept from before the wait
  // could then set the flag on an object the state no longer holds.
  record().loading = true
  await asking(page, take)
  const { ready, failure } = asking.state
  // With neither an answer nor a failure a newer question is still out, and the flag stays up for
  // that one to lower.
  if (ready || failure) record().loading = false
  if (failure) console.error(failure)
}
/**
 * Each search has its own tracker, so that a question about crops can't overtake one about
 * fertilisers.
 */
const [fertilizers, products, crops, others] = [latest(), latest(), latest(), latest()]
const [information, feeding] = [latest(), latest()]

/** Puts values into an input of the working copy. */
function fill(
  { state, commit }: ActivitiesContext,
  index: number | null,
  values: Partial<CopiedInput>,
): CopiedInput | undefined {
  const inputs = state.activity.inputs ?? []
  // Null, -1 from a failed search by id, and a place past the end all stop here, before anything
  // is committed. Callers rely on that and pass such places on unchecked.
  if (index === null || !inputs[index]) return undefined
  const filled = inputs.map((input, i) => (i === index ? { ...input, ...values } : input))
  commit(type.SET_ACTIVITY, { ...state.activity, inputs: filled })
  // Read from the state again, so that the caller gets the input as it stands there after the
  // commit, not the object that was built above.
  return state.activity.inputs?.[index]
}

/** What the register says of a chosen product. What somebody has said of its purpose by then stays. */
async function tellOfProduct(context: ActivitiesContext, input: CopiedInput | undefined) {
  const chosen = input?.input_id
  if (!chosen) return
  void act('activitiesStore/recomputeNutrients')
  const found = await answered(RegisterLookUps.getPlantsProtection.call(chosen))
  // The input is sought by its id once more, since rows may have been added or removed during the
  // wait. If it is gone, the place is -1, nothing is found there, and the next check ends the
  // matter. The same check drops the answer when another product has been chosen meanwhile.
  const place = context.state.activity.inputs?.findIndex(({ id }) => id === input.id) ?? -1
  const current = context.state.activity.inputs?.[place]
  if (!found?.answer || current?.input_id !== chosen) return
  const product = EagriPlantsProtections.fixArrays(found.answer)
  const { plantsProtectionToInfo, parsePlantsProtectionInfo } = PlantsProtectionInfoParser
  // The order of the spreads decides: the empty list of rules is only a default, what the input
  // holds now goes over it, and the purpose worked out from the register goes over both. The
  // input's protection is taken as it is after the wait, so that entries made during it are kept.
  fill(context, place, {
    input_info: parsePlantsProtectionInfo(plantsProtectionToInfo(product)),
    protection: {
      selected_rules: [],
      ...current.protection,
      ...purposeOf(product, current.protection?.targetOrganism),
    },
  })
}

export const searchActions = {
  openFertilizerSearchModal({ state, commit }: ActivitiesContext, given?: SearchedInput): void {
    const { search } = state.fertilizerSearch
    // The last question is kept when the dialog opens again; only where there is none yet does an
    // empty one take its place.
    const last = { search: search ?? { search: '', onlyStores: false } }
    commit(type.SET_FERTILIZER_SEARCH, { ...state.fertilizerSearch, ...last, ...opened(given) })
  },
  closeFertilizerSearchModal: ({ state, commit }: ActivitiesContext) =>
    commit(type.SET_FERTILIZER_SEARCH, { ...state.fertilizerSearch, showDialog: false }),
  queryFertilizerSelection({ commit }: ActivitiesContext, { search, onlyStores = false }: TextSearch): void {
    commit(type.SET_FERTILIZER_SEARCH_SKIP, 0)
    commit(type.SET_FERTILIZER_SEARCH_SEARCH, { search, onlyStores })
    void act('activitiesStore/loadMoreFertilizers', true)
  },
  // The first page replaces the results and a later one is added to them. The place where a page
  // starts is only read here, so it must be right in the state before the call.
  loadMoreFertilizers({ state, commit }: ActivitiesContext, first?: boolean): Promise<void> {
    const { search, limit, skip } = state.fertilizerSearch
    return turn(
      fertilizers,
      () => state.fertilizerSearch,
      InputSearchApi.fertilizers.call({ ...search, limit, skip }),
      found => commit(first ? type.SET_FERTILIZER_SEARCH_RESULTS : type.ADD_FERTILIZER_SEARCH_RESULTS, found),
    )
  },
  async setFertilizerToInput(context: ActivitiesContext, { _id, NAZ }: FoundFertilizer): Promise<void> {
    fill(context, context.state.fertilizerSearch.selectedInputIndex, { input_id: _id, input_name: NAZ })
    await act('activitiesStore/loadFertilizerToClientCollection', { fertilizerId: _id })
  },
  /** The balance of the work that is being written looks up there what the fertiliser contains, as it is known now. */
  async loadFertilizerToClientCollection(
    _: ActivitiesContext,
    { fertilizerId }: { fertilizerId?: string },
  ): Promise<void> {
    if (!fertilizerId) return
    const found = await answered(RegisterLookUps.getFertilizer.call(fertilizerId))
    const fertilizer: Fertilizer | undefined = found?.answer
    // An update that finds no such card gives 0, and only then is the card inserted. This way a
    // fertiliser chosen twice is refreshed, not stored twice.
    if (fertilizer && !ClientFertilizers.update(fertilizer._id, { $set: fertilizer }))
      ClientFertilizers.insert(fertilizer)
    // Comes after the card is stored, as the balance reads it from there. It is also asked for
    // when the register gave no answer, since the input itself may have changed.
    void act('activitiesStore/recomputeNutrients')
  },

  openPlantsProtectionSearchModal: ({ state, commit }: ActivitiesContext, given?: SearchedInput) =>
    commit(type.SET_PLANTS_PROTECTION_SEARCH, { ...state.plantsProtectionSearch, ...opened(given) }),
  queryPlantsProtectionSelection({ commit }: ActivitiesContext, search: ProductSearch): void {
    commit(type.SET_PLANTS_PROTECTION_SEARCH_SKIP, 0)
    commit(type.SET_PLANTS_PROTECTION_SEARCH_SEARCH, search)
    void act('activitiesStore/loadMorePlantsProtections', true)
  },
  loadMorePlantsProtections({ state, commit }: ActivitiesContext, first?: boolean): Promise<void> {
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
  async setPlantsProtectionToInput(context: ActivitiesContext, { _id, OJP }: FoundProduct): Promise<void> {
    // Without a place, -1 finds no input, the fill below gives nothing, and the register isn't
    // asked.
    const index = context.state.plantsProtectionSearch.selectedInputIndex
    const { protection } = context.state.activity.inputs?.[index ?? -1] ?? {}
    // purpose and marked zones belonged to the former product, and without a signal the register says nothing of this one
    const blank = { ...protection, reason: null, targetOrganism: null, selected_rules: [] }
    // The product has to be in the input before the register is asked: its id is what the later
    // answer is compared with.
    const chosen = { input_id: _id, input_name: OJP, input_info: null, protection: blank }
    await tellOfProduct(context, fill(context, index, chosen))
  },
  /**
   * Fills these inputs, by their ids, with what another work used. They take the way of what is chosen by hand, as that
   * finds their cards and what the registers say of them.
   */
  async repeatInputs(context: ActivitiesContext, used: readonly CopiedInput[]): Promise<void> {
    const placeOf = (id: string) => context.state.activity.inputs?.findIndex(input => input.id === id) ?? -1
    // The id is taken out of the values, so each input keeps its own. Ids that the form doesn't
    // have drop out: with a and b used and only b in the form, a yields an empty list and only b
    // goes on to the look-ups.
    const filled = used.flatMap(({ id, ...values }) => fill(context, placeOf(id), values) ?? [])
    // The look-ups may run side by side, because each answer is put into the list as it is by then
    // and changes only its own input.
    await Promise.all(
      filled.map(async input => {
        if (input.input_type === 'protection') await tellOfProduct(context, input)
        else if (input.input_type === 'fertilizer')
          await act('activitiesStore/loadFertilizerToClientCollection', { fertilizerId: input.input_id ?? undefined })
      }),
    )
  },
  async openPlantsProtectionInfoModal(
    { commit }: ActivitiesContext,
    { plantsProtectionId }: { plantsProtectionId: string },
  ): Promise<void> {
    // An empty answer leaves the dialog shut.
    await information(RegisterLookUps.getPlantsProtection.call(plantsProtectionId), item =>
      commit(type.SET_PLANTS_PROTECTION_INFO, { showDialog: !!item, item: item ?? null }),
    )
  },
  closePlantsProtectionInfoModal: ({ state, commit }: ActivitiesContext) =>
    commit(type.SET_PLANTS_PROTECTION_INFO, { ...state.plantsProtectionInfo, showDialog: false }),

  openCropSearchModal: ({ state, commit }: ActivitiesContext, given?: SearchedInput) =>
    commit(type.SET_CROP_SEARCH, { ...state.cropSearch, ...opened(given) }),
  closeCropSearchModal: ({ state, commit }: ActivitiesContext) =>
    commit(type.SET_CROP_SEARCH, { ...state.cropSearch, showDialog: false }),
  queryCropSelection({ commit }: ActivitiesContext, { search, onlyStores = false }: TextSearch): void {
    commit(type.SET_CROP_SEARCH_SKIP, 0)
    commit(type.SET_CROP_SEARCH_SEARCH, { search, onlyStores })
    void act('activitiesStore/loadMoreCrops', true)
  },
  loadMoreCrops({ state, commit }: ActivitiesContext, first?: boolean): Promise<void> {
    const { search, limit, skip } = state.cropSearch
    return turn(
      crops,
      () => state.cropSearch,
      InputSearchApi.crops.call({ ...search, limit, skip }),
      found => commit(first ? type.SET_CROP_SEARCH_RESULTS : type.ADD_CROP_SEARCH_RESULTS, found),
    )
  },

  openOtherSearchModal: ({ state, commit }: ActivitiesContext, given?: SearchedInput) =>
    commit(type.SET_OTHER_SEARCH, { ...state.otherSearch, ...opened(given) }),
  closeOtherSearchModal: ({ state, commit }: ActivitiesContext) =>
    commit(type.SET_OTHER_SEARCH, { ...state.otherSearch, showDialog: false }),
  // Only the text counts here: whether to search the stores alone is neither kept nor sent.
  queryOtherSelection({ commit }: ActivitiesContext, { search }: TextSearch): void {
    commit(type.SET_OTHER_SEARCH_SKIP, 0)
    commit(type.SET_OTHER_SEARCH_SEARCH, { search })
    void act('activitiesStore/loadMoreOther', true)
  },
  loadMoreOther({ state, commit }: ActivitiesContext, first?: boolean): Promise<void> {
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
    context: ActivitiesContext,
    { index, ...product }: { index: number | null; input_id: string; input_name?: string },
  ): void {
    fill(context, index, product)
  },

  openFeedingCategoriesSearchDialog({ commit }: ActivitiesContext, { input, index }: SearchedInput = {}): void {
    // Unlike the other dialogs, this one doesn't carry the former record along, and the options
    // are asked for at each opening.
    commit(type.SET_FEEDING_CATEGORY_SEARCH, { ...opened({ input, index }) })
    void act('activitiesStore/getFeedingCategoriesOptions')
  },
  closeFeedingCategoriesSearchDialog: ({ commit }: ActivitiesContext) =>
    commit(type.SHOW_FEEDING_CATEGORY_SEARCH_DIALOG, false),
  async getFeedingCategoriesOptions({ state, commit }: ActivitiesContext): Promise<void> {
    const { from_date, to_date } = state.activity
    commit(type.SET_FEEDING_CATEGORIES_LOADING, true)
    // The options depend on the dates of the work; a missing date counts as now.
    const groups = ActivityHelpers.fetchAndCreateFeedingCategories(from_date ?? new Date(), to_date ?? new Date())
    if (await feeding(groups, found => commit(type.SET_FEEDING_CATEGORIES_OPTIONS, found)))
      commit(type.SET_FEEDING_CATEGORIES_LOADING, false)
  },
  async setFeedingCategoryToInput(
    context: ActivitiesContext,
    { value, label, name = label }: FeedingOption,
  ): Promise<void> {
    const { selectedInputIndex: index } = context.state.feedingCategorySearch
    const input = index === null ? undefined : context.state.activity.inputs?.[index]
    if (index === null || !input) return
    // The other livestock values are kept, among them the unit that the count below needs.
    const livestock = { ...input.livestock, feeding_category_id: value, feeding_category_name: name }
    fill(context, index, { livestock })
    // The count reads the category from the state, so it must follow the fill.
    await act('activitiesStore/updateAnimalsNumber', index)
  },
  updateAnimalsNumber(context: ActivitiesContext, index: number): void {
    const { activity, feedingCategorySearch } = context.state
    const { livestock } = activity.inputs?.[index] ?? {}
    const { feeding_category_id: category, number_unit: unit } = livestock ?? {}
    // Only null means that there is no count; a count of 0 is written into the input like any
    // other.
    const number = ActivityHelpers.getAnimalsNumber(feedingCategorySearch.feedingCategories, category, unit)
    // what the registry doesn't count is typed
    if (number !== null) fill(context, index, { livestock: { ...livestock, number } })
  },
}
