/**
 * The largest size of what declares none. A message may be long, and the work that its content causes longer still: an
 * outline of 70,000 corners held the server for 22 s, one of 10,000 takes 0.2 s. A list that may be longer says so, and what it
 * causes is measured with as many entries. An object whose keys nobody checks is counted in characters: a message has room for
 * two, a record and what it was before.
 */
export const largest = { text: 20_000, list: 1000, any: 1000, geometry: 10_000, keys: 10_000, free: 500_000 }

/**
 * What the farm's clock says on days far beyond can't be told, so no question has an answer there. A year with a digit too
 * many, such as 20266, is refused by those who know better what was meant.
 */
export const isOnCalendar = (day: Date): boolean => +day >= FIRST_DAY && +day <= LAST_DAY
const [FIRST_DAY, LAST_DAY] = [Date.parse('0000-01-01'), Date.parse('+030000-01-01')]

/** For an object whose keys nobody checks: `free().check(smallerThan(20_000, 'machines.attributes.tooLarge'))`. */
export const smallerThan = (length: number, refusal: string) => (value: object) => isShort(value, length) || refusal

export function isShort(value: unknown, length = largest.free): boolean {
  if (length === Infinity) return true
  const written = JSON.stringify(value)
  // an object or a list takes as much memory as so many characters, also an empty one
  return written.length + 50 * countOf('{', written) + 20 * countOf('[', written) <= length
}
const countOf = (sign: string, text: string) => text.split(sign).length - 1
