import { maps } from './maps.ts'

type Place = google.maps.LatLng

/** Metres in a degree of latitude, a little short, so that no place is passed over. */
const metresPerDegree = 110_000

/** The nearest place closer than `threshold` metres; of several at one distance the first. */
export function nearestPlace(places: readonly Place[], to: Place, threshold: number, except?: Place): Place | null {
  const [lat, lng] = [to.lat(), to.lng()]
  const north = threshold / metresPerDegree
  const east = north / Math.max(0.01, Math.cos((lat * Math.PI) / 180))
  let nearest: Place | null = null
  let least = threshold
  for (const place of places) {
    // a farm has a hundred thousand corners, and this runs on every move of the finger
    if (Math.abs(place.lat() - lat) > north || Math.abs(place.lng() - lng) > east) continue
    if (except?.equals(place)) continue
    const distance = maps.geometry.spherical.computeDistanceBetween(place, to)
    if (distance < least) {
      least = distance
      nearest = place
    }
  }
  return nearest
}
