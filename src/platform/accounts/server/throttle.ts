import { isIPv6 } from 'node:net'
import { context } from '../../link/server/context.ts'
import { Failure } from '../../methods/failure.ts'
import { currentCaller } from '../../rights/caller.ts'

const MINUTE = 60_000

interface Bounds {
  /** So many tries cost nothing; each further one doubles the wait. */
  free: number
  longest?: number
  /** After so long without a try all are forgotten. */
  forget?: number
}

/** Counts tries by a key (an account, an address) and says how long the next one must wait. */
export class Throttle {
  private readonly tries = new Map<string, { count: number; last: number }>()
  private readonly bounds: Required<Bounds>

  constructor({ free, longest = MINUTE, forget = 15 * MINUTE }: Bounds) {
    this.bounds = { free, longest, forget }
  }

  wait(key: string, now = Date.now()): number {
    const { free, longest, forget } = this.bounds
    const known = this.tries.get(key)
    if (!known || now - known.last > forget || known.count < free) return 0
    const pause = Math.min(longest, 1000 * 2 ** (known.count - free))
    return Math.max(0, known.last + pause - now)
  }

  /** To be called before the work: many at once would all be let in by a count that follows it. */
  count(key: string, now = Date.now()): void {
    const known = this.tries.get(key)
    const count = known && now - known.last <= this.bounds.forget ? known.count + 1 : 1
    this.tries.delete(key)
    this.tries.set(key, { count, last: now })
    // the oldest go first, so a flood of keys can't fill the memory
    if (this.tries.size > 50_000) this.tries.delete(this.tries.keys().next().value!)
  }

  /** It was a right one after all. */
  takeBack(key: string): void {
    const known = this.tries.get(key)
    if (known) known.count--
  }

  forget(key: string): void {
    this.tries.delete(key)
  }
}

/** Counts a try by each of its keys, unless one of them has to wait. */
export function countTry(...limits: (readonly [Throttle, key: string])[]): void {
  if (limits.some(([times, key]) => times.wait(key))) throw new Failure(429, 'common.tooManyTries')
  for (const [times, key] of limits) times.count(key)
}

/** Where the caller comes from. */
export const callersPlace = (): string => placeOf(context()?.address ?? 'server')

/** Who shares one turn with the caller: his farm, or a stranger's place. */
export function callersFarm(): string {
  const { userId, user } = currentCaller()
  return context()?.farm ?? user?.companyId ?? userId ?? callersPlace()
}

/** One household has as many addresses of the newer kind as it likes, alike in their first 56 bits. */
export function placeOf(address: string): string {
  if (!isIPv6(address) || address.startsWith('::ffff:')) return address
  const [head = '', tail = ''] = address.split('::')
  const groups = head.split(':').filter(Boolean)
  const rest = tail.split(':').filter(Boolean)
  const gap = address.includes('::') ? Array.from({ length: 8 - groups.length - rest.length }, () => '0') : []
  const [first, second, third, fourth] = [...groups, ...gap, ...rest]
  return [first, second, third, fourth!.padStart(4, '0').slice(0, 2)].join(':')
}

/** For what costs others something each time, as a mail does: an address may do it `free` times without waiting. */
export function rateLimit(free: number): () => void {
  const times = new Throttle({ free })
  return () => countTry([times, callersPlace()])
}

/** Counts for each key what it does in a day, and refuses what would be more than `most`. */
export function dailyShare(most: number): (key: string, count?: number) => boolean {
  let day = ''
  const counts = new Map<string, number>()
  return (key, count = 1) => {
    const today = new Date().toDateString()
    if (day !== today) counts.clear()
    day = today
    const sum = (counts.get(key) ?? 0) + count
    if (sum > most) return false
    counts.set(key, sum)
    return true
  }
}

/** Counts for each key what it names in a day, each only once, and refuses what would be more than `most`. */
export function dailyChoice(most: number): (key: string, named: string) => boolean {
  let day = ''
  const chosen = new Map<string, Set<string>>()
  return (key, named) => {
    const today = new Date().toDateString()
    if (day !== today) chosen.clear()
    day = today
    const known = chosen.get(key) ?? new Set()
    if (!known.has(named) && known.size >= most) return false
    chosen.set(key, known.add(named))
    return true
  }
}
