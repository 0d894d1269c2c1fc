import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { Users } from '../../platform/data.ts'
import { asUser, closeData, openPlatform, settings } from '../../platform/server.ts'
import { sendInvite } from '../data/invitations.ts'
import './invitations.ts'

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

  await expect(sendInvite.call(invitation)).rejects.toMatchObject({ error: 601 })

  // nobody listens there
  settings.smtpUrl = 'smtp://127.0.0.1:1'
  const unsent = asUser(jana, () => sendInvite.call(invitation))
  await expect(unsent).rejects.toMatchObject({ reason: 'accounts.people.notMailed' })
})
