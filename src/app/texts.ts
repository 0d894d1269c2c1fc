import { addTexts } from '../platform/data.ts'

type Texts = Record<string, string>

// What visitors read comes with the page, the words of the farm once somebody is signed in.
const first = import.meta.glob<Texts>('../{core,accounts,shell}/texts/cs.json', {
  eager: true,
  import: 'default',
})
const rest = import.meta.glob<Texts>(['../*/texts/*.json', '!../{core,accounts,shell}/texts/cs.json'], {
  import: 'default',
})

for (const texts of Object.values(first)) addTexts('cs', texts)

let all: Promise<unknown> | undefined
export function allTexts(): Promise<unknown> {
  all ??= Promise.all(Object.entries(rest).map(async ([file, texts]) => [file, await texts()] as const)).then(
    // in one go: whatever shows a text is drawn anew after each addition
    loaded => loaded.forEach(([file, texts]) => addTexts(file.endsWith('/en.json') ? 'en' : 'cs', texts)),
    (fault: unknown) => {
      all = undefined
      throw fault
    },
  )
  return all
}
