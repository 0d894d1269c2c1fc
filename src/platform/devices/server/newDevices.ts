/** Whoever reports by an id that nobody knows has it from then on, so no farm may go through all that could be. */
const MOST_IN_DAY = 50

let day = ''
const added = new Map<string, number>()

/** Counts an id that becomes the farm's, unless it has had its share of the day. */
export function mayAddDevice(farm: string, now = new Date()): boolean {
  if (day !== now.toDateString()) {
    day = now.toDateString()
    added.clear()
  }
  const count = added.get(farm) ?? 0
  if (count >= MOST_IN_DAY) return false
  added.set(farm, count + 1)
  return true
}
