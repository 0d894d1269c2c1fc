/*
 * Keeps what the list of fields shows: the fields, the land blocks, the crops to choose from, the
 * filters and the settings of the view. Actions ask the server and commit what comes back, while
 * the filters are changed by mutations alone. Changing a filter does not ask for a new list by
 * itself: at most it raises `loading`, and `setFields` has to be called for it.
 */
import type { Module, MutationTree } from 'vuex'
import { fieldPaths, latest, type ModuleContext, put, userId } from '../../platform/browser.ts'
import { cropQuestions } from '../data/fieldCrops.ts'
import { FieldsApi } from '../data/fields.ts'
import type { FieldsPage } from '../data/fieldQuestions.ts'
import { FieldsSettingsApi } from '../data/fieldsSettings.ts'
import { EagriLandAreasApi } from '../../eagri/data/landBlocks.ts'
import { givenGetters } from './given.ts'
import { fieldsMutations as type } from './mutationTypes.ts'

const state = () => ({
  /** The list is loaded anew after a change of its filters. */
  loading: false,
  /** A table in place of cards by district. */
  showTable: false,
  fields: {} as Partial<FieldsPage>,
  landAreas: {} as object,
  toolbarActive: 'search',
  /** "sizeDesc" or "landAreaAsc". */
  defaultSort: 'sizeDesc',
  cropsOptions: [] as { crop_name?: string | undefined; crop_id: string }[],
  filters: {
    archived: false,
    validIn: new Date(),
    cropId: '',
    search: '',
    landAreasSearch: '',
  },
})
export type FieldsState = ReturnType<typeof state>

/** A filter that starts a new load of the list. */
const search =
  (member: 'search' | 'landAreasSearch' | 'cropId') =>
  (to: FieldsState, value: string): void => {
    // `setFields` does not put `loading` down again: that takes a commit of its own, such as
    // `setLoading`.
    to.filters[member] = value
    to.loading = true
  }

/**
 * Each kind of question has its own, shared by the calls of its action, so a new search for land
 * blocks does not outdate a list of fields that is still on its way.
 */
const [listing, blocks, crops, settings] = [latest(), latest(), latest(), latest()]
/**
 * Takes over the search alone. The day is the moment of the call, not `filters.validIn`, and the
 * list starts from its beginning.
 */
const now = (filters: { search?: string } | undefined) => ({ search: filters?.search, validIn: new Date(), skip: 0 })

const mutations = {
  [type.SET_FIELDS]: put('fields'),
  [type.SET_LAND_AREAS]: put('landAreas'),
  [type.SET_SERCH]: search('search'),
  [type.SET_SERCH_LA]: search('landAreasSearch'),
  [type.SET_CROPS_ID]: search('cropId'),
  // Unlike the searches, this and the day below leave `loading` as it is.
  [type.SET_ARCHIVE]: (to, archived: boolean) => void (to.filters.archived = archived),
  [type.SET_VALIDIN]: (to, day: Date) => void (to.filters.validIn = day),
  [type.SET_TOOLBAR_ACTIVE]: put('toolbarActive'),
  [type.SET_LOADING]: put('loading'),
  [type.SET_CROPS_OPTIONS]: put('cropsOptions'),
  ...fieldPaths.mutations,
} satisfies MutationTree<FieldsState>
type Context = ModuleContext<FieldsState, typeof mutations>

const fieldsStore = {
  state,
  getters: {
    ...fieldPaths.getters,
    ...givenGetters,
    getFields: (from: FieldsState) => from.fields,
  },
  mutations,
  actions: {
    setFields: ({ commit }: Context, asked?: { search?: string }) =>
      listing(FieldsApi.getFieldsFilteredList.call(now(asked)), found => commit(type.SET_FIELDS, found)),
    setLandAreas: ({ commit }: Context, asked?: { search?: string }) =>
      blocks(EagriLandAreasApi.getLandAreasFiltered.call(now(asked)), ({ landAreas }) =>
        commit(type.SET_LAND_AREAS, landAreas),
      ),
    // Goes through `search`, so choosing a crop raises `loading` as well.
    setCropsId: ({ commit }: Context, cropId: string) => commit(type.SET_CROPS_ID, cropId),
    loadCropsOptions: ({ commit }: Context) =>
      crops(cropQuestions.options.call({}), found => commit(type.SET_CROPS_OPTIONS, found)),
    /** What was chosen shows at once; one that could not be kept holds until the page is loaded anew. */
    async updateSettings(_: Context, { showTable, defaultSort }: { showTable?: boolean; defaultSort?: string }) {
      // Compared with undefined, because `false` is a choice too: `{ showTable: false }` is sent
      // with just that and the id, and the stored sort is not mentioned.
      const chosen = {
        ...(showTable !== undefined && { showTable }),
        ...(defaultSort !== undefined && { defaultSort }),
      }
      // A failure ends as a warning, so whoever awaits the action is not told of it.
      await FieldsSettingsApi.createOrUpdateSettings.call({ _id: userId() ?? '', ...chosen }).catch(console.warn)
    },
    getSettings: ({ commit }: Context) =>
      settings(FieldsSettingsApi.getSettings.call(), kept => {
        // With nothing stored, what the state holds stays, be it the defaults or a choice made
        // meanwhile.
        if (!kept) return
        commit('updateField', { path: 'showTable', value: kept.showTable })
        // Settings may have been stored without a sort, as `updateSettings` sends just what was
        // chosen.
        commit('updateField', { path: 'defaultSort', value: kept.defaultSort || 'sizeDesc' })
      }),
  },
} satisfies Module<FieldsState, unknown>

export default fieldsStore
