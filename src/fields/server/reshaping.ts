import { dayOf, startOfDay } from '../../core/data/dates.ts'
import { currentCaller, Failure, unchangedSince } from '../../platform/data.ts'
import { answer, transact } from '../../platform/server.ts'
import { fieldToChange } from '../data/endedFields.ts'
import { Fields, FieldsApi, withOutline } from '../data/fields.ts'
import { fieldDivided } from '../data/hangsOnField.ts'
import { mustHaveLand, soundOutline, storedHectares } from '../data/outlineCheck.ts'
import '../data/passedOn.ts'

answer(FieldsApi.reshapeField, ({ _id, polygon, since, before }) =>
  transact(() => {
    const field = fieldToChange(_id)
    const outline = soundOutline(polygon)
    unchangedSince(field, before, { polygon: outline })
    const size = storedHectares(outline)
    mustHaveLand(size)
    const now = new Date()
    // what was done this morning was done on the land as it was
    const at = dayOf(since) === dayOf(now) ? now : startOfDay(since)
    if (at <= field.valid_from || (field.valid_to && at >= field.valid_to))
      throw new Failure(501, 'fields.size.notThen')
    const { _id: _, created: _c, ...kept } = field
    const made = Fields.insert({
      ...kept,
      polygon: outline,
      size,
      valid_from: at,
      previous_field_id: _id,
      can_update: false,
      last_update: now,
    })
    const part = Fields.findOne(made)!
    Fields.updateValidTo(currentCaller().userId, _id, new Date(at.getTime() - 1))
    fieldDivided({ field, parts: [part], at })
    return withOutline(part)
  }),
)
