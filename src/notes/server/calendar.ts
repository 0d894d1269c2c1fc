/*
 * Answers on the server which calendar entries fall into a span of time, and gives the sample
 * farmer a few.
 */
import { addDays } from '../../core/data/dates.ts'
import { ownedWhere } from '../../platform/data.ts'
import { answer, asUser, sample, samplePerson } from '../../platform/server.ts'
import { CalendarEvents, CalendarEventsApi } from '../data/calendarEvents.ts'

// An entry counts as soon as it touches the span, even if it began earlier or ends later. Pages
// count from 1: page 3 of 20 skips 40, and page 0 gives the same as page 1.
answer(CalendarEventsApi.findByFilters, ({ from, to, page = 0, itemsPerPage = 0 }) =>
  CalendarEvents.find(ownedWhere({ from: { $lte: to }, to: { $gte: from }, archived: null }), {
    sort: { from: 1 },
    // no entries on a page are all of them
    ...(itemsPerPage && { skip: Math.max(0, page - 1) * itemsPerPage, limit: itemsPerPage }),
  }).fetch(),
)

sample('calendar', ['accounts'], () =>
  asUser(samplePerson('farmer'), () => {
    const at = (days: number, hour: number) => {
      const day = addDays(new Date(), days)
      day.setHours(hour, 0, 0, 0)
      return day
    }
    // Days from today, hour of the start, length in hours: 13 and 3 run from 13:00 to 16:00.
    for (const [days, hour, hours, title, description] of [
      [2, 9, 2, 'Schůzka s agronomem', 'Probrat plán hnojení na jaře.'],
      [9, 13, 3, 'Školení řidičů', 'Vezměte si průkazy. Končí zkouškou.'],
      [-12, 8, 5, 'Předvádění strojů', 'Na poli u družstva.'],
    ] as const)
      CalendarEvents.insert({ title, description, from: at(days, hour), to: at(days, hour + hours) })
  }),
)
