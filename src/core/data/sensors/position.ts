const EARTH_RADIUS = 6_378_137
const inDegrees = (angle: number) => (angle * 180) / Math.PI

/** Whole metres from 1 to one below the range, either way. */
function randomOffset(range: number): number {
  const metres = 1 + Math.floor(Math.random() * (range - 1))
  return Math.random() < 0.5 ? -metres : metres
}

/** A place nearby, so that sensors without a position of their own don't cover each other on the map. */
export function getRandomPositionInRange(lat: number, lng: number, range = 100): { lat: number; lng: number } {
  return {
    lat: lat + inDegrees(randomOffset(range) / EARTH_RADIUS),
    lng: lng + inDegrees(randomOffset(range) / (EARTH_RADIUS * Math.cos((lat * Math.PI) / 180))),
  }
}
