import type { Module, MutationTree } from 'vuex'
import { ColleaguesApi, NOT_MAILED } from '../../accounts/data/colleagues.ts'
import { type HourlyPrice, HourlyPricesApi } from '../../accounts/data/hourlyPrices.ts'
import type { User } from '../../accounts/data/users.ts'
import { endOfDay, startOfDay } from '../../core/data/dates.ts'
import {
  act,
  currentRoute,
  failureText,
  fieldPaths,
  go,
  type ModuleContext,
  put,
  signInWithToken,
} from '../../platform/browser.ts'
import { call, Failure, t } from '../../platform/data.ts'
import { feedback, returnTo } from '../../widgets/offers.ts'
import { AttendanceApi, type WorkedHours } from '../data/attendance.ts'
import type { RoleTemplate } from '../data/roleTemplates.ts'
import { forgetMyAccounts, type MyAccount, readMyAccounts, writeMyAccounts } from './myAccounts.ts'
import { usersMutationTypes as type } from './mutationTypes.ts'
import { usersByFilter, type UsersFilter } from './usersFilter.ts'

/** After a load with worked hours the list holds their sum; it is missing where the hours are. */
export type CompanyUser = User & { attendanceList?: WorkedHours[] }
interface Company {
  id?: string | undefined
  name?: string | undefined
}
interface Load {
  withMyAccount?: boolean
  /** Is wanted also after he has left. */
  userId?: string
  workedHours?: boolean
  from?: Date
  to?: Date
}

const state = () => ({
  usersInCompany: [] as CompanyUser[],
  /** Accounts between which this device switches. */
  myAccounts: [] as MyAccount[],
  /** Why the people could not be loaded. */
  failure: undefined as Failure | undefined,
  /** What a dialog was last refused; it says so itself. */
  refusal: undefined as unknown,
  loadingUsersInCompany: false,
  loadingUsersGraphDataInCompany: false,
  companies: [] as Company[],
  /** Percent of the worked hours that have been loaded. */
  progress: 0,
  userRoleTemplates: [] as RoleTemplate[],
  /** Why they have not come: without them nobody's role can be named. */
  userRoleTemplatesFailure: undefined as Failure | undefined,
  activityTypesOptions: [] as { value: string; label: string }[],
  /** Of the person last asked for. */
  hourlyPrices: [] as HourlyPrice[],
  /** Why they have not come: without them nobody's pay can be told. */
  hourlyPricesFailure: undefined as Failure | undefined,
})
export type UsersState = ReturnType<typeof state>

const mutations = {
  ...fieldPaths.mutations,
  [type.SET_PROGRESS]: put('progress'),
  [type.SET_USERS_IN_COMPANY]: put('usersInCompany'),
  [type.SET_USER_ROLE_TEMPLATES]: put('userRoleTemplates'),
  [type.SET_LOADING_USERS_IN_COMPANY]: put('loadingUsersInCompany'),
  [type.SET_LOADING_USERS_GRAPH_DATA_IN_COMPANY]: put('loadingUsersGraphDataInCompany'),
  [type.SET_MY_ACCOUNTS]: put('myAccounts'),
  [type.SET_USER_COMPANIES]: (to, companies: readonly Company[]) => void (to.companies = [...companies]),
  setFailure: put('failure'),
  setRefusal: put('refusal'),
  setUserRoleTemplatesFailure: put('userRoleTemplatesFailure'),
  setActivityTypesOptions: put('activityTypesOptions'),
  setHourlyPrices: put('hourlyPrices'),
  setHourlyPricesFailure: put('hourlyPricesFailure'),
} satisfies MutationTree<UsersState>
type Context = ModuleContext<UsersState, typeof mutations>

const said = (key: string) => feedback(key, 5000)
const sum = (user: CompanyUser | undefined, of: 'duration' | 'duration_in_hours') =>
  (user?.attendanceList ?? []).reduce((total, record) => total + (record[of] ?? 0), 0)

/** An answer counts only while nothing newer has been asked. */
let lastLoad = 0
let lastPerson: string | undefined

/** A colleague has deleted it meanwhile: trying again is no help. */
const isGone = (failure: unknown) => (failure as Partial<Failure>).error === 404

/** True when it has worked; a refusal is told, and what was typed stays with its dialog. */
async function done(work: Promise<unknown>, success?: string, failed?: string): Promise<boolean> {
  try {
    await work
    if (success) said(success)
    return true
  } catch (failure) {
    console.error(failure)
    said(failed ?? failureText(failure))
    return false
  }
}

function sayMailed(hasLeft: boolean): void {
  if (hasLeft) said('packages.ui-vue-store.components.usersStore.feedbacks.emailSent')
  else feedback('people.invite.linkLaidAside', 15_000)
}

/** For dialogs: what was refused is kept for them to show. Whoever has gone elsewhere meanwhile stays there. */
async function kept<T>(
  commit: Context['commit'],
  work: Promise<T>,
  then: (answer: T) => Promise<unknown>,
): Promise<boolean> {
  const { fullPath } = currentRoute()
  let answer: T
  try {
    answer = await work
  } catch (failure) {
    commit('setRefusal', failure)
    return false
  }
  commit('setRefusal', undefined)
  if (currentRoute().fullPath === fullPath) await then(answer)
  return true
}

/** Days as date fields hand them over count whole, the last one too. */
const hoursIn = ({ from = new Date(), to = from }: Load) =>
  AttendanceApi.getWorkedHours.call({ from: startOfDay(from), to: endOfDay(to) })

/** The people, and those of the named who have left: in a period in which somebody worked he stands in the list. */
async function withFormer(people: CompanyUser[], ids: readonly string[]): Promise<CompanyUser[]> {
  const known = new Set(people.map(({ _id }) => _id))
  const missing = ids.filter(id => !known.has(id))
  return missing.length ? [...people, ...(await ColleaguesApi.former.call(missing))] : people
}

const usersStore = {
  state,
  getters: {
    ...fieldPaths.getters,
    getUserById: from => (id: string) => from.usersInCompany.find(user => user._id === id),
    getUserRoleTemplate: from => (id?: string) =>
      id ? from.userRoleTemplates.find(template => template._id === id) : null,
    getUsersByFilter: from => (filter?: UsersFilter) => usersByFilter(from.usersInCompany, filter),
    getTotalHours: () => (user?: CompanyUser) => sum(user, 'duration_in_hours'),
    getTotalMinutes: () => (user?: CompanyUser) => sum(user, 'duration'),
    getCompany: from => (id: string) => from.companies.find(company => company.id === id),
  },
  mutations,
  actions: {
    async loadUsersInCompany({ commit }: Context, asked: Load = {}) {
      const load = ++lastLoad
      const commitNewest: typeof commit = (...given) => void (load === lastLoad && commit(...given))
      commit(type.SET_PROGRESS, 0)
      commit(type.SET_LOADING_USERS_IN_COMPANY, true)
      commit(type.SET_LOADING_USERS_GRAPH_DATA_IN_COMPANY, true)
      try {
        const colleagues: CompanyUser[] = await ColleaguesApi.inCompany.call(asked.withMyAccount ?? false)
        const users = await withFormer(colleagues, asked.userId ? [asked.userId] : [])
        commitNewest(type.SET_USERS_IN_COMPANY, users)
        commitNewest('setFailure', undefined)
        commitNewest(type.SET_LOADING_USERS_IN_COMPANY, false)
        if (asked.workedHours !== true) return
        try {
          const hours = await hoursIn(asked)
          const hisOwn = ({ _id }: User) => hours.filter(({ userId }) => userId === _id)
          const all = await withFormer(
            users,
            hours.map(({ userId }) => userId),
          )
          commitNewest(
            type.SET_USERS_IN_COMPANY,
            all.map(user => ({ ...user, attendanceList: hisOwn(user) })),
          )
        } catch (failure) {
          // the people are there all the same, and the list says that their hours are missing
          console.error(failure)
        }
      } catch (failure) {
        commitNewest('setFailure', failure as Failure)
        commitNewest(type.SET_USERS_IN_COMPANY, [])
      } finally {
        commitNewest(type.SET_PROGRESS, 100)
        commitNewest(type.SET_LOADING_USERS_IN_COMPANY, false)
        commitNewest(type.SET_LOADING_USERS_GRAPH_DATA_IN_COMPANY, false)
      }
    },

    async loadUserRoleTemplates({ commit }: Context) {
      const all = { page: 1, itemsPerPage: 0, sortBy: ['name'], sortDesc: [false] }
      let failure: Failure | undefined
      try {
        const { items } = (await call('Orvana_UsersRoles_FindByFilters', all)) as { items: RoleTemplate[] }
        commit(type.SET_USER_ROLE_TEMPLATES, items)
      } catch (refused) {
        failure = refused as Failure
      }
      commit('setUserRoleTemplatesFailure', failure)
    },

    loadMyAccounts: ({ commit }: Context) => commit(type.SET_MY_ACCOUNTS, readMyAccounts()),

    addMyAccount(_: Context, { userId, name, email }: { userId: string; name?: string; email?: string }) {
      const known = readMyAccounts()
      const mine = { _id: userId, name, email }
      const isKnown = known.some(({ _id }) => _id === userId)
      try {
        writeMyAccounts(isKnown ? known.map(account => (account._id === userId ? mine : account)) : [...known, mine])
      } catch {
        // a device that remembers nothing still works
      }
    },

    async switchAccount(_: Context, { user }: { user: { _id: string } }) {
      try {
        const { token, userId } = await ColleaguesApi.switchUser.call(user._id)
        if (!token || !userId) throw new Failure('user.not_switched')
        await signInWithToken(token).catch(console.error)
        // nothing of the former account is to stay on the page
        location.reload()
      } catch (failure) {
        console.error(failure)
        said('packages.ui-vue-store.components.usersStore.feedbacks.userNotSwitched')
      }
    },

    logoutAll() {
      try {
        forgetMyAccounts()
      } catch {
        said('packages.ui-vue-store.components.usersStore.feedbacks.notLoggedOutAll')
      }
    },

    removeFromMyAccounts({ commit }: Context, userId: string) {
      try {
        const rest = readMyAccounts().filter(({ _id }) => _id !== userId)
        writeMyAccounts(rest)
        commit(type.SET_MY_ACCOUNTS, rest)
      } catch (failure) {
        console.error(failure)
        said('packages.ui-vue-store.components.usersStore.feedbacks.userNotRemoved')
      }
    },

    async getHourlyPricesByUser({ commit }: Context, userId: string | undefined) {
      if (!userId) return []
      const keep = (prices: HourlyPrice[], failure?: Failure) => {
        commit('setHourlyPrices', prices)
        commit('setHourlyPricesFailure', failure)
      }
      // nobody is to be paid by another's rates, not even while they load
      if (userId !== lastPerson) keep([])
      lastPerson = userId
      try {
        const prices = await HourlyPricesApi.getPrices.call({ user_id: userId })
        if (userId === lastPerson) keep(prices)
        return prices
      } catch (failure) {
        console.error(failure)
        if (userId === lastPerson) keep([], failure as Failure)
        said('packages.ui-vue-store.components.usersStore.feedbacks.pricesNotLoaded')
        return []
      }
    },

    /** Fails with the server's reason, so that its form stays open and tells it. */
    async saveHourlyPrice(_: Context, price: Parameters<typeof HourlyPricesApi.savePrice.call>[0]) {
      try {
        await HourlyPricesApi.savePrice.call(price)
      } catch (failure) {
        if (!isGone(failure)) said('packages.ui-vue-store.components.usersStore.feedbacks.priceNotSaved')
        throw failure
      }
      said('packages.ui-vue-store.components.usersStore.feedbacks.priceSaved')
    },

    /** Fails if the server refuses; a rate that a colleague has deleted is gone all the same. */
    carryHourlyPrices(_: Context, year: number) {
      return HourlyPricesApi.carryPrices.call({ year })
    },
    async deleteHourlyPrice(_: Context, { _id }: Pick<HourlyPrice, '_id'>) {
      await HourlyPricesApi.deletePrice.call({ _id }).catch((failure: unknown) => {
        if (!isGone(failure)) throw failure
      })
      said('packages.ui-vue-store.components.usersStore.feedbacks.priceDeleted')
    },

    /**
     * Without an `_id` a new colleague, whose page opens then. False when it was refused, and `refusal` says why; else
     * whether the mail has left that a new address may need.
     */
    async saveUser({ commit }: Context, user: Parameters<typeof ColleaguesApi.save.call>[0]) {
      let isMailed = true
      const saved = ColleaguesApi.save.call(user).catch((failure: Failure) => {
        if (failure.error !== NOT_MAILED) throw failure
        isMailed = false
        return user._id!
      })
      const isStored = await kept(commit, saved, async id => {
        if (!user._id) await go('companyUsers.edit', { id })
        // the list asks by itself, for it wants the hours too
        else if (currentRoute().name !== 'companyUsers')
          await act('usersStore/loadUsersInCompany', { withMyAccount: true })
      })
      return isStored && { isMailed }
    },

    /** A new colleague with his rights, and the mail that lets him in; answers who he is, and whether that has left. */
    async inviteUser({ commit }: Context, invited: Parameters<typeof ColleaguesApi.invite.call>[0]) {
      const asked = ColleaguesApi.invite.call(invited)
      const isStored = await kept(commit, asked, async () => {})
      return isStored && asked
    },

    deleteUser: ({ commit }: Context, { _id }: { _id: string }) =>
      kept(commit, ColleaguesApi.remove.call({ _id }), async () => {
        if (currentRoute().name === 'companyUsers.edit') await returnTo('companyUsers')
      }),

    sendEnrollmentEmail: (_: Context, { _id }: User) => done(ColleaguesApi.sendInvitation.call(_id).then(sayMailed)),
    sendPasswordResetEmail: (_: Context, { _id }: User) =>
      done(ColleaguesApi.sendPasswordReset.call(_id).then(sayMailed)),

    async fetchActivityTypesOptions({ commit }: Context) {
      const types = (await call('Orvana_Activities_GetActivityTypesOptions')) as { value: string }[]
      commit(
        'setActivityTypesOptions',
        types.map(option => ({ ...option, label: t(option.value) })),
      )
    },
  },
} satisfies Module<UsersState, unknown>
export default usersStore
