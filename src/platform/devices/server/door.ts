import type { FastifyReply, FastifyRequest } from 'fastify'
import { createHash, randomBytes } from 'node:crypto'
import type { Readable } from 'node:stream'
import { dailyShare, rateLimit } from '../../accounts/server/throttle.ts'
import { transact } from '../../documents/server/engine.ts'
import { unseal } from '../../documents/server/secrets.ts'
import { mustHaveDisk } from '../../files/server/disk.ts'
import { countLarge, route } from '../../http/server/routes.ts'
import { rowsApart, SHORT } from '../../jobs/server/apart.ts'
import { answer } from '../../link/server/bodies.ts'
import { answersWithKey, context } from '../../link/server/context.ts'
import { whenFree } from '../../link/server/turns.ts'
import { Failure } from '../../methods/failure.ts'
import { currentCaller } from '../../rights/caller.ts'
import { DeviceKeys, deviceKey } from '../keys.ts'
import { messagesOf, readJson, readMessages } from './messages.ts'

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

/** Whose a key is: a thousand devices say theirs each second. */
const farms = new Map<string, string>()
for (const hooks of [DeviceKeys.after.insert, DeviceKeys.after.remove]) hooks.push(() => farms.clear())

function farmWith(typed: unknown): string | undefined {
  if (typeof typed !== 'string') return undefined
  const key = typed.trim().toLowerCase()
  const farm = farms.get(key) ?? DeviceKeys.findOne(hashOf(key))?.company_id
  if (farm) farms.set(key, farm)
  return farm
}

/** Many devices can send no header, so the key may stand in the address. */
const farmAhead = ({ headers, query }: FastifyRequest) =>
  farmWith(/^Bearer +(\S+)$/i.exec(headers.authorization ?? '')?.[1] ?? named(query).key)

const MEGABYTE = 1024 * 1024
/** What a station has kept for a month or two, each moment with all its channels. */
const LONGEST = 16 * MEGABYTE
/** To take a form apart takes time by the square of its length. */
const LONGEST_FORM = 16 * 1024

const tooLarge = () => new Failure(413, 'common.fileTooLarge')

async function readBody(request: FastifyRequest, longest = LONGEST): Promise<Buffer> {
  const most = Math.min(Number(request.headers['content-length'] ?? longest), longest)
  const parts: Buffer[] = []
  let size = 0
  let long: Buffer | undefined
  try {
    // one that is refused amid its body is still to hear the answer
    const coming = (request.body as Readable | undefined)?.iterator({ destroyOnReturn: false }) ?? []
    for await (const part of coming as AsyncIterable<Buffer>) {
      const before = size
      size += part.length
      if (size > SHORT) countLarge(request, longest)
      if (size > longest) throw tooLarge()
      // to join all of a long one at its end would hold up everybody
      if (size > SHORT && !long) Buffer.concat(parts).copy((long = Buffer.allocUnsafeSlow(most)))
      if (long) part.copy(long, before)
      else parts.push(part)
    }
  } catch (fault) {
    // who breaks off is none of our troubles
    throw fault instanceof Failure ? fault : new Failure(400, 'common.badArguments')
  }
  return long?.subarray(0, size) ?? Buffer.concat(parts)
}

/** What the system of another firm sends for a farm, as JSON. */
export async function readDelivery(farm: string, request: FastifyRequest): Promise<unknown> {
  context()!.farm = farm
  return readJson(new TextDecoder().decode(await readBody(request, MEGABYTE)))
}

/** The values of a form. Small devices call their JSON one, and some write it as such. */
function inForm(text: string): unknown {
  if (text.length > LONGEST_FORM) throw tooLarge()
  const values = Object.fromEntries(new URLSearchParams(text))
  const [only, ...others] = Object.keys(values)
  return others.length || !only || !isJson(only) ? values : readJson(only)
}

const isJson = (text: string) => /^\s*[{[]/.test(text)

/**
 * People type it, and phones capitalise. Some say it after all that has waited in them; of several the last one counts, as of
 * all that JSON says twice.
 */
function keyIn(json: Buffer): string | undefined {
  const ends = [json.subarray(-MEGABYTE), json.subarray(0, MEGABYTE)]
  return ends.map(end => /^.*"key"\s*:\s*"\s*([\da-f]{30})\s*"/is.exec(end.toString('latin1'))?.[1]).find(Boolean)
}

const countWrongKey = rateLimit(20)

/** Messages of a farm, each of one moment: five times what a hundred units tell that drive day and night. */
const MOST_IN_DAY = 5_000_000
export const mayTell = dailyShare(MOST_IN_DAY)

/** What has come at once, message by message. */
export type Messages = Iterable<unknown> & { readonly length: number }

/** What a body holds. Whose it is, is found out before there is work with its messages. */
interface Sent {
  farm(): string | undefined
  messages(): Messages | Promise<Messages>
}

function sentIn(body: Buffer): Sent {
  // to decode all of a long one would hold up everybody
  const begin = body.toString('utf8', 0, MEGABYTE)
  if (isJson(begin)) return { farm: () => farmWith(keyIn(body)), messages: () => messagesInJson(body) }
  const form = inForm(begin)
  return { farm: () => farmWith(named(form).key), messages: () => messagesOf(form) }
}

const messagesInJson = (body: Buffer): Messages | Promise<Messages> =>
  body.length > SHORT
    ? rowsApart<typeof readMessages>(new URL('./messages.ts', import.meta.url), 'readMessages', body)
    : readMessages(body)

/**
 * An address that devices report to, each with its farm's key. They repeat what was not answered with success, in order:
 * what can never be taken must be answered so too, or nothing later would ever arrive.
 */
export function door(
  method: 'GET' | 'POST',
  url: string,
  take: (farm: string, told: { query: Told; messages: Messages }, reply: FastifyReply) => unknown,
): void {
  async function answer(request: FastifyRequest, reply: FastifyReply) {
    const running = context()!
    running.farm = farmAhead(request)
    const body = await readBody(request)
    await whenFree()
    // it sends again what was not answered
    running.gone?.throwIfAborted()
    const sent = sentIn(body)
    const farm = (running.farm ??= sent.farm())
    if (!farm) {
      countWrongKey()
      return reply.code(401).send({ error: 601, reason: 'common.unauthorized' })
    }
    mustHaveDisk()
    const messages = await sent.messages()
    // one farm could otherwise fill the disk for all; its devices keep the rest until tomorrow
    if (!mayTell(farm, messages.length)) throw new Failure(429, 'common.devicesTellTooMuch')
    return take(farm, { query: named(request.query), messages }, reply)
  }
  route(method, url, 'everyone', answer, 'as it comes')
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
