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
  ['without its zeros', '27006', '00027006'],
  ['with a digit mistyped', '27016', undefined],
  ['as people write it', '270 82 440', '27082440'],
  ['none', '', ''],
  ['a word', 'nevím', undefined],
  ['too long', '270824401', undefined],
])('the number of a firm, %s: %s', async (_, typed, stored) => {
  if (stored === undefined) return expect(save(typed)).rejects.toMatchObject({ error: 400 })
  const { savedCompanyId, companies } = await save(typed)
  expect(companies.find(({ _id }) => _id === savedCompanyId)!.id ?? '').toBe(stored)
})

test.each([
  ['without a number is entered twice', { name: 'Statek' }, { name: 'statek ' }, [['statek', undefined]]],
  [
    'without a number gets another login',
    { name: 'Statek', eagri: { username: 'jnaa', subjectId: '1' } },
    { name: 'Statek', eagri: { username: 'jana', subjectId: '1' } },
    [['Statek', 'jana']],
  ],
  [
    'with a number gets another login',
    { name: 'Statek', id: '27082440', eagri: { username: 'jnaa', subjectId: '1' } },
    { name: 'Statek', id: '27082440', eagri: { username: 'jana', subjectId: '1' } },
    [['Statek', 'jana']],
  ],
  [
    'gets another login in the guide, which knows no name',
    { name: 'Statek', eagri: { username: 'jnaa', subjectId: '1' } },
    { eagri: { username: 'jana', subjectId: '1' } },
    [['Statek', 'jana']],
  ],
  [
    'has the name of another one, but a number of its own',
    { name: 'Statek', id: '27082440' },
    { name: 'Statek', id: '27006' },
    [
      ['Statek', undefined],
      ['Statek', undefined],
    ],
  ],
])('a firm that %s', async (what, first, again, listed) => {
  const eva = await server.person(`${what.replace(/\W/g, '')}@farma.cz`)
  await eva.call('Orvana_User_SaveEagriAccount', first)
  const { companies } = await eva.call<SavedCompany>('Orvana_User_SaveEagriAccount', again)
  expect(companies.map(({ name, eagri }) => [name?.trim(), eagri?.username])).toEqual(listed)
})
