import type { Duplex } from 'node:stream'
import { setImmediate as nextTurn, setTimeout as rest } from 'node:timers/promises'
import type { WebSocket } from 'ws'
import { placeOf } from '../../accounts/server/throttle.ts'
import { Cursor } from '../../documents/collection.ts'
import { randomId, seededIds } from '../../documents/ids.ts'
import { settled } from '../../documents/server/engine.ts'
import { admit } from '../../methods/admission.ts'
import { Failure } from '../../methods/failure.ts'
import { publications } from '../../methods/publication.ts'
import { securityQueryWrapper } from '../../rights/owned.ts'
import { largest } from '../../schema/sizes.ts'
import {
  type CancelMessage,
  decode,
  encode,
  encodeInPieces,
  type MethodMessage,
  VERSION,
  type ToBrowser,
  type ToServer,
} from '../wire.ts'
import { sourceOf } from './bodies.ts'
import { Context, within, type Connection } from './context.ts'
import { restBeforeTrial, restOwed, TOO_LONG } from './debts.ts'
import { toWire } from './errors.ts'
import { isTelling, whenTold } from './live.ts'
import { type Answer, takeBack } from './repeatedCalls.ts'
import { canBeUndone, perform } from './perform.ts'
import type { LiveQuery } from './queries.ts'
import { Pace } from './pace.ts'
import { pack, WORTH_PACKING } from './pack.ts'
import { Written } from './reader.ts'
import { AT_ONCE, isLate, later, Places, soon, whenFree } from './turns.ts'
import { Viewer } from './viewer.ts'

interface Subscription {
  name: string
  params: unknown[]
  /** Bytes that it was asked with. */
  size: number
  queries: LiveQuery[]
}

type Ordered = Exclude<ToServer, { msg: 'connect' | 'ping' | 'pong' | 'cancel' }>

const MEGABYTE = 1024 * 1024
/**
 * More than any page asks for: somebody floods the server. The fullest pages follow some forty lists, and a family may have
 * all its tabs and phones signed in as one person.
 */
const MOST = { waiting: 20_000, subscriptions: 200, subscriptionsOfPerson: 1000, idLength: 100 }
/**
 * Bytes of all open subscriptions of one person, or of the visitors from one place. What they ask for is kept, and takes
 * some twenty times as much; the largest farms name some hundred kilobytes of ids.
 */
const MOST_ASKED = 4 * MEGABYTE
/** Bytes of waiting calls from which on no more are read until some have been answered. */
const MOST_HELD = { person: 16 * MEGABYTE, stranger: MEGABYTE / 8 }
/** Whoever has not signed in has nothing larger to say. */
const LONGEST_OF_STRANGER = MEGABYTE / 8
/**
 * A longer message may take a tenth of a second, and somebody may send one after the other: they are read one at a time, and
 * after each the others have this many times as long.
 */
const LONG = MEGABYTE / 8
const RESTS = 4
const longOnes = new Places(1)
/** Signs of an answer after which others may have their turn, in however few records. */
const MUCH_WRITTEN = MEGABYTE / 8
/**
 * Browsers that ask on and on without reading, or end no message, would fill the memory: what all of one person or place may
 * leave so.
 */
const MOST_UNFINISHED = { person: 64 * MEGABYTE, stranger: 8 * MEGABYTE, place: 256 * MEGABYTE }
/** Counted each time that so much more is on its way to one of them. */
const WORTH_COUNTING = MEGABYTE / 16

/** Phones vanish without a word: after this many beats without one the link is given up. */
const BEAT = 15_000
const SILENT_BEATS = 3

/** Signs that are said at once, from which on they leave as they are: a slow line then brings something every second. */
const LONG_LIST = 32 * 1024

const beginOfResult = (id: string) => `{"msg":"result","id":${JSON.stringify(id)},"result":`

const seedOf = (given: unknown): string | undefined =>
  typeof given === 'string' && given ? given.slice(0, 100) : undefined
/** Names a call for good; a stranger's has no such name. */
function callName(userId: string | undefined, randomSeed: unknown): string | undefined {
  const seed = seedOf(randomSeed)
  return userId && seed && `${userId}/${seed}`
}

export const sessions = new Set<Session>()
/**
 * Answers that wait for their next turn to be written on, by person or place. What was read for them fills the memory, so
 * his next call waits for them.
 */
const unwritten = new Map<string, number>()
function countUnwritten(whose: string, more: 1 | -1): void {
  const count = (unwritten.get(whose) ?? 0) + more
  if (count) unwritten.set(whose, count)
  else unwritten.delete(whose)
}
/** By publication, the links on which it still has to be asked anew. */
const unrenewed = new Map<string, Set<Session>>()

/** For a publication whose rights hang on documents that it doesn't send: they have changed. */
export function renewPublication({ name }: { name: string }): void {
  settled(() => {
    const links = unrenewed.get(name)
    if (links) return sessions.forEach(session => links.add(session))
    unrenewed.set(name, new Set(sessions))
    renewLinks(name)
  })
}

/** Thousands of visitors may follow it. */
function renewLinks(name: string): void {
  const links = unrenewed.get(name)!
  for (const session of links) {
    links.delete(session)
    session.renew(name)
    if (isLate()) return later(() => settled(() => renewLinks(name)))
  }
  unrenewed.delete(name)
}

let heart: NodeJS.Timeout | undefined

/** One browser's connection: its calls are answered in order, its subscriptions live as long as it does. */
export class Session implements Connection {
  readonly id = randomId()
  userId: string | undefined
  token: string | undefined
  private readonly socket: WebSocket
  private readonly wire: Duplex
  private readonly address: string
  private readonly place: string
  private readonly pace: Pace
  private readonly viewer: Viewer
  private readonly subscriptions = new Map<string, Subscription>()
  /** Subscriptions that have to be asked anew for whoever is there now. */
  private readonly stale = new Set<Subscription>()
  private renewing = false
  /** What has arrived and is still to be decoded. */
  private readonly unread: Buffer[] = []
  private readonly waiting: { message: Ordered; length: number; wasTried?: boolean }[] = []
  private held = 0
  private asked = 0
  private uncounted = 0
  private begun = 0
  private busy = false
  /** Calls that are to be taken back, each once the one before had its turn. */
  private cancelled = 0
  private mayCancel = Promise.resolve()
  private greeted = false
  private silent = 0
  /** What is said at once, and whether it may leave as one list, and packed. */
  private said: string[] = []
  private saidLength = 0
  private takesLists = false
  private takesPacked = false
  /** Answers that follow one which is still being written. */
  private behind: (() => void)[] | undefined

  constructor(socket: WebSocket, wire: Duplex, address: string) {
    this.socket = socket
    this.wire = wire
    this.address = address
    this.place = placeOf(address)
    const pace = (this.pace = new Pace(socket))
    this.viewer = new Viewer({
      send: text => {
        pace.count(text.length)
        this.say(text)
      },
      isFull: () => pace.isFull(),
      later: work => (pace.isFull() ? pace.whenFree(work) : later(work, this.whose, this.place)),
    })
    sessions.add(this)
    heart ??= setInterval(() => sessions.forEach(session => session.beat()), BEAT).unref()
    wire.prependListener('data', ({ length }: Buffer) => {
      this.begun += length
      this.count(length)
    })
    socket.on('message', data => this.receive(data as Buffer))
    socket.on('close', () => this.end())
    socket.on('error', () => socket.terminate())
  }

  /** Who shares one turn: all links of a person, or of a place's strangers. */
  private get whose(): string {
    return this.userId ?? this.place
  }

  private say(text: string): void {
    if (!this.said.length) process.nextTick(() => this.sendSaid())
    this.said.push(text)
    this.saidLength += text.length
    if (this.saidLength >= LONG_LIST) this.sendSaid()
  }

  private sendSaid(): void {
    const { said } = this
    this.said = []
    this.saidLength = 0
    if (this.takesLists && said.length > 1) this.send(`[${said.join()}]`)
    else for (const text of said) this.send(text)
    this.pace.ask()
  }

  /** The parts of one message: to join those of a long one takes long. */
  private send(...parts: (string | Uint8Array)[]): void {
    if (this.socket.readyState !== this.socket.OPEN) return
    const length = parts.reduce((sum, part) => sum + part.length, 0)
    this.count(length)
    // what is said at once leaves in one piece
    if (!this.wire.writableCorked) {
      this.wire.cork()
      process.nextTick(() => this.wire.uncork())
    }
    const binary = this.takesPacked && length >= WORTH_PACKING
    for (const [i, part] of parts.entries()) {
      const fin = i === parts.length - 1
      this.socket.send(binary ? pack(part, fin, this.whose, this.place) : part, { binary, fin })
    }
  }

  /** Bytes that the browser has not taken yet, and those of a message that it has begun. */
  get unfinished(): number {
    return this.socket.readyState === this.socket.OPEN ? this.socket.bufferedAmount + this.begun : 0
  }

  private count(length: number): void {
    this.uncounted += length
    if (this.uncounted <= WORTH_COUNTING) return
    this.uncounted = 0
    if (this.unfinished > WORTH_COUNTING) this.makeRoom()
  }

  /** Ends those who leave most unfinished, so that nobody loses his link for what another at his address does. */
  private makeRoom(): void {
    const { place, userId } = this
    const here = [...sessions].filter(other => other.place === place)
    const groups: [Session[], most: number][] = [
      userId
        ? [[...sessions].filter(other => other.userId === userId), MOST_UNFINISHED.person]
        : [here.filter(other => !other.userId), MOST_UNFINISHED.stranger],
      [here, MOST_UNFINISHED.place],
    ]
    for (const [alike, most] of groups) {
      let sum = alike.reduce((sum, { unfinished }) => sum + unfinished, 0)
      if (sum <= most) continue
      for (const session of alike.sort((a, b) => b.unfinished - a.unfinished)) {
        sum -= session.unfinished
        session.socket.terminate()
        if (sum <= most) break
      }
    }
  }

  private tell(message: ToBrowser): void {
    this.say(encode(message))
  }

  becomes(userId: string | undefined, token?: string): void {
    this.userId = userId
    this.token = token
    this.renew()
  }

  isOpen(): boolean {
    return sessions.has(this)
  }

  /** The caller's rights have changed: what a publication no longer gives him leaves his page at once. */
  renew(name?: string): void {
    settled(() => {
      for (const subscription of this.subscriptions.values())
        if (!name || subscription.name === name) this.stale.add(subscription)
      if (!this.renewing) this.renewStale()
    })
  }

  private renewStale(): void {
    this.renewing = false
    for (const subscription of this.stale) {
      this.stale.delete(subscription)
      this.run(subscription)
      // a single one may take long
      if (!this.stale.size || !isLate()) continue
      this.renewing = true
      return later(() => settled(() => this.renewStale()), this.whose, this.place)
    }
  }

  close(code = 1001): void {
    this.sendSaid()
    this.socket.close(code)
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
    this.unread.length = 0
    this.waiting.length = 0
    // the browser's own goodbye has to be heard
    this.socket.resume()
    this.subscriptions.clear()
    this.stale.clear()
    this.viewer.close()
  }

  /** Thousands of links may bring something at once, and a long message takes a while to decode: each waits for its turn. */
  private receive(data: Buffer): void {
    // what had arrived before the end is nobody's any more
    if (!this.isOpen()) return
    this.silent = this.begun = 0
    if (!this.userId && data.length > LONGEST_OF_STRANGER) return this.socket.terminate()
    if (this.unread.length + this.waiting.length > MOST.waiting) return this.socket.terminate()
    this.held += data.length
    // what follows stays on its way until this one has had its turn
    if (this.held > this.mostHeld || isLate()) this.socket.pause()
    if (this.unread.push(data) === 1) soon(() => this.read(), this.whose, this.place)
  }

  private read(): void {
    const [next] = this.unread
    if (!next || next.length <= LONG) return this.readNext()
    const readAndRest = async () => {
      const begun = performance.now()
      this.readNext()
      // its call is checked by then, which takes as long again
      await nextTurn()
      await rest((performance.now() - begun) * RESTS, undefined, { ref: false })
    }
    void longOnes.take(readAndRest, undefined, this.whose, this.place)
  }

  private readNext(): void {
    const data = this.unread.shift()
    if (!data) return
    this.held -= data.length
    this.take(data)
    if (this.unread.length) soon(() => this.read(), this.whose, this.place)
    this.goOnReceiving()
  }

  private goOnReceiving(): void {
    if (this.socket.isPaused && !this.unread.length && this.held <= this.mostHeld) this.socket.resume()
  }

  private take(data: Buffer): void {
    let message: ToServer
    try {
      message = decode(data.toString('utf8'), largest.keys) as ToServer
    } catch {
      return this.tell({ msg: 'error', reason: 'Bad request' })
    }
    if (typeof message !== 'object' || message === null) return this.tell({ msg: 'error', reason: 'Bad request' })
    if (message.msg === 'connect') return this.greet(message)
    const named = typeof message.id === 'string' && message.id.length <= MOST.idLength
    if (message.msg === 'ping' && (named || message.id === undefined))
      return this.tell({ msg: 'pong', ...(named && { id: message.id! }) })
    if (message.msg === 'pong') return
    const known = ['method', 'cancel', 'sub', 'unsub'].includes(message.msg)
    if (!known || !this.greeted || !named) return this.tell({ msg: 'error', reason: 'Bad request' })
    if (message.msg === 'cancel') return void this.cancel(message)
    this.held += data.length
    this.waiting.push({ message: message as Ordered, length: data.length })
    // a long one has already kept others waiting
    this.next()
  }

  private get mostHeld(): number {
    return this.userId ? MOST_HELD.person : MOST_HELD.stranger
  }

  private greet({ version, lists, packed }: Extract<ToServer, { msg: 'connect' }>): void {
    this.greeted = version === VERSION
    this.takesLists = lists === true
    this.takesPacked = packed === true
    this.tell(this.greeted ? { msg: 'connected', session: this.id } : { msg: 'failed', version: VERSION })
    if (!this.greeted) this.close(1002)
  }

  /** Thousands may wait: each is a piece of its own, and none starts the next by itself. */
  private next(): void {
    if (this.busy || !this.waiting.length) return
    this.busy = true
    soon(() => this.begin(), this.whose, this.place)
  }

  private begin(): void {
    const [first] = this.waiting
    if (!first) return
    const { message, length, wasTried } = first
    if (message.msg === 'method' && unwritten.has(this.whose)) return later(() => this.begin(), this.whose, this.place)
    const caller = this.viewing()
    // or untold changes would fill the memory
    if (isTelling(caller)) return whenTold(caller, () => soon(() => this.begin(), this.whose, this.place))
    // what follows on this link waits behind it, so all keeps its order
    const rest = restOwed(caller)
    const isTrial = rest > 0 && !wasTried && message.msg === 'method' && canBeUndone(message.method)
    const wait = isTrial ? Math.min(rest, restBeforeTrial(caller)) : rest
    if (wait) return void setTimeout(() => this.begin(), wait).unref()
    this.waiting.shift()
    this.held -= length
    this.goOnReceiving()
    void this.serve(message, length, isTrial)
  }

  /** Called once for each piece of work, when the caller's next one may start. */
  private readonly release = (): void => {
    this.busy = false
    this.next()
  }

  private async serve(message: Ordered, size: number, isTrial: boolean): Promise<void> {
    let released = false
    const release = () => {
      if (released) return
      released = true
      this.release()
    }
    try {
      if (message.msg === 'method') {
        if (!(await this.call(message, release, isTrial))) return this.putOff(message, size)
      } else {
        if (message.msg === 'sub') this.subscribe(message, size)
        else this.unsubscribe(message.id)
        // those that wait for one commit would otherwise all be carried out at once after it
        await new Promise<void>(settled)
      }
    } catch (error) {
      // a fault of ours ends what it happened in, and nothing else
      console.error(error)
    }
    release()
  }

  private putOff(message: Ordered, length: number): void {
    if (!this.isOpen()) return
    this.waiting.unshift({ message, length, wasTried: true })
    this.held += length
    this.begin()
  }

  /** Ahead of all that waits here, maybe with the call itself. */
  private async cancel({ id, randomSeed }: CancelMessage): Promise<void> {
    const call = callName(this.userId, randomSeed)
    if (!call) return this.reply(id, { error: new Failure('link.lost', 'common.connectionLost') })
    if (++this.cancelled > MOST.waiting) return this.socket.terminate()
    // each is written down, and thousands may come at once
    const context = this.viewing()
    await (this.mayCancel = this.mayCancel.then(() => within(context, whenFree)))
    this.cancelled--
    await takeBack(call, context, answer => whenTold(context, () => this.reply(id, answer))).catch(console.error)
  }

  private reply(id: string, answer: Answer): void {
    if (this.behind) this.behind.push(() => this.reply(id, answer))
    else if ('error' in answer) this.tell({ msg: 'result', id, error: toWire(answer.error) })
    else if (answer.result === undefined) this.tell({ msg: 'result', id })
    else if (answer.result instanceof Written) {
      this.sendSaid()
      this.send(beginOfResult(id), answer.result.bytes, '}')
    } else this.replyInPieces(id, encodeInPieces(answer.result))
  }

  /** Thousands of records take a tenth of a second to write out, in which others want their turn. */
  private replyInPieces(id: string, pieces: Iterator<string, unknown>): void {
    const { whose, place } = this
    const written: Buffer[] = []
    let text = beginOfResult(id)
    const goOn = () => {
      let count = 0
      for (let next = pieces.next(); !next.done; next = pieces.next()) {
        text += next.value
        // a single one may be long
        if ((++count % AT_ONCE && text.length < MUCH_WRITTEN) || !isLate()) continue
        // bytes made now need not be made all at once at the end
        written.push(Buffer.from(text))
        text = ''
        if (!this.isOpen()) return
        this.behind ??= []
        countUnwritten(whose, 1)
        return later(
          () => {
            countUnwritten(whose, -1)
            goOn()
          },
          whose,
          place,
        )
      }
      if (!written.length) return this.say(`${text}}`)
      this.sendSaid()
      this.send(...written, `${text}}`)
      const { behind = [] } = this
      this.behind = undefined
      for (const reply of behind) reply()
    }
    goOn()
  }

  /** Says whether it has been answered; what was only tried may have been undone. */
  private async call(
    { id, method, params, randomSeed, again }: MethodMessage,
    release: () => void,
    isTrial: boolean,
  ): Promise<boolean> {
    const seed = seedOf(randomSeed)
    // whoever comes next on this connection, the call stays the work of the one who made it
    const caller = { id: this.userId }
    const connection: Connection = {
      becomes: (userId, token) => {
        caller.id = userId
        this.becomes(userId, token)
      },
      token: this.token,
      isOpen: () => this.isOpen(),
    }
    const context = new Context(() => caller.id, {
      address: this.address,
      newId: seed ? seededIds(seed) : randomId,
      connection,
      unblock: release,
    })
    const reply = (answer: Answer) =>
      whenTold(context, () => {
        this.tell({ msg: 'updated', methods: [id] })
        this.reply(id, answer)
      })
    const call = callName(caller.id, randomSeed)
    const sent = call ? { call, again: again === true } : undefined
    const carryOut = (answered: (answer: Answer) => void, ended?: () => void) =>
      perform(context, method, Array.isArray(params) ? params : [], answered, ended, sent)
    if (!isTrial) {
      await carryOut(reply, release)
      return true
    }
    context.isTrial = true
    const answer = await new Promise<Answer>(done => void carryOut(done))
    if ('error' in answer && answer.error === TOO_LONG) return false
    reply(answer)
    return true
  }

  private wouldFollowTooMuch(size: number): boolean {
    const { userId, place } = this
    let [count, asked] = [0, size]
    for (const other of sessions) {
      if (other.userId !== userId || (!userId && other.place !== place)) continue
      count += other.subscriptions.size
      asked += other.asked
    }
    return asked > MOST_ASKED || (!!userId && count >= MOST.subscriptionsOfPerson)
  }

  private subscribe({ id, name, params }: Extract<ToServer, { msg: 'sub' }>, size: number): void {
    if (this.subscriptions.has(id)) return
    if (this.subscriptions.size >= MOST.subscriptions || this.wouldFollowTooMuch(size))
      return this.tell({ msg: 'nosub', id, error: toWire(new Failure(429, 'common.tooManyTries')) })
    const asked = Array.isArray(params) ? params : []
    const subscription: Subscription = { name, params: asked, size, queries: [] }
    this.subscriptions.set(id, subscription)
    this.asked += size
    const isOpen = () => this.subscriptions.get(id) === subscription
    settled(() => {
      if (!isOpen()) return
      const failure = this.run(subscription, () => isOpen() && this.tell({ msg: 'ready', subs: [id] }))
      if (failure === undefined) return
      this.forget(id, subscription)
      this.tell({ msg: 'nosub', id, error: toWire(failure) })
    })
  }

  private forget(id: string, subscription: Subscription): void {
    this.subscriptions.delete(id)
    this.stale.delete(subscription)
    this.asked -= subscription.size
  }

  private unsubscribe(id: string): void {
    const subscription = this.subscriptions.get(id)
    if (!subscription) return
    this.forget(id, subscription)
    settled(() => this.viewer.follow([], subscription.queries, () => this.tell({ msg: 'nosub', id })))
  }

  /** For what whoever is there now asks beside calls. */
  private viewing(): Context {
    return new Context(() => this.userId, { address: this.address })
  }

  /** Asks the publication what it gives this caller now; a refusal gives nothing. */
  private run(subscription: Subscription, arrived?: () => void): unknown {
    try {
      within(this.viewing(), () => {
        const cursors = this.cursors(subscription)
        subscription.queries = this.viewer.follow(cursors, subscription.queries, arrived)
      })
      return undefined
    } catch (failure) {
      subscription.queries = this.viewer.follow([], subscription.queries)
      return failure
    }
  }

  private cursors({ name, params }: Subscription): readonly Cursor<unknown>[] {
    const publication = publications.get(name)
    const source = sourceOf(name)
    if (!publication || !source) throw new Failure(404, 'common.unknownPublication')
    const given = source.give(...admit(publication, params))
    const cursors = (Array.isArray(given) ? given : given ? [given] : []) as Cursor<unknown>[]
    if (source.ownership === 'as asked') return cursors
    return cursors.map(({ collection, selector, options }) => {
      const owned = securityQueryWrapper({ ...selector }, this.userId, source.ownership === 'own and shared')
      return new Cursor(collection, owned, options)
    })
  }
}
