/*
 * Keeps a farm's list of types for the objects on its map and declares the calls that read and
 * change it. A new farm gets its first rows from createDefaults; later ones come through saveType,
 * whose form is picked from the same schema as the collection. Removal only marks a row, so its id
 * stays valid for objects that hold it.
 */
import {
  as,
  collection,
  type DocumentOf,
  free,
  method,
  ownedAlive,
  publication,
  record,
  text,
  textTable,
} from '../../platform/data.ts'
import { CustomObjectTypesSchema } from './schemas/customObjects.ts'

const NAMES = ['customObjectManure', 'customObjectStack', 'customObjectOther'] as const
/**
 * createDefaults looks up each entry of NAMES here, so a key added there has to be added here too.
 */
const nameOf = textTable('packages.core-base.', ['customObjectManure', 'customObjectStack', 'customObjectOther'])

export const CustomObjectTypes = collection('Orvana.CustomObjectTypes', CustomObjectTypesSchema, {
  indexes: ['company_id', 'user_id'],
  finders: {
    /** What a new farm starts with, named in its founder's language. */
    createDefaults(userId: string, companyId: string, language: string) {
      // The translated text itself is stored, so a later change of language leaves it as it is.
      // Existing rows aren't looked for: a second call for the same company would insert these
      // names again.
      for (const name of NAMES)
        this.insert({ name: nameOf(name, { lng: language }), user_id: userId, company_id: companyId })
    },
  },
})
export type CustomObjectType = DocumentOf<typeof CustomObjectTypes>

export const CustomObjectTypeForm = CustomObjectTypesSchema.pick('_id', 'name')

export const CustomObjectTypesApi = {
  PUB: { ALL: publication('Orvana_CustomObject_AllCustomObjectTypes', { may: 'signedIn' }) },

  getTypes: method('Orvana_CustomObjects_GetCustomObjectTypes', {
    args: [],
    may: 'signedIn',
    on: 'server',
    gives: as<CustomObjectType[]>(),
  }),

  saveType: method('Orvana_CustomObject_SubmitCustomObjectType', {
    args: [CustomObjectTypeForm.extend({ before: free<{ name?: string }>().optional() })],
    clean: 'changes',
    may: 'enumerations.edit',
    on: 'server',
    gives: as<CustomObjectType>(),
  }),

  /** It is offered no more; objects of this type keep its name. */
  removeType: method('Orvana_CustomObject_RemoveCustomObjectType', {
    args: [record({ _id: text() })],
    may: 'enumerations.edit',
    run: ({ _id }) => void CustomObjectTypes.change(ownedAlive(_id), { $set: { archived: new Date() } }),
  }),
}
