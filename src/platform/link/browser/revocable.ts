interface Begun {
  /** Each takes back one call. */
  calls: (() => void)[]
  isRevoked: boolean
}
let begun: Begun | undefined
/** What the call that is being made belongs to. */
export const begunWork = () => begun

function during<T>(work: Begun | undefined, start: () => T): T {
  const outer = begun
  begun = work
  try {
    return start()
  } finally {
    begun = outer
  }
}
/** Starts somebody's work and gives it with a way to take back the calls that it begins with. */
export function revocable<T>(start: () => T): [work: T, revoke: () => void] {
  const mine: Begun = { calls: [], isRevoked: false }
  const revoke = () => {
    mine.isRevoked = true
    mine.calls.forEach(takeBack => takeBack())
  }
  return [during(mine, start), revoke]
}
/** For work that has to wait before it calls: what it begins with then is taken back like the rest, or never sent. */
export function stillRevocable(): <T>(start: () => T) => T {
  const mine = begun
  return start => during(mine, start)
}
