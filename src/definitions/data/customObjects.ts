import { SEE_FIELDS } from '../../fields/data/permissions.ts'
import { as, collection, type DocumentOf, free, method, record, text } from '../../platform/data.ts'
import { CustomObjectsSchema } from './schemas/customObjects.ts'

/** What the farm has drawn on its map beside its fields: heaps of manure, stacks, wells, roads. */
export const CustomObjects = collection('Orvana.CustomObjects', CustomObjectsSchema.omit('geometry'), {
  indexes: ['company_id', 'user_id'],
})
type StoredObject = DocumentOf<typeof CustomObjects>

/** With what screens show beside it: its type's name, its shape as maps draw it, and hectares where it has any. */
export type CustomObject = StoredObject & {
  type?: { name: string } | undefined
  geometry?: unknown[] | undefined
  area?: number | undefined
}

/** The soil blocks on which an object lies. */
export type ReportedObject = CustomObject & { landAreas: { land_area: { ZKOD: string; CTVEREC: string } }[] }

const Drawn = CustomObjectsSchema.pick('name', 'custom_object_type_id', 'polygon', 'geometry')

/** What a form holds. The shape is drawn on the map; of new objects, which may be several, the form has none. */
export const CustomObjectForm = CustomObjectsSchema.pick('custom_object_type_id', 'polygon').extend({
  name: text().max(200).label('definitions.objects.name'),
})

const looking = { may: SEE_FIELDS, on: 'reader' } as const
/** Whoever may draw the farm's land, or its map. */
const drawing = { may: ['map.edit', 'fields.edit'], on: 'server', clean: true } as const

export const CustomObjectsApi = {
  getAll: method('Orvana_CustomObjects_GetCustomObjects', { args: [], ...looking, gives: as<CustomObject[]>() }),

  /** One that was deleted, too: work that was done at it still leads there. */
  getById: method('Orvana_CustomObjects_GetCustomObject', {
    args: [record({ _id: text() })],
    ...looking,
    gives: as<CustomObject>(),
  }),

  /** By any part of the name, with or without its marks. */
  find: method('Orvana_CustomObjects_FindCustomObjects', {
    args: [record({ search: text().max(200).optional() })],
    ...looking,
    clean: true,
    gives: as<CustomObject[]>(),
  }),

  create: method('Orvana_CustomObjects_CreateCustomObject', { args: [Drawn], ...drawing, gives: as<CustomObject>() }),

  /** Changes what is sent. `before` is what it was when editing began. */
  update: method('Orvana_CustomObjects_UpdateCustomObject', {
    args: [Drawn.extend({ _id: text(), before: free().optional() })],
    ...drawing,
    clean: 'changes',
    gives: as<CustomObject>(),
  }),

  remove: method('Orvana_CustomObjects_DeleteCustomObject', { args: [record({ _id: text() })], ...drawing }),

  getReport: method('Orvana_CustomObjects_GetReport', {
    args: [record({ custom_object_type_id: text().max(100).optional() })],
    clean: true,
    may: 'evidences.view',
    on: 'reader',
    gives: as<ReportedObject[]>(),
  }),
}
