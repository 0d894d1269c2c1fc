import { callersFarm, dailyShare, Throttle } from '../../accounts/server/throttle.ts'

interface Most {
  /** So many questions one after the other; after these it is one a minute until the farm has paused. */
  atOnce?: number
  inDay: number
}

/**
 * A farm's share of a service that costs the operator something, or that shuts out whoever asks it too often. Tells whether
 * the caller's farm may ask so many questions more, and counts them. It is for those that nobody has an answer to yet, and far
 * more than people ask.
 */
export function shareOfService({ atOnce = Infinity, inDay }: Most): (questions?: number) => boolean {
  const times = new Throttle({ free: atOnce })
  const mayAsk = dailyShare(inDay)
  return questions => {
    const farm = callersFarm()
    if (times.wait(farm) || !mayAsk(farm, questions)) return false
    times.count(farm)
    return true
  }
}
