import type { Duplex } from 'node:stream'
import type { RawData, WebSocket } from 'ws'
import { Cursor } from '../../documents/collection.ts'
import { randomId, seededIds } from '../../documents/ids.ts'
import { settled } from '../../documents/server/engine.ts'
import { admit } from '../../methods/admission.ts'
import { Failure } from '../../methods/failure.ts'
import { publications } from '../../methods/publication.ts'
import { securityQueryWrapper } from '../../rights/owned.ts'
import { decode, encode, type MethodMessage, VERSION, type ToBrowser, type ToServer } from '../wire.ts'
import { sourceOf } from './bodies.ts'
import { Context, within, type Connection } from './context.ts'
import { toWire } from './errors.ts'
import type { Answer } from './once.ts'
import { perform } from './perform.ts'
import type { LiveQuery } from './queries.ts'
import { soon } from './turns.ts'
import { Viewer } from './viewer.ts'

interface Subscription {
  name: string
  params: unknown[]
  queries: LiveQuery[]
}

type Ordered = Exclude<ToServer, { msg: 'connect' | 'ping' | 'pong' }>

const MEGABYTE = 1024 * 1024
/** More than any page asks for: somebody floods the server. */
const MOST = { waiting: 20_000, subscriptions: 1000, idLength: 100 }
/** Bytes of waiting calls from which on no more are read until some have been answered. */
const MOST_HELD = 16 * MEGABYTE
/** Bytes on their way to a browser, from which on large answers wait. */
const MUCH_UNSENT = 2 * MEGABYTE
/** A browser that asks on and on without reading would fill the memory. */
const MOST_UNSENT = 128 * MEGABYTE

/** Phones vanish without a word: after this many beats without one the link is given up. */
const BEAT = 15_000
const SILENT_BEATS = 3

export const sessions = new Set<Session>()
let heart: NodeJS.Timeout | undefined

/** One browser's connection: its calls are answered in order, its subscriptions live as long as it does. */
export class Session implements Connection {
  readonly id = randomId()
  userId: string | undefined
  token: string | undefined
  private readonly socket: WebSocket
  private readonly wire: Duplex
  private readonly address: string
  private readonly viewer: Viewer
  private readonly subscriptions = new Map<string, Subscription>()
  private readonly waiting: (() => Promise<void>)[] = []
  private held = 0
  private busy = false
  private greeted = false
  private silent = 0

  constructor(socket: WebSocket, wire: Duplex, address: string) {
    this.socket = socket
    this.wire = wire
    this.address = address
    this.viewer = new Viewer({
      send: text => this.send(text),
      isFull: () => socket.bufferedAmount > MUCH_UNSENT,
    })
    sessions.add(this)
    heart ??= setInterval(() => sessions.forEach(session => session.beat()), BEAT).unref()
    socket.on('message', data => this.receive(data))
    socket.on('close', () => this.end())
    socket.on('error', () => socket.terminate())
  }

  private send(text: string): void {
    if (this.socket.readyState !== this.socket.OPEN) return
    if (this.socket.bufferedAmount > MOST_UNSENT) return this.socket.terminate()
    // what is said at once leaves in one piece
    if (!this.wire.writableCorked) {
      this.wire.cork()
      process.nextTick(() => this.wire.uncork())
    }
    this.socket.send(text)
  }

  private tell(message: ToBrowser): void {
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

  /** The server itself ends: what is still on its way stays where it is. */
  abandon(): void {
    this.end()
    this.close()
  }

  /** Counted in beats and not in time, so that a server that was busy or asleep doesn't blame its clients. */
  beat(): void {
    // nothing is read while too much waits
    if (this.socket.isPaused) return
    if (this.silent++ >= SILENT_BEATS) return this.socket.terminate()
    this.tell({ msg: 'ping' })
  }

  private end(): void {
    sessions.delete(this)
    if (!sessions.size) {
      clearInterval(heart)
      heart = undefined
    }
    this.waiting.length = 0
    this.subscriptions.clear()
    this.viewer.close()
  }

  private receive(data: RawData): void {
    this.silent = 0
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
    if (!known || !this.greeted || typeof message.id !== 'string' || message.id.length > MOST.idLength)
      return this.tell({ msg: 'error', reason: 'Bad request' })
    if (this.waiting.length > MOST.waiting) return this.socket.terminate()
    const { length } = data as Buffer
    this.held += length
    if (this.held > MOST_HELD) this.socket.pause()
    this.waiting.push(() => {
      this.held -= length
      if (this.socket.isPaused && this.held <= MOST_HELD) this.socket.resume()
      return this.serve(message as Ordered)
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
    // thousands may wait: one that started the next by itself would pile them up on the stack
    if (this.waiting.length) soon(() => this.next())
  }

  private async serve(message: Ordered): Promise<void> {
    let released = false
    const release = () => {
      if (released) return
      released = true
      this.release()
    }
    try {
      if (message.msg === 'method') await this.call(message, release)
      else if (message.msg === 'sub') this.subscribe(message)
      else this.unsubscribe(message.id)
    } catch (error) {
      // a fault of ours ends what it happened in, and nothing else
      console.error(error)
    }
    release()
  }

  private async call({ id, method, params, randomSeed, again }: MethodMessage, release: () => void): Promise<void> {
    const seed = typeof randomSeed === 'string' && randomSeed ? randomSeed.slice(0, 100) : undefined
    // whoever comes next on this connection, the call stays the work of the one who made it
    const caller = { id: this.userId }
    const connection: Connection = {
      becomes: (userId, token) => {
        caller.id = userId
        this.becomes(userId, token)
      },
      token: this.token,
    }
    const context = new Context(() => caller.id, {
      address: this.address,
      newId: seed ? seededIds(seed) : randomId,
      connection,
      unblock: release,
    })
    const reply = (answer: Answer) => {
      this.tell({ msg: 'updated', methods: [id] })
      if ('error' in answer) this.tell({ msg: 'result', id, error: toWire(answer.error) })
      else this.tell({ msg: 'result', id, ...(answer.result !== undefined && { result: answer.result }) })
    }
    const sent = seed && caller.id ? { call: `${caller.id}/${seed}`, again: again === true } : undefined
    await perform(context, String(method), Array.isArray(params) ? params : [], reply, release, sent)
  }

  private subscribe({ id, name, params }: Extract<ToServer, { msg: 'sub' }>): void {
    if (this.subscriptions.has(id)) return
    if (this.subscriptions.size >= MOST.subscriptions)
      return this.tell({ msg: 'nosub', id, error: toWire(new Failure(429, 'common.tooManyTries')) })
    const subscription: Subscription = { name: String(name), params: Array.isArray(params) ? params : [], queries: [] }
    this.subscriptions.set(id, subscription)
    const isOpen = () => this.subscriptions.get(id) === subscription
    settled(() => {
      if (!isOpen()) return
      const failure = this.run(subscription, () => isOpen() && this.tell({ msg: 'ready', subs: [id] }))
      if (failure === undefined) return
      this.subscriptions.delete(id)
      this.tell({ msg: 'nosub', id, error: toWire(failure) })
    })
  }

  private unsubscribe(id: string): void {
    const subscription = this.subscriptions.get(id)
    if (!subscription) return
    this.subscriptions.delete(id)
    settled(() => this.viewer.follow([], subscription.queries, () => this.tell({ msg: 'nosub', id })))
  }

  /** Asks the publication what it gives this caller now; a refusal gives nothing. */
  private run(subscription: Subscription, arrived?: () => void): unknown {
    try {
      const cursors = within(new Context(() => this.userId, { address: this.address }), () =>
        this.cursors(subscription),
      )
      subscription.queries = this.viewer.follow(cursors, subscription.queries, arrived)
      return undefined
    } catch (failure) {
      subscription.queries = this.viewer.follow([], subscription.queries)
      return failure
    }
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
}
