import { storageArea, type StorageArea } from '../../platform/browser.ts'

/** What the device remembers: answers of the server, answers with an expiry, settings. */
const areas = {
  CACHE: storageArea('CACHE'),
  TIME_CACHE: storageArea('TIME_CACHE'),
  SETTINGS: storageArea('SETTINGS'),
} satisfies Record<string, StorageArea>

type AreaName = keyof typeof areas

const logged = (key: string) => (error: unknown) => console.error(`Storage "${key}":`, error)

/** Removes every entry whose key holds the text, as a field's id does after the field was changed. */
async function clearByPattern(name: AreaName, pattern: string): Promise<void> {
  try {
    const keys = await areas[name].keys()
    await Promise.all(keys.filter(key => key.includes(pattern)).map(key => areas[name].removeItem(key)))
  } catch {
    // what could not be cleared is asked for anew when it expires
  }
}

export const ClientStorage = {
  ...areas,
  setItem: (name: AreaName, key: string, value: unknown) => void areas[name].setItem(key, value).catch(logged(key)),
  getItem: (name: AreaName, key: string, told: (value: unknown) => void) =>
    void areas[name].getItem(key).then(told, logged(key)),
  clear: (name: AreaName, done: () => void = () => {}) => void areas[name].clear().then(done, logged(name)),
  clearByPattern,
}
