import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { XMLParser } from 'fast-xml-parser'
import { companyNumber } from '../data/companyLookup.ts'

/** An element of the register's answer: its children by name, prefix included, always in lists. */
export interface Element {
  [name: string]: (Element | string)[]
}
export interface AresAnswer {
  'are:Ares_odpovedi'?: Element
}
/** An element with one child of each name, the names without their prefixes. */
export interface Cleaned {
  [name: string]: Cleaned | Element | string
}

const parser = new XMLParser({
  ignoreAttributes: true,
  ignoreDeclaration: true,
  parseTagValue: false, // numbers of companies begin with zeros
  isArray: name => name !== 'are:Ares_odpovedi',
})
const parse = (xml: string) => parser.parse(xml) as AresAnswer

function childOf(element: Element | undefined, name: string): Element | undefined {
  const child = element?.[name]?.[0]
  return typeof child === 'object' ? child : undefined
}

/** Follows the names from an element down; fails where the answer lacks one of them. */
export function elementAt(from: Element, ...names: string[]): Element {
  return names.reduce((element, name) => {
    const child = childOf(element, name)
    if (!child) throw new Error(`The business register's answer has no ${name}`)
    return child
  }, from)
}

/** Nothing where no company has the number. */
export const companyIn = (answer: AresAnswer): Element | undefined =>
  childOf(childOf(answer['are:Ares_odpovedi'], 'are:Odpoved'), 'are:Zaznam')

const cleaned = (element: Element): Cleaned =>
  Object.fromEntries(Object.entries(element).map(([name, children]) => [name.slice('are:'.length), children[0]!]))

const REGISTERED_PART = 'dtt:Adresa_UIR'
const rawAddressIn = (answer: AresAnswer) => elementAt(companyIn(answer) ?? {}, 'are:Identifikace', 'are:Adresa_ARES')
const addressIn = (answer: AresAnswer): Cleaned => {
  const address = rawAddressIn(answer)
  return { ...cleaned(address), Adresa_UIR: cleaned(elementAt(address, REGISTERED_PART)) }
}

/** Nothing but digits may get into an address or the name of a file. */
function digitsOf(number: string): string {
  const digits = typeof number === 'string' ? companyNumber(number) : undefined
  if (!digits) throw new TypeError('No company has such a number')
  return digits
}

/** Asks the ARES business register, or files that hold its answers under the companies' numbers. */
export class AresDataFetcher {
  readonly url: string
  readonly ares_data_dir: string

  constructor(host: string, storedAnswers: string) {
    this.url = `${host.replace(/\/$/, '')}/cgi-bin/ares/darv_std.cgi?ico=`
    this.ares_data_dir = storedAnswers
  }

  async fetch(number: string): Promise<AresAnswer> {
    const response = await fetch(this.url + digitsOf(number), { signal: AbortSignal.timeout(15_000) })
    if (!response.ok) throw new Error(`The business register answered with ${response.status}`)
    return parse(await response.text())
  }

  async fetchFromFile(number: string): Promise<AresAnswer> {
    return parse(await readFile(join(this.ares_data_dir, `${digitsOf(number)}.xml`), 'utf8'))
  }

  async getAdress(number: string): Promise<Cleaned> {
    return addressIn(await this.fetch(number))
  }

  /** Nothing where there is no stored answer, or none with an address. */
  async getAdressFromFile(number: string): Promise<Cleaned | Element | undefined> {
    try {
      const answer = await this.fetchFromFile(number)
      const address = rawAddressIn(answer)
      return address[REGISTERED_PART] ? addressIn(answer) : address
    } catch (error) {
      console.error(`Error IC: ${number}`, error)
      return undefined
    }
  }
}
