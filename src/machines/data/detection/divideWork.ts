import type { Visit } from './visits.ts'
import { type DetectedWork, isLongEnough, type Limits, summary, workedField } from './works.ts'

const SECOND = 1000

/** The parts of a work before, between and after these moments, at which its visits are divided already. */
export function divide(work: DetectedWork, visits: readonly Visit[], moments: readonly number[]): DetectedWork[] {
  if (!moments.length) return [work]
  const inOrder = [...moments].sort((one, other) => one - other)
  return [-Infinity, ...inOrder].flatMap((after, i) => {
    const [from, until] = [Math.max(after, work.from), inOrder[i] ?? Infinity]
    const way = visits.filter(visit => visit.from >= from && visit.from < until && visit.to <= work.to)
    if (!way.length) return []
    const fields = work.fields.flatMap(field => {
      const stay = way.filter(
        ({ field: on, beside, from, to }) => (on ?? beside) === field.id && from >= field.from && to <= field.to,
      )
      return stay.some(visit => visit.field) ? [workedField(stay)] : []
    })
    return [{ ...summary(way), fields }]
  })
}

/** Whether a part of a work would be one by itself. */
export const isWorthTelling = (part: DetectedWork, limits: Limits): boolean =>
  part.fields.length ? part.driven >= limits.scout_min_activity_time * SECOND : isLongEnough(part, limits)
