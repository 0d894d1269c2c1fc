import { round } from '../../core/data/numbers.ts'

/** An amount by its shares, in hundredths that add up to the whole again. */
export function sharedOut(amount: number, shares: Iterable<readonly [id: string, share: number]>): Map<string, number> {
  let [sum, given] = [0, 0]
  const parts = new Map<string, number>()
  for (const [id, share] of shares) {
    sum += share
    const upToHere = round(round(sum, 9) * amount, 2)
    parts.set(id, round(upToHere - given, 2))
    given = upToHere
  }
  return parts
}
