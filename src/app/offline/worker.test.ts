/*
 * Runs the worker's source text as a function with a self, caches and fetch of the test's own, so
 * no browser is needed. A test names the stored paths and how the server answers, then opens
 * addresses and compares the text that comes back. Stored files say "stored" and their path, which
 * tells them from the server's answers. What one opening stores stays for the next, so the order
 * of openings within a test matters.
 */
import { expect, test } from 'vitest'
import source from './worker.js?raw'

const SITE = 'https://farm.example'

/** The worker of one build with what it has stored, and a server that answers as the test says. */
function worker(stored: string[], fetch: (address: string) => Promise<Response>) {
  const files = new Map(stored.map(path => [path, new Response(`stored ${path}`)]))
  // The worker asks by plain path as well as by request; both come down to the path, without site
  // or query.
  const pathOf = (asked: string | { url: string }) =>
    new URL(typeof asked === 'string' ? asked : asked.url, SITE).pathname
  const cache = {
    // A body can be read only once, so each match hands out a clone and the stored answer can be
    // opened again.
    match: async (asked: string | { url: string }) => files.get(pathOf(asked))?.clone(),
    put: async (asked: string, answer: Response) => void files.set(pathOf(asked), answer),
    delete: async (asked: string) => files.delete(pathOf(asked)),
  }
  const listeners = new Map<string, (event: object) => void>()
  // REST becomes the single file /assets/old.js. BUILD keeps the text '__BUILD__', so a page with
  // that content counts as one of this build.
  const run = new Function('self', 'caches', 'fetch', source.replace('__REST__', '/assets/old.js'))
  run(
    { addEventListener: listeners.set.bind(listeners), location: { origin: SITE } },
    { ...cache, open: async () => cache },
    async (request: { url: string }) => fetch(pathOf(request)),
  )
  /** What the page gets; undefined if the worker leaves the question to the browser. */
  return async (path: string, mode: 'navigate' | 'cors' = 'navigate'): Promise<string | undefined> => {
    let answer: Promise<Response> | undefined
    const work: Promise<unknown>[] = []
    listeners.get('fetch')!({
      request: { url: SITE + path, method: 'GET', mode },
      respondWith: (given: Promise<Response>) => (answer = given),
      waitUntil: (given: Promise<unknown>) => work.push(given),
    })
    const text = await (await answer)?.text()
    // What the worker does behind the answer has to end before the next opening, which may depend
    // on it. With `never` it would not end, and the test would hang.
    if (fetch !== never) await Promise.all(work)
    return text
  }
}
const never = () => new Promise<Response>(() => {})
const html = (text: string) => new Response(text, { headers: { 'content-type': 'text/html' } })

test('a stored page opens though the server never answers', async () => {
  const open = worker(['/', '/assets/page.js'], never)
  expect(await open('/pole/')).toBe('stored /')
  expect(await open('/pole/12/note.edit')).toBe('stored /')
  expect(await open('/assets/page.js', 'cors')).toBe('stored /assets/page.js')
})

test('new settings of the same build show at the next visit; another build waits for its own worker', async () => {
  let answer = '<meta content="__BUILD__"> new settings'
  const open = worker(['/'], async () => html(answer))
  // The first opening gives the stored page and stores the new one behind it; the second gives
  // that one.
  expect([await open('/'), await open('/')]).toEqual(['stored /', answer])
  const known = answer
  answer = '<meta content="newer">'
  // This page lacks content="__BUILD__", so it is not stored, and both openings give the former
  // one.
  expect([await open('/'), await open('/')]).toEqual([known, known])
})

test('a page whose files are gone from the server is opened again only where there is no line', async () => {
  let isThere = true
  const open = worker(['/'], async path => {
    if (!isThere) throw new TypeError('Failed to fetch')
    return path === '/' ? html('newer') : new Response('', { status: 404 })
  })
  // a page of the build before that is still open says nothing of this one
  await open('/assets/older.js', 'cors')
  expect(await open('/')).toBe('stored /')
  // This file is in REST, so its 404 leaves the mark that makes the next opening wait for the
  // server.
  await open('/assets/old.js', 'cors')
  expect(await open('/')).toBe('newer')
  isThere = false
  expect(await open('/')).toBe('stored /')
})

/** Addresses that the server answers with a file, as its source names them; the worker's ANSWERS must know each. */
const sources = import.meta.glob<string>('../../*/{data,server}/**/*.ts', {
  query: '?raw',
  import: 'default',
  eager: true,
})
/**
 * A route gives its address as written; a file collection gives only its folder, which is
 * completed to a file inside it.
 */
const addresses = Object.values(sources).flatMap(code =>
  Array.from(
    code.matchAll(/route\(\s*'GET',\s*'([^']+)'|new FileCollection\(\s*'[^']+',\s*'([^']+)'/g),
    ([, address, folder]) => address ?? `${folder}/1/smlouva`,
  ),
)

test.each(['/widget/12', '/zprava.pdf', ...new Set(addresses)])('%s is opened as the server answers it', async path => {
  // If the pattern found nothing in the sources, the two fixed addresses alone would pass.
  expect(addresses).not.toEqual([])
  expect(await worker(['/'], never)(path)).toBeUndefined()
})
