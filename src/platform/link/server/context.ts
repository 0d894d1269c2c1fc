import { AsyncLocalStorage } from 'node:async_hooks'
import { randomId, type IdSource } from '../../documents/ids.ts'
import { afterCommit, transact } from '../../documents/server/engine.ts'
import { Failure } from '../../methods/failure.ts'
import type { Caller, PlatformUser } from '../../rights/caller.ts'

/** What runs on the server runs for somebody: a connection's user, a job's user, or nobody. */
export class Context implements Caller {
  readonly isSimulation = false
  readonly newId: IdSource
  /** The address failed sign-ins are counted by. */
  readonly address: string
  /** Set while a call of this connection may change who it is. */
  readonly connection: Connection | undefined
  /** Aborted when the one who asked over HTTP has left. */
  readonly gone: AbortSignal | undefined
  /** Whose device it is that reports: its key names a farm and no user. */
  farm: string | undefined
  /** Others are told of what it has changed: that is its work, too, but nobody is left half told. */
  isTelling = false
  /** Whose work this is a part of, where the server goes on with other rights. */
  readonly amid: Context | undefined
  /** Others should go first: it is undone if it isn't short. */
  isTrial = false
  /** A write of this call that could not be kept after all. */
  failure: unknown
  /** Its answer opens a door, so nobody but the caller may ever see it. */
  givesLogin = false
  /** It has done something, or is asked for again: it goes on to its end though its caller may have left. */
  mustEnd = false
  /** Told of what a body that waits writes, within the same transaction. */
  onWrite: (() => void) | undefined
  onUnblock: (() => void) | undefined
  private readonly release: () => void
  private readonly whose: () => string | undefined
  private known: { id: string; user: PlatformUser | undefined } | undefined

  constructor(
    whose: () => string | undefined,
    given: Partial<Pick<Context, 'newId' | 'address' | 'connection' | 'gone' | 'unblock'>> = {},
  ) {
    this.whose = whose
    const around = context()
    this.amid = around?.amid ?? around
    this.newId = given.newId ?? randomId
    this.address = given.address ?? 'server'
    this.connection = given.connection
    this.gone = given.gone
    this.release = given.unblock ?? (() => {})
  }

  get userId(): string | undefined {
    return this.whose()
  }

  /** Read once a call; rights that change meanwhile count from the next call on. */
  get user(): PlatformUser | undefined {
    const id = this.userId
    if (!id) return undefined
    if (this.known?.id !== id) this.known = { id, user: readUser(id) }
    return this.known.user
  }

  unblock(): void {
    this.release()
    this.onUnblock?.()
  }

  /** Whoever has lost his link asks anew: what was only read for him needs no end. */
  endIfLeft(): void {
    if (!this.mustEnd && this.connection?.isOpen() === false) throw new Failure('link.lost', 'common.connectionLost')
  }

  /** To be called as a part of whatever it does that stays. */
  hasActed(): void {
    this.mustEnd = true
    this.onWrite?.()
  }

  /** A failure of such work can't undo what stands, so it is only reported. */
  afterCommit(work: () => unknown): void {
    this.mustEnd = true
    const later = () => {
      void Promise.resolve()
        .then(() => within(this, work))
        .catch((error: unknown) => console.error('After a commit:', error))
    }
    // it counts as a write of the call, also where nothing else is written
    if (this.onWrite) transact(() => afterCommit(later))
    else afterCommit(later)
  }
}

export interface Connection {
  /** Signs the connection in or out; its publications are run anew. */
  becomes(userId: string | undefined, token?: string): void
  readonly token: string | undefined
  isOpen(): boolean
}

const storage = new AsyncLocalStorage<Context>()
export const within = <R>(context: Context, body: () => R): R => storage.run(context, body)
export const context = (): Context | undefined => storage.getStore()
/** For what is sent to those who follow: it belongs to no call, and never ends with one. */
export const outside = AsyncLocalStorage.snapshot()

/** What the running call answers is a key: it is never stored, so who asks again after a lost answer is given another. */
export function answersWithKey(): void {
  const running = context()
  if (running) running.givesLogin = true
}

let readUser: (id: string) => PlatformUser | undefined = () => undefined
export function setUserReader(reader: typeof readUser): void {
  readUser = reader
}

/** Runs work on a user's behalf, as jobs and sample data do. */
export function asUser<R>(userId: string | undefined, body: () => R, address?: string): R {
  return within(new Context(() => userId, { address }), body)
}
