import type { Land } from '../../core/data/geometry/shapes.ts'
import { round } from '../../core/data/numbers.ts'
import { same } from '../../platform/data.ts'
import type { Field } from './fieldRecords.ts'
import { measuredHectares, storedHectares } from './outlineCheck.ts'
import { mayBeOtherLand } from './sizeChange.ts'

type Listed = Readonly<Pick<Field, '_id' | 'polygon' | 'size'>>

/** A field with the outline that is its own once a border is drawn, and its hectares. */
export interface DrawnApart<F> {
  field: F
  polygon: Land
  size: number
}

/** Twelve fields on two sides of a line. */
const MOST_CHOICES = 4096

/**
 * Fields that were made in the list of their block all have the outline of that. A line across it is the border between them:
 * which of them is on which side, their hectares tell. None are named where a side would be left to nobody.
 */
export function drawnApart<F extends Listed>(
  { polygon: block, size = 0 }: F,
  fields: Iterable<F>,
  parts: readonly Land[],
): DrawnApart<F>[] {
  if (!block || !size || !mayBeOtherLand(storedHectares(block), size)) return []
  const listed = [...fields].filter(({ polygon, size }) => size && same(polygon, block))
  const choices = parts.length ** listed.length
  if (choices > MOST_CHOICES) return []
  const measured = parts.map(storedHectares)
  let [best, least]: [F[][], number] = [[], Infinity]
  for (let choice = 0; choice < choices; choice++) {
    const sideOf = (i: number) => Math.floor(choice / parts.length ** i) % parts.length
    const sides = parts.map((_, side) => listed.filter((_, i) => sideOf(i) === side))
    const off = sides.reduce((sum, side, i) => sum + Math.abs(measured[i]! - hectaresOf(side)), 0)
    if (off < least && sides.every(({ length }) => length)) [best, least] = [sides, off]
  }
  // a border gives hectares from one side to the other, and adds none
  const used = hectaresOf(listed) / measured.reduce((sum, side) => sum + side, 0)
  const areBorneOut = best.every((side, i) => measuredHectares(parts[i]!, hectaresOf(side)) === hectaresOf(side))
  return best.flatMap((side, i) => {
    const share = areBorneOut ? 1 : (measured[i]! * used) / hectaresOf(side)
    return side.map(field => ({ field, polygon: parts[i]!, size: round(field.size! * share, 4) }))
  })
}

const hectaresOf = (fields: readonly Listed[]) => fields.reduce((sum, { size = 0 }) => sum + size, 0)
