import { Failure, owned, ownedAlive, same, t, unchangedSince } from '../../platform/data.ts'
import { answer, transact } from '../../platform/server.ts'
import { isOthersSince, lastOnLand, mustHaveItsLand, sameInstant } from '../data/endedFields.ts'
import { type Field, withoutOutline } from '../data/fieldRecords.ts'
import { Fields, FieldsApi } from '../data/fields.ts'
import { fieldEnded, fieldReturned } from '../data/hangsOnField.ts'
import { originsOf } from '../data/landOrigins.ts'
import { goOnSinceOtherDay } from '../data/lateCrops.ts'
import { BECAME, MADE_OF, relativesOf } from '../data/relatives.ts'

/** Whether a field that has ended is to be there for longer, on land of its own. */
function goesOnLonger(field: Field, valid_to: Date | undefined): boolean {
  const { valid_to: end } = field
  if (!end || (valid_to && valid_to <= end)) return false
  // what has its land from then on still has it: only the day was wrong
  return !valid_to || !isOthersSince(field, valid_to)
}

/** The field is there again in place of what it had become, if it had become anything, as after a division that was a mistake. */
function takePlaceAgain(field: Field): void {
  const last = lastOnLand(field)
  if (!last) return
  const parts = Fields.find(owned(last.ids), withoutOutline).fetch()
  const meanwhile = Fields.find(owned(last.meanwhile), withoutOutline).fetch()
  const origins = originsOf([...parts, ...meanwhile])
  fieldReturned({ field, parts, meanwhile, origins, at: field.valid_to!, told: last.told })
  Fields.update(owned(field._id), { $set: { returned: new Date() } })
}

/** The fields that a field was made of, or became, and that are there in its own time. */
const namesThere = ({ valid_from, valid_to, ...field }: Field, way: typeof MADE_OF): string =>
  relativesOf([field], way)
    .filter(({ archived }) => !archived)
    .filter(other => (!valid_to || other.valid_from < valid_to) && (!other.valid_to || other.valid_to > valid_from))
    .map(({ name }) => name || t('fields.list.unnamed'))
    .join(', ')

answer(FieldsApi.updateFieldValidity, ({ _id, before, ...chosen }) =>
  transact(() => {
    if (!_id) return
    const field = Fields.findOne(ownedAlive(_id))
    if (!field) throw new Failure(404, 'common.notFound')
    unchangedSince(field, before, chosen)
    const valid_from = sameInstant(chosen.valid_from, field.valid_from)
    // without an end the field is open again
    const valid_to = sameInstant(chosen.valid_to, field.valid_to) ?? undefined
    const dated = { ...field, valid_from, valid_to }
    // what had the land before has to leave it first: to archive that would take its years away
    const formers = valid_from < field.valid_from && namesThere(dated, MADE_OF)
    if (formers) throw new Failure(501, t('fields.landIsFormers', { fields: formers }))
    const isLonger = !!field.valid_to && !!valid_to && valid_to > field.valid_to
    const laters = isLonger && namesThere(dated, BECAME)
    if (laters) throw new Failure(501, t('fields.landIsLaters', { fields: laters }))
    mustHaveItsLand(dated)
    // before it is open again: only an ended field tells where its crops went on
    if (goesOnLonger(field, valid_to)) takePlaceAgain(field)
    Fields.change(ownedAlive(_id), { $set: { valid_from, valid_to } })
    if (valid_to && !same(field.valid_to, valid_to)) fieldEnded({ field, at: valid_to })
    if (!same(valid_from, field.valid_from)) goOnSinceOtherDay(field)
  }),
)
