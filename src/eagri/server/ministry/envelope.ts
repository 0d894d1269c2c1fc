import { createHash } from 'node:crypto'
import { writeDate } from '../../../core/data/dates.ts'
import type { PortalAccount } from '../portal/portal.ts'

const SOAP = 'http://schemas.xmlsoap.org/soap/envelope/'
const FRAME = 'http://www.pds.eu/vOKO/v0200'

/** What a service is asked, in the order that it wants; a list repeats its element. */
export type Question = Readonly<Record<string, string | readonly string[]>>

const marks: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' }
const mark = (sign: string) => marks[sign] ?? `&#x${sign.charCodeAt(0).toString(16).toUpperCase()};`

/**
 * The signature covers the canonical form of what is sent, so nothing else is written: no blanks between elements, none that
 * closes itself, a namespace where it is first used, attributes after it by their names.
 */
function element(name: string, attributes: Record<string, string>, ...inside: string[]): string {
  const written = Object.entries(attributes).map(([key, value]) => ` ${key}="${value.replace(/[&<"\t\n\r]/g, mark)}"`)
  return `<${name}${written.join('')}>${inside.join('')}</${name}>`
}

/** Each family of services has its own namespace and its own spelling of the outermost element. */
const families: Record<string, readonly [namespace: string, root: string]> = {
  lpi: ['http://sitewell.cz/lpis/schemas', 'Request'],
  // only its spelling is published; the namespace is that of the ministry's frame and its other registers
  izr: ['http://www.pds.eu', 'Request'],
}
const others = ['http://www.ccv.cz', 'REQUEST'] as const

function questionFor(service: string, question: Question): string {
  const prefix = service.slice(0, 3).toLowerCase()
  const [namespace, root] = families[prefix] ?? others
  const asked = Object.entries(question).flatMap(([name, values]) =>
    [values].flat().map(value => element(`${prefix}:${name}`, {}, value.replace(/[&<>\r]/g, mark))),
  )
  return element(`${prefix}:${root}`, { [`xmlns:${prefix}`]: `${namespace}/${service}` }, ...asked)
}

/** The farm's time with its distance from Greenwich. */
function timeOf(date: Date): string {
  const local = writeDate(date, 'yyyy-MM-ddTHH:mm:ss')
  const minutes = Math.round((Date.parse(`${local}Z`) - date.getTime()) / 60_000)
  return `${local}+${String(Math.floor(minutes / 60)).padStart(2, '0')}:${String(minutes % 60).padStart(2, '0')}`
}

const caller = ({ username, subjectId }: PortalAccount, now: Date, id: string): string[] => [
  element('vOKO:UIDkey', {
    addressAD: 'default',
    certificateOwner: '#NEDEF',
    certificateSN: '#NEDEF',
    dn: `cn=${username},cn=Farmar,cn=Users,o=mze,c=cz`,
    userID: username,
  }),
  element('vOKO:TimeStamp', { type: 'base' }, timeOf(now)),
  element('vOKO:AppInfo', {}, element('vOKO:AppModule', { id: 'farm', version: '1' })),
  element(
    'vOKO:RequestHeader',
    {},
    element('vOKO:RequestID', {}, id),
    element('vOKO:Subject', { subjectID: subjectId }),
    element('vOKO:RequestType', { code: '' }),
  ),
]

export function bodyOf(service: string, question: Question, account?: PortalAccount, now = new Date(), id = 'farm') {
  const asked = element('vOKO:RequestContent', {}, questionFor(service, question))
  const inside = [...(account ? caller(account, now, id) : []), asked]
  return element(
    'SOAP:Body',
    { 'xmlns:SOAP': SOAP },
    element('vOKO:Request', { 'xmlns:vOKO': FRAME, vOKOid: service }, ...inside),
  )
}

export const tokenFor = (body: string, key: string): string =>
  createHash('sha512').update(body).update(createHash('sha1').update(key).digest()).digest('base64')

/** Services that are open to everybody need no account. */
export function envelopeOf(service: string, question: Question, account?: PortalAccount): string {
  const body = bodyOf(service, question, account)
  const token =
    account && element('vOKO-wss:Token', { 'xmlns:vOKO-wss': `${FRAME}/wss`, type: 'A01' }, tokenFor(body, account.key))
  return element('SOAP:Envelope', { 'xmlns:SOAP': SOAP }, element('SOAP:Header', {}, token ?? ''), body)
}
