/*
 * Puts questions to the cadastral office as SOAP messages and turns what comes back into an Answer
 * or a Failure. askOffice lines up the questions of one user name; ask then holds back a password
 * that was refused, has send post the envelope and split the response, and passes the first
 * element of the body to check, which looks for errors told inside the reply. The maps refused and
 * turns are shared by all callers and live in memory, so a restart forgets them.
 */
import { setTimeout as wait } from 'node:timers/promises'
import { elementsAt, type Extract, textAt } from '../../data/extracts.ts'
import { Failure, t } from '../../../platform/data.ts'
import { download, settings } from '../../../platform/server.ts'
import { LATER, MAY_NOT_BUY, type OfficeAccount, WRONG_ACCOUNT } from './office.ts'
import { attributeOf, escaped, readXml } from './xml.ts'

const SECURITY = 'http://docs.oasis-open.org/wss/2004/01/oasis-200401-wss'
const PLAIN = `${SECURITY}-username-token-profile-1.0#PasswordText`

export interface Question {
  service: 'vyhledat' | 'sestavy'
  operation: string
  /** In the order in which the office wants them. */
  fields: Readonly<Record<string, string>>
}

function envelope({ username = '', password = '' }: OfficeAccount, { service, operation, fields }: Question): string {
  // The namespace ends in the last path segment of the configured address: one ending in /1.0
  // gives 1.0, while a slash at its end would leave the version empty.
  const version = settings.cadastre.url.split('/').at(-1)
  const request = `${operation[0]!.toUpperCase()}${operation.slice(1)}Request`
  const asked = Object.entries(fields).map(([name, value]) => `<q:${name}>${escaped(value)}</q:${name}>`)
  return `<?xml version="1.0" encoding="UTF-8"?>
<soapenv:Envelope xmlns:soapenv="http://schemas.xmlsoap.org/soap/envelope/" xmlns:q="urn:cz:gov:cuzk:iskn:types:wsdp:${service}:${version}">
<soapenv:Header><wsse:Security soapenv:mustUnderstand="1" xmlns:wsse="${SECURITY}-wssecurity-secext-1.0.xsd"><wsse:UsernameToken>
<wsse:Username>${escaped(username)}</wsse:Username><wsse:Password Type="${PLAIN}">${escaped(password)}</wsse:Password>
</wsse:UsernameToken></wsse:Security></soapenv:Header>
<soapenv:Body><q:${request}>${asked.join('')}</q:${request}></soapenv:Body></soapenv:Envelope>`
}

/** An answer, with the files that came beside it by the names under which it speaks of them. */
interface Answer {
  body: Extract
  files: Map<string, Buffer>
}

/** Files come within the answer, or behind it as parts of their own. */
async function partsOf(response: Response): Promise<{ xml: string; files: Map<string, Buffer> }> {
  const content = Buffer.from(await response.arrayBuffer())
  const type = response.headers.get('content-type') ?? ''
  const boundary = /^multipart\/related/i.test(type) && /boundary="?([^";]+)"?/i.exec(type)?.[1]
  if (!boundary) return { xml: content.toString(), files: new Map() }
  const parts: { id: string; content: Buffer }[] = []
  // Each round starts on a delimiter. A part needs a blank line after its headers and another
  // delimiter behind it; without a blank line indexOf gives -1 and begin is 3, hence the test for
  // less than 4. The closing delimiter has none behind it, which ends the loop.
  for (let from = content.indexOf(`--${boundary}`); from >= 0;) {
    const next = content.indexOf(`\r\n--${boundary}`, from)
    const begin = content.indexOf('\r\n\r\n', from) + 4
    if (next < 0 || begin < 4 || begin > next) break
    const [, id = ''] = /^content-id:\s*<?([^>\r\n]+)>?/im.exec(content.toString('latin1', from, begin)) ?? []
    parts.push({ id, content: content.subarray(begin, next) })
    from = next + 2
  }
  return {
    xml: parts[0]?.content.toString() ?? '',
    files: new Map(parts.slice(1).map(({ id, content: file }) => [id, file])),
  }
}

async function send(account: OfficeAccount, question: Question): Promise<Answer> {
  const { service, operation } = question
  try {
    const response = await download(`${settings.cadastre.url}/${service}`, {
      method: 'POST',
      headers: {
        'content-type': 'text/xml; charset=utf-8',
        soapaction: `"urn:cz:gov:cuzk:iskn:services:wsdp:${service}:${operation}"`,
      },
      body: envelope(account, question),
      patience: 60_000,
    })
    const { xml, files } = await partsOf(response)
    const [body] = elementsAt(['Envelope', 'Body'], readXml(xml))
    // Lands in the catch below, like whatever download or readXml throws, so callers see LATER and
    // may ask again. The status isn't tested here: a Fault is a body too, and ask reads it.
    if (!body) throw new Error(`It answered with ${response.status}`)
    return { body, files }
  } catch (fault) {
    console.error('The cadastral office:', fault)
    throw new Failure(LATER, 'cadastre.requests.noAnswer')
  }
}

/** Three wrong passwords lock an account for so many milliseconds. */
const LOCKED = 15 * 60_000
/** After so many it waits for somebody to enter the password anew. */
const MOST_REFUSALS = 2
/**
 * The latest refusal by user name; times counts how often the same entered password was refused.
 */
const refused = new Map<string, { entered: string; at: number; times: number }>()

/** Codes of the office's messages. */
const UNKNOWN = 304
const PASSWORD_OVER = 205
const NO_RIGHT = 207
const NOTHING_FOUND = [392, 315]
const TRY_LATER = [210, 477, 305, 306, 309, 343, 385]
const REASONS: Record<number, string> = {
  118: 'cadastre.office.wrongAccount',
  119: 'cadastre.office.wrongAccount',
  120: 'cadastre.office.wrongAccount',
  [PASSWORD_OVER]: 'cadastre.office.passwordOver',
  [NO_RIGHT]: 'cadastre.office.wrongAccount',
  302: 'cadastre.office.noArea',
  [UNKNOWN]: 'cadastre.office.noReport',
}
const MEANINGS: Record<number, number> = {
  [UNKNOWN]: 404,
  [PASSWORD_OVER]: WRONG_ACCOUNT,
  [NO_RIGHT]: MAY_NOT_BUY,
}
/** What is said of outages to come is marked as an error too. */
const NOTICES = 9000

function check(answer: Extract): void {
  for (const message of elementsAt(['vysledek', 'zprava'], answer)) {
    const code = Number(attributeOf(message, 'kod'))
    // Passed over are messages of another level, without a code, about outages, or saying that
    // nothing was found: 392 lets the answer stand, 477 fails with LATER, and 302 with 400, since
    // MEANINGS has no entry for it.
    if (attributeOf(message, 'uroven') !== 'CHYBA' || !code || code > NOTICES || NOTHING_FOUND.includes(code)) continue
    if (TRY_LATER.includes(code)) throw new Failure(LATER, 'cadastre.office.busy')
    const text = typeof message._ === 'string' ? message._ : ''
    const reason = REASONS[code] ?? t('cadastre.office.told', { message: `${text} (${code})` })
    throw new Failure(MEANINGS[code] ?? 400, reason)
  }
}

async function ask(account: OfficeAccount, question: Question): Promise<Answer> {
  const { username = '', password, entered = password ?? '' } = account
  if (!password) throw new Failure(LATER, 'cadastre.services.noPassword')
  const last = refused.get(username)
  // A password entered anew doesn't match the refused one, so its count starts from nothing.
  const before = last?.entered === entered ? last : undefined
  const refusal = () => new Failure(WRONG_ACCOUNT, t('cadastre.office.refused', { user: username }))
  // Refused at 10:00, a password isn't sent again before 10:15; after a second refusal it stays
  // unsent until it is changed or the server restarts.
  if (before && (before.times >= MOST_REFUSALS || before.at > Date.now() - LOCKED)) throw refusal()
  const { body, files } = await send(account, question)
  const [fault] = elementsAt(['Fault'], body)
  if (fault) {
    const code = textAt(['faultcode'], fault)
    if (!code.endsWith('FailedAuthentication')) {
      console.error('The cadastral office refused a request:', code, textAt(['faultstring'], fault))
      // the office's own trouble passes
      if (code.endsWith('Server')) throw new Failure(LATER, 'cadastre.requests.noAnswer')
      throw new Failure(400, t('cadastre.office.told', { message: textAt(['faultstring'], fault) || code }))
    }
    refused.set(username, { entered, at: Date.now(), times: (before?.times ?? 0) + 1 })
    throw refusal()
  }
  refused.delete(username)
  const [answer] = Object.keys(body).flatMap(name => elementsAt([name], body))
  if (!answer) throw new Failure(LATER, 'cadastre.requests.noAnswer')
  check(answer)
  return { body: answer, files }
}

const turns = new Map<string, Promise<unknown>>()

/**
 * One question after another for each account, so that a wrong password is known before it is sent again. The next one waits
 * for so many milliseconds more, as the office wants it after an order.
 */
export function askOffice(account: OfficeAccount, question: Question, rest = 0): Promise<Answer> {
  const { username = '' } = account
  const answer = (turns.get(username) ?? Promise.resolve()).then(() => ask(account, question))
  // Never rejects, so that a failed question doesn't stop those behind it; after a failure they go
  // on without the rest. The caller doesn't wait for the rest either.
  const turn = answer.then(
    () => wait(rest),
    () => {},
  )
  turns.set(username, turn)
  // Drops the entry unless somebody has queued up since: deleting a later turn would let the next
  // question start beside it.
  void turn.then(() => turns.get(username) === turn && turns.delete(username))
  return answer
}
