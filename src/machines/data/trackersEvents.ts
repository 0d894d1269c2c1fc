/*
 * Stores the meetings of GPS units with chips, pages through them and puts them into the archive
 * or back. A request becomes one selector, which is joined with the limits for the user and with
 * what the caller passes as `seen`. Archiving first checks the event's machine against the
 * caller's roles and then changes one date field. The publications and `getEvents` are only
 * declared here, while the two archive methods have their `run` in place.
 */
import { endOfDay } from '../../core/data/dates.ts'
import {
  as,
  collection,
  companyWiseIdQuery,
  currentCaller,
  date,
  type Doc,
  type DocumentOf,
  flag,
  list,
  method,
  owned,
  publication,
  record,
  securityQueryWrapper,
  type Selector,
  text,
} from '../../platform/data.ts'
import { seesAllMachines } from './roleLimits.ts'
import { mustBeChangeable } from './machineRecords.ts'
import { pageOf, pageRequest } from './pages.ts'
import { TrackersEventsSchema } from './schemas/bluetooth.ts'

const EventsRequest = record({
  /** One machine's, implement's or person's events; no other field may be asked by. */
  idField: text().allowed(['machine_id', 'implement_id', 'holder_id']).optional(),
  id: text().max(100).optional(),
  showArchived: flag().optional(),
  dateFrom: date().optional(),
  dateTo: date().optional(),
  eventTypes: list(text().max(50)).max(10).optional(),
  ...pageRequest(),
})

/**
 * Unarchiving takes the field away, and null matches a missing field, so such an event is listed
 * again.
 */
const notArchived = { archived: { $in: [null, false] } }

/** When a unit met a chip, and when it lost it. Only the server writes them. */
export const TrackersEvents = collection('Orvana.TrackersEvents', TrackersEventsSchema, {
  grows: true,
  indexes: ['company_id,date', 'user_id', 'machine_id,date', 'implement_id,date', 'holder_id,date'],
  finders: {
    EVENTS: { CONNECTED: 'connected', DISCONNECTED: 'disconnected', RENDEZVOUS: 'rendezvous' } as const,

    /** `seen` is what the user may see of his farm's. */
    getEvents(userId: string | undefined, request: Doc<typeof EventsRequest>, seen: Selector = {}) {
      // Each condition is added only if it was asked for. { idField: 'machine_id', id: 'm1' }
      // gives { machine_id: 'm1', archived: { $in: [null, false] } }. An `id` without `idField`,
      // or the other way round, narrows nothing, and neither does an empty list of event types.
      const { idField, id, showArchived, dateFrom, dateTo, eventTypes, ...page } = request
      const asked = {
        ...(idField && id && { [idField]: id }),
        ...(!showArchived && notArchived),
        ...((dateFrom || dateTo) && {
          date: { ...(dateFrom && { $gte: dateFrom }), ...(dateTo && { $lte: endOfDay(dateTo) }) },
        }),
        ...(eventTypes?.length && { event: { $in: eventTypes } }),
      }
      const sortable = Object.keys(TrackersEventsSchema.fields)
      // Joined by $and and not spread into one object: both sides may have a condition on the same
      // field, such as `machine_id`, and in a spread the later one would replace the earlier.
      const found = this.find({ $and: [securityQueryWrapper(asked, userId), seen] }, pageOf(page, sortable))
      return { items: found.fetch(), totalItems: found.count() }
    },
    archiveEvent(userId: string | undefined, id: string): void {
      this.change(companyWiseIdQuery(id, userId), { $set: { archived: new Date() } })
    },
    unarchiveEvent(userId: string | undefined, id: string): void {
      this.change(companyWiseIdQuery(id, userId), { $unset: { archived: true } })
    },
  },
})
export type TrackersEvent = DocumentOf<typeof TrackersEvents>

/** Not an event of a machine that the caller's roles leave out. */
function mustBeSeen(id: string): string {
  // An event that isn't found, or that has no machine, passes this check; the selector of the
  // change that follows still decides about it.
  const machineId = TrackersEvents.findOne(owned(id))?.machine_id
  if (machineId && !seesAllMachines()) mustBeChangeable(machineId)
  // Given back so that the call can stand as an argument.
  return id
}

const oneOf = (id: string) => publication(id, { args: [text()], may: 'machines.view' })
const onlyId = record({ _id: text() })

export const TrackersEventsApi = {
  PUB: {
    ALL_BY_USER: oneOf('Orvana_TrackersEvents_AllByUser'),
    ALL_BY_IMPLEMENT: oneOf('Orvana_TrackersEvents_AllByImplement'),
    ALL_BY_MACHINE: oneOf('Orvana_TrackersEvents_AllByMachine'),
  },
  getEvents: method('Orvana_TrackerEvents_GetEvents', {
    args: [EventsRequest],
    clean: true,
    may: 'machines.view',
    on: 'server',
    gives: as<{ items: TrackersEvent[]; totalItems: number }>(),
  }),
  archiveEvent: method('Orvana_TrackerEvents_ArchiveEvent', {
    args: [onlyId],
    clean: true,
    may: 'machines.edit',
    // Arguments are worked out first, so a refusal in `mustBeSeen` comes before anything is
    // written.
    run: ({ _id }) => TrackersEvents.archiveEvent(currentCaller().userId, mustBeSeen(_id)),
  }),
  unarchiveEvent: method('Orvana_TrackerEvents_UnarchiveEvent', {
    args: [onlyId],
    clean: true,
    may: 'machines.edit',
    run: ({ _id }) => TrackersEvents.unarchiveEvent(currentCaller().userId, mustBeSeen(_id)),
  }),
}
