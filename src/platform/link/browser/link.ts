import { shallowRef, type ShallowRef } from '@vue/reactivity'
import { sentDocuments, setSent } from '../../documents/browser/mirror.ts'
import type { Document } from '../../documents/types.ts'
import type { Failure } from '../../methods/failure.ts'
import { encode, type ToBrowser, type ToServer, type WireError } from '../wire.ts'
import { inOrder } from './inbox.ts'
import { expectSign, hearPong, isSilent, sign, watchPulse } from './pulse.ts'
import { openSocket } from './socket.ts'
import {
  addCall,
  answerCalls,
  awaitsAnswer,
  type Answer,
  type Answered,
  failureOf,
  type Sending,
  forgetCalls,
  loseCalls,
  sendCalls,
  SENT,
  settleCall,
  takeBack,
} from './waiting.ts'

export type { Answered }

/** Silent: it stands, but nothing gets through. The device goes on as without one until the server gives a sign. */
export type LinkStatus = 'connecting' | 'connected' | 'silent' | 'waiting' | 'failed' | 'offline'

interface Asked {
  name: string
  params: unknown[]
  /** On this connection; `ready` stays true while a lost one is made up for. */
  arrived: boolean
  ready: ShallowRef<boolean>
  refused: ShallowRef<Failure | undefined>
}

const status = shallowRef<Exclude<LinkStatus, 'silent'>>('connecting')
export const linkStatus = (): LinkStatus => (status.value === 'connected' && isSilent() ? 'silent' : status.value)
export const connected = (): boolean => linkStatus() === 'connected'

let socket: WebSocket | undefined
let address = ''
/** Signs in again on a new connection; only then may other calls go out. */
let signIn: (() => Promise<unknown>) | undefined
/** The server follows what this page subscribes to. */
let admitted = false
/** Calls whose answers the server has announced. */
const arriving = new Set<string>()
let attempts = 0
let again: ReturnType<typeof setTimeout> | undefined
let opened = 0
let counter = 0

const subscriptions = new Map<string, Asked>()
/**
 * While the page shows more than the server has sent on this connection: the fields that it has sent, by document. The rest
 * goes once every subscription is ready again.
 */
let resent: Map<string, Set<string>> | undefined

/** What the device remembers of the server, which speaks for it while it can't be reached. */
export interface StandIn {
  /** When the server was asked. */
  at: Date
  /** By the names of the publications: null, or why they gave nothing. */
  subscriptions: ReadonlyMap<string, WireError | null>
  answer(method: string, params: readonly unknown[]): Answered | undefined
}
const standIn = shallowRef<StandIn>()
/** The device was to answer for the server, and knows nothing of the farm; reactive. */
const blank = shallowRef(false)
export const isBlank = (): boolean => blank.value
/** The device itself answers for the server; reactive. */
export const isRemembering = (): boolean => standIn.value !== undefined
/** Of when that is; reactive. */
export const rememberedAt = (): Date | undefined => standIn.value?.at

/** A connection that is being made gets this long before somebody who is in a hurry begins another one. */
const PATIENCE = 3000
/** The longest pause between two attempts: somebody who looks at the page may have a signal again at any moment. */
const PAUSE = 5000
const PAUSE_HIDDEN = 30_000

export function connect(url: string, resume: () => Promise<unknown>): void {
  address = url
  signIn = resume
  addEventListener('online', () => {
    // what was begun without a network may hang for long
    if (!connected()) giveUp()
    reconnect()
  })
  addEventListener('offline', giveUp)
  // timers of a hidden page are slow, and whoever comes back to it doesn't want to wait for the next one
  document.addEventListener('visibilitychange', () => {
    if (!document.hidden) reconnect()
  })
  watchPulse({
    socket: () => socket,
    isAwaited,
    isReceiving: () => arriving.size > 0,
    ask: () => post({ msg: 'ping' }),
    giveUp,
    revive: () => admitted && goOn(),
  })
  open()
}

/** The page has asked something that the server has not answered yet. */
export const isAwaited = (): boolean => awaitsAnswer() || [...subscriptions.values()].some(asked => !asked.arrived)

export const linkAddress = (): string => address

/** Until the server is there. Whatever it sent to this page is newer. */
export function standInWith(
  given: (StandIn & { documents: readonly [string, readonly Document[]][] }) | undefined,
): void {
  if (connected()) return
  blank.value = !given
  if (!given) return
  // a silent server that is heard again sends none of this anew
  if (admitted)
    resent ??= new Map(sentDocuments().map(([name, held]) => [`${name}/${held._id}`, new Set(Object.keys(held))]))
  const { documents, ...known } = given
  for (const [collection, held] of documents)
    for (const document of held) setSent(collection, document._id, former => ({ ...document, ...former }))
  standIn.value = known
  for (const asked of subscriptions.values()) rememberFor(asked)
  answerCalls(known.answer)
}

function rememberFor({ name, ready, refused }: Asked): void {
  const known = standIn.value?.subscriptions.get(name)
  if (known === undefined || ready.value) return
  refused.value = known ? failureOf(known) : undefined
  ready.value = true
}

/** Tries at once instead of waiting for the next turn. */
export function reconnect(): void {
  if (connected() || (socket && Date.now() - opened < PATIENCE)) return
  giveUp()
  attempts = 0
  open()
}

/** For good: the page is about to go. */
export function disconnect(): void {
  forgetCalls()
  address = ''
  giveUp()
}

function open(): void {
  clearTimeout(again)
  if (socket || !address) return
  status.value = 'connecting'
  opened = Date.now()
  expectSign()
  const made = openSocket(address, {
    sign,
    hear: message => inOrder(() => receive(message, made)),
    // what had arrived before still counts
    closed: () => inOrder(() => socket === made && lost()),
  })
  socket = made
}

/** Without waiting for the other side to agree, which on a dead line takes long. */
function giveUp(): void {
  if (!socket) return
  socket.onopen = socket.onmessage = socket.onclose = null
  socket.close()
  lost()
}

function lost(): void {
  socket = undefined
  admitted = false
  arriving.clear()
  loseCalls()
  if (status.value === 'failed') return
  status.value = navigator.onLine ? 'waiting' : 'offline'
  const wait = Math.min(document.hidden ? PAUSE_HIDDEN : PAUSE, 500 * 2 ** attempts++) * (0.7 + Math.random() * 0.6)
  again = setTimeout(open, wait)
}

async function greeted(link: WebSocket): Promise<void> {
  try {
    await signIn?.()
  } catch {
    // nobody is to be asked to sign in, nor his calls to be refused, because the server could not answer just now
    if (socket === link) giveUp()
    return
  }
  if (socket !== link) return
  attempts = 0
  status.value = 'connected'
  admitted = true
  resent = new Map()
  for (const [id, asked] of subscriptions) {
    asked.arrived = false
    post({ msg: 'sub', id, name: asked.name, params: asked.params })
  }
  goOn()
}

/** The server speaks for itself again, and gets what has waited for it. */
function goOn(): void {
  standIn.value = undefined
  blank.value = false
  sendCalls(write)
  dropUnsent()
}

function receive(message: ToBrowser, link: WebSocket): void {
  switch (message.msg) {
    case 'connected':
      if (socket === link) void greeted(link)
      return
    case 'failed':
      status.value = 'failed'
      return
    case 'ping':
      return post({ msg: 'pong', ...(message.id && { id: message.id }) })
    case 'pong':
      return message.id === SENT ? hearPong() : undefined
    case 'added':
      resent?.set(`${message.collection}/${message.id}`, new Set(['_id']))
      return setSent(message.collection, message.id, former => changed(resent && former, message))
    case 'changed':
      return setSent(message.collection, message.id, former => changed(former, message))
    case 'removed':
      return setSent(message.collection, message.id, () => undefined)
    case 'ready':
      for (const id of message.subs) settle(id)
      return dropUnsent()
    case 'nosub':
      settle(message.id, message.error)
      return dropUnsent()
    case 'updated':
      return message.methods.forEach(id => arriving.add(id))
    case 'result':
      arriving.delete(message.id)
      return settleCall(message)
    case 'error':
      return console.error('The server did not understand:', message.reason)
  }
}

type Change = Omit<Extract<ToBrowser, { msg: 'changed' }>, 'msg'>

function changed(former: Document | undefined, { collection, id, fields, cleared = [] }: Change): Document {
  const document: Document = { ...former, ...fields, _id: id }
  for (const key of cleared) delete document[key]
  const known = resent?.get(`${collection}/${id}`)
  for (const key of Object.keys(fields ?? {})) known?.add(key)
  return document
}

function settle(id: string, error?: WireError): void {
  const asked = subscriptions.get(id)
  if (!asked) return
  asked.refused.value = error && failureOf(error)
  asked.arrived = true
  asked.ready.value = true
}

/** What was shown before the connection was lost stays until it is known to be gone. */
function dropUnsent(): void {
  if (!resent || [...subscriptions.values()].some(asked => !asked.arrived)) return
  const kept = resent
  resent = undefined
  for (const [collection, { _id }] of sentDocuments())
    setSent(collection, _id, former => only(former, kept.get(`${collection}/${_id}`)))
}

function only(document: Document | undefined, fields: Set<string> | undefined): Document | undefined {
  if (!document || !fields) return undefined
  const entries = Object.entries(document)
  const sent = entries.filter(([key]) => fields.has(key))
  return sent.length === entries.length ? document : (Object.fromEntries(sent) as Document)
}

function write(text: string): void {
  if (socket?.readyState === WebSocket.OPEN) socket.send(text)
}
const post = (message: ToServer): void => write(encode(message))

const road = () => (connected() ? write : undefined)

/** With a seed, the call is repeated after a lost link. */
export function callServer(method: string, params: unknown[], seed: string, sending: Partial<Sending> = {}): Answer {
  const answer = addCall({ method, params, seed, ...sending }, road)
  if (standIn.value) answerCalls(standIn.value.answer)
  return answer
}

/** Of a call that an earlier page had sent and taken back. */
export const takeBackCall = (seed: string, params: readonly unknown[]): Promise<boolean> => takeBack(seed, params, road)

/** On a new link, ahead of everything that waits for it. */
export const callFirst = (method: string, params: unknown[]): Promise<unknown> =>
  addCall({ method, params, seed: undefined }, () => write).result

export interface Subscription {
  /** Reactive: all that it gives has arrived. */
  ready(): boolean
  /** Reactive: why the server refused it. */
  refused(): Failure | undefined
  stop(): void
}

export function subscribeByName(name: string, params: unknown[]): Subscription {
  const id = `s${++counter}`
  const asked: Asked = { name, params, arrived: false, ready: shallowRef(false), refused: shallowRef() }
  subscriptions.set(id, asked)
  rememberFor(asked)
  if (admitted) post({ msg: 'sub', id, name, params })
  return {
    ready: () => asked.ready.value,
    refused: () => asked.refused.value,
    stop() {
      if (subscriptions.delete(id) && admitted) post({ msg: 'unsub', id })
    },
  }
}
