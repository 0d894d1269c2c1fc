/*
 * Answers what land lies under a polygon, out of the fields that landSince selects for the given
 * time, or for now if none is given.
 */
import { KnownLand, landSince } from '../../fields/data/countedTwice.ts'
import { Fields } from '../../fields/data/fields.ts'
import { owned } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { getLandBelow } from '../data/landBelow.ts'

answer(getLandBelow, (polygon, { field_id, since = new Date() } = {}) => {
  const land = new KnownLand()
  // The field being edited is left out here and handed to under() on its own, or its old outline
  // would count as land below the new one.
  for (const field of Fields.find(landSince(since)).frozen()) if (field._id !== field_id) land.add(field)
  const edited = field_id ? Fields.findOne(owned(field_id)) : undefined
  return land.under({ polygon }, edited?.polygon && { polygon: edited.polygon, size: edited.size })
})
