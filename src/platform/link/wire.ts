// The messages between browser and server: DDP 1, JSON texts with dates as {"$date": milliseconds}. Who greets with
// `packed` gets the long ones as binary frames that hold the text deflated.

export const VERSION = '1'

/**
 * Milliseconds for which the server knows the calls that it has carried out: as long as a phone may lie in a drawer with
 * work that was never sent. What arrives later, or comes back with a phone's old backup, somebody has to look at first.
 */
export const KEPT = 31 * 86_400_000

export interface WireError {
  error: string | number
  reason: string
  message: string
  details?: unknown
}

/**
 * `id` holds for one connection. A call keeps its `randomSeed` when it is sent again after a lost link: with the user it
 * names the call for good, so that nothing is done twice.
 */
export interface MethodMessage {
  msg: 'method'
  id: string
  method: string
  params?: unknown[]
  randomSeed?: unknown
  /** It may have been sent before, and the answer lost. */
  again?: boolean
}

/** Takes a call back. The answer is its result if it had been carried out before, else the failure "link.cancelled". */
export interface CancelMessage {
  msg: 'cancel'
  id: string
  /** Of the call. */
  randomSeed: string
}

export type ToServer =
  | { msg: 'connect'; version: string; support: string[]; session?: string; lists?: boolean; packed?: boolean }
  | { msg: 'ping' | 'pong'; id?: string }
  | MethodMessage
  | CancelMessage
  | { msg: 'sub'; id: string; name: string; params?: unknown[] }
  | { msg: 'unsub'; id: string }

export type ToBrowser =
  | { msg: 'connected'; session: string }
  | { msg: 'failed'; version: string }
  | { msg: 'ping' | 'pong'; id?: string }
  | { msg: 'error'; reason: string; offendingMessage?: unknown }
  | { msg: 'result'; id: string; result?: unknown; error?: WireError }
  | { msg: 'updated'; methods: string[] }
  | { msg: 'ready'; subs: string[] }
  | { msg: 'nosub'; id: string; error?: WireError }
  | { msg: 'added'; collection: string; id: string; fields?: Record<string, unknown> }
  | { msg: 'changed'; collection: string; id: string; fields?: Record<string, unknown>; cleared?: string[] }
  | { msg: 'removed'; collection: string; id: string }

/** Takes several messages as one list: compressed together they are much smaller, for documents are alike. */
export const GREETING: ToServer = { msg: 'connect', version: VERSION, support: [VERSION], lists: true }

/** Begins every secret in the store. None leaves the server: the wire carries the placeholder in its place. */
export const SEALED = 'sealed:1:'

/** Shown for a stored secret; when it comes back from a form, the secret is unchanged. */
export const PLACEHOLDER = '••••••••'

export function encode(message: unknown): string {
  return JSON.stringify(plain(message))
}

/** The same text in pieces, so that others get their turn while a long answer is written: a piece is an entry of a list. */
export function* encodeInPieces(value: unknown): Generator<string> {
  if (Array.isArray(value)) {
    for (const [i, entry] of value.entries()) yield (i ? ',' : '[') + encode(entry ?? null)
    yield value.length ? ']' : '[]'
    return
  }
  const fields = isRecord(value) && !isMark(value) ? Object.entries(value).filter(([, held]) => held !== undefined) : []
  if (!fields.some(([, held]) => typeof held === 'object')) {
    yield encode(value)
    return
  }
  for (const [i, [key, held]] of fields.entries()) {
    yield `${i ? ',' : '{'}${JSON.stringify(key)}:`
    yield* encodeInPieces(held)
  }
  yield '}'
}

const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !(value instanceof Date)

/** Fails for an object of more than `mostKeys`: what somebody sends may hold up whoever goes through it. */
export function decode(text: string, mostKeys = Infinity): unknown {
  return revive(JSON.parse(text), mostKeys)
}

/** What the server says to a browser that takes lists. */
export const messagesIn = (text: string): ToBrowser[] => [decode(text) as ToBrowser | ToBrowser[]].flat()

function plain(value: unknown): unknown {
  if (typeof value === 'string') return value.startsWith(SEALED) ? PLACEHOLDER : value
  if (typeof value !== 'object' || value === null) return value
  if (value instanceof Date) return { $date: value.getTime() }
  if (Array.isArray(value)) return value.map(plain)
  const copied: Record<string, unknown> = {}
  for (const key of Object.keys(value)) copied[key] = plain((value as Record<string, unknown>)[key])
  return isMark(copied) ? { $escape: copied } : copied
}

function revive(value: unknown, mostKeys: number): unknown {
  if (typeof value !== 'object' || value === null) return value
  if (Array.isArray(value)) {
    for (let i = 0; i < value.length; i++) value[i] = revive(value[i], mostKeys)
    return value
  }
  const record = value as Record<string, unknown>
  if (isMark(record)) {
    if (typeof record.$date === 'number') return new Date(record.$date)
    if (typeof record.$escape === 'object' && record.$escape !== null)
      return reviveFields(record.$escape as typeof record, mostKeys)
  }
  return reviveFields(record, mostKeys)
}

function reviveFields(record: Record<string, unknown>, mostKeys: number): unknown {
  const keys = Object.keys(record)
  if (keys.length > mostKeys) throw new RangeError('An object has too many keys')
  for (const key of keys) {
    // a key of this name would change what the record inherits
    if (key === '__proto__') delete record[key]
    else record[key] = revive(record[key], mostKeys)
  }
  return record
}

function isMark(record: Record<string, unknown>): boolean {
  // of very many keys a list takes long to make, and few records have one of these
  return ('$date' in record || '$escape' in record) && Object.keys(record).length === 1
}
