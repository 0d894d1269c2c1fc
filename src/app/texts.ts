import { addTexts } from '../platform/data.ts'

type Texts = Record<string, string>
type Files = Record<string, () => Promise<Texts>>

// What visitors read comes with the page, the words of the first page once somebody is signed in, the others behind it.
const first = import.meta.glob<Texts>('../{core,accounts,shell}/texts/cs.json', {
  eager: true,
  import: 'default',
})
const ofFirstPage: Files = import.meta.glob<Texts>('../{widgets,activities,fields,eagri,crops}/texts/*.json', {
  import: 'default',
})
const others: Files = import.meta.glob<Texts>(
  ['../*/texts/*.json', '!../{core,accounts,shell}/texts/cs.json', '!../{widgets,activities,fields,eagri,crops}/**'],
  { import: 'default' },
)

for (const texts of Object.values(first)) addTexts('cs', texts)

/** Loads them once; after a failure whoever asks next tries again. */
function once(files: Files): () => Promise<unknown> {
  let loading: Promise<unknown> | undefined
  return () => {
    loading ??= Promise.all(Object.entries(files).map(async ([file, texts]) => [file, await texts()] as const)).then(
      // in one go: whatever shows a text is drawn anew after each addition
      loaded => loaded.forEach(([file, texts]) => addTexts(file.endsWith('/en.json') ? 'en' : 'cs', texts)),
      (fault: unknown) => {
        loading = undefined
        throw fault
      },
    )
    return loading
  }
}
export const firstPageTexts = once(ofFirstPage)
const otherTexts = once(others)
export const allTexts = (): Promise<unknown> => Promise.all([firstPageTexts(), otherTexts()])
