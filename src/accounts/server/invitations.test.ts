/*
 * Checks whose name an invitation carries and how many mails a caller may cause. While no mail
 * server is set, mails land as files in a temporary outbox, which the first test reads. The
 * setting and the counters are shared by the tests, so each one that sets smtpUrl empties it
 * again, and the callers differ from test to test.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { Context, within } from '../../platform/link/server/context.ts'
import { Users } from '../../platform/data.ts'
import { asUser, closeData, openPlatform, settings } from '../../platform/server.ts'
import { sendInvite } from '../data/invitations.ts'
import './invitations.ts'
import { countCorrection, countMail } from './mailer.ts'

const folder = mkdtempSync(join(tmpdir(), 'invitations-'))
beforeAll(() => {
  openPlatform()
  settings.dataDir = folder
})
afterAll(() => {
  closeData()
  rmSync(folder, { recursive: true })
})

test('an invitation names the account that sends it, whatever the call says', async () => {
  const jana = Users.insert({ createdAt: new Date(), emails: [{ address: 'jana@farma.cz', verified: true }] })
  const invitation = { senderName: 'Jana', senderEmail: 'ministr@vlada.cz', toEmail: 'soused@farma.cz' }
  // it lies on the server, which nobody is to take for sent
  expect(await asUser(jana, () => sendInvite.call(invitation))).toBe(false)
  const outbox = join(folder, 'outbox')
  const mail = readdirSync(outbox)
    .map(file => readFileSync(join(outbox, file), 'utf8'))
    .join()
  expect(mail).toContain('To: soused@farma.cz')
  expect(mail).toContain('Reply-To: jana@farma.cz')
  expect(mail).not.toContain('vlada.cz')

  // Outside asUser the call has no account behind it and is refused.
  await expect(sendInvite.call(invitation)).rejects.toMatchObject({ error: 601 })

  // nobody listens there
  settings.smtpUrl = 'smtp://127.0.0.1:1'
  const unsent = asUser(jana, () => sendInvite.call(invitation))
  // The refused connection reaches the caller as a reason he can read, while mailed logs the
  // cause.
  await expect(unsent).rejects.toMatchObject({ reason: 'accounts.people.notMailed' })
  settings.smtpUrl = ''
})

test('new farms together write little to one letter box, and keep no other from writing there', () => {
  settings.smtpUrl = 'smtp://127.0.0.1:1'
  const boss = Users.insert({ createdAt: new Date(), emails: [{ address: 'sef@farma.cz', verified: true }] })
  // Each caller gets an address of his own, so only the count of the letter box can stop him.
  // smtpUrl must be set for this, as without it everybody counts as proved.
  const write = (by: string, from: string) =>
    within(new Context(() => by, { address: from }), () => countMail('olga@jinde.cz'))
  // These twenty use up what unproved farms share for one letter box.
  for (let i = 0; i < 20; i++) write(`new ${i}`, `10.2.1.${i}`)
  // who isn't heard among them learns how to be
  expect(() => write('new', '10.2.2.1')).toThrow('accounts.people.notProved')
  // A proved address is counted under its own farm, so the full shared count does not hold the
  // boss back.
  write(boss, '10.2.3.1')
  settings.smtpUrl = ''
})

// Each row gives what its tries have in common and how many are free. Eva+0 to Eva+20 at one
// domain count as a single letter box, so the twenty-first try fails.
test.each([
  ['from one account', 100, () => ({ by: 'jana' })],
  ['from one address, whatever the accounts', 300, () => ({ from: '10.1.1.1' })],
  ['to one letter box', 20, (i: number) => ({ by: 'eva', to: `Eva+${i}@jinde.cz` })],
  ['by correcting one’s own address', 5, () => ({ by: 'ota' }), countCorrection],
  ['by correcting those of many accounts', 20, () => ({ to: 'ivo@jinde.cz' }), countCorrection],
])(
  'strangers are not flooded %s',
  (_, most, alike: (i: number) => Partial<Record<'by' | 'from' | 'to', string>>, count = countMail) => {
    // waits end with time, and a busy machine would see them end
    vi.useFakeTimers({ toFake: ['Date'] })
    const send = (i: number) => {
      // What a row does not fix differs with every try, so no other limit is met first. The row's
      // number in it keeps rows from using up each other's counts.
      const { by, from, to } = { by: `${most} ${i}`, from: `${most} ${i}`, to: `${most}-${i}@jinde.cz`, ...alike(i) }
      within(new Context(() => by, { address: from }), () => count(to))
    }
    // With 5 free, tries 0 to 4 pass and try 5 must throw.
    for (let i = 0; i < most; i++) send(i)
    expect(() => send(most)).toThrow('common.tooManyTries')
    vi.useRealTimers()
  },
)
