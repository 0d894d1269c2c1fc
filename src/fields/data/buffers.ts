import {
  collection,
  type DocumentOf,
  Failure,
  flag,
  method,
  ownedAlive,
  publication,
  record,
  text,
} from '../../platform/data.ts'
import { Fields } from './fieldRecords.ts'
import { SEE_FIELDS } from './permissions.ts'
import { Refusals } from './refusals.ts'
import { FieldBuffersSchema, formSchema } from './schemas/buffers.ts'

export const FieldBuffers = collection('Orvana.FieldBuffers', FieldBuffersSchema, { indexes: ['field_id'] })
export type FieldBuffer = DocumentOf<typeof FieldBuffers>

export const FieldBuffersApi = {
  /** The strips of one field, or of all. */
  PUB: { ALL: publication('Orvana_FieldBuffers_All', { args: [text().optional()], may: SEE_FIELDS }) },

  createOrUpdateBuffer: method('Orvana_Fields_SubmitBuffer', {
    args: [formSchema],
    may: 'fields.edit',
    refused: Refusals.editBuffers,
    run({ _id, ...given }) {
      if (!Fields.find(ownedAlive(given.field_id)).count()) throw new Failure(404, 'common.notFound')
      const values = { ...given, last_update: new Date() }
      if (!_id) return FieldBuffers.insert(values)
      FieldBuffers.change(ownedAlive(_id), { $set: values })
      return _id
    },
  }),

  removeBuffer: method('Orvana_Fields_RemoveBuffer', {
    args: [record({ _id: text().optional() })],
    may: 'fields.edit',
    refused: Refusals.edit,
    run({ _id }) {
      if (_id) FieldBuffers.change(ownedAlive(_id), { $set: { archived: new Date() } })
    },
  }),

  setBufferActive: method('Orvana_Fields_SetBufferActive', {
    args: [record({ _id: text().optional(), active: flag().optional() })],
    may: 'fields.edit',
    refused: Refusals.edit,
    run({ _id, active }) {
      if (_id) FieldBuffers.change(ownedAlive(_id), { $set: { active } })
    },
  }),
}
