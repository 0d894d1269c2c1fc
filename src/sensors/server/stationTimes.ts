import { collection, record, text } from '../../platform/data.ts'
import { clocksAhead } from '../../platform/server.ts'
import { condenseAll, Raw } from './records.ts'

const HOUR = 3_600_000
/** Whoever tells of a time no farther from now speaks of the present. */
const SOON = HOUR / 4
export const isSoon = (time: number, now = Date.now()): boolean => Math.abs(time - now) <= SOON

/** Milliseconds by which clocks on the wall are ahead of UTC. */
export const SUMMER = 2 * HOUR
const WINTER = HOUR
const zoneAt = (time: number) => -new Date(time).getTimezoneOffset() * 60_000
/** When clocks on the wall show this: twice in the hour that is repeated as summer ends, never in the one that it leaves out. */
const momentsOf = (shown: number) =>
  [SUMMER, WINTER].map(zone => shown - zone).filter(time => time + zoneAt(time) === shown)

/** Stations whose clocks show what those on the wall do, and call it UTC. */
const LocalClocks = collection('Orvana.LocalClocks', record({ _id: text().optional() }))

/** What is known of a station since the server began. */
interface Heard {
  /** How far ahead its clock was last taken to be. */
  ahead: number
  /** Since when a clock that showed local time seems to be set otherwise. */
  otherSince?: number | undefined
  /** When the last thing that it has told was. */
  last?: number
  /** What a new one has told before anybody could know its clock. */
  beginning?: { from: number; to: number; ahead: number; isNow: boolean } | undefined
}
const heard = new Map<string, Heard>()

/** When that was of which a station tells. Its clock is right, shows local time, or is ahead by some other time. */
export async function timesOf(address: string, told: readonly number[]): Promise<number[]> {
  const now = Date.now()
  const station = heard.get(address) ?? { ahead: 0 }
  if (!heard.has(address) && !Raw.latest(address)) station.beginning = { from: Infinity, to: 0, ahead: 0, isNow: false }
  heard.set(address, station)
  const ahead = clocksAhead(address, told, now)
  // a time that is long past is told by the clock as it usually is
  const isLocal = showsLocalTime(address, station, told, ahead(0), now)
  station.ahead = ahead(0)
  if (isLocal) await readAgain(address, station)
  else noteBeginning(station, told, now)
  const known = isLocal ? localTimes(station, told, now) : []
  return told.map((time, i) => known[i] ?? time - ahead(time))
}

const newestOf = (told: readonly number[]) => told.reduce((last, time) => Math.max(last, time))

/** Whoever speaks of now shows what his clock is; what had to wait tells nothing of it. */
function showsLocalTime(address: string, station: Heard, told: readonly number[], ahead: number, now: number): boolean {
  const newest = newestOf(told)
  const isKnown = !!LocalClocks.findOne(address)
  if (momentsOf(newest).some(time => isSoon(time, now))) {
    delete station.otherSince
    // who was as far ahead in summer keeps winter time all year
    const isLocal = isKnown || station.ahead < zoneAt(now)
    if (isLocal && !isKnown) LocalClocks.insert({ _id: address })
    return isLocal
  }
  if (!isKnown) return false
  const isLeftOut = told.some(time => !momentsOf(time).length)
  if (!isLeftOut && !isSetOtherwise(station, newest, ahead, now)) return true
  LocalClocks.remove(address)
  return false
}

/** What had to wait looks so too, but only while it passes by. */
const PASSING = 2 * 60_000
function isSetOtherwise(station: Heard, told: number, ahead: number, now: number): boolean {
  if (ahead % HOUR || !isSoon(told - ahead, now)) return false
  station.otherSince ??= now
  return now - station.otherSince >= PASSING
}

/** Whoever tells of a night tells it in order, or from its end: of two moments the one nearer to what comes next was meant. */
function localTimes(station: Heard, told: readonly number[], now: number): (number | undefined)[] {
  const times = told.map(time => momentsOf(time).filter(moment => moment <= now + SOON))
  const isLive = times.at(-1)?.some(time => isSoon(time, now))
  const isFromEnd = !isLive && told[0]! > told.at(-1)!
  // what follows the last message was rather after it
  let near = isLive ? now : (station.last ?? now) + 1
  const found = (isFromEnd ? times : times.reverse()).map(([first, second]) => {
    const isSecond = second !== undefined && Math.abs(near - second) < Math.abs(near - first!)
    const time = isSecond ? second : first
    near = time ?? near
    return time
  })
  if (!isFromEnd) found.reverse()
  station.last = found.at(-1) ?? near
  return found
}

function noteBeginning(station: Heard, told: readonly number[], now: number): void {
  const { beginning: begun, ahead } = station
  if (!begun || (begun.to && begun.ahead !== ahead)) return
  const newest = newestOf(told)
  const isNow = isSoon(newest - ahead, now)
  const from = told.reduce((first, time) => Math.min(first, time), begun.from)
  // who speaks of now twice has a clock that is right
  station.beginning =
    begun.isNow && isNow ? undefined : { from, to: Math.max(begun.to, newest), ahead, isNow: begun.isNow || isNow }
}

/**
 * The newest that are moved: four weeks of a message every ten minutes. With the dropping of what they were they fit into one
 * transaction, so none is lost on the way; who has told of years will not miss an hour in them.
 */
const MOVED = 4000

/** Local time seems right as long as it tells only of what had to wait. */
async function readAgain(address: string, station: Heard): Promise<void> {
  const { beginning } = station
  delete station.beginning
  if (!beginning?.to) return
  const { ahead } = beginning
  const to = beginning.to - ahead
  const before = Raw.read(address, beginning.from - ahead, to, MOVED)
  const from = before[0]?.time
  if (from === undefined) return
  const stays = Raw.latest(address, from - 1)?.time ?? 0
  const times = localTimes(station, before.map(({ time }) => time + ahead), Date.now()) // prettier-ignore
  Raw.drop(address, from, to)
  for (const [i, { time, reading }] of before.entries()) {
    const moved = times[i] ?? time
    // beside what stays, not in its place
    void Raw.add(address, moved <= stays ? moved + 1 : moved, reading)
  }
  await condenseAll(address, from - SUMMER, to)
}
