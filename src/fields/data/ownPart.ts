// The part of a divided field on which something stands that was told for some of its hectares.

import type { Division, Plot } from './hangsOnField.ts'
import { mayBeOtherLand } from './sizeChange.ts'

/** A line that is drawn by hand leaves a part up to so much more or less than whoever has sown it has guessed. */
const DRAWN = 0.15
/** Shares that two measurings of the same land differ by. */
const MEASURED = 0.01
const misfitOf = (size: number, hectares: number): number => Math.abs(size - hectares) / Math.max(size, hectares)
export const isDrawnFor = (size: number, hectares: number): boolean => misfitOf(size, hectares) < DRAWN

/**
 * Of some choices of parts those whose hectares are nearest: several where nobody knows which of them is meant, none where the line is
 * elsewhere.
 */
function nearest(hectares: number, choices: readonly Plot[][]): Plot[][] {
  const misfits = choices.map(parts => {
    const size = parts.reduce((sum, part) => sum + (part.size ?? 0), 0)
    return misfitOf(size, hectares)
  })
  const least = Math.min(...misfits)
  return least < DRAWN ? choices.filter((_, i) => misfits[i]! <= 2 * least + MEASURED) : []
}

const isOnSome = (hectares: number | undefined, { field, parts }: Division): hectares is number =>
  !!hectares && parts.length > 1 && mayBeOtherLand(hectares, field.size ?? 0)

/**
 * The part that a record of some of a field goes on with, if its hectares are clearly nearest to that one's: many a field is divided
 * where two crops meet.
 */
export function ownPart(hectares: number | undefined, division: Division): Plot | undefined {
  if (!isOnSome(hectares, division)) return undefined
  const [own, ...others] = nearest(
    hectares,
    division.parts.map(part => [part]),
  )
  return others.length ? undefined : own?.[0]
}

/** Of more parts many together have any hectares, so that these tell nothing. */
const MOST_TOGETHER = 8

/**
 * The parts that a crop goes on with which was entered for all of a field, and had so many hectares of it: the line was drawn where the
 * crop ends, if one part has these, or some have them together. Where it may be on one or another, all have it until somebody says more.
 */
export function partsSown(hectares: number | undefined, division: Division): readonly Plot[] {
  if (!isOnSome(hectares, division)) return []
  const { parts } = division
  const added = (sets: Plot[][], part: Plot) => [...sets, ...sets.map(set => [...set, part])]
  const together = parts.length > MOST_TOGETHER ? parts.map(part => [part]) : parts.reduce(added, [[]])
  const some = together.filter(({ length }) => length && length < parts.length)
  const fitting = nearest(hectares, some)
  const fewest = Math.min(...fitting.map(({ length }) => length))
  const [own, ...others] = fitting.filter(({ length }) => length === fewest)
  return others.length ? parts : (own ?? [])
}
