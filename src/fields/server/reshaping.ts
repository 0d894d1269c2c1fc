import { dayOf, startOfDay } from '../../core/data/dates.ts'
import { currentCaller, Failure, ownedAlive, unchangedSince } from '../../platform/data.ts'
import { answer, transact } from '../../platform/server.ts'
import { fieldToChange } from '../data/endedFields.ts'
import { type Field, Fields, FieldsApi, withOutline } from '../data/fields.ts'
import { fieldCorrected, fieldDivided } from '../data/hangsOnField.ts'
import { hectaresOf, mustHaveLand, soundOutline, storedHectares } from '../data/outlineCheck.ts'
import { mustBeCutSoon } from '../data/stripsPassedOn.ts'
import { measuredByFarmer } from '../data/pastLand.ts'
import { isTyped } from '../data/sizeChange.ts'

/** Ends the field, and gives its successor with other land; until then all stays as it was. */
function goOnWith(field: Field, { size, ...land }: { size: number; polygon?: Field['polygon'] }, since: Date): Field {
  const now = new Date()
  // what was done this morning was done on the land as it was
  const at = dayOf(since) === dayOf(now) ? now : startOfDay(since)
  if (at <= field.valid_from || (field.valid_to && at >= field.valid_to)) throw new Failure(501, 'fields.size.notThen')
  mustBeCutSoon([field], [land.polygon ?? field.polygon])
  const { _id, created: _c, ...kept } = field
  const made = Fields.insert({
    ...kept,
    ...land,
    ...measuredByFarmer(field, size, at),
    valid_from: at,
    previous_field_id: _id,
    last_update: now,
  })
  const part = Fields.findOne(made)!
  Fields.updateValidTo(currentCaller().userId, _id, new Date(at.getTime() - 1))
  fieldDivided({ field, parts: [part], at })
  return part
}

answer(FieldsApi.reshapeField, ({ _id, polygon, since, before }) =>
  transact(() => {
    const field = fieldToChange(_id)
    const outline = soundOutline(polygon)
    unchangedSince(field, before, { polygon: outline })
    const size = storedHectares(outline)
    mustHaveLand(size)
    return withOutline(goOnWith(field, { polygon: outline, size }, since))
  }),
)

answer(FieldsApi.resizeField, ({ _id, size, since, before }) =>
  transact(() => {
    const field = fieldToChange(_id)
    if (!isTyped(field)) throw new Failure(501, 'fields.size.measured')
    unchangedSince(field, before, { size })
    mustHaveLand(hectaresOf(undefined, size))
    if (since) return goOnWith(field, { size }, since)
    Fields.change(ownedAlive(_id), { $set: { size, last_update: new Date() } })
    fieldCorrected({ field, size })
    return Fields.findOne(_id)!
  }),
)
