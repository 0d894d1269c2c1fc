/*
 * Answers the calls for one person's attendance, for the sums of hours and pay, and for the number
 * of open plans. Records are read portion by portion, broken up into shifts and gathered by
 * person; then each shift gets the minutes that are its own beside the person's other works. Pay
 * is added afterwards, for the sums alone. What was read for everybody is kept by caller, so that
 * asking for single people in the same call needn't read again.
 */
import {
  type HourlyPrice,
  HourlyPrices,
  LATEST_FIRST,
  maySeeHours,
  maySeeWages,
  seenRates,
} from '../../accounts/data/hourlyPrices.ts'
import { Activities, type Activity } from '../../activities/data/activities.ts'
import { all, live } from '../../activities/data/filterQuery.ts'
import { mergedBefore, paid } from '../../activities/data/finderQueries.ts'
import { hoursOfPeople } from '../../activities/data/workTime.ts'
import { addDays } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { machineName, Machines } from '../../machines/data/machineRecords.ts'
import { addUnder, currentCaller, owned, ownedWhere, type Selector } from '../../platform/data.ts'
import { answer, inPortions, inTurns, turn } from '../../platform/server.ts'
import { AttendanceApi, type WorkedHours } from '../data/attendance.ts'
import { type Attendance, type PaidAttendance, pricedBy } from '../data/attendancePay.ts'
import { ownMinutes } from '../data/attendanceTime.ts'

/** Others get their turn after so many days of work. */
const DAYS_AT_ONCE = 30
/** Of a day with very many works, so many are read at once. */
const WORKS_AT_ONCE = 300

/** Paid work that began in the period, the earliest first. */
async function* begunIn(from: Date, to: Date, whose: Selector): AsyncGenerator<readonly Readonly<Activity>[]> {
  // Finds where the next work begins, so that long stretches without any are skipped instead of
  // searched 30 days at a time.
  const firstSince = (date: Date) =>
    Activities.find(ownedWhere({ from_date: { $gte: date, $lte: to } }), {
      sort: { from_date: 1 },
      limit: 1,
    }).frozen()[0]?.from_date
  for (let first = firstSince(from); first;) {
    const end = addDays(first, DAYS_AT_ONCE)
    // A window leaves out its end, because the next one may start at that very instant; the last
    // includes `to`. With `end` equal to `to` one more window follows, which picks up work begun
    // exactly then.
    const isLast = end > to
    const began = { $gte: first, ...(isLast ? { $lte: to } : { $lt: end }) }
    const sort = { from_date: 1, to_date: 1 } as const
    // Ids alone for the whole window; full records follow, at most 300 at a time.
    const works = Activities.find(ownedWhere({ from_date: began }), { sort, fields: { _id: 1 } }).frozen()
    for await (const some of inPortions(works, { items: WORKS_AT_ONCE })) {
      // The sort is repeated because `$in` doesn't keep the order of the ids. A portion can come
      // out empty once `paid` and `whose` have been applied.
      const _id = { $in: [...some].map(work => work._id) }
      yield Activities.find(all(ownedWhere({ _id }), paid, whose), { sort }).frozen()
    }
    first = isLast ? undefined : firstSince(end)
    await turn()
  }
}

/** What somebody did at one time: a whole record, or one of the works that it was merged from. */
interface Shift extends Pick<Activity, 'from_date' | 'to_date' | 'activity_type' | 'machine_id'> {
  people: ReadonlySet<string>
}
type Worked = Map<string, readonly (readonly [Shift, number])[]>

/**
 * The parts of a merged record share its machine. People are a set, so a driver who is also named
 * as a coworker counts once.
 */
const paidShifts = (record: Readonly<Activity>): Shift[] =>
  hoursOfPeople(record).map(({ from_date, to_date, activity_type, driver_id, coworkers }) => ({
    from_date,
    to_date,
    activity_type: activity_type ?? undefined,
    machine_id: record.machine_id,
    people: new Set([driver_id, ...(coworkers ?? [])].filter(id => !!id) as string[]),
  }))

/** Everybody's works that began in the period, or one person's, with the minutes that each is paid for. */
async function workedIn(from: Date, to: Date, personId?: string): Promise<Worked> {
  currentCaller().unblock()
  // a merged record names the people of its first work alone
  const whose = personId
    ? { $or: [{ driver_id: personId }, { coworkers: personId }, { shifts: { $exists: true } }] }
    : {}
  const works = new Map<string, Shift[]>()
  // Moves on as `add` meets a shift that begins in the period and ends after it, such as one from
  // 22:00 on the last day to 4:00.
  let end = to
  const add = (records: readonly Readonly<Activity>[]) => {
    // A merged record may hold works from before the period; they drop out here, one by one.
    for (const shift of records.flatMap(paidShifts).filter(({ from_date }) => from_date >= from))
      for (const person of shift.people) {
        // Needed because merged records are fetched whomever they name, so other people's shifts
        // come along.
        if (personId && person !== personId) continue
        addUnder(works, person, shift)
        if (shift.from_date <= to && shift.to_date > end) end = shift.to_date
      }
  }
  // Merged records that began earlier, which the search by beginning below would miss.
  add(Activities.find(all(ownedWhere(mergedBefore(from)), paid, whose)).frozen())
  for await (const portion of begunIn(from, to, whose)) add(portion)
  // work that went on after the period may have been left for other work by then
  if (end > to) for await (const portion of begunIn(new Date(to.getTime() + 1), end, whose)) add(portion)
  const worked = new Map<string, (readonly [Shift, number])[]>()
  for await (const [person, his] of inTurns(works)) {
    // Reckoned with the works after the period still in the list, as they may shorten one within
    // it; only then are they filtered out. The minutes are looked up by the shift object itself,
    // so the shifts mustn't be copied in between.
    const minutes = ownMinutes(his)
    const begun = his.filter(work => work.from_date <= to).sort(inOrder)
    worked.set(
      person,
      begun.map(work => [work, minutes.get(work) ?? 0]),
    )
  }
  return worked
}

const inOrder = (one: Shift, other: Shift) => +one.from_date - +other.from_date || +one.to_date - +other.to_date

/** Whoever asks for the sums and then for each person's work, in one call, has everybody's works read once. */
const everybodys = new WeakMap<object, { from: Date; to: Date; worked: Worked }>()

async function everybodyIn(from: Date, to: Date): Promise<Worked> {
  const worked = await workedIn(from, to)
  everybodys.set(currentCaller(), { from, to, worked })
  return worked
}

async function personIn(from: Date, to: Date, personId: string): Promise<Worked> {
  const known = everybodys.get(currentCaller())
  // Dates are compared as numbers, since two Date objects are never identical. The kept result
  // holds everybody, so the caller must still pick out the person.
  return known && +known.from === +from && +known.to === +to ? known.worked : workedIn(from, to, personId)
}

const attended = ([work, duration]: readonly [Shift, number]): Attendance => ({
  from: work.from_date,
  to: work.to_date,
  duration,
  activity_type: work.activity_type,
})

answer(AttendanceApi.getRecords, async ({ userId, from, to }) => {
  const works = (await personIn(from, to, userId)).get(userId) ?? []
  const ids = [...new Set(works.flatMap(([{ machine_id }]) => machine_id ?? []))]
  const names = new Map(Machines.find(owned(ids)).map(machine => [machine._id, machineName(machine)]))
  return works.map(worked => ({ ...attended(worked), machine: names.get(worked[0].machine_id ?? '') }))
})

answer(AttendanceApi.getWorkedHours, async ({ from, to }) => {
  const { userId } = currentCaller()
  // Whoever may not see others' hours gets a sum of his own work alone.
  const worked = await (maySeeHours() ? everybodyIn(from, to) : workedIn(from, to, userId))
  const rates = new Map<string, HourlyPrice[]>()
  for (const rate of HourlyPrices.find(ownedWhere(seenRates()), { sort: LATEST_FIRST }).frozen())
    addUnder(rates, rate.user_id, rate)
  const sums: WorkedHours[] = []
  for await (const [person, works] of inTurns(worked)) {
    const priced = pricedBy(rates.get(person))
    const paid: PaidAttendance[] = []
    for await (const work of inTurns(works)) paid.push(priced(attended(work)))
    const sum = (of: 'duration' | 'duration_in_hours' | 'pay') =>
      round(
        paid.reduce((total, record) => total + record[of], 0),
        2,
      )
    // Without the right to see wages the pay is left out, not set to 0; 0 is what work without a
    // rate comes to.
    sums.push({
      userId: person,
      duration: sum('duration'),
      duration_in_hours: sum('duration_in_hours'),
      ...(maySeeWages(person) && { pay: sum('pay') }),
    })
  }
  return sums
})

answer(AttendanceApi.countPlans, ({ userId }) => {
  // Counts records, so somebody who is both driver and assignee of a plan has it counted once.
  const his = { $or: [{ driver_id: userId }, { coworkers: userId }, { assignees: userId }] }
  return Activities.find(all(ownedWhere(), live, { done: false }, his)).count()
})
