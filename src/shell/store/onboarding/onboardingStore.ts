import type { Module, MutationTree } from 'vuex'
import {
  type CompanyItem,
  RegistryApi,
  type SavedCompany,
  UserCompaniesApi,
} from '../../../eagri/data/portal/companiesApi.ts'
import { runningUpdate } from '../../../eagri/data/portal/runningUpdate.ts'
import { act, failureText, go, hasPage, type ModuleContext } from '../../../platform/browser.ts'
import { Failure, publicSettings, updateMe, userIsCompanyAdmin } from '../../../platform/data.ts'
import { feedback } from '../../../widgets/offers.ts'
import { companyByUsername, edited, type EditedCompany } from './companies.ts'
import { onboardingMutationTypes as types } from './mutationTypes.ts'

interface State {
  welcomeNoFieldsDialog: { show: boolean }
  generalInfoDialog: { show: boolean }
  eagriCrendentialsDialog: { show: boolean }
  /** The company whose account is being entered; the guide writes into it. */
  eagriCrendentialsStepper: { company: EditedCompany }
  eagriUpdateConfirmDialog: { show: boolean; company: EditedCompany }
  eagriUpdateProgressDialog: { show: boolean }
}

const isUpdating = () => Boolean(runningUpdate())

/** Asks the server to start; says why when it could not, and answers whether it did. */
async function started(company?: CompanyItem): Promise<boolean> {
  const { _id, eagri } = company ?? {}
  const { avoidSyncFields, avoidSyncCrops } = eagri ?? {}
  try {
    await RegistryApi.startUpdate.call({ _id, ...(eagri && { eagri: { avoidSyncFields, avoidSyncCrops } }) })
    return true
  } catch (failure) {
    feedback(failureText(failure))
    return false
  }
}

const mutations = {
  [types.SHOW_WELCOME_NO_FIELDS_DIALOGS]: state => void (state.welcomeNoFieldsDialog.show = true),
  [types.HIDE_WELCOME_NO_FIELDS_DIALOGS]: state => void (state.welcomeNoFieldsDialog.show = false),
  [types.SHOW_GENERAL_INFO_DIALOG]: state => void (state.generalInfoDialog.show = true),
  [types.HIDE_GENERAL_INFO_DIALOG]: state => void (state.generalInfoDialog.show = false),
  [types.SHOW_EAGRI_CREDENTIALS_DIALOG](state, company?: CompanyItem | null) {
    state.eagriCrendentialsStepper.company = edited(company)
    state.eagriCrendentialsDialog.show = true
  },
  [types.HIDE_EAGRI_CREDENTIALS_DIALOG]: state => void (state.eagriCrendentialsDialog.show = false),
  [types.SHOW_EAGRI_UPDATE_PROGRESS_DIALOG]: state => void (state.eagriUpdateProgressDialog.show = true),
  [types.HIDE_EAGRI_UPDATE_PROGRESS_DIALOG]: state => void (state.eagriUpdateProgressDialog.show = false),
  [types.SHOW_EAGRI_UPDATE_CONFIRM_DIALOG]: (state, company: CompanyItem) =>
    void (state.eagriUpdateConfirmDialog = { show: true, company: edited(company) }),
  [types.HIDE_EAGRI_UPDATE_CONFIRM_DIALOG]: state => void (state.eagriUpdateConfirmDialog.show = false),
} satisfies MutationTree<State>
type Context = ModuleContext<State, typeof mutations>

/** First steps of a farm, and its way to the land registry. Each dialog is shown where the layouts place it. */
const onboardingStore = {
  state: (): State => ({
    welcomeNoFieldsDialog: { show: false },
    generalInfoDialog: { show: false },
    eagriCrendentialsDialog: { show: false },
    eagriCrendentialsStepper: { company: edited() },
    eagriUpdateConfirmDialog: { show: false, company: edited() },
    eagriUpdateProgressDialog: { show: false },
  }),

  mutations,

  actions: {
    showWelcomeNoFieldsDialog: ({ commit }: Context) => commit(types.SHOW_WELCOME_NO_FIELDS_DIALOGS),
    hideWelcomeNoFieldsDialog: ({ commit }: Context) => commit(types.HIDE_WELCOME_NO_FIELDS_DIALOGS),
    /** A farm with animals or sensors alone is not asked again. */
    goOnWithoutFields({ commit }: Context) {
      commit(types.HIDE_WELCOME_NO_FIELDS_DIALOGS)
      void updateMe.call({ 'profile.settings.withoutFields': true }).catch(console.error)
    },
    showGeneralInfoDialog: ({ commit }: Context) => commit(types.SHOW_GENERAL_INFO_DIALOG),
    hideGeneralInfoDialog: ({ commit }: Context) => commit(types.HIDE_GENERAL_INFO_DIALOG),
    // who calls these spells them so
    async showEagriCrendentialsDialog({ commit }: Context, company?: CompanyItem | null) {
      if (userIsCompanyAdmin()) return commit(types.SHOW_EAGRI_CREDENTIALS_DIALOG, company)
      // administrators alone may store the account: the page says who they are
      commit(types.HIDE_WELCOME_NO_FIELDS_DIALOGS)
      await go('profile', {}, { active: 'pf' })
    },
    hideEagriCrendentialsDialog: ({ commit }: Context) => commit(types.HIDE_EAGRI_CREDENTIALS_DIALOG),
    showEagriUpdateProgressDialog: ({ commit }: Context) => commit(types.SHOW_EAGRI_UPDATE_PROGRESS_DIALOG),
    hideEagriUpdateProgressDialog: ({ commit }: Context) => commit(types.HIDE_EAGRI_UPDATE_PROGRESS_DIALOG),
    hideEagriUpdateConfirmDialog: ({ commit }: Context) => commit(types.HIDE_EAGRI_UPDATE_CONFIRM_DIALOG),

    showEagriUpdateConfirmDialogOrProgress({ commit }: Context, company: CompanyItem) {
      if (isUpdating()) commit(types.SHOW_EAGRI_UPDATE_PROGRESS_DIALOG)
      else commit(types.SHOW_EAGRI_UPDATE_CONFIRM_DIALOG, company)
    },

    /** Rejects with the code of the credential that is wrong, and why in the user's words. */
    async checkCredentials({ state }: Context, eagri: EditedCompany['eagri']): Promise<void> {
      const { _id } = state.eagriCrendentialsStepper.company
      await RegistryApi.checkCredentials.call({ _id, eagri }).catch((failure: unknown) => {
        throw new Failure((failure as Partial<Failure>).error ?? 'error.general', failureText(failure))
      })
    },

    /** Rejects with the key of a text in `error`. The guide knows the account alone, and the company keeps its name. */
    async saveEagriCredentials(_: Context, { _id, eagri }: CompanyItem): Promise<SavedCompany> {
      return UserCompaniesApi.save.call({ _id, eagri }).catch((failure: unknown) => {
        throw new Failure((failure as Partial<Failure>).reason || 'common.serverError')
      })
    },

    /** From the confirmation, which stays open with its choices when the start fails. */
    async startEagriUpdate(
      { commit, state },
      told: { isUpdating: boolean; eagriCompany: CompanyItem },
    ): Promise<boolean> {
      const { company } = state.eagriUpdateConfirmDialog
      if (!told.isUpdating && !(await started(told.eagriCompany))) return false
      // another company's confirmation may be open by now
      if (state.eagriUpdateConfirmDialog.company !== company) return true
      commit(types.HIDE_EAGRI_UPDATE_CONFIRM_DIALOG)
      commit(types.SHOW_EAGRI_UPDATE_PROGRESS_DIALOG)
      return true
    },

    /** Of the company with this account, else of the primary one. */
    async updateFieldsFromEagri(
      { commit }: Context,
      { eagriUsername }: { eagriUsername: string | null },
    ): Promise<boolean> {
      if (isUpdating()) return true
      const done = await started(eagriUsername ? companyByUsername(eagriUsername) : undefined)
      // callers show the progress without waiting for the start
      if (!done) commit(types.HIDE_EAGRI_UPDATE_PROGRESS_DIALOG)
      return done
    },

    async updateFieldsFromEagriWithProgress({ commit }: Context, { onError }: { onError: () => void }) {
      if (await act('onboardingStore/updateFieldsFromEagri', { eagriUsername: null }))
        commit(types.SHOW_EAGRI_UPDATE_PROGRESS_DIALOG)
      else onError()
    },

    async stopStuckEagriUpdate(): Promise<boolean> {
      try {
        await RegistryApi.stopUpdate.call()
        return true
      } catch (failure) {
        feedback(failureText(failure))
        return false
      }
    },

    async openContactSalesSupportDialog({ commit }: Context) {
      commit(types.HIDE_WELCOME_NO_FIELDS_DIALOGS)
      if (hasPage('support')) await go('support')
      else location.assign(`mailto:${publicSettings.supportEmail}`)
    },
  },
} satisfies Module<State, unknown>
export default onboardingStore
