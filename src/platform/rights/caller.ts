import { randomId, type IdSource } from '../documents/ids.ts'

/** What the platform itself reads of a user document. */
export interface PlatformUser {
  _id: string
  companyId?: string | null
  companyOwnerId?: string | null
  roles?: Record<string, string[]> | null
}

/** Who stands behind the running code: never taken from an argument, always from the connection. */
export interface Caller {
  readonly userId: string | undefined
  readonly user: PlatformUser | undefined
  /** True while a method is only tried in the browser, ahead of the server's answer. */
  readonly isSimulation: boolean
  readonly newId: IdSource
  /** Lets the caller's next call start before this one has ended. */
  unblock(): void
  /** Work that must wait until everything written so far stands: mails, pushes, outside calls, jobs. */
  afterCommit(work: () => unknown): void
}

const nobody: Caller = {
  userId: undefined,
  user: undefined,
  isSimulation: false,
  newId: randomId,
  unblock() {},
  afterCommit: work => void work(),
}

let source: () => Caller | undefined = () => undefined
let userById: (id: string) => PlatformUser | undefined = () => undefined

/** Each side says once how it knows the caller, and how it finds a user. */
export function setCallerSource(caller: typeof source, users: typeof userById): void {
  source = caller
  userById = users
}

export function currentCaller(): Caller {
  return source() ?? nobody
}

export function findUser(id: string | undefined): PlatformUser | undefined {
  if (!id) return undefined
  const { user } = currentCaller()
  return user?._id === id ? user : userById(id)
}

export const newId = (): string => currentCaller().newId()
export const afterCommit = (work: () => unknown): void => currentCaller().afterCommit(work)
