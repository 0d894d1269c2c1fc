// How crops share a field, and which of them a work on so many hectares was for.

/** How much of a field a crop is on, where that is known: 1 is all of it. */
interface OnField {
  share?: number
}

/**
 * Whether crops on so much of a field in all fit on it side by side. They may have somewhat more hectares than the field,
 * which was measured anew, or is less than the fields that it was joined from.
 */
export const fitBeside = (share: number): boolean => share < 1.15

export const areBeside = (one: OnField, other: OnField): boolean => fitBeside((one.share ?? 1) + (other.share ?? 1))

/** What crops leave of a field is a matter of measuring, up to this share of it. */
export const TRACE = 0.05

/** How much of a field these parts have, and how much none of them has. */
export const sumOfShares = (parts: readonly [unknown, number][]): number =>
  parts.reduce((sum, [, share]) => sum + share, 0)

/** What a sum differs by if its parts are added in another order. */
const ROUNDING = 1e-9
export const restOf = (parts: readonly [unknown, number][]): number =>
  sumOfShares(parts) > 1 - TRACE - ROUNDING ? 0 : 1 - sumOfShares(parts)

/** Whoever leaves out headlands and wet corners still works so much of a crop. */
export const LEAST_WORKED = 0.8

/** Hectares that differ by less are the same ones. */
const EXACTLY = 0.02

/**
 * Of the parts of a field the one whose hectares are nearest to those that were worked: it has the whole work. These are mostly
 * somewhat less than the crop has. More than it has is another's, if that has room for them, and counts double if none has: the field
 * was measured anew since. Where several are as near, the first shares it evenly with those others that were sown by then, as nobody
 * knows which of them it was. None has it if it was on just the land beside them. These are shares of the work.
 *
 * In any other case all have it, with their shares of the field: some of any crop was worked, or all of the field.
 */
export function ofHectares<T>(
  parts: [T, number][],
  worked: number | undefined,
  isSown: (crop: T) => boolean = () => true,
): [T, number][] {
  if (worked === undefined) return parts
  const misfit = (share: number) => (worked > share ? 2 * (worked / share - 1) : 1 - worked / share)
  const mayBeAll = ([, share]: [T, number]) => misfit(share) < 1 - LEAST_WORKED + EXACTLY / 2
  const withRoom = parts.filter(part => mayBeAll(part) && worked < part[1] * (1 + TRACE))
  const possible = withRoom.length ? withRoom : parts.filter(mayBeAll)
  const nearest = Math.min(...possible.map(([, share]) => misfit(share)))
  if (misfit(restOf(parts)) < Math.min(nearest, EXACTLY)) return []
  if (!possible.length || misfit(1) < nearest) return parts
  const [[crop] = [], ...others] = possible.filter(([, share]) => misfit(share) < nearest + EXACTLY / 2)
  const alike = others.flatMap(([other]) => (isSown(other) ? other : []))
  return [crop!, ...alike].map(each => [each, 1 / (1 + alike.length)])
}

/**
 * Those crops that alone may have had a work, by one name: of 6 ha of rape, 2 ha of wheat and 2 ha of barley work on 2 ha was for
 * the wheat or the barley. Nothing where it may have been for any crop there.
 */
export const someOf = (meant: readonly { _id: string }[], there: readonly unknown[]): string | undefined =>
  meant.length && meant.length < there.length
    ? meant
        .map(({ _id }) => _id)
        .sort()
        .join(' ')
    : undefined

/** Whether these are on all the land of a crop, as far as measuring goes. */
export const haveLandOf = ({ share = 1 }: OnField, others: readonly OnField[]): boolean =>
  fitBeside(share / others.reduce((sum, other) => sum + (other.share ?? 1), 0))
