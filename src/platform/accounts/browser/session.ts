import { computed, shallowRef, watch } from 'vue'
import { randomId } from '../../documents/ids.ts'
import { letGo, sendAgain, trial } from '../../link/browser/calls.ts'
import { takeOver } from '../../link/browser/kept.ts'
import {
  callFirst,
  connect,
  connected,
  linkStatus,
  reconnect,
  standInWith,
  subscribeByName,
} from '../../link/browser/link.ts'
import { keepText, lastingText, lastingTexts } from '../../link/browser/lasting.ts'
import { isSilent } from '../../link/browser/pulse.ts'
import { decode, encode } from '../../link/wire.ts'
import { Failure } from '../../methods/failure.ts'
import { type PlatformUser, setCallerSource } from '../../rights/caller.ts'
import { recall } from '../../memory/browser/memory.ts'
import { keepFor } from '../../storage/browser/storage.ts'
import { AccountsApi, type SignedIn, Users } from '../users.ts'

const TOKEN = 'orvana.token'
/** Who is signed in on this device: in every tab the same. */
const PERSON = 'orvana.user'
/** Who is signed in on this device, also before the server has said so. */
export const personHere = (): string | null => localStorage.getItem(PERSON)
/** The last sign-in or sign-out once more: a killed browser forgets it, and would open the page for whoever was here before. */
const LAST = 'orvana.login'
/** Stays when somebody signs out: by it the server knows the device again. */
const DEVICE = 'orvana.device'

const id = shallowRef<string>()
/** The stored token has not been answered yet. */
const asking = shallowRef(true)

export const userId = (): string | undefined => id.value
const me = computed(() => (id.value ? Users.findOne(id.value) : undefined))
/** The signed-in user's document; reactive. */
export const user = () => me.value
/** Until it is known who is there, guards and layouts wait. */
export const signingIn = (): boolean => asking.value || (id.value !== undefined && me.value === undefined)
/** What requests outside the socket show. */
export const loginToken = (): string | null => localStorage.getItem(TOKEN)

/** Somebody who signs out doesn't wait longer for the server. */
const PATIENCE = 3000
const pause = (time: number) => new Promise(resolve => setTimeout(resolve, time))

type Watcher = (now: string | undefined, before: string | undefined) => unknown
const watchers = new Set<Watcher>()
/** Told when somebody has signed in, before his data come. For whoever follows him the whole page begins anew. */
export function onUserChange(watcher: Watcher): void {
  watchers.add(watcher)
}

function remember(signedIn: SignedIn | undefined): void {
  const last = encode(signedIn ?? null)
  if (lastingText(LAST) !== last) keepText(LAST, last)
  // pictures and downloads are asked for by the browser itself, which sends no header of ours
  const secure = location.protocol === 'https:' ? '; Secure' : ''
  if (signedIn) {
    localStorage.setItem(TOKEN, signedIn.token)
    localStorage.setItem(PERSON, signedIn.id)
    document.cookie = `orvana_token=${signedIn.token}; Path=/; SameSite=Strict; Expires=${signedIn.tokenExpires.toUTCString()}${secure}`
  } else {
    localStorage.removeItem(TOKEN)
    localStorage.removeItem(PERSON)
    document.cookie = `orvana_token=; Path=/; SameSite=Strict; Max-Age=0${secure}`
  }
}

let recalled: Promise<void> | undefined
/** Ends once the device knows who is signed in. */
export const recallLogin = (): Promise<void> =>
  (recalled ??= lastingTexts().then(() => {
    const last = lastingText(LAST)
    const signedIn = last === undefined ? undefined : (decode(last) as SignedIn | null)
    if (signedIn !== undefined && (signedIn?.token ?? null) !== loginToken()) remember(signedIn ?? undefined)
    if (!loginToken()) asking.value = false
  }))

async function become(signedIn: SignedIn | undefined, path?: string): Promise<void> {
  const before = id.value
  const next = signedIn?.id
  remember(signedIn)
  if (before !== undefined && before !== next) return end(next, path)
  await keepFor(next)
  await enter(next)
}

async function enter(next: string | undefined): Promise<void> {
  const before = id.value
  if (before !== next) await Promise.all([...watchers].map(watcher => watcher(next, before)))
  const left = await takeOver(next)
  // somebody else has signed in or out while the device was asked
  if (next !== (personHere() ?? undefined)) return
  id.value = next
  asking.value = false
  sendAgain(left)
}

/** A link that was lost is mostly back by then. */
const FLAP = 1000
/**
 * Without a signal the device speaks for the server: whoever was signed in here goes on, with what he could see last. His
 * login is asked for as soon as there is a server.
 */
async function goOnAlone(): Promise<void> {
  await recallLogin()
  const person = personHere()
  if (!person || !loginToken() || ending) return
  await keepFor(person)
  const memory = await recall()
  if (connected() || personHere() !== person) return
  standInWith(memory)
  if (!memory) return
  if (id.value === undefined && Users.findOne(person)) await enter(person)
}
const isAlone = () => !connected() && (isSilent() || ['waiting', 'offline'].includes(linkStatus()))
/** Who opens the program on a weak signal sees what the device knows while the server is still being asked. */
const WEAK = 1500
function watchForSignal(): void {
  let timer: ReturnType<typeof setTimeout> | undefined
  setTimeout(() => void (connected() || goOnAlone()), WEAK)
  // each attempt to connect is a state of its own
  watch([connected, () => isAlone() || undefined], ([is, alone]) => {
    if (is) {
      clearTimeout(timer)
      timer = undefined
    } else if (alone) timer ??= setTimeout(() => void goOnAlone(), id.value === undefined ? 0 : FLAP)
  })
}

let ending = false
/**
 * Somebody has left. What he had open, asked for or was about to save ends with the page, which begins anew for whoever
 * is there now; so this never comes back to the caller.
 */
async function end(next: string | undefined, path?: string): Promise<void> {
  if (!ending) {
    ending = true
    letGo()
    await keepFor(next)
    if (path) location.replace(path)
    else location.reload()
  }
  return new Promise(() => {})
}

/** Another tab has signed out or somebody else in, maybe while this page was put aside. */
function compare(): void {
  const now = localStorage.getItem(PERSON) ?? undefined
  if (id.value !== undefined && id.value !== now) void end(now)
}

/** On every new connection, before anything else is asked. */
async function resume(): Promise<void> {
  await recallLogin()
  const token = localStorage.getItem(TOKEN)
  if (!token) return become(undefined)
  const signedIn = (await callFirst('login', [{ resume: token }]).catch((failure: Failure) => {
    // a lost connection says nothing about the token
    if (failure.error !== 403) throw failure
  })) as SignedIn | undefined
  // another tab has signed out meanwhile, or somebody else in: this answer is for nobody any more
  if (localStorage.getItem(TOKEN) !== token) throw new Failure('link.lost', 'common.connectionLost')
  await become(signedIn)
}

export function startSession(): void {
  setCallerSource(
    () => ({
      userId: id.value,
      user: me.value as PlatformUser | undefined,
      isSimulation: trial() !== undefined,
      newId: trial()?.newId ?? randomId,
      unblock() {},
      // a trial run starts nothing outside
      afterCommit() {},
    }),
    wanted => Users.findOne(wanted),
  )
  void recallLogin()
  addEventListener('storage', compare)
  addEventListener('pageshow', compare)
  document.addEventListener('visibilitychange', compare)
  // a tab that was closed meanwhile may have left something
  setInterval(() => void (id.value && takeOver(id.value).then(sendAgain)), 30_000)
  watchForSignal()
  subscribeByName(AccountsApi.PUB.ME.name, [])
  connect(`${location.protocol === 'https:' ? 'wss' : 'ws'}://${location.host}/websocket`, resume)
}

function device(): string {
  let known = localStorage.getItem(DEVICE)
  if (!known) localStorage.setItem(DEVICE, (known = randomId() + randomId()))
  return known
}

const login = (email: string, password: string): Promise<SignedIn> =>
  AccountsApi.login.call({ user: { email }, password, device: device() })

/**
 * A lost link may take the answer with it, and what is repeated then is refused: the address has its account by now, the
 * mailed link is used up. Whoever can sign in with the new password has what he wanted.
 */
async function orLogin(work: Promise<SignedIn>, email: string, password: string): Promise<SignedIn> {
  let wasLost = false
  const stop = watch(connected, is => void (wasLost ||= !is), { flush: 'sync' })
  try {
    return await work
  } catch (refused) {
    if (!wasLost) throw refused
    return await login(email, password).catch(() => {
      throw refused
    })
  } finally {
    stop()
  }
}

export async function signIn(email: string, password: string): Promise<void> {
  await become(await login(email, password))
}

export async function signInWithToken(token: string): Promise<void> {
  await become(await AccountsApi.login.call({ resume: token }))
}

export async function signUp(given: Parameters<typeof AccountsApi.createUser.call>[0]): Promise<void> {
  const work = AccountsApi.createUser.call({ ...given, device: device() })
  await become(await orLogin(work, given.email, given.password))
}

/** `email` is whose password the mailed link sets; `leaves` says that he comes from another farm with the one he has. */
export async function resetPassword(token: string, password: string, email = '', leaves = false): Promise<void> {
  // where somebody else is signed in, the page begins anew, and the link in its address is used up
  const work = AccountsApi.resetPassword.call(token, password, leaves, device())
  await become(await orLogin(work, email, password), '/')
}

let leaving = false
/** The page loses one thing after the other, and nobody has closed any of it. */
export const signingOut = (): boolean => leaving

/** Begins anew at the first page, so that the next one isn't led to where the last one was. */
export async function signOut(): Promise<void> {
  leaving = true
  // the server ends the login; without it this device forgets its token all the same
  if (connected()) await Promise.race([AccountsApi.logout.call().catch(() => {}), pause(PATIENCE)])
  await become(undefined, '/')
}

export { reconnect }
