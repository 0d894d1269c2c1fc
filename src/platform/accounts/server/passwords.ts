import { createHash, randomBytes, scrypt, type ScryptOptions, timingSafeEqual } from 'node:crypto'
import { promisify } from 'node:util'
import { Places } from '../../link/server/turns.ts'

/** Half of the threads that also read files and pack answers. */
const places = new Places(2)
const hash = promisify<string, Buffer, number, ScryptOptions, Buffer>(scrypt)

const derive = (password: string, salt: Buffer): Promise<Buffer> =>
  places.take(() => hash(password.normalize('NFC'), salt, 32, { N: 16_384, r: 8, p: 1 }))

export async function hashPassword(password: string): Promise<string> {
  const salt = randomBytes(16)
  return `${salt.toString('base64')}:${(await derive(password, salt)).toString('base64')}`
}

/** Takes as long for an unknown account as for a wrong password, so the time tells nothing. */
export async function passwordFits(password: string, stored: string | undefined): Promise<boolean> {
  const [salt, hash] = (stored ?? `${'A'.repeat(22)}==:${'A'.repeat(43)}=`).split(':')
  const derived = await derive(password, Buffer.from(salt ?? '', 'base64'))
  return timingSafeEqual(derived, Buffer.from(hash ?? '', 'base64')) && stored !== undefined
}

export const newToken = (): string => randomBytes(32).toString('base64url')
export const tokenHash = (token: string): string => createHash('sha256').update(token).digest('hex')
