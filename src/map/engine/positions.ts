/*
 * Holds the value types for places, areas, pixels and sizes. Positions arrive either as objects
 * with `lat()` and `lng()` methods or as plain literals, and `literal` brings both to plain
 * numbers before any arithmetic. `LatLng` limits and wraps its numbers when it is made, whereas
 * bounds work on the numbers as `literal` gives them. Bounds grow in place through `extend`, which
 * `union` and the constructor use as well.
 */
import type { Place } from '../../core/data/geometry/index.ts'

/** A position in either of the forms that the map takes. */
export type LatLngOrPlace = google.maps.LatLng | Place

export class LatLng implements google.maps.LatLng {
  private readonly latitude: number
  private readonly longitude: number

  constructor(position: number | LatLngOrPlace, lng?: number | boolean | null) {
    const { lat, lng: east } = typeof position === 'number' ? { lat: position, lng: Number(lng) } : literal(position)
    this.latitude = Math.max(-90, Math.min(90, lat))
    // Longitudes in range are kept as they are, so 180 stays 180, where the formula would make it
    // -180. Others are wrapped: 190 gives 370 % 360 = 10, then -170. The second remainder is for
    // negative values: -190 gives -10, then 350, then 170.
    this.longitude = east >= -180 && east <= 180 ? east : ((((east + 180) % 360) + 360) % 360) - 180
  }

  lat(): number {
    return this.latitude
  }

  lng(): number {
    return this.longitude
  }

  equals(other: LatLngOrPlace | null | undefined): boolean {
    if (!other) return false
    const { lat, lng } = literal(other)
    return Math.abs(lat - this.latitude) < 1e-9 && Math.abs(lng - this.longitude) < 1e-9
  }

  toJSON(): Place {
    return { lat: this.latitude, lng: this.longitude }
  }

  toString(): string {
    return `(${this.latitude}, ${this.longitude})`
  }

  toUrlValue(precision = 6): string {
    // `Number` drops the trailing zeros of `toFixed`: 52.5 becomes 52.500000 and then 52.5 again.
    return [this.latitude, this.longitude].map(value => Number(value.toFixed(precision))).join(',')
  }
}

function literal(position: LatLngOrPlace): Place {
  return typeof position.lat === 'function' ? (position as google.maps.LatLng).toJSON() : (position as Place)
}

/**
 * A `LatLng` is handed back as the same object, which can be shared because its fields are never
 * reassigned.
 */
export function latLng(position: LatLngOrPlace): LatLng {
  return position instanceof LatLng ? position : new LatLng(position)
}

/** An area between two corners; without any it is empty until it is extended. Farms do not lie across the date line. */
export class LatLngBounds implements google.maps.LatLngBounds {
  /**
   * The edges start inside out, so the first `extend` replaces all four of them, and until then
   * `contains` finds no position with finite numbers inside.
   */
  private south = Infinity
  private west = Infinity
  private north = -Infinity
  private east = -Infinity

  constructor(
    corner?: LatLngOrPlace | google.maps.LatLngBounds | google.maps.LatLngBoundsLiteral | null,
    other?: LatLngOrPlace | null,
  ) {
    // Both kinds of bounds are recognised by their members; whatever else is given counts as a
    // corner. Two corners may come in either order, as `extend` sorts them out.
    if (corner && ('north' in corner || 'getNorthEast' in corner)) this.union(corner)
    else if (corner) this.extend(corner)
    if (other) this.extend(other)
  }

  extend(position: LatLngOrPlace): this {
    const { lat, lng } = literal(position)
    this.south = Math.min(this.south, lat)
    this.north = Math.max(this.north, lat)
    this.west = Math.min(this.west, lng)
    this.east = Math.max(this.east, lng)
    return this
  }

  union(other: google.maps.LatLngBounds | google.maps.LatLngBoundsLiteral): this {
    const { south, west, north, east } = edges(other)
    // Empty bounds have to be skipped: extending by their infinite edges would stretch this area
    // over everything.
    return south > north ? this : this.extend({ lat: south, lng: west }).extend({ lat: north, lng: east })
  }

  contains(position: LatLngOrPlace): boolean {
    const { lat, lng } = literal(position)
    return lat >= this.south && lat <= this.north && lng >= this.west && lng <= this.east
  }

  intersects(other: google.maps.LatLngBounds | google.maps.LatLngBoundsLiteral): boolean {
    const { south, west, north, east } = edges(other)
    // Areas that merely share an edge or a corner intersect too.
    return south <= this.north && north >= this.south && west <= this.east && east >= this.west
  }

  equals(other: google.maps.LatLngBounds | google.maps.LatLngBoundsLiteral | null): boolean {
    // The copy brings literals and objects to the same form. The comparison is exact, without the
    // tolerance of `LatLng`, and two empty bounds are equal.
    return !!other && this.toString() === new LatLngBounds(other).toString()
  }

  isEmpty(): boolean {
    // Bounds around a single position have south equal to north and so are not empty.
    return this.south > this.north
  }

  getCenter(): LatLng {
    return new LatLng((this.south + this.north) / 2, (this.west + this.east) / 2)
  }

  getSouthWest(): LatLng {
    return new LatLng(this.south, this.west)
  }

  getNorthEast(): LatLng {
    return new LatLng(this.north, this.east)
  }

  toSpan(): LatLng {
    return this.isEmpty() ? new LatLng(0, 0) : new LatLng(this.north - this.south, this.east - this.west)
  }

  toJSON(): google.maps.LatLngBoundsLiteral {
    return { south: this.south, west: this.west, north: this.north, east: this.east }
  }

  toString(): string {
    return `((${this.south}, ${this.west}), (${this.north}, ${this.east}))`
  }

  toUrlValue(precision?: number): string {
    return `${this.getSouthWest().toUrlValue(precision)},${this.getNorthEast().toUrlValue(precision)}`
  }
}

function edges(bounds: google.maps.LatLngBounds | google.maps.LatLngBoundsLiteral): google.maps.LatLngBoundsLiteral {
  return 'toJSON' in bounds ? bounds.toJSON() : bounds
}

export class Point implements google.maps.Point {
  x: number
  y: number

  constructor(x: number, y: number) {
    this.x = x
    this.y = y
  }

  equals(other: google.maps.Point | null): boolean {
    // With null the first comparison already fails, so `other.y` is not read.
    return this.x === other?.x && this.y === other.y
  }

  toString(): string {
    return `(${this.x}, ${this.y})`
  }
}

export class Size implements google.maps.Size {
  width: number
  height: number

  constructor(width: number, height: number) {
    this.width = width
    this.height = height
  }

  equals(other: google.maps.Size | null): boolean {
    return this.width === other?.width && this.height === other.height
  }

  toString(): string {
    return `(${this.width}, ${this.height})`
  }
}
