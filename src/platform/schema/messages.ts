/*
 * Puts a fault that was found in a value into the Czech sentence that a user reads. `told` gathers
 * from the fault and its field what a message may name, chooses a message by the fault's type, and
 * has `filled` set the values in after `shown` has made plain text of them. A type without a
 * message is looked up among the texts, and if it is not there either, the type itself is given
 * back.
 */
import { hasText, t } from '../texts/texts.ts'
import type { Detail } from './error.ts'
import type { AnyField } from './fields.ts'
import { largest } from './sizes.ts'
import { patternName } from './patterns.ts'

/** What a user is told of each kind of fault. Besides the limits a message knows `label`, `value` and `name`. */
const messages: Readonly<Record<string, string>> = {
  required: '{{label}} je povinný údaj',
  minString: '{{label}} musí mít alespoň {{min}} znaků',
  maxString: '{{label}} musí mít maximálně {{max}} znaků',
  minNumber: '{{label}} musí být větší nebo rovno {{min}}',
  maxNumber: '{{label}} nesmí přesáhnout {{max}}',
  minNumberExclusive: '{{label}} musí být větší než {{min}}',
  maxNumberExclusive: '{{label}} musí být menší než {{max}}',
  minDate: '{{label}} musí byt v nebo po {{min}}',
  maxDate: '{{label}} nesmí být po {{max}}',
  badDate: '{{label}} není platné datum',
  minCount: 'Musí být uvedeno alespoň v počtu {{minCount}}',
  maxCount: 'Nesmí být vícekrát než {{maxCount}}',
  maxSize: '{{label}} má víc údajů, než jde uložit',
  noDecimal: '{{label}} musí být celé číslo',
  notAllowed: '{{value}} není povolená hodnota',
  expectedType: '{{label}} musí být typu {{dataType}}',
  keyNotInSchema: '{{name}} není povolené schématem',
  regEx: '{{label}} nemá správný tvar',
  'regEx.email': '{{label}} musí být platná emailová adresa',
  'regEx.emailWithTLD': '{{label}} musí být platná emailová adresa',
  'regEx.domain': '{{label}} musí být platná doména',
  'regEx.weakDomain': '{{label}} musí být platná doména',
  'regEx.ip': '{{label}} musí být platná IPv4 nebo IPv6 adresa',
  'regEx.ipv4': '{{label}} musí být platná IPv4 adresa',
  'regEx.ipv6': '{{label}} musí být platná IPv6 adresa',
  'regEx.url': '{{label}} musí být platná URL',
  'regEx.id': '{{label}} musí být platná alfanumerické ID',
  'regEx.zip': '{{label}} musí být platné PSČ',
  'regEx.phone': '{{label}} musí být platné telefonní čislo',
  'type.text': 'text',
  'type.number': 'číslo',
  'type.whole': 'celé číslo',
  'type.date': 'datum',
  'type.flag': 'ano/ne',
  'type.free': 'objekt',
  'type.geometry': 'geometrie',
  'type.list': 'seznam',
  'type.record': 'objekt',
  'type.any': 'hodnota',
}

export interface Fault {
  path: readonly PropertyKey[]
  type: string
  field?: AnyField | undefined
  value?: unknown
}

/** Puts a fault into words. A type that is not among the messages is the key of a text. */
export function told({ path, type, field, value }: Fault): Detail {
  const { label, min, pattern } = field?.rules ?? {}
  // A field without a limit of its own is told the usual one of its kind, so a list without `max`
  // may have 1000 entries. A kind that `largest` does not know, such as a date, leaves this
  // undefined, and the message then shows nothing in its place.
  const max = field?.rules.max ?? largest[field?.kind as keyof typeof largest]
  // Indexes are passed over, so the path `inputs`, 1 gives `inputs`. The root has an empty path
  // and therefore an empty label, unless the field has one.
  const own = path.filter(step => typeof step === 'string').at(-1)
  const name = path.join('.')
  const values: Record<string, string | undefined> = {
    name,
    label: label ? t(label) : (own ?? ''),
    value: shown(value),
    min: shown(min),
    max: shown(max),
    minCount: shown(min),
    maxCount: shown(max),
    dataType: messages[`type.${field?.kind}`],
  }
  // A pattern that is not among the named ones gives `regEx.undefined`. No message has that key,
  // so the next line falls back to the plain `regEx`.
  const known = pattern && type === 'regEx' ? `regEx.${patternName(pattern)}` : type
  const message = messages[known] ?? messages[type]
  return { name, type, message: message ? filled(message, values) : hasText(type) ? t(type, values) : type }
}

/**
 * A name without a value turns into empty text, so no braces are left for the user to see.
 */
const filled = (message: string, values: Record<string, string | undefined>) =>
  message.replace(/\{\{\{?(\w+)\}?\}\}/g, (_, name: string) => values[name] ?? '')

/**
 * Objects, lists, null and undefined come out empty. Long texts are cut to 100 characters, as the
 * value is repeated in the message.
 */
function shown(value: unknown): string {
  if (value instanceof Date) return Number.isNaN(value.getTime()) ? '' : value.toLocaleDateString('cs-CZ')
  if (typeof value !== 'string') return typeof value === 'number' || typeof value === 'boolean' ? String(value) : ''
  return value.length > 100 ? `${value.slice(0, 100)}…` : value
}
