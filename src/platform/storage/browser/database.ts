/** One database holds all that the device remembers, each area apart. */
const AREAS = ['CACHE', 'TIME_CACHE', 'MEMORY', 'SETTINGS'] as const
export type AreaName = (typeof AREAS)[number]

let opened: Promise<IDBDatabase> | undefined
const forget = () => void (opened = undefined)

const lacking = (database: IDBDatabase) => AREAS.filter(name => !database.objectStoreNames.contains(name))

function open(version?: number): Promise<IDBDatabase> {
  return new Promise((done, failed) => {
    const asked = indexedDB.open('orvana', version)
    asked.onupgradeneeded = () => lacking(asked.result).forEach(name => asked.result.createObjectStore(name))
    asked.onerror = () => failed(asked.error!)
    asked.onsuccess = () => {
      const database = asked.result
      const close = () => {
        database.close()
        forget()
      }
      database.onclose = forget
      // another tab wants to add an area
      database.onversionchange = close
      if (!lacking(database).length) return done(database)
      close()
      open(database.version + 1).then(done, failed)
    }
  })
}

/** Asks one area, or changes it; ends once that is done. */
async function inArea<T>(
  name: AreaName,
  mode: IDBTransactionMode,
  ask: (area: IDBObjectStore) => IDBRequest<T>,
): Promise<T> {
  try {
    const transaction = (await (opened ??= open())).transaction(name, mode)
    const asked = ask(transaction.objectStore(name))
    await new Promise((done, failed) => {
      transaction.oncomplete = done
      transaction.onabort = () => failed(transaction.error ?? new Error('The device has not stored it'))
    })
    return asked.result
  } catch (fault) {
    // browsers lose their database while the page is open, and have it again when they are asked anew
    forget()
    throw fault
  }
}

/** Texts by their keys. */
export interface Shelf {
  get(key: string): Promise<string | undefined>
  put(key: string, text: string): Promise<unknown>
  remove(key: string): Promise<unknown>
  keys(): Promise<string[]>
  clear(): Promise<unknown>
}

const inDatabase = (name: AreaName): Shelf => ({
  get: key => inArea(name, 'readonly', area => area.get(key) as IDBRequest<string | undefined>),
  put: (key, text) => inArea(name, 'readwrite', area => area.put(text, key)),
  remove: key => inArea(name, 'readwrite', area => area.delete(key)),
  keys: () => inArea(name, 'readonly', area => area.getAllKeys() as IDBRequest<string[]>),
  clear: () => inArea(name, 'readwrite', area => area.clear()),
})

/** For browsers without a database. What somebody types lies there too, and makes room for itself where it has none. */
function inPageStorage(name: AreaName): Shelf {
  const prefix = `orvana/${name}/`
  const keys = () => Object.keys({ ...localStorage }).filter(key => key.startsWith(prefix))
  return {
    get: async key => localStorage.getItem(prefix + key) ?? undefined,
    put: async (key, text) => localStorage.setItem(prefix + key, text),
    remove: async key => localStorage.removeItem(prefix + key),
    keys: async () => keys().map(key => key.slice(prefix.length)),
    clear: async () => keys().forEach(key => localStorage.removeItem(key)),
  }
}

export const shelf = (name: AreaName): Shelf => ('indexedDB' in globalThis ? inDatabase(name) : inPageStorage(name))
