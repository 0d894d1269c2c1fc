import type { BulkEditItem } from './cells.ts'

interface Placed {
  item: BulkEditItem
  index: number
  valid_from: Date
  valid_to?: Date | null | undefined
}

const overlap = (one: Placed, other: Placed) =>
  (!one.valid_to || other.valid_from <= one.valid_to) && (!other.valid_to || one.valid_from <= other.valid_to)

/** Which of them would grow beside each other on one field, by their `index`. */
export function clashesAmong(placed: readonly Placed[]): Set<number> {
  const byField = new Map<string, Placed[]>()
  for (const each of placed) {
    const field = each.item.landArea._id
    byField.set(field, [...(byField.get(field) ?? []), each])
  }
  return new Set(
    [...byField.values()].flatMap(crops =>
      crops.filter(crop => crops.some(other => other !== crop && overlap(crop, other))).map(({ index }) => index),
    ),
  )
}
