import { createHash } from 'node:crypto'
import type { Place } from '../../../core/data/geometry/index.ts'
import type { LoggerRecord } from '../../data/loggerRecords.ts'
import { series, whenFree } from '../../../platform/server.ts'
import { drivenTo, LONGEST } from './speeds.ts'

/** Everything that GPS units have reported, by their ids. A place is told to a centimetre. */
export const Positions = series('positions', {
  lat: 1e7,
  lng: 1e7,
  speed: 10,
  alt: 1,
  accel: 100,
  status: 1,
  satellites: 1,
  fuel: 10,
  mrpm: 1,
  mtemp: 1,
})
export type Stored = ReturnType<typeof Positions.read>[number]

const hasPlace = (point: Stored): point is Stored & Place =>
  typeof point.lat === 'number' && typeof point.lng === 'number'

/** Milliseconds between the places that the next one is compared with. */
const APART = 500

/** Positions of a unit that are followed in one go: a unit may have told of a thousand each second. */
export const AT_ONCE = 1000

/**
 * What a unit reported from one moment to another: the newest if there is more than so much. A speed that it doesn't tell is
 * that of its way from the place before, which may have come later. Who reads on hands over the same list of places `before`.
 */
export function readTrack(
  unit: string,
  from: number,
  to: number,
  most?: number,
  before: (Stored & Place)[] = [],
): Stored[] {
  const points = Positions.read(unit, from, to, most)
  const begun = points[0]?.time ?? from
  const earlier = before.length ? [] : Positions.read(unit, begun - LONGEST, begun - 1, AT_ONCE)
  for (const point of [...earlier, ...points].filter(hasPlace)) {
    while (before.length && before[0]!.time < point.time - LONGEST) before.shift()
    point.speed ??= drivenTo(point, before)
    // the last one counts, and of those before it a few: a unit may tell of a thousand each second
    if (before.length > 1 && before.at(-1)!.time - before.at(-2)!.time < APART) before.pop()
    before.push(point)
  }
  return points
}

/** The same of however long a time, by parts between which others are served. */
export async function* trackByParts(unit: string, from: number, to: number): AsyncGenerator<Stored[]> {
  const before: (Stored & Place)[] = []
  let next: number
  for (let begun = from; begun <= to; begun = next) {
    await whenFree()
    next = Math.min(Positions.begins(unit, begun, AT_ONCE) ?? Infinity, to + 1)
    yield readTrack(unit, begun, next - 1, undefined, before)
  }
}

const marks = new Map<string, string>()
function markOf(unit: string): string {
  let mark = marks.get(unit)
  if (!mark) marks.set(unit, (mark = createHash('sha256').update(unit).digest('hex').slice(0, 13)))
  return mark
}

const hex = (number: number, digits: number) => number.toString(16).padStart(digits, '0')

/** The same moment of the same unit always has the same id. */
export const recordId = (unit: string, time: number): string =>
  hex(Math.floor(time / 1000), 8) + hex(time % 1000, 3) + markOf(unit)

export const isRecordOf = (unit: string, id: string): boolean => id.endsWith(markOf(unit))

/** To the millisecond; of other ids only the second is known. */
export const recordTime = (id: string): number => parseInt(id.slice(0, 8), 16) * 1000 + parseInt(id.slice(8, 11), 16)

export function asRecord(unit: string, point: Stored): LoggerRecord {
  const date = new Date(point.time)
  return {
    _id: recordId(unit, point.time),
    logger_id: unit,
    logger_date: date,
    // what a unit could send only later was driven at its own time
    local_date: date,
    local_time: date,
    lat: point.lat ?? undefined,
    lng: point.lng ?? undefined,
    speed: point.speed ?? undefined,
    alt: point.alt ?? undefined,
    accel: point.accel ?? undefined,
    fuel: point.fuel ?? undefined,
    mrpm: point.mrpm ?? undefined,
    mtemp: point.mtemp ?? undefined,
    gps: { status: point.status ?? 0, sat_count: point.satellites ?? undefined },
  }
}
