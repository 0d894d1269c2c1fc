import { dayOf } from '../../core/data/dates.ts'
import { formatDateShort, formatDateTime, formatHour } from '../../core/data/formatting.ts'
import { type ChangedMeanwhile, Failure, only, same, t } from '../../platform/data.ts'
import type { Activity } from './activityRecords.ts'
import { type Work, withDifference } from './bothChanged.ts'
import { ActivitySchema } from './schemas/activities.ts'
import type { ActivityEdits } from './saving.ts'
import { isDayAlone } from './toldTime.ts'
import { endAfter, minutesBetween } from './workTime.ts'

/** Whether and when a work was done: half of it from one person and half from another is a time that nobody has told. */
export const partsOfTime: readonly string[] = ['done', 'from_date', 'to_date']
const isPart = (field: string) => partsOfTime.includes(field)

/** The time of a work is changed, contested and settled as one. */
export const withWholeTime = (fields: readonly string[]): readonly string[] =>
  fields.some(isPart) ? [...fields.filter(field => !isPart(field)), ...partsOfTime] : fields

export function timeInWords({ done, ...times }: Work): string {
  const { from_date, to_date } = times as Record<string, Date>
  const end = dayOf(from_date) === dayOf(to_date) ? formatHour(to_date) : formatDateTime(to_date)
  const time = isDayAlone({ from_date, to_date }) ? formatDateShort(from_date) : `${formatDateTime(from_date)}–${end}`
  return done === false ? t('activities.form.timePlanned', { time }) : time
}

const lengthOf = ({ from_date, to_date }: Work = {}) => minutesBetween(from_date as Date, to_date as Date)

/** Whether a work may stand at other hours only because it has made room for a later one. */
export const hasMadeRoom = (stored: Activity, seen: Work): boolean =>
  !!stored.length_told && !!seen.from_date && lengthOf(stored) === lengthOf(seen)

/**
 * Hours that nobody told may have made room for a later work since somebody `opened` this one: that is no colleague's change. If he puts
 * right the length alone, the work has it where it stands by now.
 */
function sinceRoomWasMade(edits: ActivityEdits, stored: Activity): ActivityEdits {
  const { before, opened, length_told } = edits
  const { from_date, to_date } = stored
  if (!before?.from_date || !opened?.length_told || same(to_date, opened.to_date)) return edits
  const isOthersChange = !same(stored.length_told, opened.length_told) || lengthOf(stored) !== lengthOf(opened)
  if (isOthersChange) return edits
  return {
    ...edits,
    before: { ...before, from_date, to_date },
    ...(length_told && { from_date: endAfter(to_date, -lengthOf(edits)), to_date }),
  }
}

/** Whoever tells the hours of a work tells them all: a length that was told before says nothing of them any more. */
export function withHours(edits: ActivityEdits, stored: Activity | undefined): ActivityEdits {
  const { length_told, ...others } = edits
  if (!edits.from_date && !edits.to_date) return others
  const hours = { ...others, length_told: edits.done === false ? null : (length_told ?? null) } as ActivityEdits
  return stored ? sinceRoomWasMade(hours, stored) : hours
}

/** The part of a field bears its name. */
export const labelOf = (path: string): string => {
  const field = path.split('.')[0]!
  return ActivitySchema.fields[field as keyof Activity]?.rules.label ?? field
}

/** The same refusal, which shows what both have told; of the time there is one question. */
export function toldByBoth(refusal: Failure, stored: Work, wanted: Work): Failure {
  const { fields, now, ...who } = refusal.details as ChangedMeanwhile
  const time = fields.some(isPart) && [
    t('activities.form.differs', {
      label: t('activities.form.when'),
      stored: timeInWords(stored),
      typed: timeInWords(wanted),
    }),
  ]
  const others = fields
    .filter(field => !isPart(field))
    .map(field => withDifference(t(labelOf(field)), field, stored, wanted))
  return new Failure(refusal.error, refusal.reason, {
    ...who,
    fields: withWholeTime(fields),
    // whoever has finished a plan learns that somebody else has, too, and corrects a finished work from then on
    now: { ...(time && only(stored, partsOfTime)), ...(stored.done === true && { done: true }), ...now },
    what: [...new Set([...(time || []), ...others])].join(', '),
  })
}
