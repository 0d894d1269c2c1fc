import { callersFarm, callersPlace } from '../../accounts/server/throttle.ts'
import type { Caller } from '../../rights/caller.ts'
import { Context, context, outside, within } from './context.ts'

// While the server works for one it answers nobody else. Whoever has kept all others waiting lets them go first for longer than that
// before his next piece of work begins, over whichever link, call or job.

/** Milliseconds, which tests set. */
export const clock = {
  now: performance.now.bind(performance),
  /** Those that the server has worked for: what other programs of its machine took is no fault of a farm. */
  worked() {
    const { user, system } = process.threadCpuUsage()
    return (user + system) / 1000
  },
}

/** Milliseconds without a break that others notice. What is shorter is no debt. */
const NOTICED = 100
/** Milliseconds that may be too many. */
const LONG = 1000
/** After what he owes, the others have this many times as long. */
const RESTS = 4
/**
 * Milliseconds that one may have at a time and owe nothing. The largest changes of an honest farm need less. All farms of an address
 * have more together: one alone never makes its neighbours wait.
 */
const FREE = { farm: 1000, place: 8000 }
/** A farm that has had more than is free within so many times as long shares the debt of its address. Accounts can be had for nothing. */
const REMEMBERED = 100

/** What each has had of everybody's time. It is forgotten as time goes by. */
export class Debts {
  private readonly free: number
  private readonly rests: number
  private readonly had = new Map<string, { time: number; at: number }>()
  /** When all is forgotten. */
  private end = 0

  constructor(free: number, rests = RESTS) {
    this.free = free
    this.rests = rests
  }

  get areNone(): boolean {
    return clock.now() >= this.end
  }

  add(who: string, time: number): void {
    for (const each of this.had.keys()) if (!this.left(each)) this.had.delete(each)
    const [sum, at] = [this.left(who) + time, clock.now()]
    this.had.set(who, { time: sum, at })
    this.end = Math.max(this.end, at + sum * this.rests)
  }

  /** Milliseconds for which all others still go first. */
  rest(who: string): number {
    return Math.max(0, this.left(who) - this.free) * this.rests
  }

  private left(who: string): number {
    const { time = 0, at = 0 } = this.had.get(who) ?? {}
    return Math.max(0, time - (clock.now() - at) / this.rests)
  }
}

const [farms, places] = [new Debts(FREE.farm), new Debts(FREE.place)]
/** Farms that have a part in what their address owes. */
const debtors = new Debts(FREE.farm, REMEMBERED)
/** After something long from an address all others come in for a second, whoever is next there. */
const pauses = new Debts(0, 1)

/** What runs without a break, and since when. */
let running: { asked: Context; since: number; worked: number } | undefined

/** Milliseconds that the server has worked without a break for somebody who has asked for it. To be called now and then meanwhile. */
export function heldUp(): number {
  const asked = context()
  // what the server does amid it, as with other rights, belongs to it
  if (!asked || asked.address === 'server') return 0
  if (running?.asked !== asked) {
    if (!running) setImmediate(letOthersIn)
    noteDebt()
    running = { asked, since: clock.now(), worked: clock.worked() }
  }
  if (asked.isTelling) return 0
  const time = clock.now() - running.since
  // to ask for the exact time takes longer than many a question to the store
  return time < LONG ? time : clock.worked() - running.worked
}

/** What runs from now on keeps others waiting anew. */
function letOthersIn(): void {
  noteDebt()
  running = undefined
}

/** Tells others of somebody's change. */
export function tellFor(by: Caller | undefined, tell: () => void): void {
  letOthersIn()
  if (!(by instanceof Context)) return outside(tell)
  // what is read for others is no question of his
  const telling = new Context(() => undefined, { address: by.address })
  telling.farm = within(by, callersFarm)
  telling.isTelling = true
  within(telling, () => {
    heldUp()
    tell()
  })
}

function noteDebt(): void {
  if (!running) return
  const { asked, since } = running
  const time = clock.now() - since
  if (time < NOTICED) return
  // to ask for the farm is no part of it
  running = undefined
  within(asked, () => {
    const [farm, place] = [callersFarm(), callersPlace()]
    farms.add(farm, time)
    debtors.add(farm, time)
    places.add(place, time)
    if (time > LONG) pauses.add(place, LONG)
  })
}

/** Milliseconds for which somebody, as the caller, still has to let all others go first. */
export function restOf(asked = context()): number {
  noteDebt()
  if (!asked || (farms.areNone && places.areNone)) return 0
  return within(asked, () => {
    const [farm, place] = [callersFarm(), callersPlace()]
    return Math.max(farms.rest(farm), pauses.rest(place), debtors.rest(farm) && places.rest(place))
  })
}

/** Waits until the caller may go on. */
export async function rested(): Promise<void> {
  for (let time = restOf(); time; time = restOf()) await new Promise<void>(goOn => void setTimeout(goOn, time).unref())
}
