/*
 * Holds a field's pictures, whether its crop is supported and its last nitrogen subscription, as a
 * namespaced Vuex module. The loading actions ask VultusApi and commit the answer in a callback,
 * each through its own `latest()`. A change of nitrogen is saved first; then the subscription is
 * read again if that field is still shown, and at the end new pictures are asked for. `shown`
 * lives beside the state, so no mutation reports its changes.
 */
import type { Module, MutationTree } from 'vuex'
import type { Failure } from '../../platform/data.ts'
import { feedback } from '../../widgets/offers.ts'
import { type Imagery, type NitrogenSubscription, VultusApi } from '../data/imagery.ts'
import { failureText, latest, type ModuleContext, put } from '../../platform/browser.ts'
import { imageryMutationTypes as type } from './mutationTypes.ts'

const state = () => ({
  /** The pictures of the field; an empty list after a failed load. */
  item: {} as Partial<Imagery> | never[],
  loading: false,
  hasSupportedCrop: true,
  lastNitrogenSubscription: null as NitrogenSubscription | null,
  savingNitrogen: false,
})
export type ImageryState = ReturnType<typeof state>

const [pictures, supported, nitrogenOf] = [latest(), latest(), latest()]
/** The field whose nitrogen is shown. */
let shown: string | undefined

const mutations = {
  [type.SET_ITEM]: put('item'),
  [type.SET_LOADING]: put('loading'),
  [type.SET_LAST_NITROGEN_SUBSCRIPTION]: put('lastNitrogenSubscription'),
  [type.SET_HAS_SUPPORTED_CROP]: put('hasSupportedCrop'),
  [type.SET_SAVING_NITROGEN]: put('savingNitrogen'),
} satisfies MutationTree<ImageryState>
type Context = ModuleContext<ImageryState, typeof mutations>

/** The new pictures come through their publication. */
async function refresh(_: Context, fieldId: string): Promise<void> {
  // A failure ends here, so a saved change of nitrogen doesn't reject just because the pictures
  // couldn't be renewed.
  await VultusApi.updateImagery.call(fieldId).catch(() => undefined)
}
async function loadLastNitrogenSubscription({ commit }: Context, fieldId: string): Promise<void> {
  // Set before the wait, so that a save ending meanwhile already compares itself with the newly
  // opened field.
  shown = fieldId
  await nitrogenOf(VultusApi.getLastNitrogenSubscription.call(fieldId), last =>
    commit(type.SET_LAST_NITROGEN_SUBSCRIPTION, last ?? null),
  )
}

const imageryStore = {
  namespaced: true,
  state,
  mutations,
  actions: {
    async loadItem({ commit }: Context, fieldId: string) {
      commit(type.SET_LOADING, true)
      // A failure becomes an empty list, so the callback below can still run and end the loading;
      // a missing answer becomes {} instead.
      const question = VultusApi.getImagery.call(fieldId).catch((): never[] => [])
      await pictures(question, item => {
        commit(type.SET_ITEM, item ?? {})
        commit(type.SET_LOADING, false)
      })
    },
    async loadSupportedCrop({ commit }: Context, fieldId?: string) {
      // Without a field the crop counts as supported, and nothing is asked.
      const question = fieldId ? VultusApi.hasFieldSupportedCrop.call(fieldId) : Promise.resolve(true)
      await supported(question, isSupported => commit(type.SET_HAS_SUPPORTED_CROP, isSupported))
    },
    refresh,
    loadLastNitrogenSubscription,

    async changeNitrogen(context: Context, { fieldId, nitrogen }: { fieldId: string; nitrogen: string | number }) {
      const { commit } = context
      // Both 0 and "-5" stop here, before the saving state is set or anything is sent.
      if (Number.parseFloat(String(nitrogen)) <= 0) {
        feedback('packages.ui-vue-store.components.imageryStore.feedbacks.hMinErr', 5000)
        return
      }
      commit(type.SET_SAVING_NITROGEN, true)
      try {
        await VultusApi.changeNitrogen.call({ fieldId, nitrogen })
      } catch (failure) {
        console.warn(failure)
        // Only error 501 brings its own text to the user; other failures get the general message.
        const isRefused = (failure as Partial<Failure>).error === 501
        feedback(
          isRefused ? failureText(failure) : 'packages.ui-vue-store.components.imageryStore.feedbacks.cantChange',
          5000,
        )
        // Skips the message of success and both reloads; `finally` still ends the saving state.
        return
      } finally {
        commit(type.SET_SAVING_NITROGEN, false)
      }
      feedback('common.feedbacks.saved', 5000)
      // another field may have been opened meanwhile
      if (!shown || shown === fieldId) {
        // Takes the old amount away while the new one is being read.
        commit(type.SET_LAST_NITROGEN_SUBSCRIPTION, null)
        await loadLastNitrogenSubscription(context, fieldId)
      }
      await refresh(context, fieldId)
    },
  },
} satisfies Module<ImageryState, unknown>

export default imageryStore
