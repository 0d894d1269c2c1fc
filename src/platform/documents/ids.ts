// Web Crypto exists on both sides, yet belongs to neither's types here.
const { crypto } = globalThis as unknown as { crypto: { getRandomValues<T extends ArrayBufferView>(into: T): T } }

export type IdSource = () => string

const hex = (bytes: Uint8Array) => Array.from(bytes, byte => byte.toString(16).padStart(2, '0')).join('')
const seconds = () =>
  Math.floor(Date.now() / 1000)
    .toString(16)
    .padStart(8, '0')

// asking for randomness costs the same for one id and for a thousand
const pool = new Uint8Array(8192)
let used = pool.length

function randomBytes(): Uint8Array {
  if (used === pool.length) {
    crypto.getRandomValues(pool)
    used = 0
  }
  return pool.subarray(used, (used += 8))
}

/** 24 hexadecimal digits: eight for the second of creation, the rest random. */
export function randomId(): string {
  return seconds() + hex(randomBytes())
}

/** Ids that a call makes twice, once tried in the browser and once on the server, and that must come out the same. */
export function seededIds(call: string): IdSource {
  const seed = call.split('/').at(-1)!
  const second = /^[0-9a-f]{8}/.test(seed) ? seed.slice(0, 8) : seconds()
  let count = 0
  return () => {
    const text = `${seed}/${count++}`
    return second + [1, 2].map(part => mix(text, part).toString(16).padStart(8, '0')).join('')
  }
}

/** Of a record that follows from another one: it is the same, whoever makes it. */
export const idFrom = (id: string, what = ''): string => seededIds(`${id} ${what}`)()

/**
 * Names a call that takes the place of another. Both make the same records, so nobody ever has what each of them would
 * store, though he sends the first one from a device that was set back to its last backup.
 */
export const inPlaceOf = (call: string): string => `${randomId()}/${call.split('/').at(-1)!}`

/** The time an id was made, which some records show as their creation. */
export function idTime(id: string): Date {
  return new Date(parseInt(id.slice(0, 8), 16) * 1000)
}

/** FNV-1a with a final scramble; spreads, hides nothing. */
function mix(text: string, start: number): number {
  let h = 0x811c9dc5 ^ Math.imul(start, 0x9e3779b1)
  for (let i = 0; i < text.length; i++) h = Math.imul(h ^ text.charCodeAt(i), 0x01000193)
  h = Math.imul(h ^ (h >>> 16), 0x85ebca6b)
  h = Math.imul(h ^ (h >>> 13), 0xc2b2ae35)
  return (h ^ (h >>> 16)) >>> 0
}
