import { SchemaDefs } from '../../../core/data/schemas/defs.ts'
import { anything, date, geometry, list, record, text } from '../../../platform/data.ts'

/** The farm's own list of what it draws on the map: manure, stacks and the like. */
export const CustomObjectTypesSchema = record({
  ...SchemaDefs.base(),
  name: text().max(200).label('definitions.objects.type'),
  last_update: date().onSave(() => new Date()),
})

export const CustomObjectsSchema = record({
  ...SchemaDefs.base(),
  name: text().max(200).optional().label('definitions.objects.name'),
  custom_object_type_id: text().max(100).optional().label('definitions.objects.type').hint({ kind: 'select' }),
  last_update: date().onSave(() => new Date()),
  /** The same positions as in the polygon, as maps draw them. */
  geometry: list(anything()).max(10_000).optional(),
  polygon: geometry('Point', 'LineString', 'Polygon').optional().label('definitions.objects.place'),
})
