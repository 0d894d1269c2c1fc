import { type LatLng, maps } from './maps.ts'

/** Metres in a degree of latitude, a little short, so that no place is passed over. */
const metresPerDegree = 110_000

/** Pixels around its middle that a finger covers. */
const FINGER = 18
/** Metres that a pixel shows at the equator while the whole world is as wide as one tile. */
const WIDEST_PIXEL = 156_543

/**
 * Metres within which a corner snaps at a place: for a finger all that it covers, for a mouse up to `threshold`. Once the map is
 * close enough neither is held by a corner beside which the next one is to stand.
 */
export function snapReach(map: google.maps.Map, at: LatLng, threshold: number): number {
  const pixel = (WIDEST_PIXEL * Math.cos((at.lat() * Math.PI) / 180)) / 2 ** (map.getZoom() ?? 0)
  const covered = FINGER * pixel
  return matchMedia('(pointer: fine)').matches ? Math.min(threshold, covered) : covered
}

/** Latitudes and longitudes in a row: a farm has a hundred thousand corners, and they are looked through on every move. */
const numbers = new WeakMap<readonly LatLng[], Float64Array>()

function numbersOf(places: readonly LatLng[]): Float64Array {
  const known = numbers.get(places)
  if (known?.length === places.length * 2) return known
  const made = new Float64Array(places.length * 2)
  places.forEach((place, i) => made.set([place.lat(), place.lng()], i * 2))
  numbers.set(places, made)
  return made
}

/** Metres within which two corners are one. Land that was cut or joined may have a corner twice, a hair apart. */
const ALIKE = 0.05

/** The nearest place closer than `threshold` metres, none of the excepted corners; of several at one distance the first. */
export function nearestPlace(
  places: readonly LatLng[],
  to: LatLng,
  threshold: number,
  except: readonly LatLng[] = [],
): LatLng | null {
  const [lat, lng] = [to.lat(), to.lng()]
  const north = threshold / metresPerDegree
  const east = north / Math.max(0.01, Math.cos((lat * Math.PI) / 180))
  const corners = numbersOf(places)
  const { computeDistanceBetween } = maps.geometry.spherical
  const isExcepted = (place: LatLng) => except.some(other => computeDistanceBetween(place, other) < ALIKE)
  let nearest: LatLng | null = null
  let least = threshold
  for (let i = 0; i < corners.length; i += 2) {
    if (Math.abs(corners[i]! - lat) > north || Math.abs(corners[i + 1]! - lng) > east) continue
    const place = places[i / 2]!
    const distance = computeDistanceBetween(place, to)
    if (distance < least && !isExcepted(place)) {
      least = distance
      nearest = place
    }
  }
  return nearest
}
