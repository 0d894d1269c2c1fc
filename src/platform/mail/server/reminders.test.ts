import { expect, test, vi } from 'vitest'
import { remind } from './reminders.ts'

vi.mock('./mail.ts', () => ({ sendMail: () => Promise.resolve() }))

const mail = { subject: 'Mráz', text: 'Na sadu mrzne.' }
const eva = { companyId: 'dvur', emails: [{ address: 'eva@dvur.cz', verified: false }] }
const stranger = (info_email: string) => ({
  companyId: 'jinde',
  emails: [{ address: 'jan@jinde.cz', verified: true }],
  profile: { info_email },
})

async function sent(addresses: readonly string[]): Promise<number> {
  const answers = await Promise.all(addresses.map(address => remind([stranger(address)], mail)))
  return answers.filter(Boolean).length
}

test('whoever names the address of somebody else neither floods nor silences him', async () => {
  const spellings = Array.from({ length: 300 }, (_, i) => (i % 2 ? 'eva@dvur.cz' : 'Eva@Dvur.cz'))
  expect(await sent(spellings)).toBe(200)
  expect(await sent(Array.from({ length: 1000 }, (_, i) => `eva+${i}@dvur.cz`))).toBe(300)
  expect(await remind([eva], mail)).toBe(true)
  // what is his own by proof has no limit
  expect(await sent(['JAN@jinde.cz'])).toBe(1)
})
