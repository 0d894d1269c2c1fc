const MINUTE = 60_000
const HOUR = 60 * MINUTE
/** A clock may be so much ahead without harm: what it tells keeps its time, so that a repeat falls on the same one. */
const MOST_AHEAD = 5 * MINUTE

/** The newest time that each device told wrongly, and what was taken off it. */
const shifts = new Map<string, { newest: number; shift: number }>()

/**
 * Milliseconds to take off all times of a message, by its newest. Who tells local time as UTC is whole hours ahead, so
 * whole hours are taken off any clock: the times of a message stay apart as they were, and a repeat is taken for one.
 */
export function clockAhead(device: string, newest: number, now = Date.now()): number {
  const known = shifts.get(device)
  if (known?.newest === newest) return known.shift
  const ahead = newest - now
  if (ahead <= MOST_AHEAD) return 0
  const shift = Math.ceil((ahead - MOST_AHEAD) / HOUR) * HOUR
  shifts.set(device, { newest, shift })
  return shift
}
