import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { XMLParser } from 'fast-xml-parser'
import { companyNumber } from '../data/companyLookup.ts'

/** An element of the register's answer: its children by their names with the prefix, each a list. */
export interface Element {
  [name: string]: (Element | string)[]
}
/** An element without the prefixes, with one child of each name. */
export interface Cleaned {
  [name: string]: Cleaned | Element | string
}

const parser = new XMLParser({
  ignoreAttributes: true,
  ignoreDeclaration: true,
  parseTagValue: false, // a postal code is no number
  isArray: () => true,
})

const PREFIX = 'are:'.length

export function cleaned(element: Element): Cleaned {
  return Object.fromEntries(Object.entries(element).map(([name, children]) => [name.slice(PREFIX), children[0]!]))
}

/** The first element at the end of the path; fails where the answer lacks one on it. */
export function elementAt(answer: Element, ...path: string[]): Element {
  return path.reduce((element, name) => {
    const child = element[name]?.[0]
    if (typeof child !== 'object') throw new Error(`The business register's answer has no ${name}`)
    return child
  }, answer)
}

export const record = (answer: Element) => elementAt(answer, 'are:Ares_odpovedi', 'are:Odpoved', 'are:Zaznam')

function addressIn(answer: Element): Cleaned {
  const address = elementAt(record(answer), 'are:Identifikace', 'are:Adresa_ARES')
  const register = elementAt(address, 'dtt:Adresa_UIR')
  return { ...cleaned(address), Adresa_UIR: cleaned(register) }
}

/** Nothing but digits may reach the register's address or the name of a file. */
function digitsOf(number: unknown): string {
  const digits = typeof number === 'string' ? companyNumber(number) : undefined
  if (!digits) throw new TypeError('A company number has up to eight digits')
  return digits
}

/** Looks companies up in the ARES business register, or in answers of it that are stored as files. */
export class AresDataFetcher {
  readonly url: string
  readonly ares_data_dir: string

  constructor(host: string, storedAnswers: string) {
    this.url = `${host.replace(/\/$/, '')}/cgi-bin/ares/darv_std.cgi?ico=`
    this.ares_data_dir = storedAnswers
  }

  async fetch(number: string): Promise<Element> {
    const response = await fetch(this.url + digitsOf(number), { signal: AbortSignal.timeout(15_000) })
    if (!response.ok) throw new Error(`The business register answered with ${response.status}`)
    return parser.parse(await response.text()) as Element
  }

  async fetchFromFile(number: string): Promise<Element> {
    return parser.parse(await readFile(join(this.ares_data_dir, digitsOf(number)), 'utf8')) as Element
  }

  async getAdress(number: string): Promise<Cleaned> {
    return addressIn(await this.fetch(number))
  }
}
