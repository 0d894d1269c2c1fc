import { vi } from 'vitest'

type Held = ReadonlyMap<string, unknown>

/** What a phone would have on its disk if it was killed now. */
export interface Moment {
  /** What a page has written to its own storage; the browser may have put less of it on the disk. */
  page: readonly (readonly [string, string])[]
  database: Held
}

/** Stands in for the browser's database, and notes each state that the two storages go through. */
export function startDisk(): { moments: Moment[]; restart(from?: { page: Moment['page']; database: Held }): void } {
  let database = new Map<string, unknown>()
  const moments: Moment[] = []
  const note = () => void moments.push({ page: Object.entries({ ...localStorage }), database: new Map(database) })
  for (const name of ['setItem', 'removeItem'] as const) {
    const write = Storage.prototype[name] as (...given: string[]) => void
    vi.spyOn(Storage.prototype, name).mockImplementation(function (this: Storage, ...given: string[]) {
      write.apply(this, given)
      if (this === localStorage) note()
    })
  }

  let turn = Promise.resolve()
  const answer = (read: () => unknown) => {
    const asked: { result?: unknown; onsuccess?: () => void } = {}
    turn = turn.then(() => {
      asked.result = read()
      asked.onsuccess?.()
    })
    return asked
  }
  function transaction() {
    const writes: (() => unknown)[] = []
    const made: { oncomplete?: () => void } = {}
    const texts = {
      put: (value: unknown, key: string) => writes.push(() => database.set(key, value)),
      delete: (key: string) => writes.push(() => database.delete(key)),
      getAll: () => answer(() => [...database.values()]),
      getAllKeys: () => answer(() => [...database.keys()]),
    }
    return Object.assign(made, {
      objectStore: () => texts,
      commit() {
        turn = turn.then(() => {
          writes.forEach(write => write())
          note()
          made.oncomplete?.()
        })
      },
    })
  }
  vi.stubGlobal('indexedDB', { open: () => answer(() => ({ transaction })) })
  return {
    moments,
    restart(from) {
      localStorage.clear()
      from?.page.forEach(([key, text]) => localStorage.setItem(key, text))
      database = new Map(from?.database)
      moments.length = 0
    },
  }
}
