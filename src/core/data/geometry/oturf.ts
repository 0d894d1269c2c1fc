import { booleanPointInPolygon } from '@turf/boolean-point-in-polygon'
import { centerOfMass } from '@turf/center-of-mass'
import { clone } from '@turf/clone'
import { distance } from '@turf/distance'
import { convertLength, point, points, polygon, type Units } from '@turf/helpers'
import { getCoords } from '@turf/invariant'
import { kinks } from '@turf/kinks'
import { length } from '@turf/length'
import { lineIntersect } from '@turf/line-intersect'
import { pointOnFeature } from '@turf/point-on-feature'
import { toMercator, toWgs84 } from '@turf/projection'
import { rewind } from '@turf/rewind'
import { simplify } from '@turf/simplify'
import type { Position } from 'geojson'
import { difference, exclusive, intersect, union } from './clip.ts'
import { pointToLineDistance, pointToLineDistance2, pointToLineDistance3 } from './distances.ts'
import { squareMetres } from './ellipsoid.ts'
import { convex } from './hull.ts'
import { featureOf, type AnyGeometry, type Land, polygonsOf } from './shapes.ts'
import { widen } from './widen.ts'

/** One set of geometry operations for all areas, whichever library does the work. */
export const oturf = {
  /** Two geometries or features become one feature, or null when nothing is left. */
  union: (one: AnyGeometry, other: AnyGeometry) => featureOf(union(one, other)),
  difference: (land: AnyGeometry, cutOut: AnyGeometry) => featureOf(difference(land, cutOut)),
  intersect: (one: AnyGeometry, other: AnyGeometry) => featureOf(intersect(one, other)),
  /** Many at once: far quicker than one after another. */
  unionAll: (lands: readonly AnyGeometry[]) => featureOf(union(...lands)),
  /** The same on bare coordinates of a polygon or several. */
  martinez: {
    union: onCoordinates(union),
    diff: onCoordinates(difference),
    intersection: onCoordinates(intersect),
    xor: onCoordinates(exclusive),
  },

  buffer,
  convex,
  /** Square metres. */
  area: squareMetres,

  pointToLineDistance,
  pointToLineDistance2,
  pointToLineDistance3,
  booleanPointInPolygon,
  centerOfMass,
  clone,
  distance,
  getCoords,
  kinks,
  length,
  lineIntersect,
  point,
  pointOnFeature,
  points,
  polygon,
  rewind,
  simplify,
  toMercator,
  toWgs84,
}

/** `distance` is in kilometres unless `units` says otherwise, `steps` the corners in a quarter circle. */
function buffer(
  given: AnyGeometry,
  distance: number,
  { units = 'kilometers', steps }: { units?: Units; steps?: number } = {},
) {
  return featureOf(widen(given, distance * convertLength(1, units, 'meters'), steps))
}

type Coordinates = Position[][] | Position[][][]

function onCoordinates(operation: (one: AnyGeometry, other: AnyGeometry) => Land) {
  const land = (coordinates: Coordinates) =>
    ({ type: typeof coordinates[0]?.[0]?.[0] === 'number' ? 'Polygon' : 'MultiPolygon', coordinates }) as Land
  return (one: Coordinates, other: Coordinates): Position[][][] => polygonsOf(operation(land(one), land(other)))
}
