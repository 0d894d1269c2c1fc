/*
 * Speaks the link's protocol over a real WebSocket, so that tests meet the server from outside.
 * Calls and subscriptions go out under an id and wait in `answers`; `hear` takes in each message,
 * settles the one it belongs to or updates the mirrored `documents`, and then lets the open
 * questions of `until` be asked again.
 */
import WebSocket from 'ws'
import type { SignedIn } from '../../accounts/users.ts'
import { decode, encode, type ToBrowser, type WireError } from '../../link/wire.ts'

type Fields = Record<string, unknown>

/** A program that speaks with the server as a browser does, and keeps what it is sent. */
export class Client {
  readonly documents = new Map<string, Map<string, Fields>>()
  readonly socket: WebSocket
  userId: string | undefined
  token: string | undefined
  /**
   * Calls and subscriptions share this map; the "s" before a subscription's number keeps the two
   * kinds of id apart.
   */
  private readonly answers = new Map<string, { done(result: unknown): void; failed(error: unknown): void }>()
  private readonly waiting = new Set<() => void>()
  private count = 0

  private constructor(socket: WebSocket) {
    this.socket = socket
    socket.on('message', data => this.hear(decode((data as Buffer).toString()) as ToBrowser))
  }

  static connect(port: number, headers: Record<string, string> = {}): Promise<Client> {
    return new Promise((resolve, reject) => {
      const socket = new WebSocket(`ws://127.0.0.1:${port}/websocket`, { headers })
      const client = new Client(socket)
      // Once the promise is resolved a rejection does nothing, but the listener still matters: an
      // "error" event that nobody listens to would be thrown.
      socket.on('error', reject)
      socket.on('open', () => {
        client.send({ msg: 'connect', version: '1', support: ['1'] })
        resolve(client)
      })
    })
  }

  send(message: unknown): void {
    this.socket.send(encode(message))
  }

  call<R = unknown>(method: string, ...params: unknown[]): Promise<R> {
    const id = String(++this.count)
    this.send({ msg: 'method', method, params, id })
    // Set after sending, yet in time: no message can be heard before this synchronous code has
    // ended.
    return new Promise<unknown>((done, failed) => this.answers.set(id, { done, failed })) as Promise<R>
  }

  /** Answers once everything has arrived, with what ends the subscription again. */
  async follow(name: string, ...params: unknown[]): Promise<() => void> {
    const id = `s${++this.count}`
    this.send({ msg: 'sub', id, name, params })
    // "ready" resolves this and "nosub" settles it too, as a failure if it brings an error.
    await new Promise<unknown>((done, failed) => this.answers.set(id, { done, failed }))
    return () => this.send({ msg: 'unsub', id })
  }

  async signIn(email: string, password: string, device?: string): Promise<void> {
    const { id, token } = await this.call<SignedIn>('login', { user: { email }, password, device })
    this.userId = id
    this.token = token
  }

  all(collection: string): Fields[] {
    return [...(this.documents.get(collection) ?? [])].map(([_id, fields]) => ({ _id, ...fields }))
  }

  /** Waits until what was sent makes the question true. */
  until(question: () => boolean): Promise<void> {
    return new Promise(resolve => {
      // Asked once right away, then after messages. There is no time limit, so a question that
      // never comes true waits until the test itself runs out.
      const ask = () => {
        if (!question()) return
        this.waiting.delete(ask)
        resolve()
      }
      this.waiting.add(ask)
      ask()
    })
  }

  close(): void {
    this.socket.close()
  }

  private hear(message: ToBrowser): void {
    switch (message.msg) {
      case 'ping':
        return this.send({ msg: 'pong' })
      case 'added':
        this.mirror(message.collection).set(message.id, message.fields ?? {})
        break
      case 'changed': {
        // A new object, so fields that a test took earlier stay as they were. With {a: 1, b: 2},
        // fields {a: 3} and cleared ["b"], {a: 3} is left.
        const fields = { ...this.mirror(message.collection).get(message.id), ...message.fields }
        for (const key of message.cleared ?? []) delete fields[key]
        this.mirror(message.collection).set(message.id, fields)
        break
      }
      case 'removed':
        this.mirror(message.collection).delete(message.id)
        break
      case 'ready':
        message.subs.forEach(id => this.answered(id))
        break
      case 'nosub':
        this.answered(message.id, undefined, message.error)
        break
      case 'result':
        this.answered(message.id, message.result, message.error)
    }
    // Goes over a copy, as `ask` takes itself out of the set when its question is true.
    for (const ask of [...this.waiting]) ask()
  }

  private mirror(collection: string): Map<string, Fields> {
    let documents = this.documents.get(collection)
    if (!documents) this.documents.set(collection, (documents = new Map<string, Fields>()))
    return documents
  }

  private answered(id: string, result?: unknown, error?: WireError): void {
    const answer = this.answers.get(id)
    // Forgotten at the first answer, so a "nosub" that follows a "ready" finds nothing to settle.
    this.answers.delete(id)
    // The wire error's own fields are copied on, so that callers can read its `error` code.
    if (error) answer?.failed(Object.assign(new Error(error.message), error))
    else answer?.done(result)
  }
}
