import { AsyncLocalStorage } from 'node:async_hooks'
import { randomId, type IdSource } from '../../documents/ids.ts'
import type { Caller, PlatformUser } from '../../rights/caller.ts'

/** What runs on the server runs for somebody: a connection's user, a job's user, or nobody. */
export class Context implements Caller {
  readonly isSimulation = false
  readonly newId: IdSource
  /** The address failed sign-ins are counted by. */
  readonly address: string
  /** Set while a call of this connection may change who it is. */
  readonly connection: Connection | undefined
  /** A write of this call that could not be kept after all. */
  failure: unknown
  private readonly release: () => void
  private readonly later: (() => unknown)[] = []
  private readonly whose: () => string | undefined
  private known: { id: string; user: PlatformUser | undefined } | undefined

  constructor(
    whose: () => string | undefined,
    given: Partial<Pick<Context, 'newId' | 'address' | 'connection' | 'unblock'>> = {},
  ) {
    this.whose = whose
    this.newId = given.newId ?? randomId
    this.address = given.address ?? 'server'
    this.connection = given.connection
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
  }

  afterCommit(work: () => unknown): void {
    this.later.push(work)
  }

  /** Once everything the call wrote stands. A failure here can't undo it, so it is only reported. */
  runLater(): void {
    for (const work of this.later.splice(0)) {
      void Promise.resolve()
        .then(() => within(this, work))
        .catch((error: unknown) => console.error('After a commit:', error))
    }
  }
}

export interface Connection {
  /** Signs the connection in or out; its publications are run anew. */
  becomes(userId: string | undefined, token?: string): void
  readonly token: string | undefined
}

const storage = new AsyncLocalStorage<Context>()
export const within = <R>(context: Context, body: () => R): R => storage.run(context, body)
export const context = (): Context | undefined => storage.getStore()

let readUser: (id: string) => PlatformUser | undefined = () => undefined
export function setUserReader(reader: typeof readUser): void {
  readUser = reader
}

/** Runs work on a user's behalf, as jobs and sample data do. */
export function asUser<R>(userId: string | undefined, body: () => R): R {
  return within(new Context(() => userId), body)
}
