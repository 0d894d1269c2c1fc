/*
 * Tries the server methods for tracker units as different people call them: administrators, sales
 * staff and customers. One test server is started for the whole run and its data is not cleared
 * between the tests, so each test uses unit ids of its own. Calls go through a signed-in person,
 * while the collections are read directly to see what was really stored. Some records are also
 * written directly, where only the search is being tried.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import { Users } from '../../accounts/data/users.ts'
import { GLOBAL_ROLES } from '../../platform/data.ts'
import { testServer } from '../../platform/testing.ts'
import { TrackersAssignments } from '../data/given.ts'
import { TrackerDevices } from '../data/trackerDevices.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
// Vitest would run a function returned from this hook as its teardown; void makes sure that
// nothing is returned.
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())

const staff = (email: string, group: string) => server.person(email, { roles: { [GLOBAL_ROLES]: [group] } })
const ASSIGN = 'Orvana_TrackersAssignments_SubmitAssigment'
/**
 * Months count from 0, so this is the first of May.
 */
const from = new Date(2026, 4, 1)

test('a unit keeps its id, is registered once, and its SIM codes stay in the house', async () => {
  const admin = await staff('sklad@orvana.cz', 'admins')
  const submit = (device: object) => admin.call('Orvana_TrackerDevices_SubmitDevice', device)
  await submit({ tracker_id: 'A.1', sim_pin1: '4711' })
  await expect(submit({ tracker_id: 'A.1' })).rejects.toMatchObject({ error: 'registered.method' })
  const { _id } = TrackerDevices.findOne({ tracker_id: 'A.1' })!
  // With an _id the call changes the existing unit: the note is taken over, while the new
  // tracker_id is ignored.
  await submit({ _id, tracker_id: 'B', note: 'nová anténa' })
  expect(TrackerDevices.findOne(_id)).toMatchObject({ tracker_id: 'A.1', note: 'nová anténa' })
  // The stored value must not contain the PIN as it was typed.
  expect(TrackerDevices.findOne(_id)?.sim_pin1).not.toContain('4711')
  const { items, totalItems } = await admin.call<{ items: object[]; totalItems: number }>(
    'Orvana_Machines_TrackerDevices',
    { page: 1, itemsPerPage: -1, sortBy: ['tracker_id'], sortDesc: [false] },
  )
  expect([items, totalItems]).toMatchObject([[{ tracker_id: 'A.1' }], 1])
  // toMatchObject lets further properties pass, so the absence of the PIN needs a check of its
  // own.
  expect(items[0]).not.toHaveProperty('sim_pin1')
})

test('sales give units to their own customers, and take none from another’s', async () => {
  const [mine, other] = [await staff('prodej1@orvana.cz', 'sales'), await staff('prodej2@orvana.cz', 'sales')]
  const [jana, karel] = [await server.person('jana@farma.cz'), await server.person('karel@statek.cz')]
  // ownerId ties a customer to one seller, and the refusals below depend on it.
  Users.update(jana.userId, { $set: { ownerId: mine.userId } })
  Users.update(karel.userId, { $set: { ownerId: other.userId } })
  const given = { tracker_id: 'C1', owner_id: jana.userId, from }
  const refused = { error: 'unauthorized.method' }
  await expect(other.call(ASSIGN, given)).rejects.toMatchObject(refused)
  await expect(jana.call(ASSIGN, given)).rejects.toMatchObject(refused)
  await mine.call(ASSIGN, given)
  const { _id } = TrackersAssignments.findOne({ tracker_id: 'C1' })!
  // Naming the _id of an assignment held by a colleague's customer doesn't let a seller move it to
  // his own.
  await expect(other.call(ASSIGN, { ...given, _id, owner_id: karel.userId })).rejects.toMatchObject(refused)
  // Without an _id this would be a second assignment. The customer is his own, but the first
  // assignment has no end yet, so the unit is taken.
  await expect(other.call(ASSIGN, { ...given, owner_id: karel.userId })).rejects.toMatchObject({
    error: 'machines.tracker.taken',
  })
  await expect(other.call('Orvana_TrackersAssignments_RemoveAssignment', { _id })).rejects.toMatchObject({ error: 601 })
  // Once the first assignment ends on 1 June, the other seller can give out the same unit from 2
  // June.
  await mine.call(ASSIGN, { ...given, _id, to: new Date(2026, 5, 1) })
  await other.call(ASSIGN, { ...given, owner_id: karel.userId, from: new Date(2026, 5, 2) })

  const isHers = (first: Date, last: Date) => TrackersAssignments.isTrackerAssigned(jana.userId!, 'C1', first, last)
  expect(isHers(new Date(2026, 4, 2), new Date(2026, 4, 10))).toBe(true)
  // The whole span must be covered: this one begins on 30 April, a day too early, and the next
  // runs to 10 June, past the end.
  expect(isHers(new Date(2026, 3, 30), new Date(2026, 4, 10))).toBe(false)
  expect(isHers(new Date(2026, 4, 2), new Date(2026, 5, 10))).toBe(false)
})

test('a farmer finds the units that he holds, and no other customer’s', async () => {
  const eva = await server.person('eva@farma.cz')
  const admin = await staff('hledani@orvana.cz', 'admins')
  for (const tracker_id of ['X*1', 'X12', 'x*2']) TrackerDevices.insert({ tracker_id })
  TrackersAssignments.insert({ tracker_id: 'X*1', owner_id: eva.userId!, from })
  const found = async (who: typeof eva, search: string) =>
    (
      await who.call<{ results: { tracker_id: string }[] }>('Orvana_TrackerDevices_SearchTrackerDevice', { search })
    ).results.map(({ tracker_id }) => tracker_id)
  // All three ids begin with that letter in some case, but only one unit is assigned to her.
  expect(await found(eva, 'X')).toEqual(['X*1'])
  // The star is taken literally, which leaves out X12, and case makes no difference, which lets in
  // x*2.
  expect(await found(admin, 'X*')).toEqual(['X*1', 'x*2'])
})
