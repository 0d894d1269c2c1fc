import { computed, shallowRef } from 'vue'
import { randomId } from '../../documents/ids.ts'
import { trial } from '../../link/browser/calls.ts'
import { callServer, connect, reconnect, subscribeByName } from '../../link/browser/link.ts'
import { Failure } from '../../methods/failure.ts'
import { type PlatformUser, setCallerSource } from '../../rights/caller.ts'
import { AccountsApi, type SignedIn, Users } from '../users.ts'

const TOKEN = 'orvana.token'

const id = shallowRef<string>()
/** The stored token has not been answered yet. */
const asking = shallowRef(localStorage.getItem(TOKEN) !== null)

export const userId = (): string | undefined => id.value
const me = computed(() => (id.value ? Users.findOne(id.value) : undefined))
/** The signed-in user's document; reactive. */
export const user = () => me.value
/** Until it is known who is there, guards and layouts wait. */
export const signingIn = (): boolean => asking.value || (id.value !== undefined && me.value === undefined)
/** What requests outside the socket show. */
export const loginToken = (): string | null => localStorage.getItem(TOKEN)

type Watcher = (now: string | undefined, before: string | undefined) => unknown
const watchers = new Set<Watcher>()
/** Told when another user is there, or none: before anybody sees his data. */
export function onUserChange(watcher: Watcher): void {
  watchers.add(watcher)
}

async function become(signedIn: SignedIn | undefined): Promise<void> {
  if (signedIn) localStorage.setItem(TOKEN, signedIn.token)
  else localStorage.removeItem(TOKEN)
  // pictures and downloads are asked for by the browser itself, which sends no header of ours
  const secure = location.protocol === 'https:' ? '; Secure' : ''
  document.cookie = signedIn
    ? `orvana_token=${signedIn.token}; Path=/; SameSite=Strict; Expires=${signedIn.tokenExpires.toUTCString()}${secure}`
    : `orvana_token=; Path=/; SameSite=Strict; Max-Age=0${secure}`
  const before = id.value
  if (before !== signedIn?.id) await Promise.all([...watchers].map(watcher => watcher(signedIn?.id, before)))
  id.value = signedIn?.id
  asking.value = false
}

/** On every new connection, before anything else is asked. */
async function resume(): Promise<void> {
  const token = localStorage.getItem(TOKEN)
  if (!token) return become(undefined)
  try {
    await become((await callServer('login', [{ resume: token }], undefined, true)) as SignedIn)
  } catch (failure) {
    // a lost connection says nothing about the token
    if ((failure as Failure).error === 403) return become(undefined)
    throw failure
  }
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
  subscribeByName(AccountsApi.PUB.ME.name, [])
  connect(`${location.protocol === 'https:' ? 'wss' : 'ws'}://${location.host}/websocket`, resume)
}

export async function signIn(email: string, password: string): Promise<void> {
  await become(await AccountsApi.login.call({ user: { email }, password }))
}

export async function signInWithToken(token: string): Promise<void> {
  await become(await AccountsApi.login.call({ resume: token }))
}

export async function signUp(email: string, password: string, profile: Record<string, unknown>): Promise<void> {
  await become(await AccountsApi.createUser.call({ email, password, profile }))
}

export async function resetPassword(token: string, password: string): Promise<void> {
  await become(await AccountsApi.resetPassword.call(token, password))
}

export async function signOut(): Promise<void> {
  // without a connection this device forgets its token all the same
  void AccountsApi.logout.call().catch(() => {})
  await become(undefined)
}

export { reconnect }
