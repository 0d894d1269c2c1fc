/*
 * Runs the machine answers against a test server, called by signed-in persons as a client would,
 * to pin down who may read, change and delete a machine's papers and insurance prices. The tests
 * share one server, so each signs in persons of its own mail domain and adds its own machines. The
 * id that comes back from adding a machine goes into the later calls. Where the answers can't show
 * enough, a test reads or writes the collections directly.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { Users } from '../../accounts/data/users.ts'
import '../../accounts/server/index.ts'
import { testServer } from '../../platform/testing.ts'
import { Attachments } from '../../widgets/data/attachments.ts'
import type { AttachmentWithFiles } from '../data/attachments.ts'
import './index.ts'

let server: Awaited<ReturnType<typeof testServer>>
// The void makes the hook resolve to undefined, since vitest takes a function returned from
// beforeAll for a teardown.
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())

/**
 * Resolves to the id of the new machine. Every machine gets the same name, so only this id tells
 * two of them apart.
 */
const addMachine = (who: Awaited<ReturnType<typeof server.person>>) =>
  who.call<string>('Kelmora_Machines_SubmitMachine', { name: 'Zetor' })

test('papers come with their files, and take them along when they are deleted', async () => {
  const jana = await server.person('jana@papiry.cz')
  const karel = await server.person('karel@papiry.cz')
  const machine_id = await addMachine(jana)
  // Without an _id in the paper a new one is made, and its id comes back.
  const save = (who: typeof jana, paper: object) =>
    who.call<string>('Orvana_MachinesAttachments_CreateOrUpdate', { machine_id, ...paper })
  const listed = (who = jana) =>
    who.call<AttachmentWithFiles[]>('Orvana_MachinesAttachments_GetAttachments', { machine_id })

  const card = await save(jana, { type: 'green-card' })
  const warranty = await save(jana, { type: 'custom', custom_type: 'Záruční list' })
  const file = { user_id: jana.userId!, type: 'image/jpeg', size: 5, isImage: true, isPDF: false }
  const context = Attachments.CONTEXT.MACHINE_ATTACHMENT
  // The files are put straight into the collection, with the context and context_id by which the
  // listing finds them. Each is named after its paper, so one handed to the wrong paper would
  // show.
  for (const context_id of [card, warranty])
    Attachments.documents.insert({ ...file, name: `${context_id}.jpg`, meta: { context, context_id } })
  // The order counts too: the warranty was saved second and is expected first.
  expect((await listed()).map(({ _id, files }) => [_id, files.map(({ name }) => name)])).toEqual([
    [warranty, [`${warranty}.jpg`]],
    [card, [`${card}.jpg`]],
  ])
  // Reading a stranger's machine gives an empty list, while writing to it below is refused with
  // 404.
  expect(await listed(karel)).toEqual([])

  await expect(save(jana, { type: 'custom' })).rejects.toMatchObject({ details: [{ name: 'custom_type' }] })
  await expect(save(karel, { type: 'green-card' })).rejects.toMatchObject({ error: 404 })
  const remove = (who: typeof jana) => who.call('Orvana_MachinesAttachments_Delete', { _id: card })
  // This must come before the owner's own removal, or the 404 could just mean that the paper is
  // gone.
  await expect(remove(karel)).rejects.toMatchObject({ error: 404 })
  await remove(jana)
  expect(await listed()).toMatchObject([{ _id: warranty, files: [{ name: `${warranty}.jpg` }] }])
  // Looked up in the collection, because the listing fetches files only for papers that still
  // exist and would not show one left behind.
  expect(Attachments.findOne({ 'meta.context_id': card })).toBeUndefined()
})

test('an insurance that was renamed keeps the price that a colleague has set meanwhile', async () => {
  const jana = await server.person('jana@ceny.cz')
  const machine_id = await addMachine(jana)
  const save = (price: object) => jana.call<string>('Orvana_Machines_SaveInsurancePrice', { machine_id, ...price })
  const price = { name: 'Havarijní', price: 1450, valid_from: new Date('2026-01-01'), valid_to: null }
  const _id = await save(price)
  // The before object holds the old value of the field being changed; 1450 is still stored here,
  // so 1600 is accepted.
  await save({ ...price, _id, price: 1600, before: { price: 1450 } })
  // This still sends the outdated 1450, but before names only the name, so the stored 1600 has to
  // survive.
  await save({ ...price, _id, name: 'Havarijní, Allrisk', before: { name: 'Havarijní' } })
  const prices = await jana.call('Orvana_Machines_GetInsurancePricesByMachineId', { machine_id })
  expect(prices).toMatchObject([{ name: 'Havarijní, Allrisk', price: 1600 }])
  // Here before claims 1450 while 1600 is stored, so the save must fail.
  const late = save({ ...price, _id, price: 1500, before: { price: 1450 } })
  await expect(late).rejects.toMatchObject({ error: 'common.changedMeanwhile' })
})

test('whose roles name machines learns what these cost, and nothing of the others', async () => {
  const jana = await server.person('jana@role.cz')
  const [own, other] = [await addMachine(jana), await addMachine(jana)]
  for (const machine_id of [own, other]) {
    const price = { machine_id, name: 'Povinné ručení', price: 420, valid_from: new Date('2026-01-01') }
    await jana.call('Orvana_Machines_SaveInsurancePrice', price)
    await jana.call('Orvana_MachinesAttachments_CreateOrUpdate', { machine_id, type: 'green-card' })
  }
  const companyId = Users.findOne(jana.userId)!.companyId!
  // Petr belongs to the same company as both machines, so only the role naming one of them can
  // keep the other from him.
  const roles = { [companyId]: ['machines.view', `machine.${own}`] }
  const petr = await server.person('petr@role.cz', { companyId, roles })
  const machinesOf = async (method: string, machine_id?: string) =>
    (await petr.call<{ machine_id: string }[]>(method, { machine_id })).map(found => found.machine_id)
  expect(await machinesOf('Orvana_MachinesAttachments_GetAttachments')).toEqual([own])
  expect(await machinesOf('Orvana_Machines_GetInsurancePricesByMachineId', own)).toEqual([own])
  expect(await machinesOf('Orvana_Machines_GetInsurancePricesByMachineId', other)).toEqual([])
})
