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
export async function inArea<T>(
  name: AreaName,
  mode: IDBTransactionMode,
  ask: (area: IDBObjectStore) => IDBRequest<T> | undefined,
): Promise<T | undefined> {
  try {
    const transaction = (await (opened ??= open())).transaction(name, mode)
    const asked = ask(transaction.objectStore(name))
    await new Promise((done, failed) => {
      transaction.oncomplete = done
      transaction.onabort = () => failed(transaction.error ?? new Error('The device has not stored it'))
    })
    return asked?.result
  } catch (fault) {
    // browsers lose their database while the page is open, and have it again when they are asked anew
    forget()
    throw fault
  }
}
