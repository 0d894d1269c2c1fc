import { context } from '../../link/server/context.ts'
import { Failure } from '../../methods/failure.ts'

/** Counts failures by a key (an account, an address) and says how long the next try must wait. */
export class Slowdown {
  private readonly failures = new Map<string, { count: number; last: number }>()
  private readonly free: number
  private readonly forget = 15 * 60_000

  /** `free` failures cost nothing; each further one doubles the wait, up to a minute. */
  constructor(free: number) {
    this.free = free
  }

  wait(key: string, now = Date.now()): number {
    const known = this.failures.get(key)
    if (!known || now - known.last > this.forget || known.count < this.free) return 0
    const pause = Math.min(60_000, 1000 * 2 ** (known.count - this.free))
    return Math.max(0, known.last + pause - now)
  }

  failed(key: string, now = Date.now()): void {
    const known = this.failures.get(key)
    const count = known && now - known.last <= this.forget ? known.count + 1 : 1
    this.failures.delete(key)
    this.failures.set(key, { count, last: now })
    // the oldest go first, so a flood of keys can't fill the memory
    if (this.failures.size > 50_000) this.failures.delete(this.failures.keys().next().value!)
  }

  succeeded(key: string): void {
    this.failures.delete(key)
  }
}

/** For what costs others something each time, as a mail does: an address may do it `free` times without waiting. */
export function seldom(free: number): () => void {
  const times = new Slowdown(free)
  return () => {
    const address = context()?.address ?? 'server'
    if (times.wait(address)) throw new Failure(429, 'common.tooManyTries')
    times.failed(address)
  }
}
