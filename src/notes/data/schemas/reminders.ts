import { SchemaDefs } from '../../../core/data/schemas/defs.ts'
import { date, record, text } from '../../../platform/data.ts'

export const REPETITIONS = ['once', 'daily', 'weekly', 'monthly', 'quarterly', 'semi-annually', 'yearly'] as const

/** A mail that comes by itself about a record of another area, such as a lease. */
export const ReminderSchema = record({
  ...SchemaDefs.base(),
  name: text().max(200).label('packages.ui-events.components.EventForm.labels.name'),
  description: text().max(5000).optional().label('packages.ui-events.components.EventForm.labels.description'),
  /** Key of the words that its area has for this occasion. */
  template: text().max(100).default('default').label('packages.ui-events.components.EventForm.labels.template'),
  first_send_date: date().label('packages.ui-events.components.EventForm.labels.firstSendDate'),
  repetition: text().allowed(REPETITIONS).label('packages.ui-events.components.EventForm.labels.repetition'),
  /** The kind of the record, and the record. */
  context: text().max(50),
  context_id: text().max(50),
  /** When that record begins and ends; outside of it nobody is reminded. */
  active_from: date().optional(),
  active_to: date().optional(),
  /** When the last mail went. */
  sent: date().optional(),
  /** When the next mail goes; without it none will. */
  next_send_date: date().optional(),
})

/**
 * As people send it. Days that are repeated since the Middle Ages would take minutes to count; areas that plan reminders by
 * themselves may still reach any day of their records.
 */
export const SentReminderSchema = ReminderSchema.pick(
  '_id',
  'name',
  'description',
  'template',
  'first_send_date',
  'repetition',
  'context',
  'context_id',
  'active_from',
  'active_to',
).extend({
  first_send_date: ReminderSchema.fields.first_send_date
    .min(new Date('1900-01-01'))
    .max(new Date('9999-12-31T23:59:59.999Z')),
})
