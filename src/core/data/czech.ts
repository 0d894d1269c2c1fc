import { latinise } from '../../platform/data.ts'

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

/**
 * How far a name is from what somebody types: 0 where a word of it begins so, 1 where it only holds that, 2 where the hit
 * is in something else. Whoever types "LAV" means LAV 27, and nothing from Jihlava. Words may stand in another order.
 */
export function distanceOfHit(name: string | null | undefined, typed: string): number {
  const [plain, wanted] = [latinise(name ?? ''), latinise(typed.trim())]
  const distance = distanceOfPart(plain, wanted)
  return distance < 2 ? distance : Math.max(...wanted.split(/\s+/).map(word => distanceOfPart(plain, word)))
}

function distanceOfPart(plain: string, wanted: string): number {
  let place = plain.indexOf(wanted)
  if (place < 0) return 2
  for (; place >= 0; place = plain.indexOf(wanted, place + 1)) if (!/[a-z0-9]/.test(plain[place - 1] ?? '')) return 0
  return 1
}

/** The closest hits first, and otherwise in the order given. */
export const closestFirst = <T>(list: readonly T[], typed: string, nameOf: (entry: T) => string): T[] =>
  list
    .map(entry => ({ entry, distance: distanceOfHit(nameOf(entry), typed) }))
    .sort((one, other) => one.distance - other.distance)
    .map(({ entry }) => entry)
