import type { Duplex } from 'node:stream'
import type { RawData, WebSocket } from 'ws'
import { Cursor } from '../../documents/collection.ts'
import { randomId, seededIds } from '../../documents/ids.ts'
import { settled } from '../../documents/server/engine.ts'
import { admit } from '../../methods/admission.ts'
import { Failure } from '../../methods/failure.ts'
import { publications } from '../../methods/publication.ts'
import { securityQueryWrapper } from '../../rights/owned.ts'
import { decode, encode, VERSION, type ToBrowser, type ToServer } from '../wire.ts'
import { sourceOf } from './bodies.ts'
import { Context, within, type Connection } from './context.ts'
import { follow, forget, type LiveQuery, type Viewer } from './live.ts'
import { perform, toWire } from './perform.ts'

interface Subscription {
  name: string
  params: unknown[]
  queries: LiveQuery[]
}

/** More waiting calls than any page makes: somebody floods the server. */
const MOST_WAITING = 20_000
const MEGABYTE = 1024 * 1024
/** Bytes of waiting calls from which on no more are read until some have been answered. */
const MOST_HELD = 16 * MEGABYTE
/** Bytes that a browser has not taken yet: one that asks on and on without reading would fill the memory. */
const MOST_UNSENT = 128 * MEGABYTE

export const sessions = new Set<Session>()

/** One browser's connection: its calls are answered in order, its subscriptions live as long as it does. */
export class Session implements Viewer, Connection {
  readonly id = randomId()
  readonly follows = new Map<string, LiveQuery[]>()
  userId: string | undefined
  token: string | undefined
  private readonly socket: WebSocket
  private readonly wire: Duplex
  private readonly address: string
  private readonly subscriptions = new Map<string, Subscription>()
  private readonly waiting: (() => Promise<void>)[] = []
  private held = 0
  private busy = false
  private greeted = false

  constructor(socket: WebSocket, wire: Duplex, address: string) {
    this.socket = socket
    this.wire = wire
    this.address = address
    sessions.add(this)
    socket.on('message', data => this.receive(data))
    socket.on('close', () => this.end())
    socket.on('error', () => socket.terminate())
  }

  send(text: string): void {
    if (this.socket.readyState !== this.socket.OPEN) return
    if (this.socket.bufferedAmount > MOST_UNSENT) return this.socket.terminate()
    // what is said at once leaves in one piece
    if (!this.wire.writableCorked) {
      this.wire.cork()
      process.nextTick(() => this.wire.uncork())
    }
    this.socket.send(text)
  }

  tell(message: ToBrowser): void {
    this.send(encode(message))
  }

  becomes(userId: string | undefined, token?: string): void {
    this.userId = userId
    this.token = token
    this.renew()
  }

  /** The caller's rights have changed: what a publication no longer gives him leaves his page at once. */
  renew(): void {
    settled(() => {
      for (const subscription of this.subscriptions.values()) this.run(subscription)
    })
  }

  close(): void {
    this.socket.close(1001)
  }

  private end(): void {
    sessions.delete(this)
    this.waiting.length = 0
    this.subscriptions.clear()
    forget(this)
  }

  private receive(data: RawData): void {
    let message: ToServer
    try {
      message = decode((data as Buffer).toString('utf8')) as ToServer
    } catch {
      return this.tell({ msg: 'error', reason: 'Bad request' })
    }
    if (typeof message !== 'object' || message === null) return this.tell({ msg: 'error', reason: 'Bad request' })
    if (message.msg === 'connect') return this.greet(message)
    if (message.msg === 'ping')
      return this.tell({ msg: 'pong', ...(typeof message.id === 'string' && { id: message.id }) })
    if (message.msg === 'pong') return
    const known = ['method', 'sub', 'unsub'].includes(message.msg)
    if (!known || !this.greeted || typeof message.id !== 'string')
      return this.tell({ msg: 'error', reason: 'Bad request' })
    if (this.waiting.length > MOST_WAITING) return this.socket.terminate()
    const { length } = data as Buffer
    this.held += length
    if (this.held > MOST_HELD) this.socket.pause()
    this.waiting.push(() => {
      this.held -= length
      if (this.socket.isPaused && this.held <= MOST_HELD) this.socket.resume()
      return this.serve(message as Exclude<ToServer, { msg: 'connect' | 'ping' | 'pong' }>)
    })
    this.next()
  }

  private greet({ version }: { version: string }): void {
    this.greeted = version === VERSION
    this.tell(this.greeted ? { msg: 'connected', session: this.id } : { msg: 'failed', version: VERSION })
    if (!this.greeted) this.socket.close(1002)
  }

  private next(): void {
    if (this.busy) return
    const work = this.waiting.shift()
    if (!work) return
    this.busy = true
    void work()
  }

  /** Called once for each piece of work, when the caller's next one may start. */
  private readonly release = (): void => {
    this.busy = false
    this.next()
  }

  private serve(message: Exclude<ToServer, { msg: 'connect' | 'ping' | 'pong' }>): Promise<void> {
    if (message.msg === 'method') return this.call(message)
    if (message.msg === 'sub') this.subscribe(message)
    else this.unsubscribe(message.id)
    this.release()
    return Promise.resolve()
  }

  private async call({ id, method, params, randomSeed }: Extract<ToServer, { msg: 'method' }>): Promise<void> {
    let released = false
    const unblock = () => {
      if (!released) {
        released = true
        this.release()
      }
    }
    const context = this.context({
      newId: typeof randomSeed === 'string' ? seededIds(randomSeed.slice(0, 100)) : randomId,
      connection: this,
      unblock,
    })
    const reply = (answer: { result?: unknown } | { error: unknown }) => {
      this.tell({ msg: 'updated', methods: [id] })
      if ('error' in answer) this.tell({ msg: 'result', id, error: toWire(answer.error) })
      else this.tell({ msg: 'result', id, ...(answer.result !== undefined && { result: answer.result }) })
    }
    try {
      await perform(context, String(method), Array.isArray(params) ? params : [], reply, unblock)
    } finally {
      unblock()
    }
  }

  private subscribe({ id, name, params }: Extract<ToServer, { msg: 'sub' }>): void {
    if (this.subscriptions.has(id)) return
    const subscription: Subscription = { name: String(name), params: Array.isArray(params) ? params : [], queries: [] }
    this.subscriptions.set(id, subscription)
    settled(() => {
      if (this.subscriptions.get(id) !== subscription) return
      const failure = this.run(subscription)
      if (failure === undefined) return this.tell({ msg: 'ready', subs: [id] })
      this.subscriptions.delete(id)
      this.tell({ msg: 'nosub', id, error: toWire(failure) })
    })
  }

  private unsubscribe(id: string): void {
    const subscription = this.subscriptions.get(id)
    if (!subscription) return
    this.subscriptions.delete(id)
    settled(() => {
      follow(this, [], subscription.queries)
      this.tell({ msg: 'nosub', id })
    })
  }

  /** Asks the publication what it gives this caller now; a refusal gives nothing. */
  private run(subscription: Subscription): unknown {
    let cursors: readonly Cursor<unknown>[] = []
    let failure: unknown
    try {
      cursors = within(this.context({}), () => this.cursors(subscription))
    } catch (error) {
      failure = error
    }
    subscription.queries = follow(this, cursors, subscription.queries)
    return failure
  }

  private cursors({ name, params }: Subscription): readonly Cursor<unknown>[] {
    const publication = publications.get(name)
    const source = sourceOf(name)
    if (!publication || !source) throw new Failure(404, 'common.unknownPublication', name)
    const given = source.give(...admit(publication, params))
    const cursors = (Array.isArray(given) ? given : given ? [given] : []) as Cursor<unknown>[]
    if (source.ownership === 'as asked') return cursors
    return cursors.map(({ collection, selector, options }) => {
      const owned = securityQueryWrapper({ ...selector }, this.userId, source.ownership === 'own and shared')
      return new Cursor(collection, owned, options)
    })
  }

  private context(given: ConstructorParameters<typeof Context>[1]): Context {
    return new Context(() => this.userId, { address: this.address, ...given })
  }
}
