/*
 * Fills the weeks before today with finished cowshed work for the sample driver and storekeeper,
 * and gives the storekeeper an hourly price. `freeDays` finds the workdays without field work, and
 * the sample puts one activity on each of them for every shift of the person's share. It looks up
 * the cowshed activity type by name, so the activity types must have been stored before.
 */
import { HourlyPrices } from '../../accounts/data/hourlyPrices.ts'
import { Users } from '../../accounts/data/users.ts'
import { Activities } from '../../activities/data/activities.ts'
import { UserActivities } from '../../activities/data/userActivities.ts'
import { farmTime, instantAt, yearOf } from '../../core/data/clock.ts'
import { addDays, dayOf, endOfDay, localInstant, startOfDay } from '../../core/data/dates.ts'
import { ownedWhere } from '../../platform/data.ts'
import { asUser, sample, samplePerson, transact } from '../../platform/server.ts'
import { COWSHED } from './sampleTypes.ts'

/**
 * 0 is Sunday and 6 Saturday, by the farm's calendar and not by that of the server.
 */
const isWorkday = (day: Date) => ![0, 6].includes(farmTime(day).getUTCDay())

/** A day at the cowshed. */
const chores = [
  { begin: '06:00', end: '10:30' },
  { begin: '11:00', end: '14:30' },
]

/** The days of this month and the last on which nothing else is known of a person. */
function freeDays(person: string, now: Date): Date[] {
  const shown = farmTime(now)
  // `getUTCMonth` counts months from 0 and `instantAt` from 1, so the number of this month names
  // the one before: March gives 2, which is February.
  const first = instantAt(shown.getUTCFullYear(), shown.getUTCMonth(), 1)
  const works = Activities.find(ownedWhere({ driver_id: person, from_date: { $gte: first } })).frozen()
  // a drive of a few minutes leaves the day free
  const busy = new Set(works.flatMap(({ from_date, land_areas }) => (land_areas?.length ? [dayOf(from_date)] : [])))
  const days: Date[] = []
  // Today is left out, since its shifts may not be over yet.
  for (let day = first; day < startOfDay(now); day = addDays(day, 1))
    if (isWorkday(day) && !busy.has(dayOf(day))) days.push(day)
  return days
}

sample('attendance', ['accounts', 'activities', 'activity types'], () => {
  const [farmer, driver, storekeeper] = [samplePerson('farmer'), samplePerson('driver'), samplePerson('storekeeper')]
  const now = new Date()
  asUser(farmer, () =>
    transact(() => {
      // Reaches from two years back to the end of this year, so the price covers every day that
      // `freeDays` can return.
      const during = { valid_from: instantAt(yearOf() - 2, 1), valid_to: endOfDay(`${yearOf()}-12-31`) }
      const company_id = Users.findOne(farmer)!.companyId!
      HourlyPrices.insert({ ...during, company_id, user_id: storekeeper, price: 185 })
      const activity_type = UserActivities.findOne(ownedWhere({ name: COWSHED }))?.type_id
      // The driver works both shifts, 4.5 and 3.5 hours, and the storekeeper just the first.
      const share = new Map([
        [driver, chores],
        [storekeeper, chores.slice(0, 1)],
      ])
      for (const [driver_id, his] of share)
        for (const day of freeDays(driver_id, now).map(dayOf))
          for (const { begin, end } of his) {
            // Shift times are the farm's local clock on that day; the first shift lasts 16,200,000
            // milliseconds, the unit in which `duration` is stored below.
            const [from_date, to_date] = [localInstant(day, begin), localInstant(day, end)]
            Activities.direct.insert({
              activity_type,
              driver_id,
              done: true,
              from_date,
              to_date,
              closed: to_date,
              year: yearOf(from_date),
              duration: to_date.getTime() - from_date.getTime(),
            })
          }
    }),
  )
})
