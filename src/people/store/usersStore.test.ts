import { beforeEach, expect, test, vi } from 'vitest'
import { createStore } from 'vuex'
import { NOT_MAILED } from '../../accounts/data/colleagues.ts'
import { Failure } from '../../platform/data.ts'
import { setRoad } from '../../platform/methods/method.ts'
import usersStore, { type CompanyUser, type UsersState } from './usersStore.ts'

const feedback = vi.hoisted(() => vi.fn())
const signInWithToken = vi.hoisted(() => vi.fn(() => Promise.resolve()))
vi.mock('../../platform/browser.ts', () => ({ signInWithToken, failureText: String, currentRoute: () => ({}) }))
vi.mock('../../widgets/offers.ts', () => ({ feedback }))

const opened = () =>
  createStore<{ usersStore: UsersState }>({ modules: { usersStore: { namespaced: true, ...usersStore } } })

let answers: Record<string, (argument: never) => unknown>
const reload = vi.fn()
beforeEach(() => {
  answers = {}
  feedback.mockClear()
  vi.spyOn(console, 'error').mockImplementation(() => {})
  setRoad(async ({ name }, [argument]) => {
    if (!answers[name]) throw new Error('The server is away')
    return answers[name](argument as never)
  })
  const kept = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => kept.set(key, value),
    removeItem: (key: string) => kept.delete(key),
  })
  vi.stubGlobal('location', { reload })
})

const people = () => ['eva', 'jan', 'ota'].map(_id => ({ _id }))

test('hours of everybody in one question; an older load changes nothing any more', async () => {
  const store = opened()
  const asked = vi.fn((_: { from: Date; to: Date }) => [
    { userId: 'eva', duration: 95, duration_in_hours: 1.58, pay: 316 },
    { userId: 'ota', duration: 60, duration_in_hours: 1, pay: 0 },
  ])
  answers = { Orvana_Users_InCompany: people, Orvana_Users_AttendanceGetWorkedHours: asked }
  // days as a date field hands them over
  const days = { from: new Date('2026-03-01'), to: new Date('2026-03-31') }
  const [older, newer] = [{ withMyAccount: true }, { withMyAccount: true, workedHours: true, ...days }].map(load =>
    store.dispatch('usersStore/loadUsersInCompany', load),
  )
  await Promise.all([older, newer])
  const { usersInCompany, loadingUsersInCompany, loadingUsersGraphDataInCompany, progress } = store.state.usersStore
  const getters = store.getters as Record<string, (user: CompanyUser) => number>
  expect(usersInCompany.map(getters['usersStore/getTotalHours']!)).toEqual([1.58, 0, 1])
  expect(usersInCompany.map(getters['usersStore/getTotalMinutes']!)).toEqual([95, 0, 60])
  expect(asked.mock.calls).toEqual([[{ from: new Date(2026, 2, 1), to: new Date(2026, 2, 31, 23, 59, 59, 999) }]])
  expect([loadingUsersInCompany, loadingUsersGraphDataInCompany, progress]).toEqual([false, false, 100])
})

test("a failed load leaves nobody with another's rates", async () => {
  const store = opened()
  answers = { Orvana_Users_GetHourlyPrices: () => [{ _id: 'rate', price: 200 }] }
  await store.dispatch('usersStore/getHourlyPricesByUser', 'eva')
  expect(store.state.usersStore.hourlyPrices).toHaveLength(1)
  answers = {}
  expect(await store.dispatch('usersStore/getHourlyPricesByUser', 'jan')).toEqual([])
  expect(store.state.usersStore.hourlyPrices).toEqual([])
  expect(feedback).toHaveBeenCalledOnce()
})

test('nobody is told to try again with a rate that a colleague has deleted', async () => {
  const store = opened()
  const gone = () => {
    throw new Failure(404, 'common.notFound')
  }
  answers = { Orvana_Users_SaveHourlyPrice: gone, Orvana_Users_DeleteHourlyPrice: gone }
  await expect(store.dispatch('usersStore/saveHourlyPrice', { _id: 'rate' })).rejects.toMatchObject({ error: 404 })
  expect(feedback).not.toHaveBeenCalled()
  await store.dispatch('usersStore/deleteHourlyPrice', { _id: 'rate' })
})

test('accounts are remembered once, and only a granted switch reloads the page', async () => {
  const store = opened()
  localStorage.setItem('orvana.myAccounts', '{"broken"')
  for (const [name, email] of [
    ['Eva', 'eva@farma.cz'],
    ['Eva Malá', 'e.mala@farma.cz'],
  ])
    await store.dispatch('usersStore/addMyAccount', { userId: 'eva', name, email })
  await store.dispatch('usersStore/loadMyAccounts')
  expect(store.state.usersStore.myAccounts).toEqual([{ _id: 'eva', name: 'Eva Malá', email: 'e.mala@farma.cz' }])

  answers = { Orvana_User_SwitchUser: () => ({ token: '', userId: 'eva' }) }
  await store.dispatch('usersStore/switchAccount', { user: { _id: 'eva' } })
  expect(reload).not.toHaveBeenCalled()
  answers = { Orvana_User_SwitchUser: () => ({ token: 'key', userId: 'eva' }) }
  await store.dispatch('usersStore/switchAccount', { user: { _id: 'eva' } })
  expect(signInWithToken).toHaveBeenCalledWith('key')
  expect(reload).toHaveBeenCalledOnce()
})

test.each([
  [undefined, 3],
  [{ users: [], companyBranch: [] }, 3],
  [{ companyBranch: ['b1'] }, 1],
  [{ customAttributes: { a: ['V1', 'V2'] } }, 2],
  [{ customAttributes: { a: 'V2' } }, 1],
])('the filter %j keeps %d people', (filter, count) => {
  const store = opened()
  store.commit('usersStore/setUsersInCompany', [
    { _id: 'eva', profile: { company_branch_id: 'b1', custom_attributes: { a: 'V2' } } },
    { _id: 'jan', profile: { custom_attributes: { a: ['V3', 'V1'] } } },
    { _id: 'ota', profile: {} },
  ])
  const filtered = store.getters['usersStore/getUsersByFilter'] as (filter: unknown) => unknown[]
  expect(filtered(filter)).toHaveLength(count)
})

test('what a dialog is refused is kept for it to tell, until something is stored', async () => {
  const store = opened()
  expect(await store.dispatch('usersStore/saveUser', { _id: 'eva' })).toBe(false)
  expect(String(store.state.usersStore.refusal)).toContain('The server is away')
  expect(feedback).not.toHaveBeenCalled()

  answers = { Orvana_Users_CreateOrUpdateUserInCompany: () => 'eva', Orvana_Users_InCompany: people }
  expect(await store.dispatch('usersStore/saveUser', { _id: 'eva' })).toEqual({ isMailed: true })
  expect(store.state.usersStore.refusal).toBeUndefined()
  expect(store.state.usersStore.usersInCompany).toHaveLength(3)

  // stored all the same, and somebody has to send the mail again
  answers.Orvana_Users_CreateOrUpdateUserInCompany = () => {
    throw new Failure(NOT_MAILED)
  }
  expect(await store.dispatch('usersStore/saveUser', { _id: 'eva' })).toEqual({ isMailed: false })
  expect(store.state.usersStore.refusal).toBeUndefined()
})

test('roles that have not come are no missing roles', async () => {
  const store = opened()
  answers = { Orvana_UsersRoles_FindByFilters: () => ({ items: [{ _id: 'driver', name: 'Řidič' }] }) }
  await store.dispatch('usersStore/loadUserRoleTemplates')
  expect(store.state.usersStore.userRoleTemplatesFailure).toBeUndefined()
  answers = {}
  await store.dispatch('usersStore/loadUserRoleTemplates')
  expect(store.state.usersStore.userRoleTemplates).toHaveLength(1)
  expect(String(store.state.usersStore.userRoleTemplatesFailure)).toContain('The server is away')
})
