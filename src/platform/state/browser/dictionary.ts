import { reactive } from 'vue'

/** Values that parts of the page share by name while it is open. */
const values = reactive(new Map<string, unknown>())

export const session = {
  get: <T = unknown>(key: string) => values.get(key) as T | undefined,
  set: (key: string, value: unknown) => void values.set(key, value),
  clear: () => values.clear(),
}
