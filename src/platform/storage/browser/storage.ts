import { toRaw } from 'vue'
import { decode, encode } from '../../link/wire.ts'

/** One named area of what the device remembers; dates come back as dates. */
export interface StorageArea {
  getItem<T = unknown>(key: string): Promise<T | null>
  setItem<T>(key: string, value: T): Promise<T>
  removeItem(key: string): Promise<void>
  keys(): Promise<string[]>
  clear(): Promise<void>
}

export function storageArea(name: string): StorageArea {
  let opened: Promise<LocalForage> | undefined
  // nobody needs it before his first page
  const area = () =>
    (opened ??= import('localforage').then(({ default: forage }) =>
      forage.createInstance({ name: 'orvana', storeName: name }),
    ))
  return {
    async getItem<T>(key: string) {
      const text = await (await area()).getItem<string>(key)
      return text === null ? null : (decode(text) as T)
    },
    async setItem(key, value) {
      await (await area()).setItem(key, encode(toRaw(value)))
      return value
    },
    removeItem: async key => (await area()).removeItem(key),
    keys: async () => (await area()).keys(),
    clear: async () => (await area()).clear(),
  }
}
