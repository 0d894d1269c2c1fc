import { as, collection, type DocumentOf, free, method, record, t, text, textTable } from '../../platform/data.ts'
import { ReminderSchema, REPETITIONS, SentReminderSchema } from './schemas/reminders.ts'

export const Reminders = collection('Orvana.Events', ReminderSchema, {
  grows: true,
  indexes: ['context_id', 'company_id', 'next_send_date'],
})
export type ReminderEvent = DocumentOf<typeof Reminders>

const label = textTable('packages.ui-events.components.EventsList.repetitionTypes.', [
  'once',
  'daily',
  'weekly',
  'monthly',
  'quarterly',
  'semiAnnually',
  'yearly',
])

export const EventsEnums = {
  REPETITION: {
    ONCE: 'once',
    DAILY: 'daily',
    WEEKLY: 'weekly',
    MONTHLY: 'monthly',
    QUARTERLY: 'quarterly',
    SEMI_ANNUALLY: 'semi-annually',
    YEARLY: 'yearly',
  },
  getOptions: () =>
    REPETITIONS.map(value => ({ value, label: label(value === 'semi-annually' ? 'semiAnnually' : value) })),
} as const

/** The words that every record has; areas offer more. */
export const usualTemplates = () => [{ text: t('common.default'), value: 'default' }]

const About = ReminderSchema.pick('context', 'context_id')
const One = record({ _id: text() })

// whose record it is about, and who may change that, the server asks the record's area
export const RemindersApi = {
  getByContext: method('Orvana_Events_GetEventsByContextAndContextId', {
    args: [About],
    may: 'signedIn',
    on: 'server',
    gives: as<ReminderEvent[]>(),
  }),
  submit: method('Orvana_Events_SubmitEvent', {
    // callers send the whole reminder
    args: [SentReminderSchema.extend({ before: free<Partial<ReminderEvent>>().optional() })],
    clean: 'changes',
    may: 'signedIn',
    on: 'server',
    gives: as<ReminderEvent>(),
  }),
  remove: method('Orvana_Events_DeleteEvent', { args: [One], clean: true, may: 'signedIn', on: 'server' }),
  removeByTemplate: method('Orvana_Events_DeleteEventByContextAndTemplate', {
    args: [About.extend({ template: text() })],
    may: 'signedIn',
    on: 'server',
  }),
  /** The mail as it would arrive: of a stored reminder, or of one that is being written. */
  getPreview: method('Orvana_Events_GetEmailPreview', {
    args: [SentReminderSchema.partial()],
    clean: true,
    may: 'signedIn',
    on: 'server',
    gives: as<{ subject: string; body: string }>(),
  }),
}
