import { date, free, list, record, text } from '../../../platform/data.ts'

/** The farm's own list of what it draws on the map: manure, stacks and the like. */
export const CustomObjectTypesSchema = record({
  _id: text().optional(),
  name: text(),
  user_id: text(),
  company_id: text().optional(),
  created: date(),
  last_update: date().onSave(() => new Date()),
})

export const CustomObjectsSchema = record({
  _id: text().optional().hint({ hidden: true }),
  user_id: text().optional(),
  company_id: text().optional().hint({ hidden: true }),
  name: text().optional(),
  custom_object_type_id: text().optional().hint({ kind: 'select', firstOption: false }),
  created: date().optional(),
  last_update: date().optional(),
  geometry: list(free<{ lat: number; lng: number }>()).optional(),
  polygon: free().optional(),
})
