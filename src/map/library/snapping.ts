import { type LatLng, maps } from './maps.ts'

/** Metres in a degree of latitude, a little short, so that no place is passed over. */
const metresPerDegree = 110_000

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

/** The nearest place closer than `threshold` metres; of several at one distance the first. */
export function nearestPlace(places: readonly LatLng[], to: LatLng, threshold: number, except?: LatLng): LatLng | null {
  const [lat, lng] = [to.lat(), to.lng()]
  const north = threshold / metresPerDegree
  const east = north / Math.max(0.01, Math.cos((lat * Math.PI) / 180))
  const corners = numbersOf(places)
  let nearest: LatLng | null = null
  let least = threshold
  for (let i = 0; i < corners.length; i += 2) {
    if (Math.abs(corners[i]! - lat) > north || Math.abs(corners[i + 1]! - lng) > east) continue
    const place = places[i / 2]!
    if (except?.equals(place)) continue
    const distance = maps.geometry.spherical.computeDistanceBetween(place, to)
    if (distance < least) {
      least = distance
      nearest = place
    }
  }
  return nearest
}
