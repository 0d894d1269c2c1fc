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

/** Many devices can send no header, so the key may stand among what they say. */
function keyOf({ headers, query, body }: FastifyRequest): unknown {
  return /^Bearer (\S+)$/.exec(headers.authorization ?? '')?.[1] ?? named(query).key ?? named(body).key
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
    const key = keyOf(request)
    const farm = typeof key === 'string' ? DeviceKeys.findOne(hashOf(key))?.company_id : undefined
    if (farm) return take(farm, { query: named(request.query), body: request.body }, reply)
    countWrongKey()
    return reply.code(401).send({ error: 601, reason: 'common.unauthorized' })
  })
}

const YEAR = 365 * 86_400_000
const DAY = 86_400_000

/**
 * When something was: in seconds or milliseconds since 1970, or as a date, which is in UTC unless it says otherwise.
 * Nothing for a time that can't be right. Without any it is now.
 */
export function momentOf(told: unknown, now = Date.now()): Date | undefined {
  if (told === undefined || told === null || told === '') return new Date(now)
  // of an object not even the attempt is safe
  const number = typeof told === 'object' ? NaN : Number(told)
  const time = Number.isFinite(number) ? (number < 1e11 ? number * 1000 : number) : dateOf(told)
  return time > now - YEAR && time < now + DAY ? new Date(time) : undefined
}

function dateOf(told: unknown): number {
  if (typeof told !== 'string') return NaN
  const [, day, time, zone] =
    /^(\d{4}-\d\d-\d\d)[T ](\d\d:\d\d(?::\d\d(?:\.\d+)?)?)(Z|[+-]\d\d:?\d\d)?$/.exec(told) ?? []
  return day ? Date.parse(`${day}T${time}${zone ?? 'Z'}`) : NaN
}
