/**
 * The largest size of what declares none. A message may be long, and the work that its content causes longer still: an
 * outline of 70,000 corners held the server for 22 s, one of 10,000 takes 0.2 s. A list that may be longer says so, and what it
 * causes is measured with as many entries. An object whose keys nobody checks is counted in characters: a message has room for
 * two, a record and what it was before.
 */
export const largest = { text: 20_000, list: 1000, any: 1000, geometry: 10_000, keys: 10_000, free: 700_000 }

/**
 * What the farm's clock says on days far beyond can't be told, so no question has an answer there. A year with a digit too
 * many, such as 20266, is refused by those who know better what was meant.
 */
export const isOnCalendar = (day: Date): boolean => +day >= FIRST_DAY && +day <= LAST_DAY
const [FIRST_DAY, LAST_DAY] = [Date.parse('0000-01-01'), Date.parse('+030000-01-01')]

/** For an object whose keys nobody checks: `free().check(smallerThan(20_000, 'machines.attributes.tooLarge'))`. */
export const smallerThan = (length: number, refusal: string) => (value: object) => isShort(value, length) || refusal

export const isShort = (value: unknown, length = largest.free): boolean =>
  length === Infinity || weightOf(JSON.stringify(value)) <= length

/** Memory that objects and lists take, also empty ones, in characters of the text that they are written as. */
export const WEIGHTS = { '{': 50, '[': 20 } as const
export const weightOf = (written: string): number =>
  Object.entries(WEIGHTS).reduce(
    (sum, [sign, weight]) => sum + (written.split(sign).length - 1) * weight,
    written.length,
  )
