import { afterAll, beforeAll, expect, test } from 'vitest'
import { type Client, testServer } from '../../../platform/testing.ts'
import type { SavedCompany } from '../../data/portal/companiesApi.ts'
import './companies.ts'

let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
beforeAll(async () => {
  server = await testServer()
  jana = await server.person('firma@farma.cz')
})
afterAll(() => server.close())

const save = (id: string) => jana.call<SavedCompany>('Orvana_User_SaveEagriAccount', { name: 'Farma', id })

test.each([
  ['as the register has it', '27082440', '27082440'],
  ['without its zeros', '6947', undefined],
  ['without two zeros', '123456', '00123456'],
  ['as people write it', '270 82 440', '27082440'],
  ['none', '', ''],
  ['a word', 'nevím', undefined],
  ['too long', '270824401', undefined],
])('the number of a firm, %s: %s', async (_, typed, stored) => {
  if (stored === undefined) return expect(save(typed)).rejects.toMatchObject({ error: 400 })
  const { savedCompanyId, companies } = await save(typed)
  expect(companies.find(({ _id }) => _id === savedCompanyId)!.id ?? '').toBe(stored)
})
