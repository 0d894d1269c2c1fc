/*
 * Describes how calendar events are stored and the method by which they are asked for, given a
 * period and a page. The event type is derived from the collection, so a field changed in the
 * record changes what the method is declared to give.
 */
import { SchemaDefs } from '../../core/data/schemas/defs.ts'
import { as, collection, date, type DocumentOf, method, record, text, whole } from '../../platform/data.ts'

/** Something of the farm's that has a date and no record of its own. */
export const CalendarEvents = collection(
  'Calendar.Events',
  record({
    ...SchemaDefs.base(),
    title: text().max(200),
    description: text().max(5000).optional(),
    from: date(),
    to: date(),
  }),
  { grows: true, indexes: ['company_id', 'from'] },
)
export type CalendarEvent = DocumentOf<typeof CalendarEvents>

/**
 * Both page and itemsPerPage are whole numbers from 0 up, and 0 when the caller leaves them out.
 */
export const CalendarEventsApi = {
  findByFilters: method('Calendar_Events_FindByFilters', {
    args: [
      record({ from: date(), to: date(), page: whole().min(0).default(0), itemsPerPage: whole().min(0).default(0) }),
    ],
    clean: true,
    may: 'calendar.view',
    on: 'server',
    gives: as<CalendarEvent[]>(),
  }),
}
