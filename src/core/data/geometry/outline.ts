import type { Position } from 'geojson'
import { union } from './clip.ts'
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

/** No land crosses itself so often, and to work out what such a tangle covers would keep everybody waiting. */
const mostCrossings = 20_000
/** Nor do so many of its sides run beside each other at length, as the teeth of a comb do, which takes as long. */
const mostBeside = 2_000_000

/** Whether the sides of these outlines, taken together, are too entangled to be worked with. */
export function isTangled(...lands: AnyGeometry[]): boolean {
  const rings = lands.flatMap(land => polygonsOf(land).flat())
  const sides = rings.flatMap(ring => ring.slice(1).map((to, i) => sideOf(ring[i]!, to)))
  sides.sort((one, other) => one.west - other.west)
  let [beside, crossings] = [0, 0]
  for (let i = 0; i < sides.length; i++) {
    const side = sides[i]!
    for (let j = i + 1; j < sides.length && sides[j]!.west <= side.east; j++) {
      const other = sides[j]!
      if (other.south > side.north || other.north < side.south) continue
      if (++beside > mostBeside) return true
      if (cross(side, other) && ++crossings > mostCrossings) return true
    }
  }
  return false
}

type Side = ReturnType<typeof sideOf>
function sideOf([x1 = 0, y1 = 0]: Position, [x2 = 0, y2 = 0]: Position) {
  const [west, east] = x1 < x2 ? [x1, x2] : [x2, x1]
  const [south, north] = y1 < y2 ? [y1, y2] : [y2, y1]
  return { x1, y1, x2, y2, west, east, south, north }
}

/** On which side of the first one's line a point lies. */
const turn = ({ x1, y1, x2, y2 }: Side, x: number, y: number) => (x2 - x1) * (y - y1) - (y2 - y1) * (x - x1)
const cross = (a: Side, b: Side) =>
  turn(a, b.x1, b.y1) * turn(a, b.x2, b.y2) < 0 && turn(b, a.x1, a.y1) * turn(b, a.x2, a.y2) < 0

/** Where sides cross, the parts that they enclose run in opposite directions, or twice, and the plain area is wrong. */
function crossesItself(ring: Position[]): boolean {
  return Math.abs(squareMetres(union(polygon(ring))) - squareMetres(polygon(ring))) > noticed
}

const polygon = (...coordinates: Position[][]): AnyGeometry => ({ type: 'Polygon', coordinates })
