import { shallowRef, type ShallowRef } from '@vue/reactivity'
import { sentIds, setSent } from '../../documents/browser/mirror.ts'
import type { Document } from '../../documents/types.ts'
import { Failure } from '../../methods/failure.ts'
import { decode, encode, VERSION, type ToBrowser, type WireError } from '../wire.ts'

export type LinkStatus = 'connecting' | 'connected' | 'waiting' | 'failed' | 'offline'

interface Call {
  id: string
  text: string
  sent: boolean
  done(result: unknown): void
  failed(failure: Failure): void
}

interface Asked {
  name: string
  params: unknown[]
  /** On this connection; `ready` stays true while a lost one is made up for. */
  arrived: boolean
  ready: ShallowRef<boolean>
  refused: ShallowRef<Failure | undefined>
}

const status = shallowRef<LinkStatus>('connecting')
export const linkStatus = (): LinkStatus => status.value
export const connected = (): boolean => status.value === 'connected'

let socket: WebSocket | undefined
let address = ''
/** Signs in again on a new connection; only then may other calls go out. */
let signIn: (() => Promise<unknown>) | undefined
let admitted = false
let attempts = 0
let again: ReturnType<typeof setTimeout> | undefined
let heartbeat: ReturnType<typeof setInterval> | undefined
let counter = 0
let heard = 0

const calls = new Map<string, Call>()
const subscriptions = new Map<string, Asked>()
/** After a lost connection: what the server has sent anew. The rest goes once every subscription is ready again. */
let resent: Set<string> | undefined

const BEAT = 15_000

export function connect(url: string, resume: () => Promise<unknown>): void {
  address = url
  signIn = resume
  addEventListener('online', reconnect)
  addEventListener('offline', () => socket?.close())
  open()
}

/** Tries at once instead of waiting for the next turn. */
export function reconnect(): void {
  if (status.value === 'connected' || status.value === 'connecting') return
  attempts = 0
  open()
}

function open(): void {
  clearTimeout(again)
  if (socket && socket.readyState < WebSocket.CLOSING) return
  status.value = 'connecting'
  const opened = new WebSocket(address)
  socket = opened
  opened.onopen = () => opened.send(encode({ msg: 'connect', version: VERSION, support: [VERSION] }))
  opened.onmessage = event => receive(decode(event.data as string) as ToBrowser)
  opened.onclose = () => {
    if (socket === opened) lost()
  }
}

function lost(): void {
  socket = undefined
  admitted = false
  clearInterval(heartbeat)
  for (const call of [...calls.values()]) {
    if (!call.sent) continue
    // the server may have carried it out, so it is not sent again
    calls.delete(call.id)
    call.failed(new Failure('link.lost', 'common.connectionLost'))
  }
  if (status.value === 'failed') return
  status.value = navigator.onLine ? 'waiting' : 'offline'
  const wait = Math.min(30_000, 500 * 2 ** attempts++) * (0.7 + Math.random() * 0.6)
  again = setTimeout(open, wait)
}

async function greeted(): Promise<void> {
  attempts = 0
  heard = Date.now()
  clearInterval(heartbeat)
  heartbeat = setInterval(beat, BEAT)
  try {
    await signIn?.()
  } catch {
    if (!socket) return
  }
  status.value = 'connected'
  admitted = true
  resent = new Set()
  for (const [id, asked] of subscriptions) {
    asked.arrived = false
    post({ msg: 'sub', id, name: asked.name, params: asked.params })
  }
  for (const call of calls.values()) if (!call.sent) send(call)
  dropUnsent()
}

/** A phone that slept doesn't notice that its connection is gone. */
function beat(): void {
  if (Date.now() - heard > 2.5 * BEAT) return socket?.close()
  post({ msg: 'ping' })
}

function receive(message: ToBrowser): void {
  heard = Date.now()
  switch (message.msg) {
    case 'connected':
      return void greeted()
    case 'failed':
      status.value = 'failed'
      return
    case 'ping':
      return post({ msg: 'pong', id: message.id })
    case 'added':
      resent?.add(`${message.collection}/${message.id}`)
      return setSent(message.collection, message.id, () => ({ ...message.fields, _id: message.id }))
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
    case 'result': {
      const call = calls.get(message.id)
      calls.delete(message.id)
      if (message.error) call?.failed(failureOf(message.error))
      else call?.done(message.result)
      return
    }
    case 'error':
      return console.error('The server did not understand:', message.reason)
  }
}

function changed(
  former: Document | undefined,
  { id, fields, cleared }: Extract<ToBrowser, { msg: 'changed' }>,
): Document {
  const document: Document = { ...former, ...fields, _id: id }
  for (const key of cleared ?? []) delete document[key]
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
  for (const [collection, ids] of sentIds())
    for (const id of ids) if (!kept.has(`${collection}/${id}`)) setSent(collection, id, () => undefined)
}

const failureOf = ({ error, reason, details }: WireError) => new Failure(error, reason, details)

function post(message: unknown): void {
  if (socket?.readyState === WebSocket.OPEN) socket.send(encode(message))
}

function send(call: Call): void {
  call.sent = true
  socket?.send(call.text)
}

/** `first` is for signing in, which other calls wait for. */
export function callServer(method: string, params: unknown[], randomSeed?: string, first = false): Promise<unknown> {
  return new Promise((done, failed) => {
    const id = String(++counter)
    const text = encode({ msg: 'method', method, params, id, ...(randomSeed && { randomSeed }) })
    const call: Call = { id, text, sent: false, done, failed }
    calls.set(id, call)
    if (admitted || (first && socket?.readyState === WebSocket.OPEN)) send(call)
  })
}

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
  if (admitted) post({ msg: 'sub', id, name, params })
  return {
    ready: () => asked.ready.value,
    refused: () => asked.refused.value,
    stop() {
      if (subscriptions.delete(id) && admitted) post({ msg: 'unsub', id })
    },
  }
}
