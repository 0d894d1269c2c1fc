import type { FastifyReply, FastifyRequest } from 'fastify'
import { createHash, randomBytes } from 'node:crypto'
import { rateLimit } from '../../accounts/server/throttle.ts'
import { transact } from '../../documents/server/engine.ts'
import { unseal } from '../../documents/server/secrets.ts'
import { route } from '../../http/server/routes.ts'
import { answer } from '../../link/server/bodies.ts'
import { answersWithKey } from '../../link/server/context.ts'
import { currentCaller } from '../../rights/caller.ts'
import { DeviceKeys, deviceKey } from '../keys.ts'

const hashOf = (key: string) => createHash('sha256').update(key).digest('hex')

answer(deviceKey, asked =>
  transact(() => {
    answersWithKey()
    const company_id = currentCaller().user!.companyId!
    const known = DeviceKeys.findOne({ company_id })
    if (known && !asked?.anew) return unseal(known.key)
    DeviceKeys.remove({ company_id })
    // people type it into a phone
    const key = randomBytes(15).toString('hex')
    DeviceKeys.insert({ _id: hashOf(key), company_id, key, created: new Date() })
    return key
  }),
)

/** What a device says with the address, or in a body of named values. */
export type Told = Readonly<Record<string, unknown>>
const named = (value: unknown): Told => (value && typeof value === 'object' ? (value as Told) : {})

/** Many devices can send no header, so the key may stand among what they say. People type it, and phones capitalise. */
function keyOf({ headers, query }: FastifyRequest, body: unknown): string | undefined {
  const key = /^Bearer +(\S+)$/i.exec(headers.authorization ?? '')?.[1] ?? named(query).key ?? named(body).key
  return typeof key === 'string' ? key.trim().toLowerCase() : undefined
}

/** Small devices call their JSON a form, or a text. */
function bodyOf({ body }: FastifyRequest): unknown {
  const [only, ...others] = typeof body === 'string' ? [body] : Object.keys(named(body))
  if (others.length || !only || !/^\s*[{[]/.test(only)) return body
  try {
    return JSON.parse(only)
  } catch {
    return body
  }
}

const countWrongKey = rateLimit(20)

/**
 * An address that devices report to, each with its farm's key. They repeat what was not answered with success, in order:
 * what can never be taken must be answered so too, or nothing later would ever arrive.
 */
export function door(
  method: 'GET' | 'POST',
  url: string,
  take: (farm: string, told: { query: Told; body: unknown }, reply: FastifyReply) => unknown,
): void {
  route(method, url, 'everyone', (request, reply) => {
    const body = bodyOf(request)
    const key = keyOf(request, body)
    const farm = key ? DeviceKeys.findOne(hashOf(key))?.company_id : undefined
    if (farm) return take(farm, { query: named(request.query), body }, reply)
    countWrongKey()
    return reply.code(401).send({ error: 601, reason: 'common.unauthorized' })
  })
}

/** Some send the name of what they don't know, with nothing behind it. */
export const isMissing = (told: unknown): boolean =>
  told === undefined || told === null || (typeof told === 'string' && !told.trim())

/** A number, also one that is written as text. Nothing else is tried: converting an object could fail. */
export const numberOf = (told: unknown): number =>
  typeof told === 'number' ? told : typeof told === 'string' && told.trim() ? Number(told) : NaN

const YEAR = 365 * 86_400_000
const DAY = 86_400_000

/**
 * When something was: in seconds or milliseconds since 1970, or as a date, which is in UTC unless it says otherwise.
 * Nothing for a time that can't be right. Without any it is now.
 */
export function momentOf(told: unknown, now = Date.now()): Date | undefined {
  if (isMissing(told)) return new Date(now)
  const number = numberOf(told)
  const time = Number.isFinite(number) ? (number < 1e11 ? number * 1000 : number) : dateOf(told)
  return time > now - YEAR && time < now + DAY ? new Date(time) : undefined
}

function dateOf(told: unknown): number {
  if (typeof told !== 'string') return NaN
  const [, day, time, sign, hours, minutes = '00'] =
    /^(\d{4}-\d\d-\d\d)[T ](\d\d:\d\d(?::\d\d(?:\.\d+)?)?)(?:Z|([ +-])(\d\d):?(\d\d)?)?$/i.exec(told.trim()) ?? []
  // a plus in an address arrives as a space
  const zone = sign ? `${sign === '-' ? '-' : '+'}${hours}:${minutes}` : 'Z'
  return day ? Date.parse(`${day}T${time}${zone}`) : NaN
}
