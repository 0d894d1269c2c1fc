/*
 * Answers the calls that list, save, remove and preview reminders. Each goes through recordOf,
 * which asks whether the caller may see or change the record that the reminder is about. Saving
 * also reckons the next date of sending, but only when the plan has changed, and mailOf puts
 * together the words of the mail.
 */
import { startOfDay } from '../../../core/data/dates.ts'
import {
  edited,
  Failure,
  owned,
  ownedWhere,
  same,
  unauthorized,
  userIsInRoleOrIsCompanyAdmin,
} from '../../../platform/data.ts'
import { answer, textAsMarkup, transact } from '../../../platform/server.ts'
import { type ReminderEvent, Reminders, RemindersApi } from '../../data/reminders.ts'
import { contextOf, type ReminderMail } from '../../data/reminderContexts.ts'
import { nextSending, whyNever } from '../../data/sendingDates.ts'

/** Reminders of one record: they move with it, all at once. */
const MOST_OF_ONE = 300

type About = Pick<ReminderEvent, 'context' | 'context_id'>

/** The record that it is about, which the caller must be allowed to see, or to change. */
function recordOf({ context, context_id }: About, what: 'see' | 'change') {
  // The right is checked before the record is looked for, so whoever lacks it can't learn from the
  // answer whether the record exists.
  const known = contextOf(context)
  if (!known || !userIsInRoleOrIsCompanyAdmin(known[what])) throw unauthorized()
  const record = known.find(context_id)
  if (!record) throw new Failure(404, 'common.notFound')
  return { record, context: known }
}

/** Whoever sets it for this morning still wants it, unless it has gone. */
function since(sent: Date | null | undefined): Date {
  // This is the last millisecond of yesterday, so a time earlier today still counts as ahead. If
  // it went today at eight, the count starts from eight and that date doesn't come again.
  const yesterday = new Date(startOfDay(new Date()).getTime() - 1)
  return sent && sent > yesterday ? sent : yesterday
}

export function mailOf(reminder: Partial<ReminderEvent>, find: () => object | undefined): ReminderMail | undefined {
  const record = find()
  return record && contextOf(reminder.context)?.mail(reminder, record)
}

answer(RemindersApi.getByContext, about => {
  recordOf(about, 'see')
  return Reminders.find(ownedWhere({ ...about }), { sort: { created: 1 } }).fetch()
})

answer(RemindersApi.submit, ({ _id, before, ...values }) =>
  transact(() => {
    const stored = _id ? Reminders.findOne(owned(_id)) : undefined
    if (_id && !stored) throw new Failure(404, 'common.notFound')
    // Both the record it belonged to and the one it is to belong to must be open to change, or a
    // reminder could be moved away from or onto somebody else's.
    if (stored) recordOf(stored, 'change')
    recordOf(values, 'change')
    const wanted = stored ? { ...stored, ...edited(stored, values, before ?? undefined) } : values
    // A missing bound and a null one are made alike, so that the difference doesn't pass for a new
    // plan.
    const plan = ({ first_send_date, repetition, active_from, active_to }: Partial<ReminderEvent>) => [
      first_send_date,
      repetition,
      active_from ?? null,
      active_to ?? null,
    ]
    const isPlanned = stored && same(plan(stored), plan(wanted))
    // An unchanged plan keeps its date even when that is null: a reminder that has run out can be
    // reworded without being refused or sent again.
    const next_send_date = isPlanned ? stored.next_send_date : nextSending(wanted as ReminderEvent, since(stored?.sent))
    if (!isPlanned && !next_send_date) throw new Failure(422, whyNever(wanted))
    const whole = { ...wanted, next_send_date: next_send_date ?? null }
    if (!stored) {
      const { context, context_id } = values
      // Only a new one is counted, so those of a full record can still be changed.
      if (Reminders.find(ownedWhere({ context, context_id })).count() >= MOST_OF_ONE)
        throw new Failure(413, 'notes.reminders.tooMany')
      return Reminders.findOne(Reminders.insert(whole))!
    }
    Reminders.update(stored._id, { $set: whole })
    return Reminders.findOne(stored._id)!
  }),
)

answer(RemindersApi.remove, ({ _id }) => {
  const stored = Reminders.findOne(owned(_id))
  if (!stored) throw new Failure(404, 'common.notFound')
  recordOf(stored, 'change')
  Reminders.remove(_id)
})

answer(RemindersApi.removeByTemplate, about => {
  recordOf(about, 'change')
  Reminders.remove(ownedWhere({ ...about }))
})

answer(RemindersApi.getPreview, ({ _id, ...draft }) => {
  const stored = _id ? Reminders.findOne(owned(_id)) : undefined
  if (_id && !stored) throw new Failure(404, 'common.notFound')
  const reminder = { ...stored, ...draft } as ReminderEvent
  // The right is asked for after the draft is laid over what is stored, so it is checked on the
  // record that the preview will really show.
  const { record } = recordOf(reminder, 'see')
  const { subject = '', text = '' } = mailOf(reminder, () => record) ?? {}
  return { subject, body: textAsMarkup(text) }
})
