// Opens the program without a network. It keeps files of the build and nothing that a user has ever seen or written.
// The build fills in its name, the files of the frame, and the rest.
const BUILD = '__BUILD__'
const FRAME = ['__FRAME__']
const REST = ['__REST__']

const page = '/'
/** What the server answers itself: files, and the widget for other sites. Whatever else is a page, also with a dot. */
const ANSWERS =
  /^\/((assets|attachments|evidence\/denik-nafty\/priznani|export|favicons|files|images|map-pictures|note-attachments|parcel-files|upload|widget)\b|[^/]+\.\w+$)/
const ours = cacheName => cacheName.startsWith('orvana-')
const here = () => caches.open(`orvana-${BUILD}`)

/** Side by side, for each file waits a turn for its answer; but not so many that the page has to wait for its own. */
const AT_ONCE = 4

/** In the order in which they are given: the line may be gone before the last one is here. */
async function keep(files) {
  const cache = await here()
  const rest = files.values()
  async function next() {
    for (const file of rest) {
      if (await cache.match(file)) continue
      // most files are the same in the next build, and the line may be weak
      const known = file === page ? undefined : await caches.match(file)
      await (known ? cache.put(file, known) : cache.add(file))
    }
  }
  await Promise.all(Array.from({ length: AT_ONCE }, next))
}

/** Who can open every screen in the field goes on with the former build until he can do so with this one. */
const replacesWhole = () => !!self.registration.active && !self.navigator.connection?.saveData

self.addEventListener('install', event => {
  event.waitUntil(keep([page, ...FRAME, ...(replacesWhole() ? REST : [])]).then(() => self.skipWaiting()))
})
self.addEventListener('activate', event => {
  event.waitUntil(self.clients.claim())
})

/** The build that a page was opened with. */
function buildOf(client) {
  return new Promise(resolve => {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = ({ data }) => resolve(data)
    client.postMessage('which build?', [port2])
    // a page that is only just loading has this one
    setTimeout(() => resolve(BUILD), 2000)
  })
}

/** Files of a former build stay for as long as a page that was opened with it; those of a newer one are still coming. */
async function tidy() {
  const clients = await self.clients.matchAll({ type: 'window', includeUncontrolled: true })
  const used = new Set([BUILD, ...(await Promise.all(clients.map(buildOf)))])
  await here()
  const names = (await caches.keys()).filter(ours)
  for (const name of names.slice(0, names.indexOf(`orvana-${BUILD}`)))
    if (!used.has(name.slice('orvana-'.length))) await caches.delete(name)
}

self.addEventListener('message', event => {
  if (event.data === 'the page is idle') event.waitUntil(keep(REST).then(tidy))
  if (event.data === 'tidy') event.waitUntil(tidy())
})

/** The settings in the page may have changed; a newer build comes with a worker of its own. */
async function renew(request) {
  const answer = await fetch(request)
  const isPage = answer.ok && answer.headers.get('content-type')?.includes('text/html')
  if (isPage && (await answer.clone().text()).includes(`content="${BUILD}"`))
    await (await here()).put(page, answer.clone())
  return answer
}

/** Stands in the cache of a build whose files are gone from the server. */
const REPLACED = '/replaced'
const PATIENCE = 10_000

/** The stored page at once, however slow the line: what is newer shows at the next visit. */
async function opened(event) {
  const cache = await here()
  const known = await cache.match(page)
  const fresh = renew(event.request)
  if (!known) return fresh
  event.waitUntil(fresh.catch(() => {}))
  if (!(await cache.match(REPLACED))) return known
  // without a line the stored one is better than none
  return Promise.race([fresh.catch(() => known), new Promise(resolve => setTimeout(resolve, PATIENCE, known))])
}

async function file(request) {
  const known = await caches.match(request, { ignoreSearch: true })
  if (known) return known
  const answer = await fetch(request)
  // the server has a newer build, so its page is to be opened from now on
  const isOfBuild = [...FRAME, ...REST].includes(new URL(request.url).pathname)
  if (answer.status === 404 && isOfBuild) await (await here()).put(REPLACED, new Response())
  return answer
}

self.addEventListener('fetch', event => {
  const { request } = event
  const url = new URL(request.url)
  if (request.method !== 'GET' || url.origin !== self.location.origin) return
  if (request.mode === 'navigate') {
    if (!ANSWERS.test(url.pathname)) event.respondWith(opened(event))
  } else if (url.pathname.startsWith('/assets/')) event.respondWith(file(request))
})
