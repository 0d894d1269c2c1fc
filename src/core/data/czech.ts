const { compare } = new Intl.Collator('cs', { numeric: true })

/**
 * The order of lists that people read: "Čáp" after "Cukr", "Chmel" after "Hrách", "Lán 10" after "Lán 9". What has no
 * name comes last. Databases and mirrors keep to `sort`, which must agree everywhere and goes by character codes.
 */
export function inCzech(one: string | null | undefined, other: string | null | undefined): number {
  if (!one || !other) return one ? -1 : other ? 1 : 0
  return compare(one, other)
}

/** A sorted copy. */
export const sortedInCzech = <T>(list: readonly T[], nameOf: (entry: T) => string | null | undefined): T[] =>
  [...list].sort((one, other) => inCzech(nameOf(one), nameOf(other)))
