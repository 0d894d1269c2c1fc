/*
 * Computes distances, areas and points along a great circle from positions in degrees. Inputs pass
 * through `latLng`, and `angle` gives the arc between two of them in radians, which lengths
 * multiply by the radius. Results are therefore in the unit of the radius, and areas in its
 * square.
 */
import { LatLng, latLng, type LatLngOrPlace } from './positions.ts'

type Path = LatLngOrPlace[] | google.maps.MVCArray<LatLngOrPlace>

const earth = 6_378_137
const radians = Math.PI / 180

/** Lengths and areas on a sphere, as the map's makers define them; land is measured elsewhere, on the ellipsoid. */
export const spherical = {
  computeDistanceBetween(from: LatLngOrPlace, to: LatLngOrPlace, radius = earth): number {
    return angle(latLng(from), latLng(to)) * radius
  },

  computeLength(path: Path, radius = earth): number {
    const points = positions(path)
    return points.slice(1).reduce((sum, to, i) => sum + angle(points[i]!, to) * radius, 0)
  },

  computeArea(path: Path, radius = earth): number {
    const points = positions(path)
    // Sum of the triangles between each side and the pole.
    const excess = points.reduce((sum, to, i) => {
      // For the first point, `at(-1)` gives the last one, which closes the ring. Repeating the
      // first point at the end adds nothing.
      const from = points.at(i - 1)!
      const turn = (to.lng() - from.lng()) * radians
      const reach =
        Math.tan(Math.PI / 4 - (from.lat() * radians) / 2) * Math.tan(Math.PI / 4 - (to.lat() * radians) / 2)
      return sum + 2 * Math.atan2(reach * Math.sin(turn), 1 + reach * Math.cos(turn))
    }, 0)
    // The sign of the sum depends on the direction of the ring. For (0, 0), (0, 90), (90, 0) only
    // the side along the equator counts, with 2 · atan2(1, 1) = π/2, an eighth of the sphere's 4π.
    return Math.abs(excess) * radius * radius
  },

  interpolate(from: LatLngOrPlace, to: LatLngOrPlace, fraction: number): LatLng {
    const a = latLng(from)
    const b = latLng(to)
    const whole = angle(a, b)
    // Equal positions would otherwise lead to a division by zero.
    if (whole < 1e-12) return a
    const [share, rest] = [
      Math.sin(fraction * whole) / Math.sin(whole),
      Math.sin((1 - fraction) * whole) / Math.sin(whole),
    ]
    const [x, y, z] = vector(a).map((value, i) => value * rest + vector(b)[i]! * share) as [number, number, number]
    return new LatLng(Math.atan2(z, Math.hypot(x, y)) / radians, Math.atan2(y, x) / radians)
  },
}

function positions(path: Path): LatLng[] {
  return ('getArray' in path ? path.getArray() : path).map(latLng)
}

function angle(from: LatLng, to: LatLng): number {
  const north = Math.sin(((to.lat() - from.lat()) * radians) / 2)
  const east = Math.sin(((to.lng() - from.lng()) * radians) / 2)
  const half = north * north + Math.cos(from.lat() * radians) * Math.cos(to.lat() * radians) * east * east
  // Rounding can lift the root slightly above 1 for opposite points, where `asin` would give NaN.
  return 2 * Math.asin(Math.min(1, Math.sqrt(half)))
}

function vector(position: LatLng): [number, number, number] {
  const [lat, lng] = [position.lat() * radians, position.lng() * radians]
  return [Math.cos(lat) * Math.cos(lng), Math.cos(lat) * Math.sin(lng), Math.sin(lat)]
}
