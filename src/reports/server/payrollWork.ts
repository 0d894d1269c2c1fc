import { type HourlyPrice, HourlyPrices, LATEST_FIRST } from '../../accounts/data/hourlyPrices.ts'
import { Activities, type Activity } from '../../activities/data/activities.ts'
import { all, live } from '../../activities/data/filterQuery.ts'
import { confirmed, mergedBefore, notPlanned } from '../../activities/data/finderQueries.ts'
import { add } from '../../activities/data/joiningFields.ts'
import { minutesBetween, shiftsOf } from '../../activities/data/workTime.ts'
import { dayOf } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { Fields } from '../../fields/data/fields.ts'
import { Machines } from '../../machines/data/machineRecords.ts'
import { AttendanceApi } from '../../people/data/attendance.ts'
import { type Attendance, pricedBy } from '../../people/data/attendancePay.ts'
import { addUnder, owned, ownedWhere } from '../../platform/data.ts'
import { inTurns } from '../../platform/server.ts'
import { sharesOf } from '../data/activitiesOnLand.ts'
import type { PaidWork } from '../data/payrollLines.ts'
import { countsHere } from '../data/activitiesUnderCrops.ts'
import { untilToday } from '../data/periods.ts'
import { inPortions } from './activitiesByMonth.ts'
import type { AccountingCodes } from './payrollCodes.ts'
import { historyOf } from './landHistory.ts'

export interface Period {
  from: Date
  to: Date
}

/** A record of work, or one of the works that it was merged from. */
interface Entered {
  /** Where somebody entered it. */
  ids: readonly string[]
  record: Readonly<Activity>
  shift: ReturnType<typeof shiftsOf>[number]
  /** The part that it has in an amount of the record. */
  partOf: (amount: AmountOf) => number
}
type AmountOf = (record: Readonly<Activity>) => number

/** What attendance tells of a person, with the work that it tells of. */
interface Found {
  person: string
  paid: Attendance
  work: Entered | undefined
}

/** What everybody is paid for in the period, by his id. */
export async function paidWorks(period: Period, codes: AccountingCodes): Promise<Map<string, PaidWork[]>> {
  const people = (await AttendanceApi.getWorkedHours.call(period)).map(({ userId }) => userId)
  const find = await worksOf(period)
  const found: Found[] = []
  for (const person of people)
    for (const paid of await AttendanceApi.getRecords.call({ userId: person, ...period })) {
      found.push({ person, paid, work: find(paid, person) })
    }

  const rates = new Map<string, HourlyPrice[]>()
  for (const rate of HourlyPrices.find(ownedWhere(), { sort: LATEST_FIRST }).frozen())
    addUnder(rates, rate.user_id, rate)
  const pricing = new Map(people.map(person => [person, pricedBy(rates.get(person))]))
  const machines = new Map(
    Machines.find(owned([...new Set(found.flatMap(({ work }) => work?.record.machine_id ?? []))]))
      .frozen()
      .map(machine => [machine._id, codes.chosen(VALUATIONS, 'machine', machine.custom_attributes)?.internal_id]),
  )
  const shareOf = sharesOfPeople(found)
  const cropOn = await cropsOf(found, period)
  const works = new Map<string, PaidWork[]>(people.map(person => [person, []]))
  for await (const each of inTurns(found)) {
    const { person, paid, work } = each
    const record = work?.record
    const activity_type = paid.activity_type ?? ''
    const { isRated, pay_per_hour } = pricing.get(person)!({ ...paid })
    const codesOfWork = codes.works.get(activity_type) ?? []
    works.get(person)!.push({
      from: paid.from,
      to: paid.to,
      minutes: paid.duration,
      activity_id: record?._id,
      activity_type,
      isSecondary: record?.secondary_employment === true,
      rate: isRated ? pay_per_hour : undefined,
      works: work?.ids ?? [],
      price: shareOf(each, record => round((record.price ?? 0) * 100)) / 100,
      // of several nobody knows which one is meant
      prace: codesOfWork.length === 1 ? codesOfWork[0] : undefined,
      machine: record?.machine_id,
      typpr: machines.get(record?.machine_id ?? ''),
      land: cropsUnder(record, cropOn).map(({ crop, hectaresOf }) => ({
        crop,
        vnitr: codes.divisions.get(crop ?? '')?.[0],
        hectares: shareOf(each, part => round(hectaresOf(part) * SQUARE_METRES)) / SQUARE_METRES,
      })),
    })
  }
  return works
}

const SQUARE_METRES = 10_000
const VALUATIONS = 'ekosoftInternalValuationOfMachinesAndServices'

/**
 * Each of the works that became one keeps what was entered for it: thirty hectares of one person and three of another. Where
 * the whole has been corrected since, they share it by their time.
 */
function enteredIn(record: Readonly<Activity>): Entered[] {
  const shifts = shiftsOf(record)
  const minutes = shifts.map(({ from_date, to_date }) => minutesBetween(from_date, to_date))
  const parts = record.shifts
    ? shifts.flatMap(({ work_id }) => (work_id && Activities.find(owned(work_id)).frozen()[0]) || [])
    : []
  const weightsOf = (amountOf: AmountOf) => {
    const amounts = parts.map(amountOf)
    const isAsEntered = amounts.length === shifts.length && round(add(amounts) - amountOf(record), 2) === 0
    return isAsEntered ? amounts : minutes
  }
  return shifts.map((shift, i) => ({
    ids: shift.work_id ? [shift.work_id] : (record.shifts?.map(({ work_id }) => work_id) ?? [record._id]),
    record,
    shift,
    partOf: amountOf => sharesOf(amountOf(record), weightsOf(amountOf))[i]!,
  }))
}

/** Attendance names no records, so they are found by their times and people. */
async function worksOf({ from, to }: Period): Promise<(paid: Attendance, person: string) => Entered | undefined> {
  const counted = all(ownedWhere(), live, confirmed, notPlanned)
  /** Those that no attendance has told of yet. */
  const untold = new Map<string, Entered[]>()
  const keyOf = (person: string, begin: Date, end: Date) => `${person} ${begin.getTime()} ${end.getTime()}`
  const enter = (records: readonly Readonly<Activity>[]) => {
    for (const work of records.flatMap(enteredIn)) {
      const { driver_id, coworkers, from_date, to_date } = work.shift
      for (const person of new Set([driver_id, ...(coworkers ?? [])]))
        if (person) addUnder(untold, keyOf(person, from_date, to_date), work)
    }
  }
  enter(Activities.find(all(mergedBefore(from), counted)).frozen())
  for await (const begun of inPortions(counted, { from: dayOf(from), to: dayOf(to) })) enter(begun)
  return (paid, person) => {
    const his = untold.get(keyOf(person, paid.from, paid.to)) ?? []
    const ofSameKind = his.findIndex(({ shift }) => shift.activity_type === paid.activity_type)
    // one person may have two works of the very same hours
    const [found] = his.splice(Math.max(0, ofSameKind), 1)
    return found
  }
}

/** A work was sold once, and its land worked once: whoever did it together share both by their hours. */
function sharesOfPeople(found: readonly Found[]): (one: Found, of: AmountOf) => number {
  const together = new Map<Entered, Found[]>()
  for (const each of found) if (each.work) addUnder(together, each.work, each)
  return (one, of) => {
    if (!one.work) return 0
    const people = together.get(one.work)!
    const minutes = people.map(({ paid }) => paid.duration)
    const part = one.work.partOf(of)
    const shares = sharesOf(part, minutes.some(Boolean) ? minutes : people.map(() => 1))
    return shares[people.indexOf(one)]!
  }
}

/** Which crop a work on a field was for, as the record books of crops tell it. */
async function cropsOf(
  found: readonly Found[],
  { from, to }: Period,
): Promise<(record: Readonly<Activity> | undefined, fieldId: string) => string | undefined> {
  const records = new Map(found.flatMap(({ work }) => (work ? [[work.record._id, work.record] as const] : [])))
  const ids = [...records.values()].flatMap(({ land_areas }) => land_areas?.map(area => area.land_area_id) ?? [])
  const crops = new Map<string, string>()
  const time = untilToday({ from: dayOf(from), to: dayOf(to) })
  const fields = Fields.find(owned([...new Set(ids)])).frozen()
  if (!fields.length) return () => undefined
  const { lineage, standsOn } = await historyOf(fields, time, { _id: { $in: [...records.keys()] } })
  for (const { _id } of lineage.fields)
    for (const { growing, works } of standsOn(_id))
      for (const { activity, land } of works.filter(countsHere))
        crops.set(`${activity._id} ${land._id}`, growing.crop.crop_id)
  // the grass of a meadow that nobody has entered has no code
  return (record, fieldId) => crops.get(`${record?._id} ${fieldId}`) || undefined
}

/** The crops that a work was for, and what it tells of the land under each. */
function cropsUnder(
  record: Readonly<Activity> | undefined,
  cropOn: (record: Readonly<Activity> | undefined, fieldId: string) => string | undefined,
) {
  const cropOf = ({ land_area_id }: { land_area_id: string }) => cropOn(record, land_area_id)
  const crops = new Set((record?.land_areas ?? []).map(cropOf))
  const hectaresUnder =
    (crop: string | undefined) =>
    ({ land_areas = [] }: Readonly<Activity>) =>
      add(land_areas.filter(area => cropOf(area) === crop).map(area => area.covered_area))
  return [...crops].map(crop => ({ crop, hectaresOf: hectaresUnder(crop) }))
}
