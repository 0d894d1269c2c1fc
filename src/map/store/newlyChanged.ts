import type { DocumentOf } from '../../platform/data.ts'
import type { LandChanges } from '../data/landVersion.ts'

type Told = Pick<DocumentOf<typeof LandChanges>, 'farm' | 'count' | 'fields'>

/**
 * Which fields have changed since it was last asked, or "all" when more have than are named. The first answer only says
 * from where to count.
 */
export function newlyChanged() {
  const counted = new Map<string, number>()
  return (told: readonly Told[]): string[] | 'all' => {
    const news = told.map(({ farm, count, fields }) => {
      const more = count - (counted.get(farm) ?? count)
      counted.set(farm, count)
      if (more > fields.length) return 'all'
      return more > 0 ? fields.slice(-more) : []
    })
    return news.includes('all') ? 'all' : [...new Set(news.flat())]
  }
}
