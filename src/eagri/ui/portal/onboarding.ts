import { computed } from 'vue'
import { isGlobalVersion } from '../../../core/data/instance.ts'
import { stateOf, user } from '../../../platform/browser.ts'
import { userIsInRoleOrIsCompanyAdmin } from '../../../platform/data.ts'
import { ownerOfFarm } from '../../../accounts/data/farmOwner.ts'
import type { User } from '../../../accounts/data/users.ts'

type State = ReturnType<typeof stateOf<'onboardingStore'>>

/** What the dialogs of a farm's first steps share; nothing until the store is there, which open pages don't wait for. */
export const onboarding = (): Partial<State> => stateOf('onboardingStore') ?? {}

/** Whether a dialog is open; one that closes itself says so in the store. */
export const shown = (dialog: Exclude<keyof State, 'eagriCrendentialsStepper'>) =>
  computed({
    get: () => onboarding()[dialog]?.show ?? false,
    set(show) {
      const state = onboarding()[dialog]
      if (state) state.show = show
    },
  })

/** Whoever may not load land isn't led through the steps towards it, only to be refused at the last. */
export const mayLoadLand = () => !isGlobalVersion() && userIsInRoleOrIsCompanyAdmin('fields.edit')

/** The farm's firms and their accounts at the portal. */
export const firms = () => ownerOfFarm()?.profile

/** The counters of an update are its user's own. */
export const profile = () => (user() as User | undefined)?.profile
