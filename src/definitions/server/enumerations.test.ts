/*
 * Checks through a running test server that a rate of pay reaches the one who keeps the lists but
 * not a colleague with only a viewing role, and that import_hash reaches neither. One value is
 * saved by the API, then both people read it back in the list and by its id.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import { Users } from '../../platform/data.ts'
import { testServer } from '../../platform/testing.ts'
import { EnumerationValues } from '../data/enumerations.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())

test('what a wage pays is for those who keep the lists, and the hash that would tell it for nobody', async () => {
  const jana = await server.person('jana@farma.cz')
  const farm = Users.findOne(jana.userId)!.companyId!
  const petr = await server.person('petr@farma.cz', { companyId: farm, roles: { [farm]: ['activities.view'] } })
  const call = <R = { _id: string }>(by: typeof jana, method: string, asked: object) =>
    by.call<R>(`Orvana_CustomAttributes_${method}`, asked)

  const list = { name: 'Druhy mezd', adapter: 'ekosoftWagesTypes', label: ['name'] }
  const { _id: enumeration_id } = await call(jana, 'SaveEnumeration', list)
  const wage = { enumeration_id, internal_id: '101', name: 'Časová', rate: 210, multiplication: 'hodiny' }
  const { _id } = await call(jana, 'SaveEnumerationValue', wage)
  // The hash is written past the API, so that there is one to hide. Without it the checks below
  // would pass whatever the server sent.
  EnumerationValues.update(_id, { $set: { import_hash: 'of the line' } })

  const page = { page: 0, itemsPerPage: -1, sortBy: [], sortDesc: [], enumeration_id }
  for (const [by, rate] of [
    [jana, 210],
    [petr, undefined],
  ] as const) {
    const { items } = await call<{ items: object[] }>(by, 'FindEnumerationValuesByFilters', page)
    for (const value of [...items, await call(by, 'GetEnumerationValueById', { _id, enumeration_id })]) {
      expect(value).toMatchObject({ name: 'Časová' })
      expect(value).not.toHaveProperty('import_hash')
      expect((value as { rate?: number }).rate).toBe(rate)
    }
  }
  // Saving answers with the stored value too, so the hash must be dropped on that way out as well.
  expect(await call(jana, 'SaveEnumerationValue', { ...wage, _id })).not.toHaveProperty('import_hash')
})
