// The farm's clock. A phone carried abroad, or set to another zone, must not move work and crops to other days.
export const ZONE = 'Europe/Prague'
const HOUR = 3_600_000

const clock = new Intl.DateTimeFormat('en-US', {
  timeZone: ZONE,
  hourCycle: 'h23',
  year: 'numeric',
  month: 'numeric',
  day: 'numeric',
  hour: 'numeric',
  minute: 'numeric',
  second: 'numeric',
})

/** Milliseconds that the farm is ahead of UTC. */
function measured(time: number): number {
  const part = Object.fromEntries(clock.formatToParts(time).map(({ type, value }) => [type, Number(value)]))
  const { year = 0, month = 0, day = 0, hour = 0, minute = 0, second = 0 } = part
  return Date.UTC(year, month - 1, day, hour, minute, second) - Math.floor(time / 1000) * 1000
}

interface Stretch {
  from: number
  until: number
  /** Milliseconds that the farm is ahead of UTC all the while. */
  ahead: number
}

/** The stretches of a month: its clock is changed once at most. */
function stretchesOf(year: number, month: number): Stretch[] {
  const [from, until] = [Date.UTC(year, month), Date.UTC(year, month + 1)]
  const [first, last] = [measured(from), measured(until - 1)]
  if (first === last) return [{ from, until, ahead: first }]
  let [before, change] = [from, until - 1]
  while (change - before > 1) {
    const middle = Math.floor((before + change) / 2)
    if (measured(middle) === first) before = middle
    else change = middle
  }
  return [
    { from, until: change, ahead: first },
    { from: change, until, ahead: last },
  ]
}

/** Asking the system is slow, and lists show thousands of dates, most of which lie near the one before. */
const months = new Map<number, Stretch[]>()
let latest: Stretch = { from: 0, until: 0, ahead: 0 }
function ahead(time: number): number {
  if (time >= latest.from && time < latest.until) return latest.ahead
  const date = new Date(time)
  const [year, month] = [date.getUTCFullYear(), date.getUTCMonth()]
  const count = year * 12 + month
  let stretches = months.get(count)
  if (!stretches) months.set(count, (stretches = stretchesOf(year, month)))
  latest = stretches.find(({ until }) => time < until)!
  return latest.ahead
}

/** What clock and calendar of the farm show at the instant, to be read with the `getUTC…` functions. */
export const farmTime = (instant: Date): Date => {
  const time = instant.getTime()
  return Number.isNaN(time) ? instant : new Date(time + ahead(time))
}

/**
 * The instant at which the farm's clock shows this; months count from 1, and days beyond a month's end carry over. The
 * hour that comes twice in autumn is meant the first time, the one left out in spring an hour later.
 */
export function instantAt(year: number, month: number, day = 1, hour = 0, minute = 0, second = 0, ms = 0): Date {
  const shown = Date.UTC(year, month - 1, day, hour, minute, second, ms)
  const before = shown - ahead(shown - 3 * HOUR)
  const after = shown - ahead(shown + 3 * HOUR)
  return new Date(after + ahead(after) === shown && before + ahead(before) !== shown ? after : before)
}

/** The year that an instant belongs to. */
export const yearOf = (instant = new Date()): number => farmTime(instant).getUTCFullYear()
