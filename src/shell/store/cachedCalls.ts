import { call, currentCaller } from '../../platform/data.ts'
import { ClientStorage } from './storage.ts'

type Told = (error: unknown, result?: unknown, fromCache?: boolean) => void

interface TimeCacheEntry {
  data: unknown
  /** Until when the answer counts. */
  expr: Date
  created: Date
  time: number
}

const isFull = (value: unknown) => (Array.isArray(value) ? value.length > 0 : Boolean(value))

/** The last argument is told the answer, from the device where it has one. */
function split(given: unknown[]): [unknown[], Told] {
  return [given.slice(0, -1), given.at(-1) as Told]
}

export async function stored<T>(area: 'CACHE' | 'TIME_CACHE', key: string): Promise<T | null> {
  return ClientStorage[area].getItem<T>(key).catch(() => null)
}

/** Asks the server once; until the entry is cleared, the device answers. */
export async function cachedCall(method: string, ...given: unknown[]): Promise<void> {
  const [args, told] = split(given)
  const key = `${method}_${currentCaller().user?.companyId ?? null}_${JSON.stringify(args)}`
  const known = await stored('CACHE', key)
  if (isFull(known)) return told(null, known, true)
  await answered(method, args, told, result => {
    if (result) ClientStorage.setItem('CACHE', key, result)
  })
}

export async function timeCachedCall(seconds: number, method: string, ...given: unknown[]): Promise<void> {
  const [args, told] = split(given)
  const key = `${method}_${JSON.stringify(args)}`
  const known = await stored<TimeCacheEntry>('TIME_CACHE', key)
  if (known && known.expr.getTime() >= Date.now()) return told(null, known.data, true)
  await answered(method, args, told, data => {
    const created = new Date()
    const entry: TimeCacheEntry = { data, expr: new Date(created.getTime() + seconds * 1000), created, time: seconds }
    ClientStorage.setItem('TIME_CACHE', key, entry)
  })
}

async function answered(method: string, args: unknown[], told: Told, keep: (result: unknown) => void): Promise<void> {
  const asker = currentCaller().userId
  let result: unknown
  try {
    result = await call(method, ...args)
  } catch (error) {
    return told(error, undefined, false)
  }
  // what comes after a sign-out is not kept for whoever is next
  if (currentCaller().userId === asker) keep(result)
  told(null, result, false)
}

export function clearCallCache(): void {
  ClientStorage.clear('CACHE')
}
