import { toRaw } from 'vue'
import { decode, encode } from '../../link/wire.ts'
import { type AreaName, shelf } from './database.ts'

/** One named area of what the device remembers; dates come back as dates. */
export interface StorageArea {
  getItem<T = unknown>(key: string): Promise<T | null>
  setItem<T>(key: string, value: T): Promise<T>
  removeItem(key: string): Promise<void>
  keys(): Promise<string[]>
  clear(): Promise<void>
}

/** Areas with what the server has told somebody. The others hold settings of the device, which stay for whoever comes. */
const CACHES: readonly AreaName[] = ['CACHE', 'TIME_CACHE', 'MEMORY']
const OWNER = 'orvana.keptFor'
/** A device that doesn't answer keeps nobody from signing in or out. */
const PATIENCE = 3000

const owner = () => localStorage.getItem(OWNER) ?? undefined
let person: string | undefined

/** Browsers lose or refuse their database. Whatever lies there can be asked for anew, and nobody's page ends with it. */
const unusable = (fault: unknown): void => console.warn('The storage of this device can not be used:', fault)

export function storageArea(name: AreaName): StorageArea {
  // a page that somebody has just left, here or in another tab, neither reads nor writes in the next one's answers
  const isCache = CACHES.includes(name)
  const isOpen = () => !isCache || owner() === person
  // a browser that is killed may go back to the owner before the last one, but not to his answers
  const mark = () => (isCache ? `${person} ` : '')
  const held = shelf(name)
  return {
    async getItem<T>(key: string) {
      const text = await held.get(key).catch(unusable)
      if (!text?.startsWith(mark()) || !isOpen()) return null
      try {
        return decode(text.slice(mark().length)) as T
      } catch (fault) {
        unusable(fault)
        // one that is damaged stays so
        await held.remove(key).catch(unusable)
        return null
      }
    },
    async setItem(key, value) {
      if (isOpen()) await held.put(key, mark() + encode(toRaw(value))).catch(unusable)
      return value
    },
    removeItem: async key => void (await held.remove(key)),
    keys: held.keys,
    clear: async () => void (await held.clear()),
  }
}

/**
 * Gives the caches to whoever is signed in now, emptied if they were another's. Where that fails nobody has them, and the
 * next page tries again.
 */
export async function keepFor(next: string | undefined): Promise<void> {
  person = next
  if (owner() === next) return
  localStorage.setItem(OWNER, '')
  const emptied = Promise.all(CACHES.map(name => storageArea(name).clear())).then(
    () => true,
    () => false,
  )
  const late = new Promise<boolean>(resolve => setTimeout(resolve, PATIENCE, false))
  if (!(await Promise.race([emptied, late]))) return
  if (next) localStorage.setItem(OWNER, next)
  else localStorage.removeItem(OWNER)
}
