/*
 * Checks that the farm's firm is told by its public data alone, even to a colleague who may only
 * view the books, and that a newcomer without firms gets one empty firm.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { Users } from '../../accounts/data/users.ts'
import '../../accounts/server/index.ts'
import { testServer } from '../../platform/testing.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())

test('a colleague’s books name the farm’s firm, and not its account', async () => {
  const farmer = await server.person('jana@farma.cz')
  const companyId = Users.findOne(farmer.userId)?.companyId ?? ''
  const colleague = await server.person('petr@farma.cz', { companyId, roles: { [companyId]: ['evidences.view'] } })
  const firm = { name: 'Farma Jana', id: '27481531', city: 'Lhota' }
  const eagri = { username: '1', password: 'heslo', subjectId: '1000120011' }
  Users.update(farmer.userId, { $set: { 'profile.companies': [{ _id: 'own', ...firm, eagri }] } })
  // toEqual passes over undefined keys, such as the street and zip that this firm lacks, but fails
  // on eagri, so the ministry password cannot slip in unnoticed.
  expect(await colleague.call('Orvana_Reports_GetFirms')).toEqual([firm])
  const stranger = await server.person('karel@statek.cz')
  // its books have to ask for the name that an inspector looks for
  expect(await stranger.call('Orvana_Reports_GetFirms')).toEqual([{}])
})
