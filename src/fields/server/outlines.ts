import { owned } from '../../platform/data.ts'
import { answer, inTurns } from '../../platform/server.ts'
import { type Field, Fields } from '../data/fields.ts'
import { getOutlines } from '../data/outlines.ts'

answer(getOutlines, async ids => {
  const outlines: Pick<Field, '_id' | 'polygon'>[] = []
  for await (const id of inTurns(new Set(ids)))
    outlines.push(...Fields.find(owned(id), { fields: { polygon: 1 } }).fetch())
  return outlines
})
