import { newFarmSince } from '../../accounts/server/newFarms.ts'
import { dailyChoice } from '../../accounts/server/throttle.ts'
import { hasProvedAddress, letterBoxOf } from '../../accounts/users.ts'
import { collection } from '../../documents/collection.ts'
import { randomId } from '../../documents/ids.ts'
import { settled } from '../../documents/server/engine.ts'
import { atStart, schedule } from '../../jobs/server/jobs.ts'
import { inTurns, removeInTurns } from '../../link/server/turns.ts'
import { Failure } from '../../methods/failure.ts'
import { date, flag, record, text, whole } from '../../schema/schema.ts'
import { service } from '../../services/server/services.ts'
import { settings } from '../../settings/server/settings.ts'
import { withoutMarks } from '../../texts/latinise.ts'

interface Message {
  /** Stays the same when it is tried again, so that a gateway can tell. */
  id: string
  phone: string
  text: string
}

/** Whoever carries text messages to phones; fails when he hasn't taken one over. */
export type Gateway = (message: Message) => Promise<void>

/** So long a gateway may take: less than the pause until the next try. */
const PATIENCE = 50_000
/** What happens before a gateway has heard anything. */
const NOT_REACHED =
  /^(ECONNREFUSED|ENOTFOUND|EAI_AGAIN|EHOSTUNREACH|ENETUNREACH|UND_ERR_CONNECT_TIMEOUT|CERT_.*|ERR_TLS.*)$/

/** The gateway may have the message, though it hasn't said so. */
class Unsure extends Error {}

/** Gateways differ in what they want to be told, so the settings have a pattern of it. */
const overHttp: Gateway = async message => {
  const { url, header, body } = settings.sms
  const isJson = body.trimStart().startsWith('{')
  const written = (value: string) => (isJson ? JSON.stringify(value).slice(1, -1) : encodeURIComponent(value))
  const [name = '', secret = ''] = header.split(/:\s*(.*)/s)
  const request = fetch(url, {
    method: 'POST',
    headers: {
      'content-type': isJson ? 'application/json' : 'application/x-www-form-urlencoded',
      ...(name && { [name]: secret }),
    },
    body: body.replace(/\{(id|phone|text)\}/g, (_, place: keyof Message) => written(message[place])),
    // followed, it would lead to a page that takes nothing over and answers with success
    redirect: 'manual',
    signal: AbortSignal.timeout(PATIENCE),
  })
  const answer = await request.catch((cause: Error & { cause?: { code?: string } }) => {
    if (NOT_REACHED.test(cause.cause?.code ?? '')) throw cause
    throw new Unsure('The gateway for text messages did not answer', { cause })
  })
  await answer.body?.cancel()
  if (!answer.ok) throw new Error(`The gateway for text messages answered ${answer.status}`)
}

export const textMessages = service<Gateway>('sms', {
  title: 'common.services.sms',
  real: () => (settings.sms.url ? overHttp : undefined),
  lacks: 'common.services.smsOff',
})

export const TextMessages = collection(
  'Orvana.TextMessages',
  record({
    _id: text().optional(),
    /** Whose messages are counted together. */
    farm: text(),
    letterBox: text().optional(),
    ofNewFarm: flag().optional(),
    phone: text(),
    text: text(),
    created: date(),
    tries: whole(),
    /** When it is to be tried; nothing once it was taken over or given up. */
    due: date().optional(),
    sent: date().optional(),
  }),
  { indexes: ['due', 'created', 'farm,created', 'letterBox,created', 'phone,created'] },
)

const MINUTE = 60_000
/** Minutes after each try until the next. */
const PAUSES = [1, 5, 15, 60]
/** A frost that is told tomorrow helps nobody. */
const TOO_LATE = 180 * MINUTE
/** What all new farms together may send of all messages. */
const PART_OF_NEW = 1 / 4
/** Phones that a new farm writes to in a day: nobody knows whose they are. */
const mayName = dailyChoice(5)

/** "603 123 456" is a Czech number, with or without its 420. Nothing for what is none. */
export function fullNumber(phone: string): string | undefined {
  const digits = phone.replace(/[^\d+]/g, '').replace(/^00/, '+')
  if (!/\d/.test(digits)) return undefined
  if (digits.startsWith('+')) return digits
  return /^420\d{9}$/.test(digits) ? `+${digits}` : `+420${digits}`
}

interface Person {
  _id: string
  companyId?: string | null | undefined
  companyOwnerId?: string | null | undefined
  emails?: readonly { address?: string | undefined; verified: boolean }[] | undefined
  profile?: { phone?: string | null | undefined } | undefined
}

/** Signs of one text message; the next one costs as much again. */
const LONGEST = 160
/** Of a longer one, as of a sensor with a very long name: the name begins it, and what is told of it stands at its end. */
const [BEGINNING, END] = [60, 97]

/** A single sign that isn't of the plain alphabet makes a message cost up to three times as much. */
function asOneMessage(message: string): string {
  const plain = withoutMarks(message)
    .replace(/[^\S\n]/g, ' ')
    .replace(/[−–—]/g, '-')
    .replace(/[„“”«»]/g, '"')
    // these count twice
    .replaceAll('[', '(')
    .replaceAll(']', ')')
    .replace(/[^\n -Z_a-z]/g, '')
  return plain.length > LONGEST ? `${plain.slice(0, BEGINNING)}...${plain.slice(-END)}` : plain
}

/**
 * Takes a text message to a person's phone over, which is then tried until the gateway has it. Fails where none is
 * connected, and once the farm, its letter box, the phone or all farms together have had their share of the day. Anybody may
 * sign up and type any number, so only those who have proved their address get any. Gives the message's id, which
 * `onTextGivenUp` names if no try succeeds.
 */
export function sendText(person: Person, message: string): string {
  textMessages()
  if (!hasProvedAddress(person)) throw new Failure(403, 'common.services.smsNotProved')
  const phone = fullNumber(person.profile?.phone ?? '')
  if (!phone) throw new Failure(400, 'common.badArguments')
  if (!settings.sms.countries.some(code => phone.startsWith(`+${code}`)))
    throw new Failure(400, 'common.services.smsAbroad')
  const farm = person.companyId ?? person._id
  const letterBox = letterBoxOf(person.emails?.[0]?.address ?? '')
  const now = new Date()
  const ofNewFarm = !!newFarmSince(person, +now)
  const today = new Date(now.getFullYear(), now.getMonth(), now.getDate())
  // what no gateway has taken over costs nothing: a wrong number must not silence the others
  const counted = { created: { $gte: today }, $or: [{ sent: { $ne: null } }, { due: { $ne: null } }] }
  const { mostInDay, mostOfAllInDay } = settings.sms
  const sent = (whose: object) => TextMessages.find({ ...whose, ...counted }).count()
  // the less the others have left, the less one may take of it: dozens of farms would else silence the rest
  const shareOf = (size: number, whose = {}) =>
    (size - sent({ ...whose, farm: { $ne: farm } })) * Math.min(1, mostInDay / size)
  const ofNew = ofNewFarm ? shareOf(mostOfAllInDay * PART_OF_NEW, { ofNewFarm }) : Infinity
  const share = Math.min(shareOf(mostOfAllInDay), ofNew)
  // whoever founds a farm and names a stranger's phone takes nothing from those who have long written there
  const toPhone = ofNewFarm ? { phone } : { phone, ofNewFarm: { $ne: true } }
  const isWithin = [{ farm }, { letterBox }, toPhone].every(whose => sent(whose) < share)
  if (!isWithin || (ofNewFarm && !mayName(farm, phone))) throw new Failure(429, 'common.services.smsUsedUp')
  const _id = randomId()
  const whose = { farm, letterBox, ofNewFarm }
  TextMessages.insert({ _id, ...whose, phone, text: asOneMessage(message), created: now, tries: 0, due: now })
  settled(() => void attempt(_id))
  return _id
}

const whenGivenUp: ((id: string) => void)[] = []
/** Runs after the last try of a message that no gateway took over, also of one from before the server started. */
export const onTextGivenUp = (hear: (id: string) => void): void => void whenGivenUp.push(hear)

function giveUp(_id: string): void {
  TextMessages.update(_id, { $set: { due: null } })
  whenGivenUp.forEach(hear => hear(_id))
}

/** The next try is written down first, so that no other run sends it meanwhile. */
async function attempt(_id: string, now = new Date()): Promise<void> {
  const message = TextMessages.findOne({ _id, due: { $lte: now } })
  if (!message) return
  const { phone, text, tries, created } = message
  if (+now - +created >= TOO_LATE || tries > PAUSES.length) return giveUp(_id)
  if (textMessages.source() === 'off') return
  const pause = PAUSES[tries]
  // the last one is looked at once more, in case that the server stops before the answer
  const due = new Date(+now + (pause ?? 1) * MINUTE)
  TextMessages.update(_id, { $set: { tries: tries + 1, due } })
  try {
    await textMessages()({ id: _id, phone, text })
    TextMessages.update(_id, { $set: { sent: new Date(), due: null } })
  } catch (error) {
    console.error(`The text message ${_id} could not be sent${pause ? '' : ' and is given up'}:`, error)
    if (pause) return
    // given up, it would be told anew: of a gateway that only loses its answers the phone would ring all night
    if (error instanceof Unsure) TextMessages.update(_id, { $set: { due: null } })
    else giveUp(_id)
  }
}

/** Sends what has waited for its next try. */
export async function sendWaiting(now = new Date()): Promise<void> {
  const waiting = TextMessages.find({ due: { $lte: now } }, { fields: { _id: 1 } }).frozen()
  const tried: Promise<void>[] = []
  // a frost may have been told of hundreds of sensors at once
  for await (const { _id } of inTurns(waiting)) tried.push(attempt(_id, now).catch(console.error))
  await Promise.all(tried)
}

schedule('* * * * *', () => sendWaiting())
// of each day only the sum is needed, and that no longer than the day
atStart(() => removeInTurns(TextMessages.find({ created: { $lt: new Date(Date.now() - 30 * 1440 * MINUTE) } })))
