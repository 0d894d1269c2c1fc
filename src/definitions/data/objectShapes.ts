import type { LineString, Point, Polygon, Position } from 'geojson'
import { outlineFault } from '../../core/data/geometry/index.ts'

export type ObjectShape = Point | LineString | Polygon

/** Why a shape can't be stored, as the key of a text. */
export function shapeFault(shape: ObjectShape): string | undefined {
  if (shape.type === 'Polygon') return outlineFault(shape)
  const isLine = shape.type === 'Point' || new Set(shape.coordinates.map(String)).size > 1
  return isLine ? undefined : 'definitions.objects.notDrawn'
}

/** The same positions as maps take them. */
export function placesOf({ type, coordinates }: ObjectShape): object[] {
  const places = (positions: readonly Position[]) => positions.map(([lng, lat]) => ({ lng, lat }))
  if (type === 'Point') return places([coordinates])
  return type === 'LineString' ? places(coordinates) : coordinates.map(places)
}
