import type { Place } from '../../core/data/geometry/index.ts'

/** A field's `geometry`: rings, or for land in several parts the rings of each. */
export type FieldGeometry = readonly (readonly Place[])[] | readonly (readonly (readonly Place[])[])[]

/** All rings in a row, as copies. */
export function ringsIn(geometry: FieldGeometry = []): Place[][] {
  const isRing = (list: readonly unknown[]): list is readonly Place[] => !Array.isArray(list[0])
  return geometry.flatMap(list => (isRing(list) ? [list] : (list as readonly (readonly Place[])[]))).map(r => [...r])
}
