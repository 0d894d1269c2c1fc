/*
 * Drives the department methods through a test server as three people, so that rights, farm
 * borders and stored data are tried together. One test carries a single record through its whole
 * life: made, renamed, fought over, deleted. The steps build on each other, and the names that
 * they expect hold only in this order.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import { Users } from '../../platform/data.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
/** The farm's administrator, a driver of his, and the owner of another farm. */
let jana: Client, petr: Client, karel: Client
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  const farm = Users.findOne(jana.userId)!.companyId!
  petr = await server.person('petr@farma.cz', { companyId: farm, roles: { [farm]: ['activities.view'] } })
  karel = await server.person('karel@statek.cz')
})
afterAll(() => server.close())

/**
 * Two to a page by default, so that three departments already need a second page; "asked"
 * overrides any of these.
 */
const list = (by: Client, asked: object = {}) =>
  by.call<{ items: { _id: string; name: string }[]; totalItems: number }>(
    'Orvana_Departments_FindDepartmentsByFilters',
    { page: 1, itemsPerPage: 2, sortBy: ['name'], sortDesc: [false], totalItems: 0, ...asked },
  )
const names = async (by: Client, asked?: object) => (await list(by, asked)).items.map(({ name }) => name)
const save = (by: Client, given: object) => by.call<{ _id: string }>('Orvana_Departments_SaveDepartment', given)

test('colleagues choose among the departments, and who keeps the lists changes them', async () => {
  const { _id } = await save(jana, { name: 'Dílna', code: '1' })
  await save(jana, { name: 'Čerpací stanice', code: '2' })
  await save(jana, { name: 'Chmelnice', code: '3' })
  // "č" comes after "c", and "ch" after "h"
  expect(await names(petr)).toEqual(['Čerpací stanice', 'Dílna'])
  expect(await names(petr, { page: 2 })).toEqual(['Chmelnice'])
  expect(await names(karel)).toEqual([])
  // two people at one record: the second is told, and his own wish holds when he says so
  await save(jana, { _id, name: 'Dílny', code: '1', before: { name: 'Dílna' } })
  // Here the record is already called "Dílny", so a "before" that says "Dílna" is out of date.
  const late = { _id, name: 'Garáže', code: '1' }
  await expect(save(jana, { ...late, before: { name: 'Dílna' } })).rejects.toMatchObject({
    details: { who: 'jana', fields: ['name'], now: { name: 'Dílny' } },
  })
  // Without "before" nothing is compared and the save goes through. The name is "Dílna" again,
  // which the checks after the deletion count on.
  await save(jana, { ...late, name: 'Dílna' })
  // Petr may look but not change, hence 601; Karel has the right on his own farm, but this record
  // doesn't exist for him, hence 404.
  await expect(save(petr, { _id, name: 'Moje' })).rejects.toMatchObject({ error: 601 })
  await expect(save(karel, { _id, name: 'Moje', code: '1' })).rejects.toMatchObject({ error: 404 })

  await jana.call('Orvana_Departments_DeleteDepartment', { _id })
  expect(await names(petr)).toEqual(['Čerpací stanice', 'Chmelnice'])
  // a machine that was booked to it still says so
  expect(await names(petr, { itemsPerPage: 0, held: _id })).toContain('Dílna')
  // "held" widens the list within one's own farm alone: an id from elsewhere brings nothing.
  expect(await names(karel, { held: _id })).toEqual([])
  expect(await petr.call('Orvana_Departments_GetDepartmentById', { _id })).toMatchObject({ name: 'Dílna' })
  // A deleted department can still be read by its id, but no longer saved.
  await expect(save(jana, { _id, name: 'Dílna', code: '1' })).rejects.toMatchObject({ error: 404 })
})
