import { callersFarm, callersPlace } from '../../accounts/server/throttle.ts'
import type { Caller } from '../../rights/caller.ts'
import { Context, context, outside, within } from './context.ts'

// While the server works for one it answers nobody else. Whoever has kept all others waiting lets them go first for longer than that
// before his next piece of work begins, over whichever link, call or job. For example a farm's list takes 3 seconds: one of them is
// free, and for the other 2 its next call waits 8 seconds.
//
//   heldUp            the store asks it all the time, and so each piece of work is noticed, with the one who has asked for it
//   letOthersIn       ends the piece, and notes what it has taken
//   restOwed          how long his next one waits
//   restBeforeTrial   how long a small change of his waits: it is tried all the same, and undone if others would notice it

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
/** Milliseconds from which on a piece of work may be too long, so that its exact time counts. */
const MAYBE_TOO_LONG = 1000
/** For each millisecond that somebody owes, the others have so many. */
const REST_TIMES = 4
/**
 * Milliseconds that one may have at a time and owe nothing. The largest changes of an honest farm need less. All farms of an address
 * have more together: one alone never makes its neighbours wait.
 */
const FREE = { farm: 1000, place: 8000 }
/** A farm that has had more than is free within so many times as long shares the debt of its address. Accounts can be had for nothing. */
const REMEMBERED = 100

/** What each has taken of everybody's time. It is forgotten as time goes by. */
class Debts {
  private readonly free: number
  private readonly rests: number
  private readonly taken = new Map<string, { time: number; at: number }>()
  private allForgottenAt = 0

  constructor(free: number, rests = REST_TIMES) {
    this.free = free
    this.rests = rests
  }

  get areNone(): boolean {
    return clock.now() >= this.allForgottenAt
  }

  add(who: string, time: number): void {
    for (const each of this.taken.keys()) if (!this.remembered(each)) this.taken.delete(each)
    const sum = this.remembered(who) + time
    const at = clock.now()
    this.taken.set(who, { time: sum, at })
    this.allForgottenAt = Math.max(this.allForgottenAt, at + sum * this.rests)
  }

  /** Milliseconds for which all others still go first. */
  rest(who: string): number {
    return Math.max(0, this.remembered(who) - this.free) * this.rests
  }

  private remembered(who: string): number {
    const { time = 0, at = 0 } = this.taken.get(who) ?? {}
    return Math.max(0, time - (clock.now() - at) / this.rests)
  }
}

const [farms, places] = [new Debts(FREE.farm), new Debts(FREE.place)]
/** Farms that have a part in what their address owes. */
const debtors = new Debts(FREE.farm, REMEMBERED)
/** After something long from an address all others come in for a second, whoever is next there. */
const pauses = new Debts(0, 1)
/** What was tried and took too long has kept others waiting, too. */
const trials = new Debts(0)
export const TOO_LONG = new Error('It was only tried, and took too long')

/** The piece of work that the server is at: for whom, since when, and how much it had worked until then. */
let running: { asked: Context; since: number; worked: number; isTrial: boolean } | undefined

/** Milliseconds that the server has worked without a break for somebody who has asked for it. To be called now and then meanwhile. */
export function heldUp(): number {
  const asked = context()
  if (!asked) return 0
  if (asked.address === 'server') {
    // what the server does by itself amid a piece of work, as with other rights, belongs to that; anything else has only come next
    if (running && running.asked !== asked.amid) letOthersIn()
    return 0
  }
  if (running?.asked !== asked) {
    if (!running) setImmediate(letOthersIn)
    noteDebt()
    running = { asked, since: clock.now(), worked: clock.worked(), isTrial: asked.isTrial }
  }
  if (asked.isTelling) return 0
  const time = clock.now() - running.since
  if (asked.isTrial && time >= NOTICED && clock.worked() - running.worked >= NOTICED) throw TOO_LONG
  // to ask for the exact time takes longer than many a question to the store
  return time < MAYBE_TOO_LONG ? time : clock.worked() - running.worked
}

/** Others have their turn now: whatever runs next is another piece of work. */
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
  const { asked, since, worked, isTrial } = running
  if (clock.now() - since < NOTICED) return
  const time = clock.worked() - worked
  if (time < NOTICED) return
  // the store is asked for the caller's farm, and that is no part of the piece
  running = undefined
  within(asked, () => {
    const [farm, place] = [callersFarm(), callersPlace()]
    farms.add(farm, time)
    debtors.add(farm, time)
    places.add(place, time)
    if (isTrial) for (const who of new Set([farm, place])) trials.add(who, time)
    if (time > MAYBE_TOO_LONG) pauses.add(place, MAYBE_TOO_LONG)
  })
}

/** Milliseconds for which somebody, as the caller, still has to let all others go first. */
export function restOwed(asked = context()): number {
  noteDebt()
  if (!asked || (farms.areNone && places.areNone)) return 0
  return within(asked, () => {
    const [farm, place] = [callersFarm(), callersPlace()]
    return Math.max(farms.rest(farm), pauses.rest(place), debtors.rest(farm) && places.rest(place))
  })
}

/** Carries out a change. Where it is only tried, it fails unless it is short. */
export function mayBeTrial<R>(change: () => R): R {
  const asked = context()
  if (!asked?.isTrial) return change()
  try {
    return change()
  } finally {
    // the last step may have been the long one, or an earlier one has ended and was taken for a failure of another kind
    try {
      heldUp()
    } finally {
      asked.isTrial = false
    }
  }
}

/** After how many of them somebody who owes may do something small all the same. */
export const restBeforeTrial = (asked: Context): number =>
  within(asked, () =>
    Math.max(...[callersFarm(), callersPlace()].map(who => trials.rest(who)), pauses.rest(callersPlace())),
  )

/** Waits until the caller may go on. */
export async function rested(): Promise<void> {
  for (let time = restOwed(); time; time = restOwed())
    await new Promise<void>(goOn => void setTimeout(goOn, time).unref())
}
