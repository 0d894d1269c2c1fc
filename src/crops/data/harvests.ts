import type { Day } from '../../core/data/dates.ts'

/** The days whose work belongs to one harvest, both included. */
export interface Harvest {
  from: Day
  to: Day
}

export const ALWAYS: Harvest = { from: '1970-01-01', to: '2999-12-31' }

interface Grown {
  sown: Day
  /** Its harvest, or the last day of its entry; none while nobody has said that it has ended. */
  end?: Day | undefined
  /** Last day of what stood there before, also if that goes on; none where nothing is known. */
  formerEnd?: Day | undefined
  /** Meadows are not sown for the next year. */
  isGrassland?: boolean
}

export const yearIn = (day: Day) => Number(day.slice(0, 4))
export const aYearBefore = (day: Day): Day => `${yearIn(day) - 1}${day.slice(4)}`
export const latest = (days: readonly Day[]): Day | undefined =>
  days.reduce<Day | undefined>((last, day) => (last && last > day ? last : day), undefined)
export const daysAfter = (day: Day, days: number): Day =>
  new Date(Date.parse(day) + days * 86_400_000).toISOString().slice(0, 10)

/** What is spread between two crops feeds the next one, so that counts from the day on which the land became free. */
function freeSince(sown: Day, formerEnd: Day | undefined): Day {
  if (formerEnd && formerEnd >= sown) return sown
  if (formerEnd && formerEnd >= aYearBefore(sown)) return daysAfter(formerEnd, 1)
  return bareSince(sown)
}

/** Where no crop is known before, nobody may have entered it: by July that has had what it was to get. */
export const bareSince = (sown: Day): Day => `${sown.slice(5) > '07-01' ? yearIn(sown) : yearIn(sown) - 1}-07-01`

/**
 * The harvests of a crop up to the year of `until`. Limits of nitrogen hold for a harvest: a crop sown in autumn takes
 * along what it got before New Year, and one that stays for years begins anew with each.
 */
export function harvestsOf({ sown, end, formerEnd, isGrassland = false }: Grown, until: Day): Harvest[] {
  const endsAtOnce = end !== undefined && yearIn(end) === yearIn(sown)
  const first = yearIn(sown) + (sown.slice(5) >= '07-01' && !endsAtOnce && !isGrassland ? 1 : 0)
  const last = Math.max(first, yearIn(end && end < until ? end : until))
  return Array.from({ length: last - first + 1 }, (_, i) => {
    const newYearsEve = `${first + i}-12-31`
    return {
      from: i ? `${first + i}-01-01` : freeSince(sown, formerEnd),
      to: end && end < newYearsEve ? end : newYearsEve,
    }
  })
}

export const falls = (day: Day, { from, to }: Harvest): boolean => from <= day && day <= to
