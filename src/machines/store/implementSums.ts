import type { ImplementStatistics } from '../../activities/data/questions.ts'

/** What an implement did in the chosen period: hectares and milliseconds. */
export interface ImplementSums {
  totalCoveredArea: number
  totalDuration: number
}
export type WorkOfType = Omit<ImplementStatistics, '_id'>

/** What each implement did, by kinds of work. */
export function sumsByImplement(rows: readonly ImplementStatistics[]) {
  const found = new Map<string, Record<string, WorkOfType>>()
  for (const { _id, ...work } of rows)
    found.set(_id.implements, { ...found.get(_id.implements), [_id.activity_type]: work })
  return (implementId: string): ImplementSums & { statistics: Record<string, WorkOfType> } => {
    const statistics = found.get(implementId) ?? {}
    const sums: ImplementSums = { totalCoveredArea: 0, totalDuration: 0 }
    for (const [type, { totalCoveredArea, totalDuration }] of Object.entries(statistics)) {
      // driving from place to place works no land
      if (type === 'transport') continue
      sums.totalCoveredArea += totalCoveredArea
      sums.totalDuration += totalDuration
    }
    return { ...sums, statistics }
  }
}
