import { collection, publication, textTable } from '../../platform/data.ts'
import { CustomObjectTypesSchema } from './schemas/customObjects.ts'

const NAMES = ['customObjectManure', 'customObjectStack', 'customObjectOther'] as const
const nameOf = textTable('packages.core-base.', ['customObjectManure', 'customObjectStack', 'customObjectOther'])

export const CustomObjectTypes = collection('Orvana.CustomObjectTypes', CustomObjectTypesSchema, {
  indexes: ['company_id', 'user_id'],
  finders: {
    /** What a new farm starts with, named in its founder's language. */
    createDefaults(userId: string, companyId: string, language: string) {
      const now = new Date()
      for (const name of NAMES) {
        this.insert({
          name: nameOf(name, { lng: language }),
          user_id: userId,
          company_id: companyId,
          created: now,
          last_update: now,
        })
      }
    },
  },
})

export const CustomObjectTypesApi = {
  PUB: { ALL: publication('Orvana_CustomObject_AllCustomObjectTypes', { may: 'signedIn' }) },
}
