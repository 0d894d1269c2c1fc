import { HourlyPrices, LATEST_FIRST } from '../../accounts/data/hourlyPrices.ts'
import { Activities, type Activity } from '../../activities/data/activities.ts'
import { all, live } from '../../activities/data/filterQuery.ts'
import { confirmed, notPlanned } from '../../activities/data/finderQueries.ts'
import { dayOf } from '../../core/data/dates.ts'
import { Fields } from '../../fields/data/fields.ts'
import { Machines } from '../../machines/data/machineRecords.ts'
import { AttendanceApi } from '../../people/data/attendance.ts'
import { type Attendance, priceAttendance } from '../../people/data/attendancePay.ts'
import { owned, ownedWhere } from '../../platform/data.ts'
import { untilToday } from '../data/harvests.ts'
import type { PaidWork } from '../data/payrollLines.ts'
import { standsHere } from '../data/placing.ts'
import type { AccountingCodes } from './payrollCodes.ts'
import { historyOf } from './stands.ts'

export interface Period {
  from: Date
  to: Date
}

type Work = Readonly<Activity>

/** What everybody is paid for in the period, or one person, by his id. */
export async function paidWorks(
  period: Period,
  personId: string | undefined,
  codes: AccountingCodes,
): Promise<Map<string, PaidWork[]>> {
  const people = personId ? [personId] : (await AttendanceApi.getWorkedHours.call(period)).map(({ userId }) => userId)
  const find = worksOf(period)
  const found: { person: string; paid: Attendance; work: Work | undefined; record: Work | undefined }[] = []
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
  const cropOn = await cropsOf(found, period)
  const works = new Map<string, PaidWork[]>(people.map(person => [person, []]))
  for (const { person, paid, work, record } of found) {
    const activity_type = paid.activity_type ?? ''
    const own = rates.filter(rate => rate.user_id === person)
    const [{ pay_per_hour } = { pay_per_hour: 0 }] = priceAttendance([{ ...paid }], own)
    const codesOfWork = codes.works.get(activity_type) ?? []
    works.get(person)!.push({
      ...{ from: paid.from, to: paid.to, minutes: paid.duration, activity_id: record?._id, activity_type },
      ...{ isSecondary: record?.secondary_employment === true, rate: pay_per_hour || undefined },
      // it was sold once, whoever helped with it
      price: work?.driver_id === person ? (work.price ?? undefined) : undefined,
      // of several nobody knows which one is meant
      prace: codesOfWork.length === 1 ? codesOfWork[0] : undefined,
      ...{ machine: record?.machine_id, typpr: machines.get(record?.machine_id ?? '') },
      land: byCrop(work, id => cropOn(record, id)).map(part => ({
        ...part,
        vnitr: codes.divisions.get(part.crop ?? '')?.[0],
      })),
    })
  }
  return works
}

const VALUATIONS = 'ekosoftInternalValuationOfMachinesAndServices'

/** Attendance names no records, so they are found by their times and people. */
function worksOf({ from, to }: Period): (paid: Attendance, person: string) => Work | undefined {
  const counted = { $or: [all(live, confirmed, notPlanned), { merged_to: { $ne: null } }] }
  const byTimes = new Map<string, Work[]>()
  const timesOf = (begin: Date, end: Date) => `${begin.getTime()} ${end.getTime()}`
  for (const work of Activities.find(all(ownedWhere({ from_date: { $gte: from, $lte: to } }), counted)).frozen()) {
    const times = timesOf(work.from_date, work.to_date)
    byTimes.set(times, [...(byTimes.get(times) ?? []), work])
  }
  const told = new Set<string>()
  return (paid, person) => {
    const isHis = ({ driver_id, coworkers }: Work) => driver_id === person || !!coworkers?.includes(person)
    const likeness = (work: Work) =>
      Number(!told.has(`${person} ${work._id}`)) * 4 +
      Number(isHis(work)) * 2 +
      Number(work.activity_type === paid.activity_type)
    const [best] = [...(byTimes.get(timesOf(paid.from, paid.to)) ?? [])].sort((a, b) => likeness(b) - likeness(a))
    if (best) told.add(`${person} ${best._id}`)
    return best
  }
}

/** The live record that a work was merged into. */
function recordOf(work: Work): Work {
  const whole = work.archived && work.merged_to ? Activities.find(owned(work.merged_to)).frozen()[0] : undefined
  return whole ? recordOf(whole) : work
}

/** Which crop a work on a field was for, as the record books of crops tell it. */
async function cropsOf(
  found: readonly { record: Work | undefined }[],
  { from, to }: Period,
): Promise<(record: Work | undefined, fieldId: string) => string | undefined> {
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

function byCrop(work: Work | undefined, cropOn: (fieldId: string) => string | undefined) {
  const hectares = new Map<string | undefined, number>()
  for (const { land_area_id, covered_area = 0 } of work?.land_areas ?? []) {
    const crop = cropOn(land_area_id)
    hectares.set(crop, (hectares.get(crop) ?? 0) + covered_area)
  }
  return [...hectares].map(([crop, covered]) => ({ crop, hectares: covered }))
}
