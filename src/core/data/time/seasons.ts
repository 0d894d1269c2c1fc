import { yearOf } from '../clock.ts'

/** The seasons that lists and filters offer in a given year. */
export function seasonsAround(year: number) {
  const minYear = year - 7
  const maxYear = year + 10
  const allowedYears = Array.from({ length: maxYear - minYear + 1 }, (_, i) => minYear + i)
  const allowedYearsReverted = [...allowedYears].reverse()
  return {
    minYear,
    maxYear,
    allowedYears,
    allowedYearsReverted,
    allowedYearsOptions: allowedYearsReverted.map(value => ({ label: value, value })),
  }
}

export const Seasons = seasonsAround(yearOf())
