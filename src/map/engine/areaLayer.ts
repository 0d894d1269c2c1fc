import { Bounds, type LatLng, LineUtil, type Map as LeafletMap, Point, Polygon, PolyUtil } from 'leaflet'
import { worldX, worldY } from './world.ts'

/** What Leaflet keeps in a polygon beside what it tells of. */
interface Inside {
  _map: LeafletMap
  _renderer: { _bounds: Bounds }
  _latlngs: LatLng[][]
  _rawPxBounds: Bounds
  _pxBounds?: Bounds
  _parts: Point[][]
  _updateBounds(): void
}

/** A ring's places in the square world, x and y in turns. */
type Ring = Float64Array

/** Pixels that nobody sees at the border of a field. */
const TOLERANCE = 1

/**
 * Leaflet's polygon, for thousands on one map. Leaflet reckons each corner anew at every step; here that is done once for
 * each zoom and only for what is in view, and borders are cut only at the edge of the view.
 */
export class AreaLayer extends Polygon {
  private corners: LatLng[][] | null = null
  private rings: Ring[] = []
  /** West, north, east and south of all rings. */
  private box: readonly [number, number, number, number] = [0, 0, 0, 0]
  private drawn: Point[][] | null = null

  _project(): void {
    const inside = this as unknown as Inside
    if (this.corners !== inside._latlngs) this.place(inside._latlngs)
    this.drawn = null
    if (!this.rings.length) return
    const { scale, origin } = viewOf(inside._map)
    const [west, north, east, south] = this.box
    inside._rawPxBounds = new Bounds(
      new Point(west * scale - origin.x, north * scale - origin.y),
      new Point(east * scale - origin.x, south * scale - origin.y),
    )
    inside._updateBounds()
  }

  _clipPoints(): void {
    const inside = this as unknown as Inside
    const { weight = 0 } = this.options
    const { min, max } = inside._renderer._bounds
    const view = new Bounds(min!.subtract([weight, weight]), max!.add([weight, weight]))
    inside._parts = []
    if (!inside._pxBounds?.intersects(view)) return
    this.drawn ??= this.rings.map(ring => pointsOf(ring, viewOf(inside._map)))
    inside._parts = view.contains(inside._pxBounds)
      ? this.drawn
      : this.drawn.map(ring => PolyUtil.clipPolygon(ring, view, true)).filter(ring => ring.length)
  }

  /** Done already, when the points were reckoned. */
  _simplifyPoints(): void {}

  private place(corners: LatLng[][]): void {
    this.corners = corners
    this.rings = corners.filter(ring => ring.length).map(worldOf)
    let [west, north, east, south] = [Infinity, Infinity, -Infinity, -Infinity]
    for (const ring of this.rings)
      for (let i = 0; i < ring.length; i += 2) {
        west = Math.min(west, ring[i]!)
        east = Math.max(east, ring[i]!)
        north = Math.min(north, ring[i + 1]!)
        south = Math.max(south, ring[i + 1]!)
      }
    this.box = [west, north, east, south]
  }
}

interface View {
  /** Pixels to a unit of the world. */
  scale: number
  origin: Point
}
const viewOf = (map: LeafletMap): View => ({ scale: 2 ** map.getZoom(), origin: map.getPixelOrigin() })

function worldOf(ring: LatLng[]): Ring {
  const world = new Float64Array(ring.length * 2)
  ring.forEach(({ lat, lng }, i) => {
    world[2 * i] = worldX(lng)
    world[2 * i + 1] = worldY(lat)
  })
  return world
}

function pointsOf(ring: Ring, { scale, origin }: View): Point[] {
  const points: Point[] = []
  for (let i = 0; i < ring.length; i += 2)
    points.push(new Point(Math.round(ring[i]! * scale - origin.x), Math.round(ring[i + 1]! * scale - origin.y)))
  return LineUtil.simplify(points, TOLERANCE)
}
