/*
 * Tests the users store against a made-up server: loading people and their hours, hourly rates,
 * remembered accounts, filtering, saving and role templates. Each test lists in `answers` what the
 * server replies to a method by name, and a method not listed there fails as if the server were
 * away. The store and its mutations are the real ones, while sign-in, feedback, local storage and
 * the page's location are replaced.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { NOT_MAILED } from '../../accounts/data/colleagues.ts'
import { act, commit, getterOf, stateOf } from '../../platform/browser.ts'
import { Failure } from '../../platform/data.ts'
import { setRoad } from '../../platform/methods/method.ts'
import { freshStores } from '../../platform/testing/browser/freshStores.ts'
import usersStore from './usersStore.ts'

/**
 * Hoisted because Vitest lifts `vi.mock` above the imports, and its factory must find these
 * already made.
 */
const feedback = vi.hoisted(() => vi.fn())
const signInWithToken = vi.hoisted(() => vi.fn(() => Promise.resolve()))
// Takes the store's real modules and replaces only what would need a session or a router.
vi.mock('../../platform/browser.ts', async () => ({
  ...(await import('../../platform/store/browser/answers.ts')),
  ...(await import('../../platform/store/browser/fieldPaths.ts')),
  ...(await import('../../platform/store/browser/modules.ts')),
  ...(await import('../../platform/store/browser/store.ts')),
  signInWithToken,
  failureText: String,
  currentRoute: () => ({}),
}))
vi.mock('../../widgets/offers.ts', () => ({ feedback }))

let answers: Record<string, (argument: never) => unknown>
const reload = vi.fn()
beforeEach(() => {
  freshStores({ usersStore })
  answers = {}
  feedback.mockClear()
  // Failures are provoked on purpose here and would otherwise fill the output.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  // Looks up `answers` at the time of each call, so a test may swap the replies between two steps.
  setRoad(async ({ name }, [argument]) => {
    if (!answers[name]) throw new Error('The server is away')
    return answers[name](argument as never)
  })
  // A new map for each test, so no remembered account passes from one to the next.
  const kept = new Map<string, string>()
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, value: string) => kept.set(key, value),
    removeItem: (key: string) => kept.delete(key),
  })
  // Lets a test see that the page would be reloaded without doing it.
  vi.stubGlobal('location', { reload })
})

/**
 * Builds new objects at each call, so what the store does to one answer can't show in the next.
 */
const people = () => ['eva', 'jan', 'ota'].map(_id => ({ _id }))

test('hours of everybody in one question; an older load changes nothing any more', async () => {
  const asked = vi.fn((_: { from: Date; to: Date }) => [
    { userId: 'eva', duration: 95, duration_in_hours: 1.58, pay: 316 },
    { userId: 'ota', duration: 60, duration_in_hours: 1, pay: 0 },
  ])
  answers = { Orvana_Users_InCompany: people, Orvana_Users_AttendanceGetWorkedHours: asked }
  // days as a date field hands them over
  const days = { from: new Date('2026-03-01'), to: new Date('2026-03-31') }
  // Both loads start before either is awaited, so the older one is still under way when the newer
  // begins; only the newer asks for hours.
  const [older, newer] = [{ withMyAccount: true }, { withMyAccount: true, workedHours: true, ...days }].map(load =>
    act('usersStore/loadUsersInCompany', load),
  )
  await Promise.all([older, newer])
  const { usersInCompany, loadingUsersInCompany, loadingUsersGraphDataInCompany, progress } = stateOf('usersStore')
  // Jan has no record of work and counts as 0; the order is that of the people, not of the
  // records.
  expect(usersInCompany.map(getterOf('usersStore/getTotalHours'))).toEqual([1.58, 0, 1])
  expect(usersInCompany.map(getterOf('usersStore/getTotalMinutes'))).toEqual([95, 0, 60])
  // One call for all three people, with the dates widened to whole local days.
  expect(asked.mock.calls).toEqual([[{ from: new Date(2026, 2, 1), to: new Date(2026, 2, 31, 23, 59, 59, 999) }]])
  // The overtaken load must not leave a loading flag set or the progress short of 100.
  expect([loadingUsersInCompany, loadingUsersGraphDataInCompany, progress]).toEqual([false, false, 100])
})

test("a failed load leaves nobody with another's rates", async () => {
  answers = { Orvana_Users_GetHourlyPrices: () => [{ _id: 'rate', price: 200 }] }
  await act('usersStore/getHourlyPricesByUser', 'eva')
  expect(stateOf('usersStore').hourlyPrices).toHaveLength(1)
  // From here on every method fails.
  answers = {}
  // The failure is not thrown: the caller gets an empty list, Eva's rate leaves the state, and the
  // user is told once.
  expect(await act('usersStore/getHourlyPricesByUser', 'jan')).toEqual([])
  expect(stateOf('usersStore').hourlyPrices).toEqual([])
  expect(feedback).toHaveBeenCalledOnce()
})

test('nobody is told to try again with a rate that a colleague has deleted', async () => {
  const gone = () => {
    throw new Failure(404, 'common.notFound')
  }
  answers = { Orvana_Users_SaveHourlyPrice: gone, Orvana_Users_DeleteHourlyPrice: gone }
  const rate = { _id: 'rate', user_id: 'jan', price: 200, valid_from: new Date(0), valid_to: new Date() }
  // The 404 reaches the caller, who can act on it, and no general message is shown.
  await expect(act('usersStore/saveHourlyPrice', rate)).rejects.toMatchObject({ error: 404 })
  expect(feedback).not.toHaveBeenCalled()
  // Must not reject: a rate that is already gone is what the deletion wanted.
  await act('usersStore/deleteHourlyPrice', { _id: 'rate' })
})

test('accounts are remembered once, and only a granted switch reloads the page', async () => {
  // Unreadable storage counts as no accounts, so adding starts from an empty list instead of
  // failing.
  localStorage.setItem('orvana.myAccounts', '{"broken"')
  for (const [name, email] of [
    ['Eva', 'eva@farma.cz'],
    ['Eva Malá', 'e.mala@farma.cz'],
  ])
    await act('usersStore/addMyAccount', { userId: 'eva', name, email })
  await act('usersStore/loadMyAccounts')
  // The id decides what is the same account: the second name and address replace the first.
  expect(stateOf('usersStore').myAccounts).toEqual([{ _id: 'eva', name: 'Eva Malá', email: 'e.mala@farma.cz' }])

  answers = { Orvana_User_SwitchUser: () => ({ token: '', userId: 'eva' }) }
  await act('usersStore/switchAccount', { user: { _id: 'eva' } })
  expect(reload).not.toHaveBeenCalled()
  answers = { Orvana_User_SwitchUser: () => ({ token: 'key', userId: 'eva' }) }
  await act('usersStore/switchAccount', { user: { _id: 'eva' } })
  // The token from the server is what signs the user in; the page is reloaded once after both
  // switches, for the granted one.
  expect(signInWithToken).toHaveBeenCalledWith('key')
  expect(reload).toHaveBeenCalledOnce()
})

// Eva has branch b1 and V2, Jan has V3 and V1, Ota has nothing. So ['V1', 'V2'] keeps Eva and Jan,
// while 'V2' alone keeps just Eva.
test.each([
  [undefined, 3],
  [{ users: [], companyBranch: [] }, 3],
  [{ companyBranch: ['b1'] }, 1],
  [{ customAttributes: { a: ['V1', 'V2'] } }, 2],
  [{ customAttributes: { a: 'V2' } }, 1],
])('the filter %j keeps %d people', (filter, count) => {
  const createdAt = new Date()
  commit('usersStore/setUsersInCompany', [
    { _id: 'eva', createdAt, profile: { company_branch_id: 'b1', custom_attributes: { a: 'V2' } } },
    { _id: 'jan', createdAt, profile: { custom_attributes: { a: ['V3', 'V1'] } } },
    { _id: 'ota', createdAt, profile: {} },
  ])
  expect(getterOf('usersStore/getUsersByFilter')(filter)).toHaveLength(count)
})

test('what a dialog is refused is kept for it to tell, until something is stored', async () => {
  // A refused save answers false and leaves its reason in `refusal`; no feedback appears, as the
  // dialog shows the reason itself.
  expect(await act('usersStore/saveUser', { _id: 'eva' })).toBe(false)
  expect(String(stateOf('usersStore').refusal)).toContain('The server is away')
  expect(feedback).not.toHaveBeenCalled()

  answers = { Orvana_Users_CreateOrUpdateUserInCompany: () => 'eva', Orvana_Users_InCompany: people }
  expect(await act('usersStore/saveUser', { _id: 'eva' })).toEqual({ isMailed: true })
  // A successful save clears the reason left by the refused one.
  expect(stateOf('usersStore').refusal).toBeUndefined()
  expect(stateOf('usersStore').usersInCompany).toHaveLength(3)

  // stored all the same, and somebody has to send the mail again
  answers.Orvana_Users_CreateOrUpdateUserInCompany = () => {
    throw new Failure(NOT_MAILED)
  }
  // This one failure counts as a save, so the answer is an object and not false, with `isMailed`
  // telling of the mail.
  expect(await act('usersStore/saveUser', { _id: 'eva' })).toEqual({ isMailed: false })
  expect(stateOf('usersStore').refusal).toBeUndefined()
})

test('roles that have not come are no missing roles', async () => {
  answers = { Orvana_UsersRoles_FindByFilters: () => ({ items: [{ _id: 'driver', name: 'Řidič' }] }) }
  await act('usersStore/loadUserRoleTemplates')
  expect(stateOf('usersStore').userRoleTemplatesFailure).toBeUndefined()
  answers = {}
  await act('usersStore/loadUserRoleTemplates')
  // The failed load keeps the roles of the earlier one and sets the failure beside them, so a
  // reader can tell an outage from an empty list.
  expect(stateOf('usersStore').userRoleTemplates).toHaveLength(1)
  expect(String(stateOf('usersStore').userRoleTemplatesFailure)).toContain('The server is away')
})
