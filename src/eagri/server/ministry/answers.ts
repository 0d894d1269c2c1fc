import { XMLParser } from 'fast-xml-parser'
import { isOpenEnd } from '../../../core/data/registry.ts'

/** An element of an answer: its attributes and children by name, without their prefixes. */
export interface Element {
  [name: string]: string | null | Element | (string | Element)[]
}

const parser = new XMLParser({
  ignoreAttributes: false,
  attributeNamePrefix: '',
  removeNSPrefix: true,
  // codes begin with zeros
  parseAttributeValue: false,
  parseTagValue: false,
  htmlEntities: true,
})

/** The ministry has understood the question and says no. */
export class Refusal extends Error {}

const isElement = (value: unknown): value is Element => typeof value === 'object' && value !== null

const elementsIn = (element: Element): Element[] => Object.values(element).flat().filter(isElement)

/** All that is written below an element, for people. */
function wordsOf(value: unknown): string {
  if (typeof value === 'string') return value
  return isElement(value) ? Object.values(value).map(wordsOf).filter(Boolean).join(', ') : ''
}

/** The elements that hold one of this name, wherever they stand: frames differ from service to service. */
export const having = <T = Element>(within: Element, name: string): T[] =>
  name in within ? [within as T] : elementsIn(within).flatMap(element => having<T>(element, name))

/** Empty elements say nothing, and an end in the year 3000 says that there is none. */
function tidied(element: Element): Element {
  const kept = Object.entries(element).flatMap(([name, value]): [string, Element[string]][] => {
    if (Array.isArray(value)) return [[name, value.map(each => (isElement(each) ? tidied(each) : each))]]
    if (isElement(value)) {
      const inside = tidied(value)
      return Object.keys(inside).length ? [[name, inside]] : []
    }
    if (!value || name === 'xmlns' || name === 'nil') return []
    return [[name, /DO$/.test(name) && isOpenEnd(value) ? null : value]]
  })
  return Object.fromEntries(kept)
}

/** The service's own part of the answer, which stands somewhere in the ministry's frame; that of animals has a name. */
function innerAnswer(frame: Element): Element | undefined {
  for (const [name, value] of Object.entries(frame)) {
    if (/^(response|krmnedny\w*)$/i.test(name)) return isElement(value) ? value : {}
    const found = isElement(value) && innerAnswer(value)
    if (found) return found
  }
  return undefined
}

/** Fails with a refusal if that is what the answer says, and with another error if it is none. */
export function readAnswer(xml: string): Element {
  // of an answer that was cut off the parser reads what has come, and the farm would lose the rest of its land
  if (!/<\/[\w:-]*Envelope>\s*$/.test(xml)) throw new Error('The answer is not whole')
  const { Envelope } = parser.parse(xml) as { Envelope?: { Body?: Element } }
  const { Fault, Response } = (Envelope?.Body ?? {}) as Record<string, Element | undefined>
  if (Fault) {
    const told = wordsOf(Fault.faultstring ?? Fault)
    // the other faults are those of the question
    if (/Server$/.test(wordsOf(Fault.faultcode))) throw new Error(told)
    throw new Refusal(told)
  }
  if (!Response) throw new Error('The answer holds nothing')
  const inner = innerAnswer(Response)
  if (!inner) throw new Refusal(wordsOf(Response))
  const answer = tidied(inner)
  const [refused] = ['CHYBY', 'Chyby'].flatMap(name => having(answer, name).map(element => element[name]))
  if (refused) throw new Refusal(wordsOf(refused))
  return answer
}

/** What a public file says, whatever frame it comes in. */
export const readFile = (xml: string): Element => tidied(parser.parse(xml) as Element)
