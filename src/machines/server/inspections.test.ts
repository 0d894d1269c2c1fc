/*
 * Runs the daily inspection mail against a real test server and reads the mail back from the
 * outbox folder. One person sets up two machines and an implement that share a due date. Each case
 * then adds a colleague with other roles, asks for the reminder in his name, runs
 * sendInspectionInfo and looks for the three names in the mail that he got.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import '../../accounts/server/index.ts'
import { addTexts, Users } from '../../platform/data.ts'
import { settings } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import texts from '../texts/cs.json' with { type: 'json' }
import { sendInspectionInfo } from './inspections.ts'
import './index.ts'

const folder = mkdtempSync(join(tmpdir(), 'inspections-'))
let server: Awaited<ReturnType<typeof testServer>>
let jana: Client
const ids: Record<string, string> = {}

beforeAll(async () => {
  addTexts('cs', texts)
  settings.dataDir = folder
  server = await testServer()
  jana = await server.person('jana@farma.cz')
  // It lies 90 days after the moment that the test hands to sendInspectionInfo.
  const inspection_due_date = new Date('2026-04-16T00:00Z')
  for (const name of ['Zetor', 'Liaz'])
    ids[name] = await jana.call('Kelmora_Machines_SubmitMachine', { name, inspection_due_date })
  const drawn = { name: 'Vlek', activity_type: 'moving', inspection_due_date }
  ids.Vlek = await jana.call('Orvana_MImplements_Submit', drawn)
})
afterAll(async () => {
  await server.close()
  rmSync(folder, { recursive: true })
})

test.each([
  ['no machines', ['companyUser'], []],
  ['all of them', ['machines.view'], ['Liaz', 'Vlek', 'Zetor']],
  ['one machine', ['machines.view', 'machine.Zetor'], ['Vlek', 'Zetor']],
  ['one machine and one implement', ['machines.view', 'machine.Liaz', 'implement.Vlek'], ['Liaz', 'Vlek']],
  ['no machine at all, and work without one', ['machines.view', 'machine.without_machine'], ['Vlek']],
])('whoever sees %s is mailed of no others', async (_, held, wanted) => {
  const farm = Users.findOne(jana.userId)!.companyId!
  const address = `petr${Users.find().count()}@farma.cz`
  // The table of cases is built before beforeAll has any ids, so its roles carry names that are
  // exchanged here.
  const roles = held.map(role => role.replace(/Zetor|Liaz|Vlek/, name => ids[name]!))
  const petr = await server.person(address, { companyId: farm, roles: { [farm]: roles } })
  // everybody may choose this for himself
  const roleName = 'machines_inspection_notification.view'
  await petr.call('Orvana_Roles_SetRole', { userId: petr.userId, roleName, state: true })
  await sendInspectionInfo(new Date('2026-01-16T06:00'))
  // Left on, this would have later cases mail him too, and the last mail might be his.
  await petr.call('Orvana_Roles_SetRole', { userId: petr.userId, roleName, state: false })
  const last = readFileSync(join(folder, 'outbox', 'latest.txt'), 'utf8')
  // The latest mail may be somebody else's; it then counts as no mail, which gives the empty list.
  const told = last.includes(`To: ${address}\n`) ? last : ''
  expect(
    Object.keys(ids)
      .filter(name => told.includes(name))
      .sort(),
  ).toEqual(wanted)
})
