import { companyIdByUser, currentCaller, Failure, latinise, owned } from '../../../platform/data.ts'
import { answer, transact } from '../../../platform/server.ts'
import { endOfDay } from '../../../core/data/dates.ts'
import { Fields } from '../../../fields/data/fields.ts'
import { EagriLandAreas, EagriLandAreasApi, ListedField } from '../../data/landBlocks.ts'
import { outlineIn } from './outlines.ts'

/** Makes the fields of a block those of the list: what is missing from it is archived, what is new begins. */
answer(EagriLandAreasApi.updateFields, ({ code, square, fields, validIn }) => {
  if (!code || !square) return
  transact(() => {
    const listed = fields.map(field => ListedField.clean(field, { insert: false, clearing: true }))
    const kept = new Set(listed.map(field => field._id))
    const current = Fields.findFieldsByCodeSquare(code, square, validIn ?? new Date()).fetch()
    Fields.archiveFields(current.map(field => field._id).filter(id => !kept.has(id)))
    const alone = listed.length === 1
    for (const { _id, ...given } of listed) {
      const { name, valid_to } = given
      const values = {
        ...given,
        ...(name && { name_na: latinise(name) }),
        ...(valid_to && { valid_to: endOfDay(valid_to) }),
        can_update: alone,
        last_update: new Date(),
      }
      if (_id) Fields.update(owned(_id), { $set: values })
      else insertOnBlock(code, square, values)
    }
  })
})

function insertOnBlock(code: string, square: string, values: Record<string, unknown>): void {
  const { userId, user } = currentCaller()
  const block = EagriLandAreas.findEagriLandAreaByCodeSquareUser(code, square, user)
  if (!block?.land_area) throw new Failure(404, 'common.notFound')
  Fields.insert({
    valid_from: new Date(),
    ...values,
    user_id: userId,
    company_id: companyIdByUser(userId),
    land_area: block.land_area,
    polygon: outlineIn(block.land_area) ?? block.polygon,
    created: new Date(),
  })
}
