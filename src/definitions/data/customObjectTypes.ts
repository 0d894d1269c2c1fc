import { collection, publication, textIn } from '../../platform/data.ts'
import { CustomObjectTypesSchema } from './schemas/customObjects.ts'

export const CustomObjectTypes = collection('Orvana.CustomObjectTypes', CustomObjectTypesSchema, {
  indexes: ['company_id', 'user_id'],
  finders: {
    /** What a new farm starts with, named in its founder's language. */
    createDefaults(userId: string, companyId: string, language: string) {
      const names = ['customObjectManure', 'customObjectStack', 'customObjectOther'] as const
      const now = new Date()
      for (const name of names) {
        this.insert({
          name: textIn(language, `packages.core-base.${name}`),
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
