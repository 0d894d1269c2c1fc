import { metresPerDegree } from '../../core/data/geometry/ellipsoid.ts'
import { polygonsOf } from '../../core/data/geometry/shapes.ts'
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

export const FieldBuffers = collection('Orvana.FieldBuffers', FieldBuffersSchema, { indexes: ['field_id'] })
export type FieldBuffer = DocumentOf<typeof FieldBuffers>

function bufferToChange(_id: string): FieldBuffer {
  const buffer = FieldBuffers.findOne(ownedAlive(_id))
  if (!buffer) throw new Failure(404, 'common.notFound')
  mustNotHaveEnded(buffer.field_id)
  return buffer
}

/** Metres around the field: a line along a brook goes on a little, and its strip lies on both sides of it. */
const AROUND = 50

function mustLieAt(land: Field['polygon'], { polygon, width }: Pick<FieldBuffer, 'polygon' | 'width'>): void {
  if (!polygon || !land) return
  const reach = (outline: typeof land, axis: 0 | 1) => {
    const values = polygonsOf(outline).flatMap(rings => rings.flatMap(ring => ring.map(place => place[axis] ?? NaN)))
    return [Math.min(...values), Math.max(...values)] as const
  }
  const metres = metresPerDegree(reach(land, 1)[0])
  const isThere = ([0, 1] as const).every(axis => {
    const around = (AROUND + Math.min(width, AROUND)) / metres[axis]
    const [[from, to], [begins, ends]] = [reach(polygon, axis), reach(land, axis)]
    return from >= begins - around && to <= ends + around
  })
  if (!isThere) throw new Failure(501, 'fields.buffer.elsewhere')
}

export const FieldBuffersApi = {
  /** The strips of one field, or of all. */
  PUB: { ALL: publication('Orvana_FieldBuffers_All', { args: [text().optional()], may: SEE_FIELDS }) },

  createOrUpdateBuffer: method('Orvana_Fields_SubmitBuffer', {
    args: [formSchema.extend({ before: free<Partial<FieldBuffer>>().optional() })],
    may: 'fields.edit',
    refused: Refusals.editBuffers,
    run({ _id, before, ...given }) {
      mustLieAt(fieldToChange(given.field_id).polygon, given)
      const values = { ...given, last_update: new Date() }
      if (!_id) return FieldBuffers.insert(values)
      unchangedSince(bufferToChange(_id), before, given)
      FieldBuffers.change(ownedAlive(_id), { $set: values })
      return _id
    },
  }),

  removeBuffer: method('Orvana_Fields_RemoveBuffer', {
    args: [record({ _id: text().optional() })],
    may: 'fields.edit',
    refused: Refusals.edit,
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
