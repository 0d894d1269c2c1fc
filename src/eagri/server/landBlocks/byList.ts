/*
 * Answers updateFields in one transaction. Fields current on the block whose ids the list lacks
 * are archived, entries with an id change the stored field, and entries without one are inserted
 * with the block's land. What went and what began is then handed on together, because only their
 * counts tell a division from a merger.
 */
import { currentCaller, Failure, latinise, owned, ownedAlive } from '../../../platform/data.ts'
import { answer, transact } from '../../../platform/server.ts'
import { endOfDay } from '../../../core/data/dates.ts'
import { type Field, Fields } from '../../../fields/data/fields.ts'
import { fieldDivided, fieldsMerged } from '../../../fields/data/hangsOnField.ts'
import { EagriLandAreas, EagriLandAreasApi, ListedField } from '../../data/landBlocks.ts'
import { outlineIn } from './outlines.ts'

/** Makes the fields of a block those of the list: what is missing from it is archived, what is new begins. */
answer(EagriLandAreasApi.updateFields, ({ code, square, fields, validIn }) => {
  if (!code || !square) return
  transact(() => {
    const listed = fields.map(field => ListedField.clean(field, { insert: false, clearing: true }))
    const kept = new Set(listed.map(field => field._id))
    const current = Fields.findFieldsByCodeSquare(code, square, validIn ?? new Date()).fetch()
    // Fetched before the archiving, since passOn needs the documents themselves afterwards.
    const gone = Fields.find(owned(current.map(field => field._id).filter(id => !kept.has(id)))).fetch()
    Fields.archiveFields(gone.map(field => field._id))
    // With two entries in the list, both get can_update false.
    const alone = listed.length === 1
    const begun: Field[] = []
    for (const { _id, ...given } of listed) {
      const { name, valid_to } = given
      const values = {
        ...given,
        ...(name && { name_na: latinise(name) }),
        ...(valid_to && { valid_to: endOfDay(valid_to) }),
        can_update: alone,
        last_update: new Date(),
      }
      if (_id) Fields.change(ownedAlive(_id), { $set: values })
      else begun.push(insertOnBlock(code, square, values))
    }
    passOn(gone, begun)
  })
})

/** Where one field became several, or several one, it is clear what grows on the new ones; else the farmer will say. */
function passOn(gone: Field[], begun: Field[]): void {
  const [field, made] = [gone[0], begun[0]]
  if (!field || !made) return
  // The earliest start counts: parts from 1 April and 1 March give 1 March.
  const at = begun.reduce((first, { valid_from }) => (valid_from < first ? valid_from : first), made.valid_from)
  // One gone and two begun is a division, as is one for one; two gone and one begun is a merger.
  // Two for two calls neither.
  if (gone.length === 1) fieldDivided({ field, parts: begun, at })
  else if (begun.length === 1) fieldsMerged({ fields: gone, made, at })
}

function insertOnBlock(code: string, square: string, values: Record<string, unknown>): Field {
  const block = EagriLandAreas.findEagriLandAreaByCodeSquareUser(code, square, currentCaller().user)
  if (!block?.land_area) throw new Failure(404, 'common.notFound')
  // The order of the keys matters: a start from the list replaces the present moment, while
  // land_area and polygon come last and so are the block's.
  const id = Fields.insert({
    valid_from: new Date(),
    ...values,
    land_area: block.land_area,
    polygon: outlineIn(block.land_area) ?? block.polygon,
  })
  return Fields.findOne(id)!
}
