import localforage from 'localforage'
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
  const area = localforage.createInstance({ name: 'orvana', storeName: name })
  return {
    async getItem<T>(key: string) {
      const text = await area.getItem<string>(key)
      return text === null ? null : (decode(text) as T)
    },
    async setItem(key, value) {
      await area.setItem(key, encode(toRaw(value)))
      return value
    },
    removeItem: key => area.removeItem(key),
    keys: () => area.keys(),
    clear: () => area.clear(),
  }
}
