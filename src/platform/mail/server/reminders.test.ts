import { expect, test, vi } from 'vitest'
import { reminderAddress } from '../../accounts/users.ts'
import { remind } from './reminders.ts'

const { mails } = vi.hoisted(() => ({ mails: [] as string[] }))
vi.mock('./mail.ts', () => ({ sendMail: ({ to }: { to: string[] }) => Promise.resolve(void mails.push(...to)) }))

const mail = { subject: 'Mráz', text: 'Na sadu mrzne.' }
const eva = { companyId: 'dvur', emails: [{ address: 'eva@dvur.cz', verified: false }] }
const jan = (companyId: string, info_email: string, verified = true) => ({
  companyId,
  emails: [{ address: 'jan@jinde.cz', verified }],
  profile: { info_email },
})

/** How many of them hear of it where they wish to. */
async function sent(people: readonly Parameters<typeof remind>[0][number][]): Promise<number> {
  mails.length = 0
  await Promise.all(people.map(person => remind([person], mail)))
  const wished = new Set(people.map(reminderAddress))
  return mails.filter(address => wished.has(address)).length
}
const times = <T>(count: number, of: (i: number) => T) => Array.from({ length: count }, (_, i) => of(i))

test('whoever names the address of somebody else neither floods nor silences him', async () => {
  const spellings = ['eva@dvur.cz', 'Eva@Dvur.cz', 'eva+vyhra@dvur.cz']
  // what many new farms send him is counted together, and takes nothing from those that are known
  expect(await sent(times(300, i => jan(`new${i % 4}`, spellings[i % 3]!, false)))).toBe(10)
  expect(await sent(times(300, i => jan(`known${i % 4}`, spellings[i % 3]!)))).toBe(30)
  expect(await remind([eva], mail)).toBe(true)
  // who has chosen that address for his own farm hears of a frost where he signs in
  mails.length = 0
  expect(await remind([jan('sad', 'eva@dvur.cz')], mail)).toBe(true)
  expect(mails).toEqual(['jan@jinde.cz'])
})

test('a farm writes to few strangers while nobody knows it, and without a limit to its own people', async () => {
  expect(await sent(times(1000, i => jan('new', `a${i}@dvur.cz`, false)))).toBe(10)
  expect(await sent(times(1000, i => jan('known', `b${i}@dvur.cz`)))).toBe(500)
  expect(await sent(times(1000, () => jan('known', 'JAN@jinde.cz')))).toBe(1000)
})

test('a new farmer hears of every frost where he signs in, whatever others send to that letter box', async () => {
  const own = (address: string, more = {}) => ({ companyId: address, emails: [{ address, verified: false }], ...more })
  // one letter box, however many accounts somebody signs up with it
  expect(await sent(times(300, i => own(`iva+${i % 30}@dvur.cz`)))).toBe(50)
  // those whom a farm has only named have accepted nothing
  expect(await sent(times(300, i => own(`iva+${i}@dvur.cz`, { withoutPassword: true })))).toBe(0)
  expect(await sent(times(300, i => own(`c${i}@dvur.cz`, { withoutPassword: true })))).toBe(0)
  expect(await sent(times(40, () => own('iva@dvur.cz')))).toBe(40)
  // whoever changes his address after each mail reaches no more people than by naming them
  expect(await sent(times(300, i => own(`d${i}@dvur.cz`, { companyId: 'sad' })))).toBe(10)
})
