import { SchemaDefs } from '../../../core/data/schemas/defs.ts'
import { date, flag, geometry, list, number, record, text } from '../../../platform/data.ts'

/** A strip of a field that is left out of the worked area. */
export const FieldBuffersSchema = record({
  ...SchemaDefs.base(),
  field_id: text(),
  last_update: date().optional(),
  name: text(),
  /** Metres. */
  width: number().min(0),
  /** What was drawn, of a strip along a line. */
  polyline: geometry('LineString', 'MultiLineString').optional(),
  polygon: geometry('Polygon', 'MultiPolygon').optional(),
  active: flag().optional(),
  active_field_pp: list(record({ pp_id: text().optional(), field_id: text().optional() })).optional(),
  /** "line" follows `polyline`, "shape" the inside of the field's outline. */
  type: text().optional(),
})

/** A person draws one line, or a few; each is measured against the field. */
const mostLines = 50

/** What the editor's form holds and saves. */
export const formSchema = FieldBuffersSchema.pick('_id', 'name', 'field_id', 'polygon', 'type', 'active').extend({
  polyline: geometry('LineString', 'MultiLineString')
    .check(
      drawn => drawn.type === 'LineString' || drawn.coordinates.length <= mostLines || 'fields.buffers.tooManyLines',
    )
    .optional(),
  width: number()
    .min(0)
    .check(metres => metres > 0 || 'fields.buffers.noWidth'),
})
