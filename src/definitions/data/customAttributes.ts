import {
  anything,
  as,
  collection,
  type DocumentOf,
  flag,
  free,
  method,
  record,
  text,
  textTable,
} from '../../platform/data.ts'
import { ids, ListAsked, type ListPage } from './listing.ts'
import { CONTEXT, CustomAttributesSchema, TYPE } from './schemas/customAttributes.ts'

export const CustomAttributes = collection('Orvana.CustomAttributes', CustomAttributesSchema, {
  indexes: ['company_id', 'user_id'],
})
export type CustomAttribute = DocumentOf<typeof CustomAttributes>
/** A record's values by the ids of its attributes. */
export type AttributeValues = Readonly<Record<string, unknown>>

const contextName = textTable('packages.custom-attributes.enumerations.contexts.', [
  'activity',
  'user',
  'machine',
  'implement',
  'activityType',
])
const typeName = textTable('packages.custom-attributes.enumerations.types.', ['text', 'number', 'enumeration'])

export const Contexts = {
  CONTEXT,
  getOptions: () =>
    Object.values(CONTEXT).map(value => ({
      text: contextName(value === CONTEXT.ACTIVITY_TYPE ? 'activityType' : value),
      value,
    })),
}
export const Types = {
  TYPE,
  getOptions: () => Object.values(TYPE).map(value => ({ text: typeName(value), value })),
}

/** What an editor holds; whose it is and since when is no matter of a form. */
export const CustomAttributeForm = CustomAttributesSchema.pick(
  '_id',
  'name',
  'type',
  'type_id',
  'multiple',
  'context',
  'filterable',
)

/** The kind of refusal when records hold values that another type could not tell. */
export const HELD = 'held'

// whoever writes down work, or looks after machines, fills them in
export const CustomAttributesApi = {
  findByFilters: method('Orvana_CustomAttributes_FindCustomAttributesByFilters', {
    args: [
      ListAsked.extend({
        /** One kind of records, or several. */
        context: anything<string | string[]>()
          .check(asked => [asked].flat().every(each => typeof each === 'string') || 'common.badArguments')
          .optional(),
        filterable: flag().optional(),
        _id: ids(),
      }),
    ],
    clean: true,
    may: 'signedIn',
    on: 'server',
    gives: as<ListPage<CustomAttribute>>(),
  }),

  getById: method('Orvana_CustomAttributes_GetCustomAttributeById', {
    args: [record({ _id: text() })],
    may: 'signedIn',
    on: 'server',
    gives: as<CustomAttribute>(),
  }),

  save: method('Orvana_CustomAttributes_SaveCustomAttribute', {
    args: [
      CustomAttributeForm.extend({
        before: free().optional(),
        /** The attribute that forms ask for no more, now that they ask for this one. */
        replaces: text().optional(),
      }),
    ],
    clean: true,
    may: 'enumerations.edit',
    on: 'server',
    gives: as<CustomAttribute>(),
  }),

  /** Forms ask for it no more; what records say of it stays in them. */
  remove: method('Orvana_CustomAttributes_DeleteCustomAttribute', {
    args: [record({ _id: text() })],
    may: 'enumerations.edit',
    on: 'server',
  }),
}
