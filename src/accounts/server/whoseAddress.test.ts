/*
 * Plays through who gets into which account when farms, founders and strangers claim the same
 * e-mail address. The tests call the server as visitors or signed-in people, catch the mails in a
 * list instead of sending them, cut the link out of the text and follow it. One server runs for
 * the whole file, so the tests keep apart by using addresses of their own. The helpers build on
 * each other: a colleague, for example, is invited, asks for a link, sets a password with it and
 * signs in.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { addTexts, Users } from '../../platform/data.ts'
import { hasLogin, settings } from '../../platform/server.ts'
import { type Client, testServer } from '../../platform/testing.ts'
import texts from '../texts/cs.json' with { type: 'json' }
import { isFounder } from '../data/companies.ts'
import './index.ts'

interface Mail {
  to: string
  subject: string
  text: string
}
/**
 * vi.mock is lifted above the imports, so the list that its factory uses has to be created by
 * vi.hoisted, before ordinary constants exist.
 */
const { mails } = vi.hoisted(() => ({ mails: [] as Mail[] }))
vi.mock('../../platform/mail/server/mail.ts', async original => ({
  ...(await original<object>()),
  // The rest of the module stays real. With void the promise gives undefined instead of the new
  // length of the list.
  sendMail: (mail: Mail) => Promise.resolve(void mails.push(mail)),
}))

const PASSWORD = 'jaro-na-poli'
let server: Awaited<ReturnType<typeof testServer>>
beforeAll(async () => {
  addTexts('cs', texts)
  settings.smtpUrl = 'smtp://127.0.0.1:1'
  settings.behindProxy = true
  server = await testServer()
})
afterAll(() => {
  settings.smtpUrl = ''
  settings.behindProxy = false
  return server.close()
})

let places = 0
/**
 * The counter gives each visitor another network address, so that what is counted per place does
 * not add up from one visitor to the next.
 */
const visitor = () => server.connect({ 'x-forwarded-for': `10.1.1.${places++}` })
/**
 * Waits for the mail, which may arrive after the call that caused it has returned. The link is
 * what follows the first path of two hyphenated words at the end of a line: /nastavit-heslo/abc
 * gives abc. With several links in a mail, this is the first.
 */
const mailTo = async (address: string, subject: RegExp) => {
  await expect.poll(() => mails.findLast(({ to }) => to === address)?.subject).toMatch(subject)
  const { text } = mails.findLast(({ to }) => to === address)!
  return { text, offersFarm: text.includes('Založit vlastní farmu'), link: /\/[a-z]+-[a-z]+\/(\S+)$/m.exec(text)![1]! }
}
const forgotten = async (email: string, subject = /./) => {
  // Older mails go first, or one of them could be taken for the answer to this request.
  mails.length = 0
  await (await visitor()).call('forgotPassword', { email })
  return mailTo(email, subject)
}
/**
 * A refusal comes back as its reason, so a caller compares one value: an object with the new id,
 * or a text such as common.emailTaken.
 */
const signUp = async (email: string, link?: string) =>
  (await visitor())
    .call<{ id: string }>('createUser', { email, password: PASSWORD, ...(link && { link }) })
    .catch((failure: { reason: string }) => failure.reason)
const read = async (link: string) => (await visitor()).call('Orvana_User_ReadPasswordLink', link)
/**
 * The visitor is new and not signed in, so the link alone has to open the account.
 */
const setPassword = async (link: string) => (await visitor()).call<{ id: string }>('resetPassword', link, PASSWORD)

/**
 * Without sendsMail the account is made and nobody is told; a test then gets the link by asking
 * for a forgotten password. The id of the account is returned.
 */
const invite = async (by: Client, address: string, sendsMail = false, roles: string[] = []) => {
  const person = { emails: [{ address }], profile: { name: 'Karel' } }
  return (await by.call<{ userId: string }>('Orvana_Users_Invite', { person, roles, sendsMail })).userId
}
const readdress = (by: Client, _id: string, address: string) =>
  by.call('Orvana_Users_CreateOrUpdateUserInCompany', { _id, emails: [{ address }], password: PASSWORD })
/** Somebody who has proved his address, and may change it. */
const colleague = async (by: Client, address: string) => {
  const _id = await invite(by, address, false, ['machines.edit'])
  // The invitation alone leaves the address unproved. Following the mailed link proves it and sets
  // the password.
  await setPassword((await forgotten(address)).link)
  const client = await visitor()
  await client.signIn(address, PASSWORD)
  return { _id, client }
}

/** How an address comes to an account of the stranger's farm, and what whoever reads its mail is told and may do then. */
test.each<[string, (stranger: Client, address: string) => Promise<string>, RegExp, 'founds his own farm' | 'gets in']>([
  ['a stranger has invited it', invite, /^Pozvánka do Orvany/, 'founds his own farm'],
  [
    'a colleague of the stranger’s has taken it, who has a password',
    async (stranger, address) => {
      // In a case numbered 3 he proves a-karel3 and then takes karel3, which nobody has proved.
      // The account has a password, yet no right to the new address.
      const { _id, client } = await colleague(stranger, `a-${address}`)
      await readdress(client, _id, address)
      return _id
    },
    /^Nové heslo/,
    'founds his own farm',
  ],
  [
    'the stranger has given it to a colleague who has been in',
    async (stranger, address) => {
      const { _id } = await colleague(stranger, `b-${address}`)
      await readdress(stranger, _id, address)
      // The notice of the change has to be in before forgotten empties the list; if it came later,
      // it could be mistaken for the mail with the link.
      await mailTo(address, /teď přihlašujete/)
      return _id
    },
    /^Nové heslo/,
    'founds his own farm',
  ],
  [
    'a colleague has proved it',
    async (boss, address) => (await colleague(boss, address))._id,
    /^Nové heslo/,
    'gets in',
  ],
  [
    'a farm was founded with it, perhaps by himself today',
    async (_, address) => (await server.person(address)).userId!,
    /^Nové heslo/,
    'gets in',
  ],
  [
    'the founder of a farm has changed his own to it',
    async (founder, address) => {
      // The same step as a colleague's above, but the account is the founder's own, and so the
      // outcome is the opposite.
      await readdress(founder, founder.userId!, address)
      return founder.userId!
    },
    /^Nové heslo/,
    'gets in',
  ],
])('an address belongs to whoever proves it: %s', async (_, give, subject, outcome) => {
  // Read before this case connects any visitor. Each connection raises the counter, so the next
  // case gets other names.
  const place = places
  const address = `karel${place}@sedlak.cz`
  const founder = await server.person(`founder${place}@farma.cz`)
  const named = await give(founder, address)

  // Without a link the address counts as taken in every case, also where its reader may found a
  // farm afterwards.
  expect(await signUp(address)).toBe('common.emailTaken')
  const { text, link, offersFarm } = await forgotten(address, subject)
  expect(offersFarm).toBe(outcome === 'founds his own farm')
  // The link from the mail is the proof. It opens the sign-up only where nobody with a right to
  // the address holds it.
  const own = await signUp(address, link)
  if (outcome === 'gets in') {
    expect(own).toBe('common.emailTaken')
    // The refused sign-up has not used up the link, which still leads into the account that has
    // the address.
    expect(await setPassword(link)).toMatchObject({ id: named })
    return
  }
  // From here on he founds his own farm. The mail has told him whose farm had named him.
  expect(text).toContain(`founder${place}@farma.cz`)
  const { id } = own as { id: string }
  expect(isFounder(Users.findOne(id)!)).toBe(true)
  // The link came by mail to this address, so the new account begins with it proved.
  expect(Users.findOne(id)!.emails).toEqual([{ address, verified: true }])

  // the other farm keeps its colleague with his work, and gives him an address of his own
  await expect(founder.call('Orvana_User_SendPasswordResetEmail', named)).rejects.toMatchObject({
    reason: 'accounts.people.emailTaken',
  })
  // Once the colleague has another address, a link sent there opens the same account as before, so
  // nothing of his is lost.
  await readdress(founder, named, `c-${address}`)
  expect(await setPassword((await forgotten(`c-${address}`)).link)).toMatchObject({ id: named })
  // The contested address goes on signing in to the farm that he has founded.
  await (await visitor()).signIn(address, PASSWORD)
})

test('a farm invites its worker whoever else has named him, and he comes to where he chooses', async () => {
  const [stranger, boss] = [await server.person('cizi@jinde.cz'), await server.person('sef@farma.cz')]
  const there = await invite(stranger, 'petr@seznam.cz')
  // Only this invitation sends a mail, so the link below is certainly the boss's.
  const here = await invite(boss, 'petr@seznam.cz', true)
  const { link } = await mailTo('petr@seznam.cz', /zve do Orvany/)
  // another invitation of the stranger's ends none of the farm's
  await stranger.call('Orvana_Users_DeleteUserInCompany', { _id: there })
  await invite(stranger, 'petr@seznam.cz')
  // The farm has him already. The reason names the colleague who holds the address, and Karel is
  // the name that invite gives to everyone.
  await expect(invite(boss, 'petr@seznam.cz')).rejects.toMatchObject({ reason: /Karel/ })
  expect(await setPassword(link)).toMatchObject({ id: here })
  await (await visitor()).signIn('petr@seznam.cz', PASSWORD)
  const third = await server.person('treti@jinde.cz')
  // He has proved the address by following the link, and from then on no further farm can name
  // him.
  await expect(invite(third, 'petr@seznam.cz')).rejects.toMatchObject({ reason: 'accounts.people.emailTaken' })
})

/** Who has his address before a stranger’s farm does, and how that comes to it all the same. */
test.each<[string, (boss: Client, stranger: Client, address: string) => Promise<string>]>([
  [
    'the stranger invites him later',
    async (boss, stranger, address) => {
      const named = await invite(boss, address)
      await invite(stranger, address)
      return named
    },
  ],
  [
    'his boss has put his address right, and the stranger invites him then',
    async (boss, stranger, address) => {
      const { _id } = await colleague(boss, `a-${address}`)
      // The boss's colleague gets the address after he has proved another one, but still before
      // the stranger names it.
      await readdress(boss, _id, address)
      await invite(stranger, address)
      return _id
    },
  ],
  [
    'the stranger gives it to an older colleague, who has been in',
    async (boss, stranger, address) => {
      const { _id } = await colleague(stranger, `b-${address}`)
      // The stranger's colleague is the older account, but the boss is the first to name this
      // address. The time of naming decides, not the age of the account.
      const named = await invite(boss, address)
      await readdress(stranger, _id, address)
      return named
    },
  ],
  [
    'the stranger has had it before, and takes it back',
    async (boss, stranger, address) => {
      const _id = await invite(stranger, address)
      await readdress(stranger, _id, `c-${address}`)
      const named = await invite(boss, address)
      // Capitals make no other address of it. The stranger gave it up in between, so his earlier
      // claim no longer counts.
      await readdress(stranger, _id, address.toUpperCase())
      return named
    },
  ],
  [
    'the stranger takes back a former colleague with it',
    async (boss, stranger, address) => {
      const _id = await invite(stranger, address)
      await stranger.call('Orvana_Users_DeleteUserInCompany', { _id })
      const named = await invite(boss, address)
      // Inviting a former colleague brings back the same account under its old id. That it is
      // older than the boss's wins the stranger nothing.
      expect(await invite(stranger, address)).toBe(_id)
      return named
    },
  ],
])('the first way in for a forgotten password is that of who has named somebody first: %s', async (_, name) => {
  const address = `olga${places}@seznam.cz`
  const named = await name(await server.person(`b${address}`), await server.person(`s${address}`), address)
  // If the mail offers several ways in, mailTo takes the first, which has to be the one of the
  // farm that named him first.
  expect(await setPassword((await forgotten(address)).link)).toMatchObject({ id: named })
})

test('whoever has founded a farm finds the way back into it first, however many others have named him', async () => {
  const strangers = await Promise.all(Array.from({ length: 10 }, (_, i) => server.person(`cizi${i}@jinde.cz`)))
  const own = await signUp('karel@seznam.cz')
  // Ten invitations, one after another, all later than his own sign-up.
  for (const stranger of strangers) await invite(stranger, 'karel@seznam.cz')
  const { text } = await forgotten('karel@seznam.cz', /^Pozvánky do Orvany/)
  // exec returns the first link of the mail, so this checks the order in which the farms are
  // listed, too.
  const [, link] = /\/nastavit-heslo\/(\S+)/.exec(text)!
  expect(await setPassword(link!)).toMatchObject({ id: (own as { id: string }).id })
})

test('whoever was named by several farms reads which, and gets a way into each', async () => {
  const [stranger, boss] = [await server.person('prvni@jinde.cz'), await server.person('druhy@farma.cz')]
  const there = await invite(stranger, 'jan@seznam.cz')
  const here = await invite(boss, 'jan@seznam.cz', true)
  const { link: invitation } = await mailTo('jan@seznam.cz', /zve do Orvany/)
  const { text } = await forgotten('jan@seznam.cz', /^Pozvánky do Orvany/)
  // The pattern also fixes the order, the stranger's farm before the boss's, and the remark that
  // the stranger's address is unproved. Each group takes the link on the line below its founder.
  const [, first, second] = /prvni@jinde\.cz, neověřená adresa\n\S+\/(\S+)\n\ndruhy@farma\.cz, .*\n\S+\/(\S+)\n/.exec(
    text,
  )!
  const farm = { name: 'Farma druhy', founder: 'druhy@farma.cz', isUnproved: true }
  // The reader learns which farm has sent this link, and that some other has named him, but not
  // which one.
  expect(await read(invitation)).toEqual({
    email: 'jan@seznam.cz',
    farm,
    isNamedElsewhere: true,
    isFoundedElsewhere: false,
  })
  expect(await read(first!)).toMatchObject({ farm: { founder: 'prvni@jinde.cz' } })
  // a link may be passed on, and opens no other farm than that which has sent it
  expect(await setPassword(second!)).toMatchObject({ id: here })
  // Choosing one farm ends the other links: the earlier invitation to the same account reads as
  // undefined, and the stranger's is refused.
  expect(await read(invitation)).toBeUndefined()
  await expect(setPassword(first!)).rejects.toMatchObject({ error: 403 })
  // The stranger's account has been given no password by any of this.
  expect(hasLogin(there)).toBe(false)
})

test('a boss’s invitation still holds once a stranger’s was followed, and nobody else takes him away by one', async () => {
  const [stranger, boss] = [await server.person('lakadlo@jinde.cz'), await server.person('sefova@farma.cz')]
  const invited = async (by: Client) => {
    const id = await invite(by, 'vit@seznam.cz', true)
    return { id, link: (await mailTo('vit@seznam.cz', /zve do Orvany/)).link }
  }
  // The stranger's invitation goes out first, and its link is also the first to be followed.
  const [there, here] = [await invited(stranger), await invited(boss)]
  expect(await setPassword(there.link)).toMatchObject({ id: there.id })
  // The boss's link still opens, and says that the address now signs in to another farm.
  expect(await read(here.link)).toMatchObject({ farm: { founder: 'sefova@farma.cz' }, signsInTo: 'otherFarm' })
  // The last argument says that he agrees to leave the farm where he signs in now.
  const move = async (password: string, leaves?: boolean) =>
    (await visitor()).call('resetPassword', here.link, password, leaves)
  // The right password is not enough without his consent, nor is consent without the password that
  // he uses now. Only both together move him.
  await expect(move(PASSWORD)).rejects.toMatchObject({ reason: 'common.emailTaken' })
  await expect(move('jaro-na-louce', true)).rejects.toMatchObject({ reason: 'common.wrongPassword' })
  expect(await move(PASSWORD, true)).toMatchObject({ id: here.id })
  const client = await visitor()
  await client.signIn('vit@seznam.cz', PASSWORD)
  expect(client.userId).toBe(here.id)
  // The stranger keeps the account, but its address is unproved again and its password gone.
  expect(Users.findOne(there.id)).toMatchObject({ emails: [{ verified: false }], withoutPassword: true })
  // Nor can the stranger send him a new link to win him back.
  await expect(stranger.call('Orvana_User_SendEnrollmentEmail', there.id)).rejects.toMatchObject({ error: 403 })
})

test('whoever has founded a farm by mistake comes to his boss’s once he has changed his address there', async () => {
  const boss = await server.person('spravny@farma.cz')
  const named = await invite(boss, 'ota@seznam.cz', true)
  const { link } = await mailTo('ota@seznam.cz', /zve do Orvany/)
  // He uses the boss's invitation to found a farm instead of joining, and the link outlives that.
  await signUp('ota@seznam.cz', link)
  expect(await read(link)).toMatchObject({ signsInTo: 'ownFarm' })
  // he would lose it
  await expect((await visitor()).call('resetPassword', link, PASSWORD, true)).rejects.toMatchObject({ error: 403 })
  const founder = await visitor()
  await founder.signIn('ota@seznam.cz', PASSWORD)
  // This frees the address without touching his farm. The invitation from before then works, with
  // no consent to leave anything.
  await readdress(founder, founder.userId!, 'ota.maly@seznam.cz')
  expect(await setPassword(link)).toMatchObject({ id: named })
})

/** Where somebody signs in with his only address when his boss invites him, and how he frees it. */
test.each<[string, (address: string) => Promise<() => Promise<unknown>>]>([
  [
    'has followed the invitation of another farm, which lets him go',
    async address => {
      const other = await server.person(`o${address}`)
      const { _id } = await colleague(other, address)
      // Returned and not run at once, so that the test can see the refusal before the address is
      // free.
      return () => other.call('Orvana_Users_DeleteUserInCompany', { _id })
    },
  ],
  [
    'has founded a farm by mistake, and changes his address there',
    async address => {
      await server.person(address)
      // Signing up proves nothing yet. Following this link does, and only then is the boss
      // refused.
      await setPassword((await forgotten(address)).link)
      const own = await visitor()
      await own.signIn(address, PASSWORD)
      return () => readdress(own, own.userId!, `p${address}`)
    },
  ],
])('a boss invites whoever %s', async (_, settle) => {
  const address = `jiri${places}@seznam.cz`
  const boss = await server.person(`b${address}`)
  const free = await settle(address)
  await expect(invite(boss, address)).rejects.toMatchObject({ reason: 'accounts.people.emailTaken' })
  await free()
  const named = await invite(boss, address)
  expect(await setPassword((await forgotten(address)).link)).toMatchObject({ id: named })
})

test('a colleague whose address was taken is invited anew once it is free', async () => {
  const [first, second] = [await server.person('prvni@farma.cz'), await server.person('druha@farma.cz')]
  const there = await invite(first, 'ivan@seznam.cz')
  const here = await invite(second, 'ivan@seznam.cz')
  // The first farm's link is sent and followed, which gives it the address while the second farm's
  // invitation is still open.
  await first.call('Orvana_User_SendEnrollmentEmail', there)
  await setPassword((await mailTo('ivan@seznam.cz', /prvni/)).link)
  const again = () => second.call('Orvana_User_SendEnrollmentEmail', here)
  // The second farm keeps its colleague but cannot mail him until the first has let him go.
  await expect(again()).rejects.toMatchObject({ reason: 'accounts.people.emailTaken' })
  await first.call('Orvana_Users_DeleteUserInCompany', { _id: there })
  await again()
  expect(await setPassword((await mailTo('ivan@seznam.cz', /druha/)).link)).toMatchObject({ id: here })
})

test('a farm that was founded with an address keeps nobody from inviting its owner, and stays its founder’s', async () => {
  const [founder, boss] = [await server.person('delnik@seznam.cz'), await server.person('bosse@farma.cz')]
  const named = await invite(boss, 'delnik@seznam.cz', true)
  const { link } = await mailTo('delnik@seznam.cz', /zve do Orvany/)
  // A founded farm and a naming by another farm are told apart, since the page has different
  // things to say of them.
  expect(await read(link)).toMatchObject({ isFoundedElsewhere: true, isNamedElsewhere: false })
  // Signs in and reports which account the password has opened. mustMove is the answer to the
  // login call: whether this account has lost its address to another. A given client keeps its
  // place, otherwise each sign-in comes from a new one.
  const signIn = async (password: string, client?: Client) => {
    client ??= await visitor()
    await client.signIn('delnik@seznam.cz', password)
    return { id: client.userId, mustMove: await client.call('Orvana_User_UpdateLastLogin') }
  }
  expect(await signIn(PASSWORD)).toEqual({ id: founder.userId, mustMove: false })
  // with the same password he would get into one of them alone
  await expect(setPassword(link)).rejects.toMatchObject({ reason: 'common.passwordOfFarm' })
  // Now two accounts share one address, and the password alone decides which of them opens.
  expect(await (await visitor()).call('resetPassword', link, 'podzim-na-poli')).toMatchObject({ id: named })
  expect(await signIn('podzim-na-poli')).toEqual({ id: named, mustMove: false })
  // The founder still gets in with his old password, but is told that he needs another address.
  expect(await signIn(PASSWORD)).toEqual({ id: founder.userId, mustMove: true })

  // nor does a new password of his take the address back
  const client = await visitor()
  await client.signIn('delnik@seznam.cz', PASSWORD)
  // The same password again is enough here, since any change of password might be taken for a new
  // claim.
  await client.call('changePassword', PASSWORD, PASSWORD)
  expect(await signIn('podzim-na-poli')).toEqual({ id: named, mustMove: false })

  // his own sign-ins win him no guesses at the other's password
  const place = await visitor()
  const guesses = []
  // Each wrong guess is followed by a right sign-in from the same place. If that cleared the count
  // of failures, eight guesses would bring no 429.
  for (let i = 0; i < 8; i++) {
    guesses.push(await signIn(`spatne-heslo-${i}`, place).catch(({ error }: { error: unknown }) => error))
    // Once the limit is reached, the right password may be refused as well, which is of no
    // interest here.
    await signIn(PASSWORD, place).catch(() => {})
  }
  expect(guesses).toContain(429)

  const { text } = await forgotten('delnik@seznam.cz', /./)
  expect(text).toContain('Farma bosse\n')
  const mine = await visitor()
  // One visitor logs in for a token, and mine takes up the session with it.
  await mine.call('login', {
    resume: (
      await (
        await visitor()
      ).call<{ token: string }>('login', { user: { email: 'delnik@seznam.cz' }, password: PASSWORD })
    ).token,
  })
  await readdress(mine, founder.userId!, 'zakladatel@seznam.cz')
  // With an address of his own again he is no longer asked to move.
  expect(await mine.call('Orvana_User_UpdateLastLogin')).toBe(false)
})

test('a founder puts his mistyped address right, however many people he has invited that day, and whoever names it', async () => {
  // The founder's address lacks one letter, sezam for seznam, and a stranger has already named the
  // right one.
  const founder = await server.person('josef@sezam.cz')
  await invite(await server.person('jmenuje@jinde.cz'), 'josef@seznam.cz')
  // Eleven invitations are mailed before he corrects it; they must not use up what he needs for
  // his own change.
  for (let i = 0; i < 11; i++) await invite(founder, `parta${i}@seznam.cz`, true)
  await readdress(founder, founder.userId!, 'josef@seznam.cz')
  // The new address signs him in at once, before any mailed link was followed.
  await (await visitor()).signIn('josef@seznam.cz', PASSWORD)
})

test('nobody uses up the mails to somebody by naming or asking for him', async () => {
  const stranger = await server.person('zahltit@jinde.cz')
  const ask = async (email: string) => (await visitor()).call('forgotPassword', { email })
  // Each request comes from a new place, so the sixth is refused for the address it asks about,
  // not for where it comes from.
  for (let i = 0; i < 5; i++) await ask('dana@seznam.cz')
  await expect(ask('dana@seznam.cz')).rejects.toMatchObject({ error: 429 })
  await invite(stranger, 'dana@seznam.cz')
  // The address was refused a moment ago, but being named by a farm opens a way to a mail again.
  expect((await forgotten('dana@seznam.cz')).offersFarm).toBe(true)
  // she has founded a farm and proved no address yet
  await server.person('hana@seznam.cz')
  mails.length = 0
  // hana+0 to hana+7 are eight spellings of one mailbox and share its limit, so five mails go out.
  for (let i = 0; i < 8; i++) {
    await invite(stranger, `hana+${i}@seznam.cz`)
    await ask(`hana+${i}@seznam.cz`).catch(() => {})
  }
  await expect.poll(() => mails.length).toBe(5)
  // What was used up under the other spellings does not count against the founder's own address.
  await forgotten('hana@seznam.cz', /^Nové heslo/)
})

test('whoever was invited gets his link again, whatever strangers have named and asked for', async () => {
  const boss = await server.person('davny@farma.cz')
  const named = await invite(boss, 'dan@seznam.cz')
  // the farms that were founded last
  for (let i = 0; i < 10; i++) await invite(await server.person(`ciziho${i}@jinde.cz`), 'dan@seznam.cz')
  // Six requests for another spelling of the mailbox, one more than the limit, try to use up his
  // mails.
  const stranger = await server.person('ciziho@jinde.cz')
  await invite(stranger, 'dan+1@seznam.cz')
  for (let i = 0; i < 6; i++)
    await (await visitor()).call('forgotPassword', { email: 'dan+1@seznam.cz' }).catch(() => {})
  const { text } = await forgotten('dan@seznam.cz', /^Pozvánky/)
  // Picks the link below the oldest farm's founder; it has to be listed although ten newer farms
  // have named him since.
  const [, link] = /davny@farma\.cz.*\n\S+\/(\S+)\n/.exec(text)!
  expect(await setPassword(link!)).toMatchObject({ id: named })
})

test('a mailed link ends with the password that it was to replace', async () => {
  const owner = await server.person('lenka@seznam.cz')
  const { link } = await forgotten('lenka@seznam.cz')
  // The link was mailed while the old password held. Changing that password makes the link expire,
  // even though nobody has used it.
  await owner.call('changePassword', PASSWORD, 'podzim-na-poli')
  await expect(setPassword(link)).rejects.toMatchObject({ reason: 'common.linkExpired' })
})

test('nobody finds out by invitations who has an account', async () => {
  const stranger = await server.person('zvedavec@jinde.cz')
  await server.person('znamy@farma.cz')
  // The boss proves his address here, which the stranger never does.
  await setPassword((await forgotten('znamy@farma.cz')).link)
  const boss = await visitor()
  await boss.signIn('znamy@farma.cz', PASSWORD)
  const outcomes = new Set<unknown>()
  for (let i = 0; i < 40; i++)
    await invite(stranger, 'znamy@farma.cz').catch((failure: { error: unknown }) => outcomes.add(failure.error))
  // A set keeps each value once, in the order of its first appearance: at first the address is
  // refused as taken, later the number of tries is.
  expect([...outcomes]).toEqual([403, 429])
  // A boss with a proved address names forty people who are free, and a single refusal would fail
  // the test.
  for (let i = 0; i < 40; i++) await invite(boss, `brigadnik${i}@farma.cz`)
})

test('an advertisement is no address to found a farm with', async () => {
  // This has an @ with a domain behind it, so a loose check would accept it.
  expect(await signUp('www.pujcka-ihned.cz/vyhra?x@b.cz')).toBe('common.validations.email')
  expect(await signUp('Výhra na https://pujcka.cz')).toBe('common.validations.email')
  const founder = await server.person('reklama@jinde.cz')
  // The same rule holds when an address is changed, or a founder could bring the text in
  // afterwards.
  const moves = readdress(founder, founder.userId!, 'www.pujcka-ihned.cz/vyhra?x@b.cz')
  await expect(moves).rejects.toMatchObject({ reason: 'common.validations.email' })
})

test('nobody is told of an account of his that others have only looked into', async () => {
  const stranger = await server.person('zvedavy@jinde.cz')
  const userId = await invite(stranger, 'eva@seznam.cz')
  // The stranger is administrator of the farm and may enter the account of his colleague. The
  // token carries whom he came through.
  const { token } = await stranger.call<{ token: string }>('Orvana_User_SwitchUser', userId)
  const entered = await visitor()
  await entered.call('login', { resume: token })
  // Such a session stores no login time, so the account still counts as one that its owner has not
  // been in.
  await entered.call('Orvana_User_UpdateLastLogin')
  await stranger.call('Orvana_User_SendEnrollmentEmail', userId)
  // The subject is still that of an invitation, as for somebody who has yet to come for the first
  // time.
  await mailTo('eva@seznam.cz', /zve do Orvany/)
})
