/**
 * Of a kind. Whoever reports by an id that nobody knows has it from then on, so no farm may go through all that could be;
 * one that has just come here brings all its devices.
 */
const MOST_IN_DAY = 100

let day = ''
const added = new Map<string, number>()

/** Counts an id that becomes the farm's, unless it has had its share of the day. */
export function mayAddDevice(farm: string, kind: 'station' | 'unit', now = new Date()): boolean {
  if (day !== now.toDateString()) {
    day = now.toDateString()
    added.clear()
  }
  const devices = `${farm} ${kind}`
  const count = added.get(devices) ?? 0
  if (count >= MOST_IN_DAY) return false
  added.set(devices, count + 1)
  return true
}
