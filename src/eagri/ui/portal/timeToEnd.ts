import { formatDistance } from 'date-fns'
import { cs } from 'date-fns/locale'
import type { Counters } from '../../data/updateProgress.ts'

/** When the update will be over, in words; undefined while nobody can tell. */
export function timeToEnd(counters: Counters | null | undefined, now: Date): string | undefined {
  if (!counters?.resetDate) return undefined
  const { landAreasToUpdate: all = 0, landAreasUpdated: done = 0, resetDate } = counters
  const left = ((now.getTime() - resetDate.getTime()) / done) * (all - done)
  if (!Number.isFinite(left) || left < 0) return undefined
  return formatDistance(now.getTime() + left, now, { locale: cs })
}
