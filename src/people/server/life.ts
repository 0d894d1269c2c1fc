/*
 * Describes random lives of a farm as far as people, wages and rights go. "begin" sets up a
 * colleague and first wages, "steps" change something with generated input, "figures" tell hours
 * and pay by year, and "laws" throw when two ways to the same result disagree. The steps read
 * people and rates from the store each time they run, since earlier steps may have added or
 * removed some. Each answers a short text of what happened, or undefined where there was nothing
 * to do.
 */
import * as fc from 'fast-check'
import { ColleaguesApi } from '../../accounts/data/colleagues.ts'
import { HourlyPrices, HourlyPricesApi, LATEST_FIRST } from '../../accounts/data/hourlyPrices.ts'
import { getUserRoles } from '../../accounts/data/roles.ts'
import { RolesApi } from '../../accounts/data/rolesApi.ts'
import { getUserName } from '../../accounts/data/userNames.ts'
import { Users } from '../../accounts/data/users.ts'
import { Activities, ActivitiesApi, type Activity } from '../../activities/data/activities.ts'
import { hoursOfPeople, minutesBetween } from '../../activities/data/workTime.ts'
import { type Life, type LifeOfArea, type Period, step } from '../../platform/testing.ts'
import { AttendanceApi } from '../data/attendance.ts'
import { priceAttendance } from '../data/attendancePay.ts'
import { aggregateAttendance, AGGREGATION, attendanceCsv } from '../data/attendanceRows.ts'

/**
 * A plain number rather than an id, because the people and rates to choose from are known only
 * when the step runs.
 */
const chosen = fc.nat(50)
/**
 * Sorted by age and then id, so that the same number picks the same person when a life is
 * repeated.
 */
const people = () => Users.find({ deleted: null }, { sort: { createdAt: 1, _id: 1 } }).fetch()
const rates = () => HourlyPrices.find({}, { sort: { valid_from: 1, _id: 1 } }).fetch()
const invite = (life: Life, name: string) =>
  life.call(ColleaguesApi.invite, {
    person: { profile: { name }, emails: [{ address: `${name.toLowerCase()}@farma.cz` }] },
    roles: [],
    sendsMail: false,
  })
/**
 * Each rate is saved with the same distant end, so a later one overlaps those before it.
 */
const pay = (life: Life, user_id: string, price: number, valid_from: Date) =>
  life.call(HourlyPricesApi.savePrice, { user_id, price, valid_from, valid_to: new Date(2028, 11, 31), company_id: '' })

/** A work that somebody has open. */
const workOf = ({ userId }: Life['driver'], chosen: number) => {
  const own = Activities.find({ archived: null, driver_id: userId }, { sort: { from_date: 1, _id: 1 } }).fetch()
  // Wraps round: 7 among three works takes the one at index 1. With no works the divisor is 1, and
  // the answer is undefined.
  return own[chosen % Math.max(1, own.length)]
}
/**
 * Sends the note back unchanged, with itself as "before", so that the attempt alters no text and
 * can't clash with a newer one. Any failure counts as a refusal.
 */
const isRefused = (life: Life, { _id, note = '' }: Activity): Promise<boolean> =>
  life
    .callAs(life.driver, ActivitiesApi.submitActivity, { _id, note, before: { note } })
    .then(() => false)
    .catch(() => true)

/**
 * Keeps a year only if its first of January lies in the period, and cuts its end to the period's.
 * From March 2025 to June 2026 just 2026 remains, ending in June.
 */
const years = ({ from, to }: Period) =>
  [2025, 2026, 2027]
    .map(year => ({ from: new Date(year, 0, 1), to: new Date(Math.min(+new Date(year + 1, 0, 1) - 1, +to)) }))
    .filter(year => year.from >= from && year.from <= to)

export const life: LifeOfArea = {
  async begin(life) {
    const { userId } = await invite(life, 'Karel')
    // The farmer and Karel have a rate from the start, which begins before the years that the
    // figures tell.
    for (const id of [life.farmer.userId!, userId]) await pay(life, id, 200, new Date(2024, 0, 1))
  },

  steps: {
    'other wages from today': step({
      given: fc.record({ chosen, price: fc.integer({ min: 15, max: 40 }) }),
      keeps: 'past',
      async take(life, { chosen, price }) {
        const person = life.pick(people(), chosen)!
        // Multiples of ten between 150 and 400. The rate begins today, which is why the step
        // claims to keep the past and not everything.
        await pay(life, person._id, price * 10, life.day(0))
        return `${price * 10} Kč for ${getUserName(person)}`
      },
    }),
    'save wages as they are': step({
      given: chosen,
      keeps: 'everything',
      async take(life, chosen) {
        const rate = life.pick(rates(), chosen)
        if (!rate) return undefined
        // Sends the stored rate back whole, with its id; saving without a change must not move
        // anybody's pay.
        await life.call(HourlyPricesApi.savePrice, rate)
        return `${rate.price} Kč`
      },
    }),
    'mistyped wages are deleted': step({
      given: fc.record({ chosen, daysAgo: fc.integer({ min: 0, max: 400 }) }),
      keeps: 'everything',
      async take(life, { chosen, daysAgo }) {
        const person = life.pick(people(), chosen)!
        // The new rate is recognised as the one whose id wasn't there before, so the ids must be
        // gathered before paying.
        const known = new Set(rates().map(({ _id }) => _id))
        await pay(life, person._id, 2500, life.day(-daysAgo))
        const { _id } = rates().find(rate => !known.has(rate._id))!
        // The wrong rate may reach up to 400 days back, over days already worked; deleting it has
        // to bring the former pay back.
        await life.call(HourlyPricesApi.deletePrice, { _id })
        return `2500 Kč for ${getUserName(person)}, since ${daysAgo} days ago`
      },
    }),
    'a colleague comes': step({
      given: chosen,
      keeps: 'everything',
      async take(life, chosen) {
        // Names may repeat: a second Karel is another person, with the same address offered.
        const name = life.pick(['Karel', 'Petr', 'Ivan'], chosen)!
        await invite(life, name)
        return name
      },
    }),
    'a colleague leaves': step({
      given: chosen,
      keeps: 'everything',
      async take(life, chosen) {
        const person = life.pick(people(), chosen)!
        await life.call(ColleaguesApi.remove, { _id: person._id })
        return getUserName(person)
      },
    }),
    'a colleague gets other rights': step({
      given: fc.record({ chosen, row: chosen, isGranted: fc.boolean() }),
      keeps: 'everything',
      async take(life, { chosen, row, isGranted }) {
        const { farmer, driver } = life
        const person = life.pick(people(), chosen)!
        const { NAME, VIEW, EDIT } = life.pick(getUserRoles(), row)!
        // the driver of these lives writes down his own work alone
        const isDrivers = person._id === driver.userId && /^(activities|animals)/.test(VIEW)
        // The farmer's own rights aren't touched either, since the calls of the other steps need
        // them.
        if (person._id === farmer.userId || isDrivers) return undefined
        // Viewing and editing go together: both are granted or both are taken.
        const [granted, taken] = isGranted ? [[VIEW, EDIT], []] : [[], [VIEW, EDIT]]
        await life.call(RolesApi.changeRoles, { userId: person._id, granted, taken })
        return `${getUserName(person)}: ${isGranted ? 'with' : 'without'} ${NAME}`
      },
    }),
    'a driver may write nothing for some time, with a work open': step({
      given: chosen,
      keeps: 'everything',
      async take(life, chosen) {
        const userId = life.driver.userId!
        const open = workOf(life.driver, chosen)
        // Somebody who has left can't write anyway, so his refusal would prove nothing about the
        // right.
        if (!open || Users.findOne(userId)!.deleted) return undefined
        const roles = ['activities.owner.edit']
        // Taken, tried, given back, tried again: the right must count at once in both directions.
        // It ends granted, as the later steps expect of the driver.
        await life.call(RolesApi.changeRoles, { userId, granted: [], taken: roles })
        if (!(await isRefused(life, open))) throw new Error('He goes on writing')
        await life.call(RolesApi.changeRoles, { userId, granted: roles, taken: [] })
        if (await isRefused(life, open)) throw new Error('He may write again, and is refused')
        return open.activity_type
      },
    }),
  },

  figures: {
    async 'hours and pay'(life, period) {
      const told: Record<string, string> = {}
      // Asks year by year, so a changed figure points to the year in which it changed.
      for (const year of years(period))
        for (const { userId, duration, pay } of await life.call(AttendanceApi.getWorkedHours, year))
          told[`${year.from.getFullYear()} ${getUserName(Users.findOne(userId))}`] = `${duration} min, ${pay} Kč`
      return told
    },
  },

  laws: {
    // Compares the totals for a person with three other ways to them: his single priced works,
    // their monthly sums, and the numbers read back from the exported text.
    async 'somebody’s hours and pay are those of his works, of their months and of what is exported'(life) {
      const period = { from: new Date(2024, 0, 1), to: new Date(2028, 11, 31) }
      for (const { userId, duration, pay = 0 } of await life.call(AttendanceApi.getWorkedHours, period)) {
        // Latest first is the order in which the rates are handed to priceAttendance.
        const his = HourlyPrices.find({ user_id: userId }, { sort: LATEST_FIRST }).fetch()
        const works = priceAttendance(await life.call(AttendanceApi.getRecords, { userId, ...period }), his)
        // The number is the position of the pay in an exported line, counted from 0; it differs
        // because the two kinds have different columns.
        for (const [kind, column] of [
          [AGGREGATION.ALL, 5],
          [AGGREGATION.MONTHLY, 3],
        ] as const) {
          const rows = aggregateAttendance(works, kind)
          // The first line holds the headings and is dropped.
          const lines = attendanceCsv(rows, kind).trim().split('\n').slice(1)
          // The export writes a decimal comma, which Number can't read.
          const exported = lines.map(line => Number(line.split(';')[column]!.replace(',', '.')))
          const told = [rows.reduce((sum, row) => sum + row.pay, 0), exported.reduce((sum, price) => sum + price, 0)]
          const minutes = rows.reduce((sum, row) => sum + row.duration, 0)
          // Minutes must agree exactly. Pay may differ by a hundredth for each row: with 12 rows,
          // by up to 0.12 Kč.
          if (minutes !== duration || told.some(each => Math.abs(each - pay) > 0.01 * rows.length))
            throw new Error(`${duration} min, ${pay} Kč; ${kind}: ${minutes} min, ${told.join(' and ')} Kč`)
        }
      }
    },
    async 'a driver is told the hours that the farm knows of him'(life) {
      // he may have left, and sees nothing any more
      if (Users.findOne(life.driver.userId)!.deleted) return
      const period = { from: new Date(2024, 0, 1), to: new Date(2028, 11, 31) }
      // Both ask the same question under their own rights. Whoever isn't in the answer has 0
      // minutes, so a missing line and no work are the same.
      const [known, told] = await Promise.all(
        [life.farmer, life.driver].map(async person => {
          const hours = await life.callAs(person, AttendanceApi.getWorkedHours, period)
          return hours.find(({ userId }) => userId === life.driver.userId)?.duration ?? 0
        }),
      )
      if (known !== told) throw new Error(`${known} minutes are ${told} for him`)
    },
    async 'nobody is paid for more or less time than he was at work'(life) {
      const [from, to] = [new Date(2024, 0, 1), new Date(2028, 11, 31)]
      // Minutes at work for each person, as a set: works from 8:00 to 10:00 and from 9:00 to 11:00
      // give 180 minutes, not 240.
      const worked = new Map<string, Set<number>>()
      // A work without "done" counts too; only an explicit false leaves it out.
      for (const work of Activities.find({ archived: null, done: { $ne: false } }).fetch())
        for (const { from_date, to_date, driver_id, coworkers = [] } of hoursOfPeople(work))
          for (const person of [driver_id, ...(coworkers ?? [])]) {
            if (!person) continue
            const minutes = worked.get(person) ?? new Set()
            worked.set(person, minutes)
            const first = Math.floor(from_date.getTime() / 60_000)
            // The last minute is excluded: 8:00 to 8:03 adds three numbers, and a work that begins
            // at 8:03 shares none of them.
            for (let minute = 0; minute < minutesBetween(from_date, to_date); minute++) minutes.add(first + minute)
          }
      const told = await life.call(AttendanceApi.getWorkedHours, { from, to })
      for (const [person, { size }] of worked) {
        // Somebody with work but no line in the answer is taken as paid for 0 minutes, and so
        // breaks the law.
        const { duration = 0 } = told.find(({ userId }) => userId === person) ?? {}
        if (duration !== size)
          throw new Error(`${getUserName(Users.findOne(person))}: ${size} minutes of work, ${duration} are paid`)
      }
    },
  },
}
