import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { PLACEHOLDER, SEALED } from '../../link/wire.ts'
import type { Document } from '../types.ts'

let key = randomBytes(32)

/** 32 bytes, kept beside the store and not in it. */
export function setSecretKey(stored: Buffer): void {
  key = Buffer.from(stored)
}

export function seal(secret: string): string {
  const start = randomBytes(12)
  const cipher = createCipheriv('aes-256-gcm', key, start)
  const sealed = Buffer.concat([cipher.update(secret, 'utf8'), cipher.final()])
  return SEALED + Buffer.concat([start, cipher.getAuthTag(), sealed]).toString('base64')
}

/** The secret itself, for the connection that needs it; a text that was never sealed comes back as it is. */
export function unseal(stored: string): string {
  if (!stored.startsWith(SEALED)) return stored
  const bytes = Buffer.from(stored.slice(SEALED.length), 'base64')
  const decipher = createDecipheriv('aes-256-gcm', key, bytes.subarray(0, 12))
  decipher.setAuthTag(bytes.subarray(12, 28))
  return Buffer.concat([decipher.update(bytes.subarray(28)), decipher.final()]).toString('utf8')
}

/** Seals the secrets of a document before it is stored. `paths` may go through lists ("companies.$.eagri.password"). */
export function sealSecrets(document: Document, before: Document | undefined, paths: readonly string[]): void {
  for (const path of paths) sealAt(document, before, path.split('.'))
}

function sealAt(now: unknown, before: unknown, [step, ...rest]: string[]): void {
  if (typeof now !== 'object' || now === null || step === undefined) return
  if (step === '$') {
    if (!Array.isArray(now)) return
    now.forEach((entry: unknown, i) => sealAt(entry, sameEntry(entry, i, before), rest))
    return
  }
  const record = now as Record<string, unknown>
  const old = (before as Record<string, unknown> | null | undefined)?.[step]
  if (rest.length) return sealAt(record[step], old, rest)
  const value = record[step]
  if (typeof value !== 'string') return
  if (value === PLACEHOLDER) {
    if (typeof old === 'string') record[step] = old
    else delete record[step]
  } else if (value !== old) record[step] = seal(value)
}

/** Entries keep their secret when others before them are taken out, as long as they carry an id. */
function sameEntry(entry: unknown, i: number, before: unknown): unknown {
  if (!Array.isArray(before)) return undefined
  const id = (entry as { _id?: unknown } | null)?._id
  return id ? before.find(old => (old as { _id?: unknown } | null)?._id === id) : (before[i] as unknown)
}
