import { HourlyPrices, LATEST_FIRST } from '../../accounts/data/hourlyPrices.ts'
import { Activities, type Activity } from '../../activities/data/activities.ts'
import { all, live } from '../../activities/data/filterQuery.ts'
import { confirmed, notPlanned } from '../../activities/data/finderQueries.ts'
import { minutesBetween } from '../../activities/data/workTime.ts'
import { dayOf } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { Fields } from '../../fields/data/fields.ts'
import { Machines } from '../../machines/data/machineRecords.ts'
import { AttendanceApi } from '../../people/data/attendance.ts'
import { type Attendance, priceAttendance } from '../../people/data/attendancePay.ts'
import { owned, ownedWhere } from '../../platform/data.ts'
import { sharesOf } from '../data/activitiesOnLand.ts'
import { untilToday } from '../data/harvests.ts'
import type { PaidWork } from '../data/payrollLines.ts'
import { standsHere } from '../data/activitiesUnderCrops.ts'
import type { AccountingCodes } from './payrollCodes.ts'
import { historyOf } from './landHistory.ts'

export interface Period {
  from: Date
  to: Date
}

/** What attendance tells of a person, with the work that it tells of and the record in which that counts. */
interface Found {
  person: string
  paid: Attendance
  work: Readonly<Activity> | undefined
  record: Readonly<Activity> | undefined
}

/** What everybody is paid for in the period, by his id. */
export async function paidWorks(period: Period, codes: AccountingCodes): Promise<Map<string, PaidWork[]>> {
  const people = (await AttendanceApi.getWorkedHours.call(period)).map(({ userId }) => userId)
  const find = worksOf(period)
  const found: Found[] = []
  for (const person of people)
    for (const paid of await AttendanceApi.getRecords.call({ userId: person, ...period })) {
      const work = find(paid, person)
      found.push({ person, paid, work, record: work && recordOf(work) })
    }

  const rates = HourlyPrices.find(ownedWhere(), { sort: LATEST_FIRST }).frozen()
  const machines = new Map(
    Machines.find(owned([...new Set(found.flatMap(({ record }) => record?.machine_id ?? []))]))
      .frozen()
      .map(machine => [machine._id, codes.chosen(VALUATIONS, 'machine', machine.custom_attributes)?.internal_id]),
  )
  const shareOf = sharesOfPeople(found)
  const cropOn = await cropsOf(found, period)
  const works = new Map<string, PaidWork[]>(people.map(person => [person, []]))
  for (const each of found) {
    const { person, paid, work, record } = each
    const activity_type = paid.activity_type ?? ''
    const own = rates.filter(rate => rate.user_id === person)
    const { isRated, pay_per_hour } = priceAttendance([{ ...paid }], own)[0]!
    const codesOfWork = codes.works.get(activity_type) ?? []
    works.get(person)!.push({
      from: paid.from,
      to: paid.to,
      minutes: paid.duration,
      activity_id: record?._id,
      activity_type,
      isSecondary: record?.secondary_employment === true,
      rate: isRated ? pay_per_hour : undefined,
      works: work ? enteredIn(work) : [],
      price: shareOf(each, record => round((record.price ?? 0) * 100)) / 100,
      // of several nobody knows which one is meant
      prace: codesOfWork.length === 1 ? codesOfWork[0] : undefined,
      machine: record?.machine_id,
      typpr: machines.get(record?.machine_id ?? ''),
      land: byCrop(record, id => cropOn(record, id)).map(({ crop, hectares }) => ({
        crop,
        vnitr: codes.divisions.get(crop ?? '')?.[0],
        hectares: shareOf(each, () => round(hectares * SQUARE_METRES)) / SQUARE_METRES,
      })),
    })
  }
  return works
}

const SQUARE_METRES = 10_000
const VALUATIONS = 'ekosoftInternalValuationOfMachinesAndServices'

/** Attendance names no records, so they are found by their times and people. */
function worksOf({ from, to }: Period): (paid: Attendance, person: string) => Readonly<Activity> | undefined {
  const counted = { $or: [all(live, confirmed, notPlanned), { merged_to: { $ne: null } }] }
  const byTimes = new Map<string, Readonly<Activity>[]>()
  const timesOf = (begin: Date, end: Date) => `${begin.getTime()} ${end.getTime()}`
  for (const work of Activities.find(all(ownedWhere({ from_date: { $gte: from, $lte: to } }), counted)).frozen()) {
    const times = timesOf(work.from_date, work.to_date)
    byTimes.set(times, [...(byTimes.get(times) ?? []), work])
  }
  const told = new Set<string>()
  return (paid, person) => {
    const isHis = ({ driver_id, coworkers }: Readonly<Activity>) =>
      driver_id === person || !!coworkers?.includes(person)
    const likeness = (work: Readonly<Activity>) =>
      Number(!told.has(`${person} ${work._id}`)) * 4 +
      Number(isHis(work)) * 2 +
      Number(work.activity_type === paid.activity_type) +
      // as long as its parts it is told by them
      Number(!work.merged_from?.length) / 2
    let [best, most] = [undefined as Readonly<Activity> | undefined, -1]
    // a whole farm may have worked from six to two
    for (const work of byTimes.get(timesOf(paid.from, paid.to)) ?? []) {
      const alike = likeness(work)
      if (alike > most) [best, most] = [work, alike]
    }
    if (best) told.add(`${person} ${best._id}`)
    return best
  }
}

/** The record that a work was merged into. */
const wholeOf = (work: Readonly<Activity>): Readonly<Activity> | undefined =>
  work.archived && work.merged_to ? Activities.find(owned(work.merged_to)).frozen()[0] : undefined

/** The live record that a work counts in. */
function recordOf(work: Readonly<Activity>): Readonly<Activity> {
  const whole = wholeOf(work)
  return whole ? recordOf(whole) : work
}

const partsOf = ({ merged_from = [] }: Pick<Activity, 'merged_from'>) => {
  const parts = Activities.find(owned([...merged_from])).frozen()
  return merged_from.flatMap(id => parts.find(part => part._id === id) ?? [])
}

/** What a merged record was made of, in the end; a work that was never merged is that itself. */
export function enteredIn({ _id, merged_from }: Pick<Activity, '_id' | 'merged_from'>): string[] {
  if (!merged_from?.length) return [_id]
  const parts = new Map(partsOf({ merged_from }).map(part => [part._id, part]))
  return merged_from.flatMap(id => enteredIn(parts.get(id) ?? { _id: id }))
}

/** The part that a work has, by its time, in what its record says now: somebody may have put the whole right. */
function partOf(work: Readonly<Activity>, of: (record: Readonly<Activity>) => number): number {
  const whole = wholeOf(work)
  if (!whole) return of(work)
  const parts = partsOf(whole)
  const minutes = parts.map(({ from_date, to_date }) => minutesBetween(from_date, to_date))
  return sharesOf(partOf(whole, of), minutes)[parts.findIndex(({ _id }) => _id === work._id)] ?? 0
}

/** A work was sold once, and its land worked once: whoever did it together share both by their hours. */
function sharesOfPeople(found: readonly Found[]): (one: Found, of: (record: Readonly<Activity>) => number) => number {
  const together = new Map<string, Found[]>()
  for (const each of found) if (each.work) together.set(each.work._id, [...(together.get(each.work._id) ?? []), each])
  return (one, of) => {
    if (!one.work) return 0
    const people = together.get(one.work._id)!
    const minutes = people.map(({ paid }) => paid.duration)
    const shares = sharesOf(partOf(one.work, of), minutes.some(Boolean) ? minutes : people.map(() => 1))
    return shares[people.indexOf(one)]!
  }
}

/** Which crop a work on a field was for, as the record books of crops tell it. */
async function cropsOf(
  found: readonly { record: Readonly<Activity> | undefined }[],
  { from, to }: Period,
): Promise<(record: Readonly<Activity> | undefined, fieldId: string) => string | undefined> {
  const records = new Map(found.flatMap(({ record }) => (record ? [[record._id, record] as const] : [])))
  const ids = [...records.values()].flatMap(({ land_areas }) => land_areas?.map(area => area.land_area_id) ?? [])
  const crops = new Map<string, string>()
  const time = untilToday({ from: dayOf(from), to: dayOf(to) })
  const fields = Fields.find(owned([...new Set(ids)])).frozen()
  if (!fields.length) return () => undefined
  const { lineage, standsOn } = await historyOf(fields, time, { _id: { $in: [...records.keys()] } })
  for (const { _id } of lineage.fields)
    for (const { growing, works } of standsOn(_id))
      for (const { activity, land } of works.filter(standsHere))
        crops.set(`${activity._id} ${land._id}`, growing.crop.crop_id)
  return (record, fieldId) => crops.get(`${record?._id} ${fieldId}`)
}

function byCrop(work: Readonly<Activity> | undefined, cropOn: (fieldId: string) => string | undefined) {
  const hectares = new Map<string | undefined, number>()
  for (const { land_area_id, covered_area = 0 } of work?.land_areas ?? []) {
    const crop = cropOn(land_area_id)
    hectares.set(crop, (hectares.get(crop) ?? 0) + covered_area)
  }
  return [...hectares].map(([crop, covered]) => ({ crop, hectares: covered }))
}
