/*
 * Stores the strips of fields and offers the methods that save, archive and switch them. Changes
 * to a stored strip pass through bufferToChange, which also looks at the strip's field, while
 * saving checks the field that was given as well. Measuring is left to a check that is set from
 * outside, and until then any strip passes it. Removal keeps the record and only dates it as
 * archived.
 */
import {
  collection,
  type DocumentOf,
  Failure,
  flag,
  free,
  method,
  ownedAlive,
  publication,
  record,
  text,
  unchangedSince,
} from '../../platform/data.ts'
import { fieldToChange, mustNotHaveEnded } from './endedFields.ts'
import type { Field } from './fieldRecords.ts'
import { SEE_FIELDS } from './permissions.ts'
import { Refusals } from './refusals.ts'
import { FieldBuffersSchema, formSchema } from './schemas/buffers.ts'

export const FieldBuffers = collection('Orvana.FieldBuffers', FieldBuffersSchema, {
  grows: true,
  indexes: ['company_id', 'user_id', 'field_id'],
})
export type FieldBuffer = DocumentOf<typeof FieldBuffers>

/**
 * Throws 404 when no strip fits, and judges the field that is stored with the strip, not one that
 * the caller names.
 */
function bufferToChange(_id: string): FieldBuffer {
  const buffer = FieldBuffers.findOne(ownedAlive(_id))
  if (!buffer) throw new Failure(404, 'common.notFound')
  mustNotHaveEnded(buffer.field_id)
  return buffer
}

type Strip = Pick<FieldBuffer, 'polygon' | 'polyline' | 'width'> & { _id?: string | undefined }

/** The geometry library is large, so only the server measures; the browser's trial run takes any strip. */
let checkStrip: (field: Field, strip: Strip, before: Strip | undefined) => void = () => {}
export function setStripCheck(check: typeof checkStrip): void {
  checkStrip = check
}

export const FieldBuffersApi = {
  /** The strips of one field, or of all. */
  PUB: { ALL: publication('Orvana_FieldBuffers_All', { args: [text().optional()], may: SEE_FIELDS }) },

  createOrUpdateBuffer: method('Orvana_Fields_SubmitBuffer', {
    args: [formSchema.extend({ before: free<Partial<FieldBuffer>>().optional() })],
    may: 'fields.edit',
    refused: Refusals.editBuffers,
    run({ _id, before, ...given }) {
      // When a strip moves to another field, both are checked: the new one here, the old one in
      // bufferToChange.
      const field = fieldToChange(given.field_id)
      const stored = _id ? bufferToChange(_id) : undefined
      if (stored) unchangedSince(stored, before, given)
      // The stored shape counts too, so a strip can be renamed without sending its line again,
      // while a new one without any line is refused.
      const isDrawn = [given, stored].some(strip => strip?.polygon ?? strip?.polyline)
      if (!isDrawn) throw new Failure(501, 'fields.buffers.noLine')
      // the field's outline may have moved away since, and whoever renames a strip can't help it
      const known = stored?.field_id === given.field_id ? stored : undefined
      // A new strip, or one that moves to another field, has no earlier state to be compared with.
      checkStrip(field, { ...given, _id }, known)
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
    // Without an id nothing happens and nothing is thrown; the same holds for switching below.
    run({ _id }) {
      if (_id) FieldBuffers.change(bufferToChange(_id)._id, { $set: { archived: new Date() } })
    },
  }),

  setBufferActive: method('Orvana_Fields_SetBufferActive', {
    args: [record({ _id: text().optional(), active: flag().optional() })],
    may: 'fields.edit',
    refused: Refusals.edit,
    run({ _id, active }) {
      if (_id) FieldBuffers.change(bufferToChange(_id)._id, { $set: { active } })
    },
  }),
}
