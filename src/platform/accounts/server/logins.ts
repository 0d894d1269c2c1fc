import { setTimeout as pause } from 'node:timers/promises'
import { collection, type DocumentOf } from '../../documents/collection.ts'
import { transact } from '../../documents/server/engine.ts'
import { answer, publish } from '../../link/server/bodies.ts'
import { context } from '../../link/server/context.ts'
import { removeInTurns } from '../../link/server/turns.ts'
import { Failure } from '../../methods/failure.ts'
import { afterCommit, currentCaller, newId } from '../../rights/caller.ts'
import { Patterns } from '../../schema/patterns.ts'
import { date, flag, list, record, text } from '../../schema/schema.ts'
import { settings } from '../../settings/server/settings.ts'
import { AccountsApi, hasProvedAddress, isNamedByOthers, letterBoxOf, Users, type SignedIn } from '../users.ts'
import { hashPassword, newToken, passwordFits, tokenHash } from './passwords.ts'
import { callersPlace, countTry, Throttle } from './throttle.ts'

// Passwords and tokens stand apart from the user document, which colleagues and back office read.

const Logins = collection(
  'Logins',
  record({
    _id: text().optional(),
    email: text(),
    /** When the account got this address. */
    since: date().optional(),
    password: text().optional(),
    /** The steps after sign-up have not all been taken yet. */
    unfinished: flag().optional(),
    /** Where he has signed in from or chosen his password, the last place first. */
    places: list(text()).optional(),
    /** The devices that he has signed in with, by the hashes of their secrets, the last one first. */
    devices: list(text()).optional(),
  }),
  { indexes: ['email'] },
)

export const Tokens = collection(
  'LoginTokens',
  record({
    /** The token's hash: who reads the store can't sign in with it. */
    _id: text().optional(),
    user_id: text(),
    kind: text().allowed(['login', 'password', 'switch']),
    until: date(),
    /** The accounts that the login has come through, the first one first: it stands and falls with theirs. */
    from: list(text()).optional(),
    /** The logins of this device on the way here, by their hashes: signing out ends them all. */
    through: list(text()).optional(),
  }),
  { indexes: ['user_id', 'until'] },
)

const DAY = 86_400_000
const LIFETIME = { login: 90 * DAY, password: 3 * DAY, switch: DAY } as const

interface SignUp {
  email: string
  password?: string | undefined
  profile: Record<string, unknown>
}
type Hook = (userId: string) => void | Promise<void>

/** Steps after sign-up; where one fails, all are taken again at the next sign-in, so each must bear repeating. */
const afterSignUp: Hook[] = []
export const onSignUp = (hook: Hook): void => void afterSignUp.push(hook)

/** What of a sign-up's profile is kept. */
let profileOf = (profile: Record<string, unknown>): Record<string, unknown> => ({ name: profile.name })
export const setSignUpProfile = (chosen: typeof profileOf): void => void (profileOf = chosen)

/** Why somebody is mailed a link to set a password. Whose address others have changed has lost the former one. */
type PasswordReason = 'forgotten' | 'invited' | 'moved'
interface MailedLink {
  token: string
  userId: string
}
/** `others` are the links of further farms that have named him. */
type Mailing = (
  to: string,
  token: string,
  reason: PasswordReason,
  userId: string,
  others?: readonly MailedLink[],
) => void | Promise<void>
let mailLink: Mailing = () => {}
export const setPasswordMail = (mailing: Mailing): void => void (mailLink = mailing)

const HOUR = 3_600_000

/**
 * Wrong passwords count by name and place together, so that a stranger can't keep the owner out. Guesses at many names
 * from one place count by the place, and those from many places by the name: neither where he has signed in before. A
 * device of his counts for itself, so that not even somebody in the same house keeps him out.
 */
const tries = {
  here: new Throttle({ free: 5 }),
  place: new Throttle({ free: 30 }),
  account: new Throttle({ free: 50 }),
  change: new Throttle({ free: 5 }),
  signUp: new Throttle({ free: 30, longest: HOUR, forget: DAY }),
  mail: new Throttle({ free: 5, longest: HOUR, forget: DAY }),
}
const REMEMBERED = 10

const addressOf = (email: string) => email.trim().toLowerCase()
/** Others read it in our mails, so it is an address and no advertisement. */
function newAddress(email: string): string {
  const address = addressOf(email)
  if (!Patterns.emailWithTLD.test(address)) throw new Failure(400, 'common.validations.email')
  return address
}
const wrongSignIn = () => new Failure(403, 'common.wrongSignIn')

/** `from` is for a login that its caller's own has led to. */
export function makeToken(
  userId: string,
  kind: keyof typeof LIFETIME,
  from?: readonly string[],
): { token: string; until: Date } {
  const running = context()
  if (running && kind !== 'password') running.givesLogin = true
  const token = newToken()
  const until = new Date(Date.now() + LIFETIME[kind])
  const way = from && Tokens.findOne(running?.connection?.token)
  Tokens.insert({
    _id: tokenHash(token),
    user_id: userId,
    kind,
    until,
    ...(from?.length && { from: [...from] }),
    ...(way && { through: [way._id, ...(way.through ?? [])] }),
  })
  return { token, until }
}

function readToken(token: string | undefined, kind: keyof typeof LIFETIME): DocumentOf<typeof Tokens> | undefined {
  if (!token) return undefined
  const found = Tokens.findOne(tokenHash(token))
  return found?.kind === kind && found.until.getTime() > Date.now() ? found : undefined
}

/** A device that is used stays signed in: in the field, without a signal, nobody could sign in again. */
function prolonged({ _id, until, from }: DocumentOf<typeof Tokens>): Date {
  const later = new Date(Date.now() + LIFETIME.login)
  // into an account of others one is let for a time
  if (from?.length || later.getTime() - until.getTime() < DAY) return until
  Tokens.update(_id, { $set: { until: later } })
  return later
}

/** Whose login token this is; for requests that come over HTTP. */
export function userOfToken(token: string | undefined): string | undefined {
  return readToken(token, 'login')?.user_id
}

/** Gives the connection to the user, with a token that signs him in again later. */
export function signInAs(userId: string): SignedIn {
  const { token, until } = makeToken(userId, 'login')
  context()?.connection?.becomes(userId, tokenHash(token))
  return { id: userId, token, tokenExpires: until }
}

const othersWith = (email: string, userId?: string) =>
  Logins.find({ email })
    .fetch()
    .filter(({ _id }) => _id !== userId)

/** Who founds a farm proves no address. He signs in with it, but keeps it from nobody who can. */
function isClaimed({ _id, password }: DocumentOf<typeof Logins>): boolean {
  if (!password || !settings.smtpUrl) return false
  const user = Users.findOne(_id)
  return !!user && !user.companyOwnerId && !hasProvedAddress(user)
}
const isHeld = (login: DocumentOf<typeof Logins>) => !!login.password && !isClaimed(login)

/**
 * Anybody may type an address, so it belongs to whoever proves it. Until somebody signs in with it, each farm may invite him,
 * and none keeps him from the others.
 */
function mustBeFree(email: string, invitingFarm: string | undefined, userId?: string): void {
  const signsIn = !!Logins.findOne(userId)?.password
  const isTaken = (login: DocumentOf<typeof Logins>) =>
    !invitingFarm ||
    (signsIn ? !!login.password : isHeld(login)) ||
    Users.findOne(login._id)?.companyId === invitingFarm
  if (othersWith(email, userId).some(isTaken)) throw new Failure(403, 'common.emailTaken')
}

/**
 * Whoever else was named with the address stays in his farm, which can give him another. The links that were mailed to him stay,
 * too: he may have followed a stranger's first.
 */
function takeAddress(email: string, userId?: string): void {
  for (const login of othersWith(email, userId)) {
    const { _id } = login
    // who has founded a farm keeps it with his password, and is told when he signs in again
    if (isClaimed(login)) {
      Tokens.remove({ user_id: _id, kind: 'login' })
      continue
    }
    Users.update(_id, { $set: { withoutPassword: true, 'emails.0.verified': false } })
    endLogin(_id, { keepsLinks: true })
  }
}

/** A new account without its first steps; who has no password yet is sent a link to set one. */
export function createAccount(
  signUp: SignUp,
  hash?: string,
  given: Record<string, unknown> & { companyId?: string } = {},
): string {
  const email = addressOf(signUp.email)
  return transact(() => {
    mustBeFree(email, hash ? undefined : given.companyId)
    const id = newId()
    Users.insert({
      ...given,
      _id: id,
      emails: [{ address: email, verified: false }],
      createdAt: new Date(),
      profile: signUp.profile,
      ...(!hash && { withoutPassword: true }),
    })
    // who signs up himself still has his first steps before him, also when the server stops now
    Logins.insert({ _id: id, email, since: new Date(), ...(hash && { password: hash, unfinished: true }) })
    return id
  })
}

/** Takes the steps after sign-up that the account still has before it. */
export async function runSignUp(userId: string): Promise<void> {
  const login = Logins.findOne(userId)
  if (!login?.unfinished) return
  try {
    for (const hook of afterSignUp) await hook(userId)
    Logins.update(userId, { $unset: { unfinished: true } })
  } catch (error) {
    console.error(`The steps after the sign-up of ${userId} will be taken again at the next sign-in:`, error)
  }
}

answer(AccountsApi.createUser, async ({ email: typed, password, profile, link, device }) => {
  countTry([tries.signUp, callersPlace()])
  const email = newAddress(typed)
  const hash = await hashPassword(password)
  const id = transact(() => {
    // a stranger may have named him: whoever reads the mail chooses whether he comes, or founds a farm of his own
    const named = Logins.findOne(readToken(link, 'password')?.user_id)
    const isProved = named?.email === email && isNamedByOthers(Users.findOne(named._id))
    if (isProved) takeAddress(named.email)
    const added = createAccount({ email, profile: profileOf(profile ?? {}) }, hash)
    if (isProved) Users.update(added, { $set: { 'emails.0.verified': true } })
    return added
  })
  await runSignUp(id)
  remember(id, callersPlace(), secretOf(device))
  return signInAs(id)
})

answer(AccountsApi.login, async ({ user, password, resume, device }) => {
  if (resume) {
    const known = readToken(resume, 'login')
    const id = known?.user_id
    if (!id || Users.findOne(id)?.deleted !== undefined) throw new Failure(403, 'common.signInAgain')
    context()?.connection?.becomes(id, tokenHash(resume))
    return { id, token: resume, tokenExpires: prolonged(known) }
  }
  const email = addressOf(user?.email ?? '')
  // who has proved the address comes first; another may have founded a farm with it
  const logins = Logins.find({ email })
    .fetch()
    .filter(each => each.password)
    .sort((one, other) => Number(isHeld(other)) - Number(isHeld(one)))
  const [owner] = logins
  const place = callersPlace()
  const secret = secretOf(device)
  const isOwn = !!secret && !!owner?.devices?.includes(secret)
  const here = `${isOwn ? secret : place} ${email}`
  const isKnown = isOwn || owner?.places?.includes(place)
  const others = isKnown
    ? []
    : ([
        [tries.place, place],
        [tries.account, email],
      ] as const)
  countTry([tries.here, here], ...others)
  const login = await whoseFits(password, logins)
  if (!login || Users.findOne(login._id)?.deleted) throw wrongSignIn()
  // nobody wins guesses at the owner's password by signing in with one of his own
  if (login === owner) {
    tries.here.forget(here)
    for (const [times, key] of others) times.takeBack(key)
  }
  await runSignUp(login._id)
  if (!isStill(login)) throw wrongSignIn()
  remember(login._id, place, secret)
  return signInAs(login._id)
})

async function whoseFits(
  password = '',
  [first, ...others]: readonly DocumentOf<typeof Logins>[],
): Promise<DocumentOf<typeof Logins> | undefined> {
  if (await passwordFits(password, first?.password)) return first
  return others.length ? whoseFits(password, others) : undefined
}

/** Comparing and hashing passwords takes a while, in which the login may have been ended, or been given to another. */
const isStill = ({ _id, email, password }: DocumentOf<typeof Logins>) => {
  const now = Logins.findOne(_id)
  return now?.email === email && now.password === password
}

const secretOf = (device: string | undefined) => device && tokenHash(device)

function remember(userId: string, place: string, device: string | undefined): void {
  const { places = [], devices = [] } = Logins.findOne(userId) ?? {}
  if (places[0] === place && (!device || devices[0] === device)) return
  const first = (one: string, known: string[]) => [one, ...known.filter(other => other !== one)].slice(0, REMEMBERED)
  Logins.update(userId, { $set: { places: first(place, places), ...(device && { devices: first(device, devices) }) } })
}

/** Ends the logins that led to this one as well, or the next person at this device gets back into them. */
answer(AccountsApi.logout, () => {
  const { connection } = context()!
  const login = Tokens.findOne(connection?.token)
  connection?.becomes(undefined)
  if (login) Tokens.remove({ _id: { $in: [login._id, ...(login.through ?? [])] } })
})

/**
 * Whoever comes upon an open page must not make the account his own: what would let him in later asks for the caller's
 * password. Tells whether that still holds, for changes that wait for something else.
 */
export async function provePassword(password: string): Promise<() => boolean> {
  const id = currentCaller().userId!
  countTry([tries.change, id])
  const login = Logins.findOne(id)
  if (!login || !(await passwordFits(password, login.password))) throw new Failure(403, 'common.wrongPassword')
  tries.change.forget(id)
  return () => isStill(login)
}

answer(AccountsApi.changePassword, async (old, next) => {
  const mayStill = await provePassword(old)
  await setPassword(currentCaller().userId!, next, mayStill, { keeps: context()?.connection?.token })
})

/**
 * The accounts that have an address, in the order in which they got it: a stranger may give it to one of his farm at any time,
 * also to one that is older, or in which somebody has been. There are several only until somebody has proved it, but for a farm
 * that was founded with it.
 */
function accountsWith(
  email: string,
): { login: DocumentOf<typeof Logins>; user: DocumentOf<typeof Users> | undefined }[] {
  const since = ({ login, user }: ReturnType<typeof accountsWith>[number]) => Number(login.since ?? user?.createdAt)
  return Logins.find({ email })
    .map(login => ({ login, user: Users.findOne(login._id) }))
    .sort((one, other) => since(one) - since(other))
}

/**
 * Where somebody signs in himself counts alone, or strangers would use it up. Others may name him in ever new spellings of one
 * letter box, which leave him the plain one, or ask for an address before they name it.
 */
function mailsCountFor(email: string, account: ReturnType<typeof accountsWith>[number] | undefined): string {
  if (!account) return `unknown ${email}`
  const letterBox = letterBoxOf(email)
  return isNamedByOthers(account.user) && letterBox !== email ? `spelt ${letterBox}` : email
}

const MOST_LINKS = 10
/**
 * Anybody may name others from any number of farms that he founds for it, so the oldest farms count, and first of all where he
 * signs in already.
 */
function mailedLinks(email: string): MailedLink[] {
  const accounts = accountsWith(email)
  const founded = ({ user }: (typeof accounts)[number]) =>
    Number((Users.findOne(user?.companyOwnerId) ?? user)?.createdAt)
  const [own, named] = [true, false].map(has => accounts.filter(({ login }) => !!login.password === has))
  const chosen = new Set(named!.toSorted((one, other) => founded(one) - founded(other)).slice(0, MOST_LINKS))
  return [...own!, ...named!.filter(account => chosen.has(account))].map(({ login: { _id } }) => ({
    userId: _id,
    token: makeToken(_id, 'password').token,
  }))
}

/** By then the caller has his answer. */
const ANSWERED = 50
answer(AccountsApi.forgotPassword, given => {
  const email = addressOf(given.email)
  countTry([tries.place, callersPlace()], [tries.mail, mailsCountFor(email, accountsWith(email)[0])])
  // whether the account exists is told to its owner alone, so the answer takes as long without one
  afterCommit(async () => {
    await pause(ANSWERED)
    const [first, ...others] = mailedLinks(email)
    if (first) await mailLink(email, first.token, 'forgotten', first.userId, others)
  })
  return !!settings.smtpUrl
})

answer(AccountsApi.addressOfLink, token => Logins.findOne(readToken(token, 'password')?.user_id)?.email)

/** Also of one whose login has ended. */
const addressOfAccount = (userId: string) =>
  Logins.findOne(userId)?.email ?? addressOf(Users.findOne(userId)?.emails?.[0]?.address ?? '')

/** The login that has taken an account's address from it. */
const loginInstead = (userId: string) => othersWith(addressOfAccount(userId), userId).find(isHeld)
/** Whoever still signs in with an address that another has proved learns it. */
export const hasLostAddress = (userId: string): boolean => !!loginInstead(userId)
const foundedWithAddressOf = (userId: string) => othersWith(addressOfAccount(userId), userId).filter(isClaimed)

/** Whose password a mailed link sets, and what he has to know before. */
export function accountOfLink(
  token: string,
):
  | { userId: string; isNamedElsewhere: boolean; isFoundedElsewhere: boolean; signsInTo?: string | undefined }
  | undefined {
  const userId = readToken(token, 'password')?.user_id
  if (!userId) return undefined
  const founded = foundedWithAddressOf(userId).length
  const isNamedElsewhere = othersWith(addressOfAccount(userId), userId).length > founded
  return { userId, isNamedElsewhere, isFoundedElsewhere: founded > 0, signsInTo: loginInstead(userId)?._id }
}

answer(AccountsApi.resetPassword, async (token, password, leaves, device) => {
  const id = readToken(token, 'password')?.user_id
  if (!id) throw new Failure(403, 'common.linkExpired')
  const other = loginInstead(id)
  if (other) await mayLeave(other, password, leaves)
  // he may have founded it himself, and would get into one of them alone
  const farms = foundedWithAddressOf(id)
  if (farms.length) {
    countTry([tries.change, id])
    if (await whoseFits(password, farms)) throw new Failure(403, 'common.passwordOfFarm')
  }
  const mayStill = () => !!readToken(token, 'password') && (other ? isStill(other) : !loginInstead(id))
  // this connection gets a login of its own, so it must not end with the former ones
  context()?.connection?.becomes(undefined)
  await setPassword(id, password, mayStill, { provesAddress: true })
  // until the address was proved, the account may have been a stranger's
  if (!hasProvedAddress(Users.findOne(id))) Logins.update(id, { $unset: { places: true, devices: true } })
  remember(id, callersPlace(), secretOf(device))
  Users.update(id, { $set: { 'emails.0.verified': true, lastLoginAt: new Date() } })
  return signInAs(id)
})

/**
 * Another farm's link takes nobody out of the one where he works, unless he says so himself: it may have been a stranger's, and
 * been passed on. Who has founded a farm would lose it.
 */
async function mayLeave(login: DocumentOf<typeof Logins>, password: string, leaves = false): Promise<void> {
  if (!leaves || !Users.findOne(login._id)?.companyOwnerId) throw new Failure(403, 'common.emailTaken')
  countTry([tries.change, login._id])
  if (!(await passwordFits(password, login.password))) throw new Failure(403, 'common.wrongPassword')
  tries.change.forget(login._id)
}

/** Whoever has proved the address of another's account has taken it from that. */
export const hasLogin = (userId: string): boolean => !!Logins.findOne(userId)

/** Waits for the mail, and fails with it: whoever sends it for somebody else has to know that nothing left. */
export async function sendPasswordLink(userId: string, reason: PasswordReason): Promise<void> {
  const login = Logins.findOne(userId)
  if (!login) return
  await mailLink(login.email, makeToken(userId, 'password').token, reason, userId)
}

/**
 * A new password signs out every other device, and ends the links that were mailed for one. Whoever sets it must still be
 * allowed to once it is hashed.
 */
async function setPassword(
  userId: string,
  password: string,
  mayStill: () => boolean,
  { keeps, provesAddress = false }: { keeps?: string | undefined; provesAddress?: boolean },
): Promise<void> {
  const hash = await hashPassword(password)
  transact(() => {
    if (!mayStill()) throw new Failure(403, 'common.signInAgain')
    const email = addressOfAccount(userId)
    if (provesAddress) takeAddress(email, userId)
    if (hasLogin(userId)) Logins.update(userId, { $set: { password: hash } })
    else Logins.insert({ _id: userId, email, since: new Date(), password: hash })
    Users.update(userId, { $unset: { withoutPassword: true } })
    Tokens.remove({ user_id: userId, ...(keeps && { _id: { $ne: keeps } }) })
    endEntered(userId)
  })
}

/** Ends the logins in other accounts that were taken by way of this one: each of them also leads back into it. */
export const endEntered = (userId: string): void => void Tokens.remove({ from: userId })

/**
 * The address that an account signs in with. Links on their way to the former one open nothing any more. Where the login
 * was ended, a new one begins that has no password yet.
 */
export function changeLogin(userId: string, email: string): void {
  const address = newAddress(email)
  const login = Logins.findOne(userId)
  const user = Users.findOne(userId)
  // a founder needs no more proof than for the address that he has signed up with
  const mayShare = !login?.password || (!!settings.smtpUrl && !user?.companyOwnerId)
  mustBeFree(address, mayShare ? user?.companyId : undefined, userId)
  const named = { email: address, since: new Date() }
  if (login) Logins.update(userId, { $set: named })
  else {
    Logins.insert({ _id: userId, ...named })
    Users.update(userId, { $set: { withoutPassword: true } })
  }
  Tokens.remove({ user_id: userId, kind: 'password' })
}

/** Nobody signs in with the account any more, and its address is free for another. */
export function endLogin(userId: string, { keepsLinks = false } = {}): void {
  Logins.remove(userId)
  Tokens.remove({ user_id: userId, ...(keepsLinks && { kind: { $ne: 'password' } }) })
  endEntered(userId)
}

/** His name stays with the work he did; his address is free for another account. */
export function endAccount(userId: string): void {
  transact(() => {
    Users.update(userId, { $set: { deleted: new Date() } })
    // who ends his own is still told that it is done
    if (userId === currentCaller().userId) context()?.connection?.becomes(undefined)
    endLogin(userId)
  })
}

/** The accounts that the caller's login has come through, the first one first. */
export const cameThrough = (): readonly string[] => Tokens.findOne(context()?.connection?.token)?.from ?? []

export const forgetOldTokens = (): Promise<void> => removeInTurns(Tokens.find({ until: { $lt: new Date() } }))

publish(AccountsApi.PUB.ME, () => Users.find(currentCaller().userId ?? { _id: { $in: [] } }), 'as asked')
