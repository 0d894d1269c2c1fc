/*
 * Lets two signed-in people save the same record through a test server, so that the check in
 * `unchangedSince` and the memory of who changed which field work together. Each save builds on
 * what the earlier ones stored.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { collection, method, record, text } from '../../data.ts'
import { testServer } from '../../testing.ts'
import { unchangedSince } from '../unchanged.ts'

const Meadows = collection('Test.Meadows', record({ _id: text().optional(), name: text(), note: text().optional() }))
const Change = record({ name: text().optional(), note: text().optional() })
method('Test_Meadows_Save', {
  args: [text(), Change, Change.optional()],
  may: 'signedIn',
  run(id, wanted, before) {
    // Has to come before the write: it throws on a conflict, and then nothing of `wanted` is
    // stored.
    unchangedSince(Meadows.findOne(id)!, before, wanted)
    Meadows.change(id, { $set: wanted })
  },
})

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => void (server = await testServer()))
afterAll(() => server.close())

test('the second of two who change the same is told who was first and chooses; other fields are kept from both', async () => {
  const [jana, petr] = [await server.person('jana@farm.cz'), await server.person('petr@farm.cz')]
  const id = Meadows.insert({ name: 'Luh' })
  const before = { name: 'Luh' }
  await jana.call('Test_Meadows_Save', id, { name: 'Dolní luh' }, before)
  // An empty `before` names no field, so nothing is compared.
  await petr.call('Test_Meadows_Save', id, { note: 'mokro' }, {})
  await expect(petr.call('Test_Meadows_Save', id, { name: 'Horní luh' }, before)).rejects.toMatchObject({
    error: 'common.changedMeanwhile',
    details: { who: 'jana', fields: ['name'] },
  })
  expect(Meadows.findOne(id)).toMatchObject({ name: 'Dolní luh', note: 'mokro' })
  // Without `before` there is nothing to compare either, and the name refused above goes through.
  await petr.call('Test_Meadows_Save', id, { name: 'Horní luh' })
  expect(Meadows.findOne(id)).toMatchObject({ name: 'Horní luh', note: 'mokro' })
})
