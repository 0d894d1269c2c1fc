import type { Field } from './fieldRecords.ts'

/** A field whose hectares somebody changes, with what it had. */
export interface SizeChange extends Pick<Field, '_id' | 'name'> {
  before: number
  after: number
}

/** What the new hectares mean: they were wrong before, or there is less or more land since a day. */
export type SizeMeaning = 'correction' | { since: Date }

/** Hectares, and the share of a field, that two measurings of the same land may differ by. */
const [LEAST, LEAST_SHARE] = [0.05, 0.01]

/** Whether land may have come or gone: then somebody has to say from when, as past years keep what they had. */
export const mayBeOtherLand = (before: number, after: number): boolean =>
  before > 0 && Math.abs(after - before) >= Math.max(LEAST, before * LEAST_SHARE)

/**
 * Hectares of a soil block that neither its own fields cover nor those of other blocks, which have `taken` some of its land;
 * fewer than none where they count twice.
 */
export function hectaresLeft(block: number, covered: number, taken: readonly { hectares: number }[]): number {
  const left = taken.reduce((rest, { hectares }) => rest - hectares, block - covered)
  return taken.length && !mayBeOtherLand(block, block - left) ? 0 : left
}

type Sized = Partial<Pick<Field, '_id' | 'size'>>

/** Hectares that the fields `stored` on a block had and none in its new list has: what a neighbour or a new one got isn't gone. */
export function hectaresGone(stored: readonly Sized[], listed: readonly Sized[]): number {
  const had = new Map(stored.map(({ _id, size }) => [_id, size]))
  const unchanged = new Set(listed.flatMap(({ _id, size }) => (_id && had.get(_id) === size ? _id : [])))
  const hectaresOf = (fields: readonly Sized[]) =>
    fields.reduce((sum, { _id = '', size = 0 }) => (unchanged.has(_id) ? sum : sum + size), 0)
  const [before, after] = [hectaresOf(stored), hectaresOf(listed)]
  return after < before && mayBeOtherLand(before, after) ? before - after : 0
}

/** Of its size a field keeps at least this when the registry measures the same land anew. */
export const MEASURED = 0.95
export const isMeasuredAlike = (one: number, other: number): boolean =>
  Math.min(one, other) >= MEASURED * Math.max(one, other)

/** Whether a field has the hectares that somebody has typed: no outline tells them, and no soil block. */
export const isTyped = ({ polygon, land_area }: Pick<Field, 'polygon' | 'land_area'>): boolean =>
  !polygon && !land_area?.IDDPB
