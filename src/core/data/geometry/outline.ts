import type { Position } from 'geojson'
import { isTangled, union } from './clip.ts'
import { squareMetres } from './ellipsoid.ts'
import { type AnyGeometry, polygonsOf } from './shapes.ts'

/** Square metres; a crossing that changes less is a tremble of the hand or of the satellite. */
const noticed = 1

/** The text key of what a farmer has to mend in an outline before it can be a field; undefined if it is sound. */
export function outlineFault(land: AnyGeometry): string | undefined {
  const polygons = polygonsOf(land)
  if (!polygons.length) return 'common.outline.tooFewPoints'
  if (isTangled(land)) return 'common.outline.crossing'
  for (const rings of polygons) {
    const fault = polygonFault(rings)
    if (fault) return fault
  }
  // land that lies in two parts would count twice
  const isTwice = polygons.length > 1 && squareMetres(land) - squareMetres(union(land)) > noticed
  return isTwice ? 'common.outline.overlap' : undefined
}

function polygonFault([outline = [], ...holes]: Position[][]): string | undefined {
  if (new Set(outline.map(String)).size < 3) return 'common.outline.tooFewPoints'
  if (squareMetres(union(polygon(outline))) < noticed) return 'common.outline.noArea'
  if ([outline, ...holes].some(crossesItself)) return 'common.outline.crossing'
  const withoutHoles = holes.reduce((left, hole) => left - squareMetres(polygon(hole)), squareMetres(polygon(outline)))
  const covered = squareMetres(union(polygon(outline, ...holes)))
  return covered - withoutHoles > noticed ? 'common.outline.holeOutside' : undefined
}

/** Where sides cross, the parts that they enclose run in opposite directions, or twice, and the plain area is wrong. */
function crossesItself(ring: Position[]): boolean {
  return Math.abs(squareMetres(union(polygon(ring))) - squareMetres(polygon(ring))) > noticed
}

const polygon = (...coordinates: Position[][]): AnyGeometry => ({ type: 'Polygon', coordinates })
