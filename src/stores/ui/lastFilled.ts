interface Move {
  direction: number
  machine_id?: string | undefined
  activity_id?: string | undefined
}

/** More would have to be read, and a list is there for that. */
const MOST = 3

/**
 * Machines to choose from when diesel leaves the tank, the last one first. What was booked at the tank itself says more
 * than the works that took from it.
 */
export function lastFilled(moves: readonly Move[]): string[] {
  const out = moves.filter(({ direction, machine_id }) => direction < 0 && !!machine_id)
  const byHand = out.filter(({ activity_id }) => !activity_id)
  return [...new Set([...byHand, ...out].map(({ machine_id }) => machine_id!))].slice(0, MOST)
}
