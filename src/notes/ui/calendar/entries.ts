/*
 * Gathers work, inspection dates and events into one list of entries sorted by start. Each source
 * is first brought to the same shape without its drawn end; useEntries then adds that end to all
 * of them through drawnUntil. The caller's shows decides which kinds take part.
 */
import { computed } from 'vue'
import type { WorkInCalendar } from '../../../activities/data/questions.ts'
import { isHourUntold } from '../../../activities/data/toldTime.ts'
import { getActivityTypeLabel, typeLooks } from '../../../activities/data/typeLooks.ts'
import type { UserActivity } from '../../../activities/data/userActivities.ts'
import { MImplements } from '../../../machines/data/implements.ts'
import { Machines } from '../../../machines/data/machines.ts'
import { notDeleted } from '../../../machines/data/ownership.ts'
import { t } from '../../../platform/data.ts'
import type { CalendarEvent } from '../../data/calendarEvents.ts'
import { drawnUntil } from './range.ts'

/** One dated thing, as the calendar and the programme show it. */
export interface CalendarEntry {
  /**
   * Belongs to the record of the kind that type names, so look it up by both.
   */
  _id: string
  type: 'activity' | 'machine' | 'implement' | 'event'
  name: string
  /** The same with its land first, where there is little room. */
  short?: string | undefined
  /** What tells it from others where a word is cut after three letters. */
  brief?: string | undefined
  start: Date
  /**
   * Equals start where the record has no end of its own.
   */
  end: Date
  /** Where its drawing ends. */
  until: Date
  color: string
  textColor: string
  /** Placed at its hours, not over the whole day. */
  timed: boolean
}
interface Given {
  works: readonly WorkInCalendar[]
  events: readonly CalendarEvent[]
  ownTypes: readonly UserActivity[]
  shows: (what: 'showActivities' | 'showEvents' | 'showInspectionDate') => boolean
}

/**
 * What each source hands over. The drawn end is left out because it is worked out in one place for
 * all kinds.
 */
type Dated = Omit<CalendarEntry, 'until'>

/**
 * Work of this length or more loses its hours: from 8:00 to 7:00 the next day is 23 hours and
 * stays timed, to 8:00 is a full day and does not.
 */
const DAY = 86_400_000
const GREY = { color: '#6f6a61', textColor: '#ffffff' }

function ofWork(work: WorkInCalendar, ownTypes: readonly UserActivity[]): Dated {
  const { _id, activity_type, planned, done, from_date, to_date, land } = work
  const { backgroundColor, textColor } = typeLooks.activityThemeByTypeId(activity_type ?? '', ownTypes)
  const kind = getActivityTypeLabel(activity_type)
  // Only while it is not done; the space at the end belongs to the mark, so names without it don't
  // begin with a blank.
  const plan = planned && !done ? `${t('notes.calendar.planned')} ` : ''
  // With land the name reads kind then land, short turns them round and brief is the land alone.
  // Without land there is no short, and brief is the kind.
  return {
    _id,
    type: 'activity',
    start: from_date,
    end: to_date ?? from_date,
    // what takes days has no hour, nor has what nobody has told one for
    timed: !isHourUntold(work) && (!to_date || Number(to_date) - Number(from_date) < DAY),
    name: `${plan}${kind}${land ? ` ${land}` : ''}`,
    color: backgroundColor,
    textColor: textColor ?? '#ffffff',
    short: land ? `${plan}${land} ${kind}` : undefined,
    brief: land || kind,
  }
}

interface Inspected {
  _id: string
  name: string
  registration?: string | null
  inspection_due_date?: Date | null
}
/**
 * Takes the type first, so that one function serves both collections. The due date is asserted to
 * be there, which rests on the query in useEntries: call it only with records that have one.
 */
const ofInspection =
  (type: 'machine' | 'implement') =>
  ({ _id, name, registration, inspection_due_date: due }: Inspected): Dated => ({
    _id,
    type,
    start: due!,
    end: due!,
    timed: false,
    ...GREY,
    name: `${t('inspection_date')}: ${name}${registration ? ` (${registration})` : ''}`,
  })

/** All that the calendar shows, the earliest first. */
export const useEntries = (given: () => Given) =>
  computed(() => {
    // Asked inside the computed, so that a change in reactive state it reads makes the list anew.
    const { works, events, ownTypes, shows } = given()
    const due = { inspection_due_date: { $nin: [null, false] }, ...notDeleted }
    const entries = [
      ...(shows('showActivities') ? works.map(work => ofWork(work, ownTypes)) : []),
      ...(shows('showInspectionDate')
        ? [
            ...Machines.find(due).fetch().map(ofInspection('machine')),
            ...MImplements.find(due).fetch().map(ofInspection('implement')),
          ]
        : []),
      ...(shows('showEvents')
        ? events.map(({ _id, title, from, to }): Dated => ({
            _id,
            type: 'event',
            name: title,
            start: from,
            end: to,
            timed: true,
            ...GREY,
          }))
        : []),
    ]
    // Entries with the same start keep the order in which they were gathered: work, machines,
    // implements, events.
    return entries
      .map((entry): CalendarEntry => ({ ...entry, until: drawnUntil(entry.start, entry.end, entry.timed) }))
      .sort((a, b) => Number(a.start) - Number(b.start))
  })
