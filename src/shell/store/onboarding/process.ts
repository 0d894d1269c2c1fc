import { watch } from 'vue'
import { RegistryApi } from '../../../eagri/data/portal/companiesApi.ts'
import type { User } from '../../../accounts/data/users.ts'
import { isInstance } from '../../../core/data/instance.ts'
import { act, loadStores, user, userId } from '../../../platform/browser.ts'
import { userIsInRoleOrIsCompanyAdmin } from '../../../platform/data.ts'
import { addGeneralTrigger, currentContext, type RouteContext } from '../page/triggers.ts'

interface OnboardingInfo {
  fieldsCnt?: number
  updateInProgress?: boolean
}

type Dialog = 'WelcomeNoFields' | 'GeneralInfo' | 'EagriUpdateProgress'
const set = (dialog: Dialog, shown: boolean) => void act(`onboardingStore/${shown ? 'show' : 'hide'}${dialog}Dialog`)

const among = (names: readonly string[], { route }: RouteContext) => names.includes(route?.name ?? '')

/** Pages that show one of them, or the list of first steps, which the question brings up to date. */
const GREETING = ['activities', 'evidences', 'fields', 'profile']

let asked = 0

/** Greets a farm without fields, and shows a running update where its result is awaited. */
export const OnboardingProcess = {
  setup(): void {
    const look = (context: RouteContext) =>
      void OnboardingProcess.updateOnboardingByRouteChange(user() as User | undefined, context)
    addGeneralTrigger(look)
    // the first page opens before its user has arrived
    watch(
      () => user() && userId(),
      id => id && look(currentContext()),
      { immediate: true },
    )
  },

  async updateOnboardingByRouteChange(me: User | undefined, context: RouteContext): Promise<void> {
    const turn = ++asked
    if (!me || me.instance === 'city') return
    const info = among(GREETING, context) ? await RegistryApi.getBasicInfo.call().catch(() => undefined) : {}
    await loadStores(['onboardingStore'])
    // an answer for a page that was left says nothing of this one
    if (info && turn === asked) OnboardingProcess.dispatch(me, context, info)
  },

  dispatch(me: User, context: RouteContext, { fieldsCnt, updateInProgress }: OnboardingInfo): void {
    const mayBegin = userIsInRoleOrIsCompanyAdmin('fields.edit')
    // who comes to add them in another way has chosen already
    const isNew = fieldsCnt === 0 && !me.profile?.settings?.withoutFields && context.queryParams.show_welcome !== '0'
    const isWanted = mayBegin && (isNew || context.queryParams.show_welcome === '1')
    if (!isInstance('city')) set('WelcomeNoFields', among(['activities', 'fields'], context) && isWanted)
    set('GeneralInfo', among(['activities', 'evidences'], context) && fieldsCnt !== 0)
    set('EagriUpdateProgress', among(['fields'], context) && Boolean(updateInProgress))
  },
}
