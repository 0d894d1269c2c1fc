import { dayOf } from '../../core/data/dates.ts'
import { formatDateShort, formatDateTime, formatHour } from '../../core/data/formatting.ts'
import { only } from '../../definitions/data/attributeChanges.ts'
import { type ChangedMeanwhile, Failure, t } from '../../platform/data.ts'
import type { Activity } from './activityRecords.ts'
import { ActivitySchema } from './schemas/activities.ts'
import { isDayAlone } from './toldTime.ts'

/** Whether and when a work was done: half of it from one person and half from another is a time that nobody has told. */
const parts: readonly string[] = ['done', 'from_date', 'to_date']
const isPart = (field: string) => parts.includes(field)

/** The time of a work is changed, contested and settled as one. */
export const withWholeTime = (fields: readonly string[]): readonly string[] =>
  fields.some(isPart) ? [...fields.filter(field => !isPart(field)), ...parts] : fields

type Time = Partial<Record<'done' | 'from_date' | 'to_date', unknown>>
function written({ done, ...times }: Time): string {
  const { from_date, to_date } = times as Record<string, Date>
  const end = dayOf(from_date) === dayOf(to_date) ? formatHour(to_date) : formatDateTime(to_date)
  const time = isDayAlone({ from_date, to_date }) ? formatDateShort(from_date) : `${formatDateTime(from_date)}–${end}`
  return done === false ? t('activities.form.timePlanned', { time }) : time
}

/** The part of a field bears its name. */
export const labelOf = (path: string): string => {
  const field = path.split('.')[0]!
  return ActivitySchema.fields[field as keyof Activity]?.rules.label ?? field
}

/** The same refusal, with one question for the whole time that shows what both have told. */
export function ofWholeTime(refusal: Failure, stored: Time, wanted: Time): Failure {
  const { fields, now, ...who } = refusal.details as ChangedMeanwhile
  if (!fields.some(isPart)) return refusal
  const others = fields.filter(field => !isPart(field)).map(field => t(labelOf(field)))
  const time = t('activities.form.timeOfBoth', { stored: written(stored), typed: written(wanted) })
  return new Failure(refusal.error, refusal.reason, {
    ...who,
    fields: withWholeTime(fields),
    now: { ...now, ...only(stored, parts) },
    what: [time, ...others].join(', '),
  })
}
