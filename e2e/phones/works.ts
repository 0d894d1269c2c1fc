// What people write down on a day in the field, and what has to stand there in the end.
export interface Work {
  _id: string
  note?: string
  from_date: Date
  to_date: Date
  fuel?: { consumed?: number }
}

/** One kind for each work of a day: by that a list shows which it is. */
export const kinds = {
  Plečkování: 'tilling_7',
  Válení: 'tilling_8',
  'Drcení natě': 'tilling_9',
  'Hluboká orba': 'tilling_3',
  Kypření: 'tilling_10',
  Podmítka: 'tilling_1',
}
export type Kind = keyof typeof kinds
/** Either of them may do it. */
export const PLAN: Kind = 'Podmítka'

const MINUTE = 60_000
const timeOf = (minutes: number) => `${Math.floor(minutes / 60)}:${String(minutes % 60).padStart(2, '0')}`
/** By their labels, each with the next value that is typed and the one that is stored. */
export const entries = {
  Poznámka: { next: (n: number) => `zápis ${n}`, stored: ({ note }: Work) => note },
  'Spotřeba nafty': { next: String, stored: ({ fuel }: Work) => fuel?.consumed && String(fuel.consumed) },
  'Doba práce (hh:mm)': {
    next: (n: number) => timeOf(60 + n),
    stored: ({ from_date, to_date }: Work) => timeOf(Math.round((+to_date - +from_date) / MINUTE)),
  },
}
export type Entry = keyof typeof entries

export interface Typed {
  by: string
  kind: Kind
  entry: Entry
  value: string
  /** 'maybe' while a save of the same form was under way, which takes along what comes in time. */
  isSaved: boolean | 'maybe'
  /** He was asked, and has left it to his colleague. */
  isGivenUp?: boolean
}

/** What each of them has said last, with what may have come too late to be taken along. */
function lastWords(typed: readonly Typed[]): Typed[] {
  const saved = typed.filter(({ isSaved }) => isSaved)
  return [...new Set(saved.map(({ by }) => by))].flatMap(person => {
    const own = saved.filter(({ by }) => by === person)
    const last = own.findLastIndex(({ isSaved }) => isSaved === true)
    return own.slice(Math.max(0, last))
  })
}

/** The first thing that is wrong with the records of a kind; `before` is what stood there in the morning. */
export function faultOf(kind: Kind, before: Work | undefined, records: readonly Work[], all: readonly Typed[]) {
  const typed = all.filter(each => each.kind === kind)
  const wrongCount = `${kind} stands there ${records.length} times`
  if (kind === PLAN) {
    const hours = records.map(entries['Doba práce (hh:mm)'].stored)
    const told = lastWords(typed.filter(({ entry }) => entry === 'Doba práce (hh:mm)'))
    const certain = told.filter(({ isSaved, isGivenUp }) => isSaved === true && !isGivenUp)
    // whoever opens what the other one has finished corrects that, so not all of them need stand there
    if (certain.length && !told.some(({ value }) => hours.includes(value)))
      return `${kind} took ${told.map(({ value }) => value).join(' or ')}, and it stands there with ${hours.join(' and ')}`
    return records.length > Math.max(1, new Set(told.map(({ by }) => by)).size) ? wrongCount : undefined
  }
  const mustBeThere = !!before || typed.some(({ isSaved }) => isSaved === true)
  const mayBeThere = !mustBeThere && typed.some(({ isSaved }) => isSaved)
  const [work, second] = records
  if (second || (!work && mustBeThere) || (work && !mustBeThere && !mayBeThere)) return wrongCount
  if (!work) return undefined
  for (const [entry, { stored }] of Object.entries(entries) as [Entry, (typeof entries)[Entry]][]) {
    const here = typed.filter(each => each.entry === entry)
    const words = lastWords(here)
    // nobody has surely saved it, so what stood there before may stay
    const isOpen = !words.some(({ isSaved }) => isSaved === true)
    // what a new form proposes by itself is nobody's word
    if (isOpen && !before) continue
    const isGivenUp = here.some(each => each.isGivenUp)
    const mayBe = new Set<unknown>([...words, ...(isGivenUp ? here : [])].map(({ value }) => value))
    if (isOpen || isGivenUp) mayBe.add(before && stored(before))
    if (!mayBe.has(stored(work))) return `${kind} has "${stored(work)}" as ${entry}, not ${[...mayBe].join(' or ')}`
  }
  return undefined
}
