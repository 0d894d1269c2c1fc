/**
 * The largest size of what declares none. A message may be long, and the work that its content causes longer still: an
 * outline of 70,000 corners held the server for 22 s, one of 10,000 takes 0.2 s.
 */
export const largest = { text: 20_000, list: 10_000, any: 10_000, geometry: 10_000, keys: 10_000 }

/** For an object whose keys nobody checks: `free().check(smallerThan(20_000, 'machines.attributes.tooLarge'))`. */
export const smallerThan = (length: number, refusal: string) => (value: object) =>
  JSON.stringify(value).length <= length || refusal
