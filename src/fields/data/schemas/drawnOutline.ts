import type { MultiPolygon, Polygon } from 'geojson'
import { anything, geometry, text } from '../../../platform/data.ts'
import { FieldsSchema } from './fields.ts'

const land = geometry('Polygon', 'MultiPolygon')

/** An outline as somebody draws or imports it. What is none is refused in words that tell him what to look at. */
export const drawnOutline = () =>
  anything<Polygon | MultiPolygon>()
    .check(
      outline =>
        !land.faults(outline).length || (isOffTheMap(outline) ? 'fields.outline.farAway' : 'fields.outline.unreadable'),
    )
    .label('fields.outline')

/** Metres of a national grid in place of degrees. */
function isOffTheMap({ type, coordinates }: Polygon | MultiPolygon): boolean {
  if (!Array.isArray(coordinates)) return false
  const positions: unknown[] = coordinates.flat(type === 'MultiPolygon' ? 2 : 1)
  return positions.some(position => {
    const [x, y] = Array.isArray(position) ? (position as unknown[]) : []
    return Number.isFinite(x) && Number.isFinite(y) && (Math.abs(x as number) > 180 || Math.abs(y as number) > 90)
  })
}

/** As lists can show it. */
export const fieldName = () => text().max(200).optional().label('fields.list.name')

/** A field as it comes from the map or a form. */
export const DrawnField = FieldsSchema.pick('size', 'geometry', 'land_area', 'valid_from').extend({
  name: fieldName(),
  polygon: drawnOutline().optional(),
})
