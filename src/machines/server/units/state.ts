import { type CurrentTracker, CurrentTrackers } from '../../data/currentTrackers.ts'
import { schedule, transact, turn } from '../../../platform/server.ts'
import { importFromTrackersIds } from '../trackerDevices.ts'
import { dropSilent, hearChips, PATIENCE } from './chips.ts'
import { claim } from './handover.ts'
import { asRecord, readTrack } from './positions.ts'
import type { Report } from './receive.ts'
import { speedUnitOf } from './speeds.ts'

/**
 * What people see of a unit is written once a second, however often it reports; of very many units less often, so that
 * it takes a fiftieth of the server's time at most.
 */
const PAUSE = 1000
const SHARE = 50
/** Units in one transaction, so that a thousand of them hold up nobody. */
const SLICE = 50

interface News {
  /** The newest report since the unit's state was written, and the newest that has a place. */
  last: Report
  placed?: Report
  /** When chips came or went, and when just before: a unit that was out of reach tells of a whole day at once. */
  turns: Turn[]
}
interface Turn {
  report: Report
  /** The same chips were there ever since the turn before. */
  goesOn: boolean
}
const news = new Map<string, News>()
let timer: NodeJS.Timeout | undefined
let pause = PAUSE

export function tellState(report: Report): void {
  const known = news.get(report.unit)
  const last = known && known.last.time > report.time ? known.last : report
  const isPlaced = report.lat !== undefined && !(known?.placed && known.placed.time > report.time)
  const placed = isPlaced ? report : known?.placed
  news.set(report.unit, { last, ...(placed && { placed }), turns: known?.turns ?? [] })
  tellTurn(report, known?.turns)
  timer ??= setTimeout(() => void writeStates(), pause).unref()
}

/** The last report in which each unit heard chips. */
const heard = new Map<string, Report>()

function tellTurn(report: Report, turns = news.get(report.unit)!.turns): void {
  const { unit, chips, time } = report
  const before = heard.get(unit)
  if (!chips || (before && before.time > time)) return
  heard.set(unit, report)
  if (before && time.getTime() - before.time.getTime() < PATIENCE && sameChips(chips, before.chips ?? [])) return
  if (before && turns.at(-1)?.report !== before) turns.push({ report: before, goesOn: true })
  turns.push({ report, goesOn: false })
}

const sameChips = (chips: NonNullable<Report['chips']>, others: NonNullable<Report['chips']>) =>
  chips.length === others.length && chips.every(({ mac }, i) => mac === others[i]?.mac)

/** Writes what is new of all units. */
export async function writeStates(): Promise<void> {
  clearTimeout(timer)
  const waiting = [...news]
  news.clear()
  let spent = 0
  for (let i = 0; i < waiting.length; i += SLICE) {
    if (i) await turn()
    const begun = performance.now()
    try {
      transact(() => waiting.slice(i, i + SLICE).forEach(([unit, told]) => write(unit, told)))
    } catch (error) {
      console.error('The state of GPS units could not be written:', error)
    }
    spent += performance.now() - begun
  }
  pause = Math.max(PAUSE, SHARE * spent)
  timer = news.size ? setTimeout(() => void writeStates(), pause).unref() : undefined
}

function write(unit: string, { last, placed, turns }: News): void {
  const tracker = CurrentTrackers.findOne({ tracker_id: unit }) ?? firstHeard(unit)
  const isNews = (report: Report, known: CurrentTracker['last_record']) =>
    !known?.local_date || new Date(known.local_date) < report.time
  const { engine } = last
  // of one moment it may tell its place and its battery apart
  const whole = placed?.time.getTime() === last.time.getTime() ? placed : last
  const speed_unit = speedUnitOf(unit)
  const isLatest = isNews(last, tracker.last_record)
  let { aggs } = tracker
  const isTurn = !last.chips || turns.at(-1)?.report === last
  for (const { report, goesOn } of isTurn ? turns : [...turns, { report: last, goesOn: true }]) {
    if (!isNews(report, tracker.last_record)) continue
    const known = goesOn ? stillThere(aggs, report) : aggs
    aggs = hearChips({ ...tracker, aggs: known }, report.chips ?? [], report.time)
  }
  CurrentTrackers.update(tracker._id, {
    $set: {
      ...(isLatest && { last_record: recordOf(whole) }),
      ...(placed && isNews(placed, tracker.last_position_record) && { last_position_record: recordOf(placed) }),
      ...(isLatest && engine && { moto: { t: engine.temperature, s: engine.rpm, f: engine.fuel } }),
      ...(aggs !== tracker.aggs && { aggs }),
      ...(speed_unit && { speed_unit }),
    },
  })
}

const stillThere = (aggs: CurrentTracker['aggs'], { chips = [], time }: Report): CurrentTracker['aggs'] => {
  const near = new Set(chips.map(({ mac }) => mac.toUpperCase()))
  return Object.fromEntries(
    Object.entries(aggs ?? {}).map(([mac, chip]) => [mac, near.has(mac) ? { ...chip, last_sig: time } : chip]),
  )
}

function firstHeard(unit: string): CurrentTracker {
  importFromTrackersIds([unit])
  return claim(unit)
}

function recordOf({ unit, time: date, lat, lng, speed: told, alt, accel, satellites }: Report) {
  const hasFix = lat !== undefined && lng !== undefined
  const time = date.getTime()
  const speed = told ?? readTrack(unit, time, time)[0]?.speed
  return {
    ...asRecord(unit, { time, speed, alt, accel, satellites, status: hasFix ? 1 : 0 }),
    ...(hasFix && { lat, lng, point: { type: 'Point' as const, coordinates: [lng, lat] } }),
  }
}

schedule('* * * * *', dropSilent)
