import type { Module } from 'vuex'
import { ColleaguesApi } from '../../accounts/data/colleagues.ts'
import { type HourlyPrice, HourlyPricesApi } from '../../accounts/data/hourlyPrices.ts'
import type { User } from '../../accounts/data/users.ts'
import { round } from '../../core/data/numbers.ts'
import { element } from '../../core/data/objects.ts'
import { currentRoute, failureText, go, signInWithToken } from '../../platform/browser.ts'
import { call, Failure, t } from '../../platform/data.ts'
import { feedback } from '../../widgets/offers.ts'
import { type Attendance, type PaidAttendance, priceAttendance } from '../data/attendancePay.ts'
import { forgetMyAccounts, type MyAccount, readMyAccounts, writeMyAccounts } from './myAccounts.ts'
import { usersMutationTypes as type } from './mutationTypes.ts'
import { usersByFilter, type UsersFilter } from './usersFilter.ts'

export type CompanyUser = User & { attendanceList?: PaidAttendance[] }
interface RoleTemplate {
  _id: string
  name: string
  roles: string[]
}
interface Company {
  id?: string | undefined
  name?: string | undefined
}
interface Load {
  withMyAccount?: boolean
  workedHours?: boolean
  from?: Date
  to?: Date
}

const state = () => ({
  usersInCompany: [] as CompanyUser[],
  /** Accounts between which this device switches. */
  myAccounts: [] as MyAccount[],
  loadingUsersInCompany: false,
  loadingUsersGraphDataInCompany: false,
  companies: [] as Company[],
  /** Percent of the worked hours that have been loaded. */
  progress: 0,
  userRoleTemplates: [] as RoleTemplate[],
  activityTypesOptions: [] as { value: string; label: string }[],
  /** Of the person last asked for. */
  hourlyPrices: [] as HourlyPrice[],
})
export type UsersState = ReturnType<typeof state>

const said = (key: string) => feedback(key, 5000)
const sum = (user: CompanyUser | undefined, of: 'duration' | 'duration_in_hours') =>
  (user?.attendanceList ?? []).reduce((total, record) => total + (record[of] ?? 0), 0)

/** An answer counts only while nothing newer has been asked. */
let lastLoad = 0
let lastPerson: string | undefined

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

async function paidAttendance(userId: string, { from, to }: Load): Promise<PaidAttendance[]> {
  const records = await call('Orvana_Users_AttendanceListGetRecords', { userId, from, to })
  return priceAttendance(records as Attendance[], await HourlyPricesApi.getPrices.call({ user_id: userId }))
}

const usersStore: Module<UsersState, unknown> = {
  state,
  getters: {
    getField: from => (path: string) => element(from, path),
    getUserById: from => (id: string) => from.usersInCompany.find(user => user._id === id),
    getUserRoleTemplate: from => (id?: string) =>
      id ? from.userRoleTemplates.find(template => template._id === id) : null,
    getUsersByFilter: from => (filter?: UsersFilter) => usersByFilter(from.usersInCompany, filter),
    getTotalHours: () => (user?: CompanyUser) => sum(user, 'duration_in_hours'),
    getTotalMinutes: () => (user?: CompanyUser) => sum(user, 'duration'),
    getCompany: from => (id: string) => from.companies.find(company => company.id === id),
  },
  mutations: {
    updateField(to, { path, value }: { path: keyof UsersState; value: never }) {
      to[path] = value
    },
    [type.SET_PROGRESS]: (to, progress: number) => void (to.progress = progress),
    [type.SET_USERS_IN_COMPANY]: (to, users: CompanyUser[]) => void (to.usersInCompany = users),
    [type.SET_USER_ROLE_TEMPLATES]: (to, templates: RoleTemplate[]) => void (to.userRoleTemplates = templates),
    [type.SET_LOADING_USERS_IN_COMPANY]: (to, loading: boolean) => void (to.loadingUsersInCompany = loading),
    [type.SET_LOADING_USERS_GRAPH_DATA_IN_COMPANY]: (to, loading: boolean) =>
      void (to.loadingUsersGraphDataInCompany = loading),
    [type.SET_MY_ACCOUNTS]: (to, accounts: MyAccount[]) => void (to.myAccounts = accounts),
    [type.SET_USER_COMPANIES]: (to, companies: Company[]) => void (to.companies = [...companies]),
  },
  actions: {
    async loadUsersInCompany({ commit }, asked: Load = {}) {
      const load = ++lastLoad
      const commitNewest = (mutation: string, value: unknown) => load === lastLoad && commit(mutation, value)
      commit(type.SET_PROGRESS, 0)
      commit(type.SET_LOADING_USERS_IN_COMPANY, true)
      commit(type.SET_LOADING_USERS_GRAPH_DATA_IN_COMPANY, true)
      try {
        const users: CompanyUser[] = await ColleaguesApi.inCompany.call(asked.withMyAccount ?? false)
        commitNewest(type.SET_USERS_IN_COMPANY, users)
        commitNewest(type.SET_LOADING_USERS_IN_COMPANY, false)
        if (asked.workedHours !== true) return
        const withHours: CompanyUser[] = []
        for (const [i, user] of users.entries()) {
          if (load !== lastLoad) return
          commit(type.SET_PROGRESS, round((i / users.length) * 100))
          const attendanceList = await paidAttendance(user._id, asked).catch(console.error)
          withHours.push(attendanceList ? { ...user, attendanceList } : user)
        }
        commitNewest(type.SET_USERS_IN_COMPANY, withHours)
      } catch (failure) {
        console.error(failure)
        commitNewest(type.SET_USERS_IN_COMPANY, [])
      } finally {
        commitNewest(type.SET_PROGRESS, 100)
        commitNewest(type.SET_LOADING_USERS_IN_COMPANY, false)
        commitNewest(type.SET_LOADING_USERS_GRAPH_DATA_IN_COMPANY, false)
      }
    },

    async loadUserRoleTemplates({ commit }) {
      const all = { page: 1, itemsPerPage: 0, sortBy: ['name'], sortDesc: [false] }
      const answer = await call('Orvana_UsersRoles_FindByFilters', all).catch(console.error)
      commit(type.SET_USER_ROLE_TEMPLATES, (answer as { items?: RoleTemplate[] } | undefined)?.items ?? [])
    },

    loadMyAccounts: ({ commit }) => commit(type.SET_MY_ACCOUNTS, readMyAccounts()),

    addMyAccount(_, { userId, name, email }: { userId: string; name?: string; email?: string }) {
      const known = readMyAccounts()
      if (known.some(({ _id }) => _id === userId)) return
      try {
        writeMyAccounts([...known, { _id: userId, name, email }])
      } catch {
        // a device that remembers nothing still works
      }
    },

    async switchAccount(_, { user }: { user: { _id: string } }) {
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

    removeFromMyAccounts({ commit }, userId: string) {
      try {
        const rest = readMyAccounts().filter(({ _id }) => _id !== userId)
        writeMyAccounts(rest)
        commit(type.SET_MY_ACCOUNTS, rest)
      } catch (failure) {
        console.error(failure)
        said('packages.ui-vue-store.components.usersStore.feedbacks.userNotRemoved')
      }
    },

    async getHourlyPricesByUser({ commit }, userId: string | undefined) {
      if (!userId) return []
      const store = (value: HourlyPrice[]) => commit('updateField', { path: 'hourlyPrices', value })
      // nobody is to be paid by another's rates, not even while they load
      if (userId !== lastPerson) store([])
      lastPerson = userId
      try {
        const prices = await HourlyPricesApi.getPrices.call({ user_id: userId })
        if (userId === lastPerson) store(prices)
        return prices
      } catch (failure) {
        console.error(failure)
        if (userId === lastPerson) store([])
        said('packages.ui-vue-store.components.usersStore.feedbacks.pricesNotLoaded')
        return []
      }
    },

    saveHourlyPrice: (_, price: Parameters<typeof HourlyPricesApi.savePrice.call>[0]) =>
      done(
        HourlyPricesApi.savePrice.call(price),
        'packages.ui-vue-store.components.usersStore.feedbacks.priceSaved',
        'packages.ui-vue-store.components.usersStore.feedbacks.priceNotSaved',
      ),

    deleteHourlyPrice: (_, { _id }: HourlyPrice) =>
      done(
        HourlyPricesApi.deletePrice.call({ _id }),
        'packages.ui-vue-store.components.usersStore.feedbacks.priceDeleted',
        'packages.ui-vue-store.components.usersStore.feedbacks.priceNotDeleted',
      ),

    async saveUser({ dispatch }, user: Parameters<typeof ColleaguesApi.save.call>[0]) {
      let id: string | undefined
      const { fullPath } = currentRoute()
      const saved = await done(ColleaguesApi.save.call(user).then(answer => void (id = answer)))
      // whoever has gone elsewhere meanwhile stays there
      if (saved && !user._id && currentRoute().fullPath === fullPath) await go('companyUsers.edit', { id })
      else if (saved) await dispatch('loadUsersInCompany', { withMyAccount: true })
      return saved
    },

    async deleteUser({ dispatch }, { _id }: User) {
      const deleted = await done(ColleaguesApi.remove.call({ _id }))
      if (!deleted) return false
      if (currentRoute().name === 'companyUsers.edit') await go('companyUsers')
      if (currentRoute().name === 'companyUsers') await dispatch('loadUsersInCompany', { withMyAccount: true })
      return true
    },

    sendEnrollmentEmail: (_, { _id }: User) =>
      done(ColleaguesApi.sendInvitation.call(_id), 'packages.ui-vue-store.components.usersStore.feedbacks.emailSent'),

    sendPasswordResetEmail: (_, { _id }: User) =>
      done(
        ColleaguesApi.sendPasswordReset.call(_id),
        'packages.ui-vue-store.components.usersStore.feedbacks.emailSent',
      ),

    async fetchActivityTypesOptions({ commit }) {
      const types = (await call('Orvana_Activities_GetActivityTypesOptions')) as { value: string }[]
      const value = types.map(option => ({ ...option, label: t(option.value) }))
      commit('updateField', { path: 'activityTypesOptions', value })
    },
  },
}
export default usersStore
