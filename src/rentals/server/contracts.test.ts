import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import './index.ts'
import { testServer } from '../../platform/testing.ts'
import type { Contract } from '../data/contracts.ts'

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())

const party = (last_name: string) => ({ type: 'FO', last_name })

test('parties that two people add at once both stay, and one that both have changed is asked about', async () => {
  const jana = await server.person('jana@smlouvy.cz')
  const save = (contract: object) => jana.call<Contract>('Orvana_Rentals_SubmitContract', contract)
  const names = ({ contacts }: Contract) => contacts.map(({ last_name }) => last_name)
  const { _id } = await save({ name: 'Pronájem haly', contacts: [] })
  const edit = (before: string[], now: string[]) =>
    save({ _id, name: 'Pronájem haly', contacts: now.map(party), before: { contacts: before.map(party) } })
  await edit([], ['Dub'])
  expect(names(await edit([], ['Lípa']))).toEqual(['Dub', 'Lípa'])
  expect(names(await edit(['Dub', 'Lípa'], ['Lípa']))).toEqual(['Lípa'])
  await expect(edit(['Dub', 'Lípa'], ['Dub', 'Lípová'])).rejects.toMatchObject({ error: 'common.changedMeanwhile' })
})
