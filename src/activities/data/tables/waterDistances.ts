/** How far from water fertilisers have to stay. */
export interface WaterDistance {
  /** Activities remember the chosen ones by it. */
  id: string
  /** Metres. */
  vzdalenost: number
  /** Degrees of slope from which it holds; without any it holds everywhere. */
  svazitost?: number
  od: string
}

// Government order 262/2012 on the nitrate directive, from memory; compare with the order before relying on it.
export const fertilizersRulesList: readonly WaterDistance[] = [
  { id: '1', vzdalenost: 25, svazitost: 7, od: 'povrchová voda' },
  { id: '2', vzdalenost: 3, od: 'povrchová voda' },
]

/** Manures that the rule for steep land is about, by a part of their names. */
export const fluidManures = ['kejda', 'močůvka', 'šťávy', 'drůbeží trus', 'výkaly', 'digestát', 'hnůj'] as const
