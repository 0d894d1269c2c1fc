import type { Position } from 'geojson'
import { type AnyGeometry, polygonsOf } from './shapes.ts'

// WGS84
const semiMajorAxis = 6_378_137
const eccentricitySquared = 0.00669437999014
const eccentricity = Math.sqrt(eccentricitySquared)
const radians = Math.PI / 180

/** The only measure of land. A sphere would be a third of a percent short: 30 ares on a field of 100 ha. */
export function hectares(land: AnyGeometry): number {
  return squareMetres(land) / 10_000
}

export function squareMetres(land: AnyGeometry): number {
  return polygonsOf(land).reduce((sum, [outline = [], ...holes]) => {
    const cutOut = holes.reduce((holesSum, hole) => holesSum + ringArea(hole), 0)
    return sum + Math.max(0, ringArea(outline) - cutOut)
  }, 0)
}

/** Metres in one degree of longitude and of latitude. */
export function metresPerDegree(latitude: number): [number, number] {
  const flattened = 1 - eccentricitySquared * Math.sin(latitude * radians) ** 2
  const normal = semiMajorAxis / Math.sqrt(flattened)
  return [normal * Math.cos(latitude * radians) * radians, ((normal * (1 - eccentricitySquared)) / flattened) * radians]
}

/** The ring is laid on a cylinder that keeps the areas of the ellipsoid, and measured there. */
function ringArea(ring: Position[]): number {
  const corners = ring.map(([longitude = 0, latitude = 0]) => ({ longitude, height: equalAreaHeight(latitude) }))
  let doubled = 0
  let before = corners.at(-1)
  for (const corner of corners) {
    if (before) doubled += (corner.longitude - before.longitude) * (corner.height + before.height)
    before = corner
  }
  return Math.abs(doubled * radians) / 2
}

function equalAreaHeight(latitude: number): number {
  const sine = Math.sin(latitude * radians)
  const stretched = sine / (1 - eccentricitySquared * sine ** 2) + Math.atanh(eccentricity * sine) / eccentricity
  return (semiMajorAxis ** 2 * (1 - eccentricitySquared) * stretched) / 2
}
