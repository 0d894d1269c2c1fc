import type { LineString, Point, Polygon, Position } from 'geojson'
import { hectares, oturf } from '../../core/data/geometry/index.ts'

export type ObjectShape = Point | LineString | Polygon

/** Smaller ones are slips of the hand. */
const LEAST_HECTARES = 0.0001

/** Why a shape can't be stored, as the key of a text. */
export function shapeFault(shape: ObjectShape): string | undefined {
  const { type, coordinates } = shape
  if (type === 'Point') return undefined
  if (type === 'LineString') return coordinates.length < 2 ? 'definitions.objects.notDrawn' : undefined
  if (!coordinates.length || coordinates.some(ring => ring.length < 4)) return 'definitions.objects.notDrawn'
  if (oturf.kinks(shape).features.length) return 'definitions.objects.crossing'
  return hectares(shape) < LEAST_HECTARES ? 'definitions.objects.notDrawn' : undefined
}

/** The same positions as maps take them. */
export function placesOf({ type, coordinates }: ObjectShape): object[] {
  const places = (positions: readonly Position[]) => positions.map(([lng, lat]) => ({ lng, lat }))
  if (type === 'Point') return places([coordinates])
  return type === 'LineString' ? places(coordinates) : coordinates.map(places)
}
