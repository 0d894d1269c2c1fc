type Literal = google.maps.LatLngLiteral

/** A field's `geometry`: rings, or for land in several parts the rings of each. */
export type FieldGeometry = readonly (readonly Literal[])[] | readonly (readonly (readonly Literal[])[])[]

/** All rings in a row, as copies. */
export function ringsIn(geometry: FieldGeometry = []): Literal[][] {
  const isRing = (list: readonly unknown[]): list is readonly Literal[] => !Array.isArray(list[0])
  return geometry.flatMap(list => (isRing(list) ? [list] : (list as readonly (readonly Literal[])[]))).map(r => [...r])
}
