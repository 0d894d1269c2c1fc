/*
 * Signs in, signs up, resets and signs out against one running server, and checks who is let in,
 * who gets 403 for a wrong sign-in and who gets 429 for too many tries. The counters of tries live
 * as long as the server module, so the tests that fill them keep to mail and network addresses of
 * their own; reusing one would bring in tries already counted. The clock stands still until the
 * last test moves it on by months, so a test put after that one would start in that later time.
 */
import { readFile } from 'node:fs/promises'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { method, text } from '../../data.ts'
import { answer, changeLogin, makeToken, onSignUp, setPasswordMail, settings } from '../../server.ts'
import { Context, within } from '../../link/server/context.ts'
import { testServer } from '../../testing.ts'
import { passwordFits } from './passwords.ts'

const PASSWORD = 'jaro-na-poli'
const enter = method('Test_Enter', { args: [text()], may: 'signedIn', on: 'server' })
// The empty list still counts as given, so makeToken notes the caller's login in `through`, while
// no account is noted in `from`. Without the list, signing out could not find the way back.
answer(enter, userId => makeToken(userId, 'login', []).token)

const mails: string[] = []
setPasswordMail(to => void mails.push(to))

let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => {
  // waits end with time, and a busy machine would see them end
  vi.useFakeTimers({ toFake: ['Date'] })
  settings.behindProxy = true
  server = await testServer()
})
afterAll(async () => {
  settings.behindProxy = false
  await server.close()
  vi.useRealTimers()
})

/** Tries to sign in from this address; answers with the failure's code. */
async function tryFrom(address: string, email: string, password = 'spatne-heslo', device?: string): Promise<unknown> {
  const client = await server.connect({ 'x-forwarded-for': address })
  // A refusal becomes a value, so many tries can run under one Promise.all and be counted by their
  // codes.
  return client.signIn(email, password, device).then(
    () => 'in',
    (failure: { error: unknown }) => failure.error,
  )
}

test('of 300 guesses at once only the first few are looked at, and the owner gets in all the same', async () => {
  await server.person('owner@farm.cz')
  const guesses = await Promise.all(Array.from({ length: 300 }, () => tryFrom('10.1.1.1', 'owner@farm.cz')))
  // A try is counted before its password is compared, so tries running side by side can't all slip
  // in under the limit of five for this name and place.
  expect(guesses.filter(error => error === 403)).toHaveLength(5)
  expect(guesses.filter(error => error === 429)).toHaveLength(295)
  // The right password is refused too, because the count comes first.
  expect(await tryFrom('10.1.1.1', 'owner@farm.cz', PASSWORD)).toBe(429)
  expect(await tryFrom('10.2.2.2', 'owner@farm.cz', PASSWORD)).toBe('in')
})

test('guesses from everywhere slow each other down, but not the places where the owner has signed in', async () => {
  await server.person('known@farm.cz')
  // Makes this place a known one. The try is also taken back from the account's count, which
  // leaves all 50 free for the guesses that follow.
  expect(await tryFrom('10.3.3.3', 'known@farm.cz', PASSWORD)).toBe('in')
  const guesses = await Promise.all(Array.from({ length: 50 }, (_, i) => tryFrom(`10.4.0.${i}`, 'known@farm.cz')))
  expect(new Set(guesses)).toEqual(new Set([403]))
  expect(await tryFrom('10.4.1.1', 'known@farm.cz')).toBe(429)
  expect(await tryFrom('10.3.3.3', 'known@farm.cz', PASSWORD)).toBe('in')
})

test('where somebody has chosen his password he gets in as well, and who had his address before him does not', async () => {
  const email = 'chosen@farm.cz'
  const from = (address: string) => server.connect({ 'x-forwarded-for': address })
  const enter = (address: string, device?: string) => tryFrom(address, email, PASSWORD, device)
  const signUp = { email, password: PASSWORD, device: 'phone' }
  const { id } = await (await from('10.11.1.1')).call<{ id: string }>('createUser', signUp)
  await Promise.all(Array.from({ length: 50 }, (_, i) => tryFrom(`10.12.0.${i}`, email)))
  // The account's 50 free tries are used up, so only a known place or a known device passes: the
  // first by its address, the second by its device, the third by neither.
  expect([await enter('10.11.1.1'), await enter('10.11.5.5', 'phone'), await enter('10.11.2.2')]).toEqual([
    'in',
    'in',
    429,
  ])

  const reset = async (address: string, device: string) =>
    (await from(address)).call('resetPassword', makeToken(id, 'password').token, PASSWORD, false, device)
  // The sign-up proved no address, so this first reset drops the remembered places and devices
  // before it adds its own.
  await reset('10.11.2.2', 'tablet')
  expect([await enter('10.11.2.2'), await enter('10.11.1.1'), await enter('10.11.6.6', 'phone')]).toEqual([
    'in',
    429,
    429,
  ])
  // the address is proved to be his by now
  await reset('10.11.3.3', 'laptop')
  expect([await enter('10.11.3.3'), await enter('10.11.2.2'), await enter('10.11.6.6', 'tablet')]).toEqual([
    'in',
    'in',
    'in',
  ])
})

test('somebody in the same house does not keep the owner from his own device, which is no way to guess either', async () => {
  await server.person('house@farm.cz')
  const guess = (device: string) => tryFrom('10.8.8.8', 'house@farm.cz', 'spatne-heslo', device)
  const enter = (device: string) => tryFrom('10.8.8.8', 'house@farm.cz', PASSWORD, device)
  expect(await enter('phone')).toBe('in')
  for (let i = 0; i < 8; i++) await guess(`invented ${i}`)
  // An invented device counts by place and name, where the eight guesses have used up the five
  // free tries. The phone counts by its own secret, and its success clears that count, so the
  // guesses below start from zero.
  expect([await enter('invented'), await enter('phone')]).toEqual([429, 'in'])
  const guesses = []
  for (let i = 0; i < 6; i++) guesses.push(await guess('phone'))
  expect(guesses).toEqual([403, 403, 403, 403, 403, 429])
})

test('a sign-in that is refused after all makes nobody’s device a known one', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  let step = (_: string): void => {
    throw new Error('The first steps are still to be taken')
  }
  // The hook stays registered for the later tests and looks `step` up at each call, so the test
  // can exchange what it does.
  onSignUp(id => step(id))
  // The failing step leaves the account unfinished, so the steps are taken again at the next
  // sign-in, between the password check and the check that the login is still the same.
  const { userId } = await server.person('late@farm.cz')
  // the address goes to another while he signs in
  step = id => changeLogin(id, 'other@farm.cz')
  expect(await tryFrom('10.9.9.9', 'late@farm.cz', PASSWORD, 'phone')).toBe(403)
  step = () => {}
  changeLogin(userId!, 'late@farm.cz')
  await Promise.all(Array.from({ length: 50 }, (_, i) => tryFrom(`10.9.0.${i}`, 'late@farm.cz')))
  // Had the refused sign-in remembered the place or the phone, this one would skip the account's
  // full count and get in.
  expect(await tryFrom('10.9.9.9', 'late@farm.cz', PASSWORD, 'phone')).toBe(429)
})

test('who guesses at many names from one address is slowed down, and the owner who signs in from there is not', async () => {
  await server.person('neighbour@farm.cz')
  await server.person('guest@farm.cz')
  expect(await tryFrom('10.7.7.7', 'neighbour@farm.cz', PASSWORD)).toBe('in')
  const guesses = await Promise.all(Array.from({ length: 45 }, (_, i) => tryFrom('10.7.7.7', `invented${i}@farm.cz`)))
  // Each name is new, so only the count of the place fills up: 30 of the 45 are compared. The
  // neighbour's known place skips that count, the guest's doesn't.
  expect(guesses.filter(error => error === 403)).toHaveLength(30)
  expect(await tryFrom('10.7.7.7', 'neighbour@farm.cz', PASSWORD)).toBe('in')
  expect(await tryFrom('10.7.7.7', 'guest@farm.cz', PASSWORD)).toBe(429)
})

test('however many sign in at once, files are read meanwhile', async () => {
  let signedIn = 0
  const signIn = async (_: unknown, i: number) => {
    await within(new Context(() => undefined, { address: `10.10.0.${i}` }), () => passwordFits(PASSWORD, undefined))
    signedIn++
  }
  const all = Promise.all(Array.from({ length: 30 }, signIn))
  await readFile(import.meta.filename)
  // If the password checks held up file access, the read would end only after most of the thirty.
  expect(signedIn).toBeLessThan(10)
  await all
})

test('a household can not guess from each of its addresses anew', async () => {
  const guesses = []
  for (let i = 0; i < 6; i++) guesses.push(await tryFrom(`2001:db8:0:${i}::1`, 'nobody@farm.cz'))
  expect(guesses).toEqual([403, 403, 403, 403, 403, 429])
  // The groups are hexadecimal: 100 differs from 0 to 5 within the first 56 bits, so it counts as
  // another place.
  expect(await tryFrom('2001:db8:0:100::1', 'nobody@farm.cz')).toBe(403)
})

test('nobody fills a mailbox or the store with accounts', async () => {
  await server.person('mails@farm.cz')
  // Each request has another address, so that the mailbox's limit is met and not that of a place.
  const ask = async (email: string, i: number) =>
    (await server.connect({ 'x-forwarded-for': `10.5.0.${i}` })).call('forgotPassword', { email })
  // an unknown account answers alike
  for (const email of ['mails@farm.cz', 'unknown@farm.cz']) {
    for (let i = 0; i < 5; i++) await ask(email, i)
    await expect(ask(email, 6)).rejects.toMatchObject({ error: 429 })
  }
  // The mails leave a moment after the answer, hence the polling. Exactly five also shows that the
  // unknown address got none.
  await expect.poll(() => mails).toEqual(Array(5).fill('mails@farm.cz'))

  const visitor = await server.connect({ 'x-forwarded-for': '10.6.6.6' })
  const signUps = await Promise.allSettled(
    Array.from({ length: 40 }, async (_, i) =>
      visitor.call('createUser', { email: `new${i}@farm.cz`, password: PASSWORD }),
    ),
  )
  expect(signUps.filter(({ status }) => status === 'fulfilled')).toHaveLength(30)
})

test('signing out ends the logins that led to this one, and no other device', async () => {
  const admin = await server.person('admin@farm.cz')
  const phone = await server.connect()
  await phone.signIn('admin@farm.cz', PASSWORD)
  const worker = await server.person('worker@farm.cz')
  const resume = async (token: unknown) => (await server.connect()).call('login', { resume: token })

  const page = await server.connect()
  await page.call('login', { resume: await admin.call('Test_Enter', worker.userId) })
  // This token carries the whole way, the worker login that the page came in by and the admin's
  // first one, so signing out removes all three. The phone's and the worker's own logins aren't on
  // it.
  const back = await page.call('Test_Enter', admin.userId)
  await page.call('login', { resume: back })
  await page.call('logout')
  for (const token of [admin.token, back]) await expect(resume(token)).rejects.toMatchObject({ error: 403 })
  for (const { token } of [phone, worker]) await expect(resume(token)).resolves.toBeTruthy()
})

test('a device that is used stays signed in, and one that lies about for a season does not', async () => {
  const { token } = await server.person('daily@farm.cz')
  const daysLater = async (days: number) => {
    vi.setSystemTime(Date.now() + days * 86_400_000)
    return (await server.connect()).call('login', { resume: token })
  }
  // A login lasts 90 days from its last prolonging. Day 60 moves the end to day 150, so day 120
  // still passes and moves it to day 210; 91 days later it is day 211, one too many.
  for (const days of [60, 60]) await expect(daysLater(days)).resolves.toMatchObject({ token })
  await expect(daysLater(91)).rejects.toMatchObject({ error: 403 })
})
