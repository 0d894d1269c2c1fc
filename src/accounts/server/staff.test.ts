/*
 * Follows one person through changes of address and proof, and reads the global roles straight
 * after each update, as they have to be right once Users.update returns. The setting is shared by
 * the process and is therefore cleared at the end.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { GLOBAL_ROLES } from '../../platform/data.ts'
import { settings } from '../../platform/server.ts'
import { testServer } from '../../platform/testing.ts'
import { Users } from '../data/users.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => (server = await testServer()))
afterAll(() => {
  settings.staff = undefined
  return server.close()
})

test('staff are who the setting names, once their address is proved and as long as it is theirs', async () => {
  const { userId } = await server.person('eva@sluzba.cz')
  const groups = () => Users.findOne(userId)!.roles?.[GLOBAL_ROLES]
  settings.staff = new Map([['eva@sluzba.cz', ['sales']]])
  Users.update(userId, { $set: { 'emails.0.address': 'eva@sluzba.cz', 'emails.0.verified': false } })
  expect(groups()).toBeUndefined()
  Users.update(userId, { $set: { 'emails.0.verified': true } })
  expect(groups()).toEqual(['sales'])
  // The new address is proved as well, so the groups go because of the address alone.
  Users.update(userId, { $set: { 'emails.0': { address: 'eva@jinde.cz', verified: true } } })
  expect(groups()).toBeUndefined()
})
