import {
  collection,
  currentCaller,
  type DocumentOf,
  latinise,
  method,
  owned,
  publication,
  record,
  text,
} from '../../platform/data.ts'
import { FieldsSchema, type LandArea } from './schemas/fields.ts'

export const Fields = collection('Orvana.Fields', FieldsSchema, {
  indexes: ['company_id,valid_from', 'user_id', 'source.id'],
  helpers: {
    laInfo<K extends keyof LandArea>(key: K): LandArea[K] {
      return (this.land_area)?.[key]
    },
  },
})

export type Field = DocumentOf<typeof Fields>

/** Both ends count, and a field without an end is valid for ever. */
export const validAt = (day: Date) => ({
  valid_from: { $lte: day },
  $or: [{ valid_to: null }, { valid_to: { $gte: day } }],
})

export const FieldsApi = {
  PUB: { ALL_LIST: publication('Orvana_Fields_AllList', { may: 'fields.view' }) },

  createField: method('Orvana_Fields_CreateField', {
    args: [FieldsSchema.pick('name', 'size', 'polygon', 'geometry', 'land_area', 'valid_from')],
    may: 'fields.edit',
    run(field) {
      const { userId, user } = currentCaller()
      const now = new Date()
      return Fields.insert({
        ...field,
        ...(field.name && { name_na: latinise(field.name) }),
        user_id: userId,
        company_id: user?.companyId,
        created: now,
        last_update: now,
      })
    },
  }),

  updateFieldName: method('Orvana_Fields_UpdateFieldName', {
    args: [record({ _id: text().optional(), name: text().max(200).optional() })],
    may: 'fields.edit',
    run({ _id, name }) {
      if (_id && name) Fields.update(owned(_id), { $set: { name, name_na: latinise(name) } })
    },
  }),
}
