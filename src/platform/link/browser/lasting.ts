// What somebody has written and the server doesn't have yet. A page reads and writes it at once, also in the moment it ends.
// But the browser puts that on the disk up to a minute later, and when the phone ends the whole browser, it is gone. So each
// text goes into a database too, which is on the disk before anybody could look up from the page.

const STORE = 'texts'
/** Milliseconds after which even the slowest browser has told the disk of what was removed. */
const SETTLED = 86_400_000
/** A device that doesn't answer keeps nobody from his work. */
const PATIENCE = 3000

interface Copied {
  /** The later of two versions counts. */
  version: number
  /** Empty once it was removed. */
  text: string
}

let opened: Promise<IDBDatabase> | undefined
function database(): Promise<IDBDatabase> {
  opened ??= new Promise<IDBDatabase>((done, failed) => {
    const asked = indexedDB.open('orvana.lasting', 1)
    asked.onupgradeneeded = () => void asked.result.createObjectStore(STORE)
    asked.onerror = () => {
      forgetDatabase()
      failed(asked.error!)
    }
    asked.onsuccess = () => {
      asked.result.onclose = forgetDatabase
      done(asked.result)
    }
  })
  return opened
}
const forgetDatabase = () => void (opened = undefined)

/** Ends once it is on the disk, or can't be. */
async function change(make: (texts: IDBObjectStore) => void): Promise<void> {
  try {
    const writing = (await database()).transaction(STORE, 'readwrite', { durability: 'strict' })
    const ended = new Promise(resolve => (writing.oncomplete = writing.onabort = resolve))
    make(writing.objectStore(STORE))
    // the page may end before it could be asked whether there is more
    writing.commit()
    await ended
  } catch {
    // the page's own copy is all that this device can do; the next text tries again
    forgetDatabase()
  }
}

function read(key: string): Copied | undefined {
  const held = localStorage.getItem(key)
  if (held === null) return undefined
  const [version] = /^\d+ /.exec(held) ?? ['']
  return { version: Number(version), text: held.slice(version.length) }
}
/** The clock of a phone may be set back. */
const nextVersion = (key: string) => Math.max(Date.now(), (read(key)?.version ?? 0) + 1)

export const lastingText = (key: string): string | undefined => read(key)?.text || undefined

export const lastingKeys = (prefix: string): string[] =>
  Array.from({ length: localStorage.length }, (_, i) => localStorage.key(i)!).filter(
    key => key.startsWith(prefix) && lastingText(key),
  )

/** Without a database, answers of the server lie beside what was typed, which is worth more. */
const makeRoom = () =>
  Object.keys({ ...localStorage })
    .filter(key => /^orvana\/(CACHE|TIME_CACHE|MEMORY)\//.test(key))
    .forEach(key => localStorage.removeItem(key))

/** False where the device has no room left, or lets the page keep nothing. */
export function keepText(key: string, text: string): boolean {
  // what stands in for a refused storage goes with the page
  if (!(localStorage instanceof Storage)) return false
  const version = nextVersion(key)
  const write = () => localStorage.setItem(key, `${version} ${text}`)
  try {
    write()
  } catch {
    try {
      makeRoom()
      write()
    } catch {
      return false
    }
  }
  void change(texts => texts.put({ version, text } satisfies Copied, key))
  return true
}

export function removeText(key: string): void {
  if (lastingText(key)) void bury(key)
}

/** A page that opens meanwhile would bring back what only the database still has, so the page's own copy goes last. */
async function bury(key: string): Promise<void> {
  const version = nextVersion(key)
  const mark = `${version} `
  localStorage.setItem(key, mark)
  await change(texts => texts.put({ version, text: '' } satisfies Copied, key))
  if (localStorage.getItem(key) === mark) localStorage.removeItem(key)
}

const answered = <T>(asked: IDBRequest<T>) =>
  new Promise<T>((done, failed) => {
    asked.onsuccess = () => done(asked.result)
    asked.onerror = () => failed(asked.error!)
  })

async function restore(): Promise<void> {
  const texts = (await database()).transaction(STORE).objectStore(STORE)
  const [keys, copies] = await Promise.all([
    answered(texts.getAllKeys()),
    answered(texts.getAll() as IDBRequest<Copied[]>),
  ])
  const old: string[] = []
  copies.forEach(({ version, text }, i) => {
    const key = keys[i] as string
    const held = read(key)
    const isNewer = !held || held.version < version
    if (text && isNewer) localStorage.setItem(key, `${version} ${text}`)
    // what the browser had not yet forgotten when it was killed may come back once more
    else if (held && (isNewer || !held.text)) void bury(key)
    else if (!text && !held && Date.now() - version > SETTLED) old.push(key)
  })
  if (old.length) await change(texts => old.forEach(key => texts.delete(key)))
}

let restored: Promise<unknown> | undefined
/** Ends once the page knows again what the browser had not yet put on the disk when it was killed. */
export const lastingTexts = (): Promise<unknown> =>
  (restored ??= Promise.race([restore().catch(() => undefined), new Promise(resolve => setTimeout(resolve, PATIENCE))]))
