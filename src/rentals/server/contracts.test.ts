/*
 * Runs contract saving and the start of file uploads against one test server that all the tests
 * share, calling the methods as signed-in people. Each test makes its own people and records
 * through those calls, then checks what comes back or which error is raised. The steps within a
 * test build on each other, since later calls depend on what earlier ones stored.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import './index.ts'
import { testServer } from '../../platform/testing.ts'
import { Attachments } from '../../widgets/data/attachments.ts'
import { type Contract, Contracts } from '../data/contracts.ts'

let server: Awaited<ReturnType<typeof testServer>>
// The void makes the hook resolve to undefined, as Vitest would take a returned function for a
// teardown.
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())

const party = (last_name: string) => ({ type: 'FO', last_name })

test('parties that two people add at once both stay, and one that both have changed is asked about', async () => {
  const jana = await server.person('jana@smlouvy.cz')
  const save = (contract: object) => jana.call<Contract>('Orvana_Rentals_SubmitContract', contract)
  const names = ({ contacts }: Contract) => contacts.map(({ last_name }) => last_name)
  const { _id } = await save({ name: 'Pronájem haly', contacts: [] })
  // The before list is what the editor started from, so the server can tell an addition from a
  // removal.
  const edit = (before: string[], now: string[]) =>
    save({ _id, name: 'Pronájem haly', contacts: now.map(party), before: { contacts: before.map(party) } })
  await edit([], ['Dub'])
  // Dub is stored but absent from both lists, so it stays and Lípa joins it.
  expect(names(await edit([], ['Lípa']))).toEqual(['Dub', 'Lípa'])
  expect(names(await edit(['Dub', 'Lípa'], ['Lípa']))).toEqual(['Lípa'])
  // Only Lípa is stored now, while this edit starts from both names and renames Lípa, so it is
  // rejected.
  await expect(edit(['Dub', 'Lípa'], ['Dub', 'Lípová'])).rejects.toMatchObject({ error: 'common.changedMeanwhile' })
})

test('a slip of the pen in a year is refused, and a contract that is stored with one can be put right', async () => {
  const jana = await server.person('jana@letopocty.cz')
  const save = (contract: object) =>
    jana.call<Contract>('Orvana_Rentals_SubmitContract', { name: 'Hala', contacts: [], ...contract })
  const [slip, meant] = [new Date('0202-01-01'), new Date('2020-01-01')]
  await expect(save({ valid_from: slip })).rejects.toMatchObject({ error: 501 })
  const { _id } = await save({ valid_from: meant })
  // Writes straight to the collection, because the method has just refused this date.
  Contracts.update(_id, { $set: { valid_from: slip } })
  expect((await save({ _id, valid_from: meant, before: { valid_from: slip } })).valid_from).toEqual(meant)
})

test('a scan hangs on the own lease or contract, as long as that is there', async () => {
  const jana = await server.person('jana@skeny.cz')
  const karel = await server.person('karel@skeny.cz')
  const contract = (await jana.call<Contract>('Orvana_Rentals_SubmitContract', { name: 'Hala', contacts: [] }))._id
  const rental = await jana.call<string>('Orvana_Rentals_SubmitRental', { lenders: [{ type: 'FO', name: 'Jan' }] })
  const file = { collection: Attachments.name, name: 'sken.pdf', type: 'application/pdf', size: 1 }
  const begin = (who: typeof jana, context: string, context_id: string) =>
    who.call<string>('Orvana_FS_Begin', { ...file, meta: { context, context_id } })
  for (const [context, id] of [
    ['contract', contract],
    ['rental', rental],
  ] as const) {
    await jana.call('Orvana_FS_Abandon', await begin(jana, context, id))
    await expect(begin(karel, context, id)).rejects.toMatchObject({ error: 404 })
  }
  // The contract exists, but its id finds nothing as a rental.
  await expect(begin(jana, 'rental', contract)).rejects.toMatchObject({ error: 404 })
  await jana.call('Orvana_Rentals_DeleteRental', { _id: rental })
  // The same call succeeded in the loop, so the deletion alone makes it fail.
  await expect(begin(jana, 'rental', rental)).rejects.toMatchObject({ error: 404 })
})
