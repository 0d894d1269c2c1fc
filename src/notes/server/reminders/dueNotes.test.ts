/*
 * Runs mailDueNotes with chosen times against a test server and reads the mails back from the
 * outbox folder. The first test follows one company over four days in June, and each step builds
 * on what the earlier runs have sent and remembered. The second checks how many notes fit in one
 * mail and that none is lost over it. People are told apart by their addresses, as all the mails
 * lie in one folder.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import '../../../accounts/server/index.ts'
import { Users } from '../../../accounts/data/users.ts'
import { asUser, settings } from '../../../platform/server.ts'
import { testServer } from '../../../platform/testing.ts'
import { NoteLists } from '../../data/noteLists.ts'
import { Notes } from '../../data/notes.ts'
import { mailDueNotes } from './dueNotes.ts'

// other tests count the mails in the common folder
settings.dataDir = mkdtempSync(join(tmpdir(), 'orvana-'))
const server = await testServer()
afterAll(async () => {
  await server.close()
  rmSync(settings.dataDir, { recursive: true })
})

/**
 * The path is put together once, so the data folder has to be replaced before this.
 */
const outbox = join(settings.dataDir, 'outbox')
const mails = () => (existsSync(outbox) ? readdirSync(outbox).filter(name => name.endsWith('.eml')) : [])
const mailsTo = (address: string) =>
  mails()
    .map(name => readFileSync(join(outbox, name), 'utf8'))
    .filter(mail => mail.includes(`To: ${address}`))

test('who has asked for it is told once a day of his own notes that are due', async () => {
  const jana = await server.person('jana@terminy.cz')
  const companyId = Users.findOne(jana.userId)!.companyId!
  const tom = await server.person('tom@terminy.cz', { companyId, roles: { [companyId]: ['notes.view'] } })
  // He hasn't asked for mails and has no right to view notes, which matters below, where a note is
  // his to look after.
  const idle = await server.person('pepa@terminy.cz', { companyId, roles: { [companyId]: ['companyUser'] } })
  for (const { userId } of [jana, tom])
    Users.update(userId, {
      $set: { 'profile.settings': { notifyBeforeNoteDueDate: 2, notifyAfterNoteDueDate: 1 } },
    })
  // Months count from zero, so 5 is June.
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
  // At five it is too early for mails, and the run must not use up the day either: the one at
  // seven still sends.
  await mailDueNotes(at(10, 5))
  expect(mailsTo('jana@terminy.cz')).toEqual([])
  await mailDueNotes(at(10, 7))
  await mailDueNotes(at(10, 8))
  // The run at eight finds the day already noted and sends nothing, so there is one mail. On 10
  // June, two days ahead reach the 12th, and one day after covers the 9th; the 20th is too far
  // off.
  const [mail, ...others] = mailsTo('jana@terminy.cz')
  expect(others).toEqual([])
  expect(['Pojistka', 'Revize', 'Zaplaceno', 'Pozdeji', 'Tomova'].filter(title => mail!.includes(title))).toEqual([
    'Pojistka',
    'Revize',
  ])
  expect(mailsTo('tom@terminy.cz')[0]).toContain('Tomova')

  // what was written late, put off, or is looked after by somebody who may no longer read it; a list that was put away
  const away = asUser(jana.userId, () => {
    const list = NoteLists.insert({ title: 'Hotovo', archived: at(1) })
    const late = { dueDate: at(11, 15) }
    Notes.direct.insert({ title: 'Narychlo', ...late })
    Notes.direct.insert({ title: 'Brigádníkova', members: [idle.userId!], ...late })
    return Notes.direct.insert({ title: 'Odložená', note_list_id: list, ...late })
  })
  // The new date makes a new mark, "before" with the 13th in place of the 12th, so the note is
  // told again. Revize keeps its mark and stays out.
  Notes.update({ title: 'Pojistka' }, { $set: { dueDate: at(13) } })
  await mailDueNotes(at(11, 7))
  const second = mailsTo('jana@terminy.cz').find(each => each.includes('Narychlo'))!
  // The last two are looked for by their parts without accents. The note in the archived list is
  // missing, and the one whose member may not read it falls to its author.
  expect(['Pojistka', 'Revize', 'Odlo', 'kova'].filter(title => second.includes(title))).toEqual(['Pojistka', 'kova'])
  expect(Notes.findOne(away)).toBeTruthy()
  // a day after it was due it is told once more
  for (const day of [12, 13]) await mailDueNotes(at(day, 7))
  // The third mail is that of the 12th, for what was due on the 11th. On the 13th all that is in
  // reach has been told, so none goes.
  expect(mailsTo('jana@terminy.cz')).toHaveLength(3)
})

test.each([
  [0, [0, 210]],
  [1, [200, 10]],
])('of 210 notes for one day each is told by then, %d days before at the earliest', async (before, told) => {
  const address = `mnoho${before}@terminy.cz`
  const { userId } = await server.person(address)
  Users.update(userId, { $set: { 'profile.settings': { notifyBeforeNoteDueDate: before } } })
  const dueDate = new Date(2026, 7, 20, 9)
  asUser(userId, () => {
    for (let i = 0; i < 210; i++) Notes.direct.insert({ title: `Faktura ${i}`, dueDate })
  })
  const found: number[] = []
  for (const day of [19, 20, 21]) {
    const earlier = mailsTo(address)
    await mailDueNotes(new Date(2026, 7, day, 7))
    const mails = mailsTo(address).filter(mail => !earlier.includes(mail))
    // No match gives null, which makes an empty set, so a day without mail counts as 0. The set
    // counts a title once even if it stands in the mail twice.
    found.push(new Set(mails.join().match(/Faktura \d+\r?\n/g)).size)
  }
  // With 0 days before, all 210 go on the 20th, past the limit of 200, as they are due that very
  // day. With 1, the 19th takes 200 and the 20th the other 10. The last day has nothing left to
  // tell.
  expect(found).toEqual([...told, 0])
})
