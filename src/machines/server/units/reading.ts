import { findUser } from '../../../platform/data.ts'
import type { LoggerRecord } from '../../data/loggerRecords.ts'
import type { Machine } from '../../data/machineRecords.ts'
import { TrackersAssignments } from '../../data/trackersAssignments.ts'
import { asRecord, Positions } from './positions.ts'

interface Period {
  from: Date
  /** Missing while it lasts. */
  to?: Date | undefined
}

/** What two periods have in common. */
function common(one: Period, other: Period): Period | undefined {
  const from = one.from > other.from ? one.from : other.from
  const to = !one.to || (other.to && other.to < one.to) ? other.to : one.to
  return to && to < from ? undefined : { from, to }
}

/** The times in which the machine's farm held the unit; one that was never given out is bound to nobody. */
function heldBy({ user_id, company_id }: Machine, unit: string): Period[] {
  const all = TrackersAssignments.find({ tracker_id: unit }).fetch()
  if (!all.length) return [{ from: new Date(0) }]
  const isOurs = (owner: string) => owner === user_id || (!!company_id && findUser(owner)?.companyId === company_id)
  return all.filter(({ owner_id }) => isOurs(owner_id))
}

/** Which unit was in the machine when, as far as the farm may see what it reported. */
export function unitsIn(machine: Machine, asked: Period): (Period & { unit: string })[] {
  const { tracker_id, tracker_history } = machine
  const carried = tracker_history?.length ? tracker_history : tracker_id ? [{ tracker_id, from: new Date(0) }] : []
  return carried
    .flatMap(row => {
      const inside = common(row, asked)
      return inside
        ? heldBy(machine, row.tracker_id).flatMap(held => {
            const seen = common(held, inside)
            return seen ? [{ ...seen, unit: row.tracker_id }] : []
          })
        : []
    })
    .sort((one, other) => one.from.getTime() - other.from.getTime())
}

/** All that was recorded of the machine from one moment to another, in the order of time. */
export function recordsOf(machine: Machine, from: Date, to: Date): LoggerRecord[] {
  return unitsIn(machine, { from, to }).flatMap(period =>
    Positions.read(period.unit, period.from.getTime(), (period.to ?? to).getTime()).map(point =>
      asRecord(period.unit, point),
    ),
  )
}

/** The same, where the machine had a place. */
export const placesOf = (machine: Machine, from: Date, to: Date) => recordsOf(machine, from, to).filter(hasPlace)

export type PlacedRecord = LoggerRecord & { lat: number; lng: number }
const hasPlace = (record: LoggerRecord): record is PlacedRecord =>
  typeof record.lat === 'number' && typeof record.lng === 'number'
