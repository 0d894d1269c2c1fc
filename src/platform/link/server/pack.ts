import { promisify } from 'node:util'
import { constants, deflateRaw } from 'node:zlib'
import { Places } from './turns.ts'

const compress = promisify(deflateRaw)
/**
 * Each takes a quarter of a megabyte while it is made, and a change may be told to thousands. Short ones never wait for long
 * ones.
 */
const places = { short: new Places(2), long: new Places(2) }
/** Bytes that are packed within a few milliseconds. */
const SHORT = 128 * 1024

/** Bytes from which on a message is worth it. */
export const WORTH_PACKING = 1024

/**
 * A part of a message that is compressed on its way out. Sockets read a blob when its turn comes: whatever is sent after it
 * waits for that, and counts as not taken yet.
 */
export function pack(part: string | Uint8Array, isLast: boolean, whose: string, from: string): Blob {
  // parts that end with a flush are one stream together
  const finishFlush = isLast ? constants.Z_FINISH : constants.Z_SYNC_FLUSH
  const size = Buffer.byteLength(part)
  // comes out whole: each further piece would wait for a turn of its own
  const make = () => compress(part, { level: 3, finishFlush, chunkSize: size + WORTH_PACKING })
  return Object.defineProperties(new Blob(), {
    size: { value: size },
    arrayBuffer: { value: () => places[size > SHORT ? 'long' : 'short'].take(make, undefined, whose, from) },
  })
}
