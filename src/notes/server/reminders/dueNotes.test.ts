import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import '../../../accounts/server/index.ts'
import { Users } from '../../../accounts/data/users.ts'
import { asUser, settings } from '../../../platform/server.ts'
import { testServer } from '../../../platform/testing.ts'
import { Notes } from '../../data/notes.ts'
import { mailDueNotes } from './dueNotes.ts'

const server = await testServer()
afterAll(() => server.close())

const outbox = join(settings.dataDir, 'outbox')
const mails = () => (existsSync(outbox) ? readdirSync(outbox) : [])
const older = new Set(mails())
const mailsTo = (address: string) =>
  mails()
    .filter(name => !older.has(name))
    .map(name => readFileSync(join(outbox, name), 'utf8'))
    .filter(mail => mail.includes(`To: ${address}`))

test('who has asked for it is told once a day of his own notes that are due', async () => {
  const jana = await server.person('jana@terminy.cz')
  const companyId = Users.findOne(jana.userId)!.companyId!
  const tom = await server.person('tom@terminy.cz', { companyId, roles: { [companyId]: ['notes.view'] } })
  for (const { userId } of [jana, tom])
    Users.update(userId, {
      $set: { 'profile.settings': { notifyBeforeNoteDueDate: 2, notifyAfterNoteDueDate: 1 } },
    })
  const at = (day: number, hour = 9) => new Date(2026, 5, day, hour)
  asUser(jana.userId, () => {
    const add = (title: string, day: number, more: object = {}) =>
      Notes.direct.insert({ title, dueDate: at(day), ...more })
    for (const note of [
      () => add('Pojistka', 12),
      () => add('Revize', 9),
      () => add('Zaplaceno', 12, { completed: true }),
      () => add('Pozdeji', 20),
      () => add('Tomova', 12, { members: [tom.userId] }),
    ])
      note()
  })
  await mailDueNotes(at(10, 5))
  expect(mailsTo('jana@terminy.cz')).toEqual([])
  await mailDueNotes(at(10, 7))
  await mailDueNotes(at(10, 8))
  const [mail, ...others] = mailsTo('jana@terminy.cz')
  expect(others).toEqual([])
  expect(['Pojistka', 'Revize', 'Zaplaceno', 'Pozdeji', 'Tomova'].filter(title => mail!.includes(title))).toEqual([
    'Pojistka',
    'Revize',
  ])
  expect(mailsTo('tom@terminy.cz')[0]).toContain('Tomova')
})
