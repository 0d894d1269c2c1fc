import { latinise, type Selector } from '../../platform/data.ts'

/** What people say, and what registers may call the same; any of them may be typed, and any may stand there. */
const ALIKE: readonly (readonly string[])[] = [
  ['lav', 'ledek amonný s vápencem'],
  ['lad', 'ledek amonný s dolomitem'],
  ['lv', 'ledek vápenatý'],
  ['sa', 'síran amonný'],
  ['ds', 'draselná sůl'],
  ['dam', 'dusičnan amonný s močovinou'],
  ['dasa', 'dusičnan amonný se síranem'],
  ['dap', 'diamonfosfát'],
  ['map', 'monoamonfosfát', 'amofos'],
  ['urea', 'močovina'],
  ['chlévská mrva', 'chlévský hnůj', 'hnůj'],
  ['triticale', 'tritikale'],
  ['cukrová řepa', 'řepa cukrová', 'cukrovka'],
  ['silážní kukuřice', 'kukuřice silážní', 'kukuřice na siláž'],
  ['zrnová kukuřice', 'kukuřice zrnová', 'kukuřice na zrno'],
  ['řepka olejka', 'řepka'],
  ['hrášek', 'hrách'],
  ['jetelotravní směs', 'jetelotráva'],
  ['seno', 'travní směs'],
].map(names => names.map(latinise))

const wordsOf = (text: string): string[] => latinise(text).split(/\s+/).filter(Boolean)

/** What somebody has typed, and the same by other names: "lav 27" is "ledek amonny s vapencem 27" too. */
export function waysToSay(typed: string): string[] {
  const plain = ` ${wordsOf(typed).join(' ')} `
  const others = ALIKE.flatMap(names => {
    // of two that fit, the longer one was meant
    const said = names.filter(name => plain.includes(` ${name} `)).sort((one, other) => other.length - one.length)[0]
    return said ? names.filter(name => name !== said).map(name => plain.replace(` ${said} `, ` ${name} `)) : []
  })
  return [plain, ...others].map(way => way.trim())
}

/** Nobody types more to find a name, and each word is looked for in the whole register. */
const MOST_WORDS = 8

/** Has all words that were typed in any order, or the same by another name. */
export function called(typed: string | undefined, ...fields: string[]): Selector {
  if (!typed?.trim()) return {}
  const holds = (word: string) => ({ $or: fields.map(field => ({ [field]: { $contains: word } })) })
  return { $or: waysToSay(typed).map(way => ({ $and: wordsOf(way).slice(0, MOST_WORDS).map(holds) })) }
}
