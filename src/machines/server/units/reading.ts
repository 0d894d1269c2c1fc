import type { Place } from '../../../core/data/geometry/index.ts'
import type { LoggerRecord } from '../../data/loggerRecords.ts'
import type { Machine } from '../../data/machineRecords.ts'
import { LoggerRecordsArchive } from '../loggerRecordsArchive.ts'
import { common, timesHeld, type Period } from './carrier.ts'
import { asRecord, readTrack, type Stored, trackByParts } from './positions.ts'

/** Which unit was in the machine when, as far as the farm may see what it reported. */
export function unitsIn(machine: Machine, asked: Period): (Period & { unit: string })[] {
  const { tracker_id, tracker_history } = machine
  const carried = tracker_history?.length ? tracker_history : tracker_id ? [{ tracker_id, from: new Date(0) }] : []
  return carried
    .flatMap(row => {
      const inside = common(row, asked)
      return inside
        ? timesHeld(machine, row.tracker_id, row.from).flatMap(held => {
            const seen = common(held, inside)
            return seen ? [{ ...seen, unit: row.tracker_id }] : []
          })
        : []
    })
    .sort((one, other) => one.from.getTime() - other.from.getTime())
}

/**
 * What a unit reported of one moment, as far as tracks are made of it. A day has thousands of them, of which few leave the
 * server, so the rest stays as the database gave it.
 */
export interface Reported {
  unit: string
  time: number
  lat: number | null | undefined
  lng: number | null | undefined
  speed: number
  /** Both are its time: what came late was driven at its own time. */
  logger_date: number
  local_date: number
  stored: Stored
}
export type ReportWithPlace = Reported & Place

const hasPlace = (point: Reported): point is ReportWithPlace =>
  typeof point.lat === 'number' && typeof point.lng === 'number'

// each key written out: objects that are put together otherwise make the thinning three times slower
const reported = (unit: string, stored: Stored): Reported => ({
  unit,
  time: stored.time,
  lat: stored.lat,
  lng: stored.lng,
  speed: stored.speed ?? 0,
  logger_date: stored.time,
  local_date: stored.time,
  stored,
})

/** All that was reported of the machine from one moment to another, in the order of time. */
export function reportsOf(machine: Machine, from: Date, to: Date): Reported[] {
  return unitsIn(machine, { from, to }).flatMap(period =>
    readTrack(period.unit, period.from.getTime(), (period.to ?? to).getTime()).map(point =>
      reported(period.unit, point),
    ),
  )
}

/** The same by parts, with what an archive has kept of a time of which nothing is here any more. */
export async function* reportsByParts(machine: Machine, from: Date, to: Date): AsyncGenerator<Reported[]> {
  let isHere = false
  for (const { unit, ...period } of unitsIn(machine, { from, to }))
    for await (const points of trackByParts(unit, period.from.getTime(), (period.to ?? to).getTime())) {
      isHere ||= points.length > 0
      yield points.map(point => reported(unit, point))
    }
  if (isHere || !LoggerRecordsArchive.isSet()) return
  const kept = await Promise.all(
    unitsIn(machine, { from, to }).map(async period => {
      const { records = [] } = await LoggerRecordsArchive.getDataFromArchive(
        [period.unit],
        period.from,
        period.to ?? to,
      )
      return records.map(record => reported(period.unit, pointOf(record)))
    }),
  )
  yield kept.flat().sort((one, other) => one.time - other.time)
}

export async function allReportsOf(machine: Machine, from: Date, to: Date): Promise<Reported[]> {
  const parts: Reported[][] = []
  for await (const part of reportsByParts(machine, from, to)) parts.push(part)
  return parts.flat()
}

const pointOf = ({ logger_date, lat, lng, speed, alt, accel, fuel, mrpm, mtemp, gps }: LoggerRecord): Stored => ({
  time: logger_date.getTime(),
  lat,
  lng,
  speed,
  alt,
  accel,
  fuel,
  mrpm,
  mtemp,
  status: gps?.status,
  satellites: gps?.sat_count,
})

export const withPlace = (points: readonly Reported[]): ReportWithPlace[] => points.filter(hasPlace)

/** As tracks, replay and graphs read it. */
export const recordOf = ({ unit, stored }: Reported): LoggerRecord => asRecord(unit, stored)
