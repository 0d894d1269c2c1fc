import { Failure, owned, ownedAlive, ownedWhere, type Selector } from '../../platform/data.ts'
import { dayOf } from '../../core/data/dates.ts'
import { type Field, Fields } from './fieldRecords.ts'

/** The field as it is, for whoever changes it. One that has ended stays as the seasons and record books know it. */
export function fieldToChange(_id: string): Field {
  const field = Fields.findOne(ownedAlive(_id))
  if (!field) throw new Failure(404, 'common.notFound')
  mustGoOn(field)
  return field
}

/** What hangs on an ended field stays too. */
export const mustNotHaveEnded = (fieldId: string): void => mustGoOn(Fields.findOne(owned(fieldId)))

function mustGoOn(field: Pick<Field, 'valid_to'> | undefined): void {
  if (field?.valid_to && field.valid_to < new Date()) throw new Failure(501, 'fields.ended')
}

/** Forms name the day alone, and a field that was divided has ended, and its parts begun, at an instant of that day. */
export const sameInstant = <D extends Date | null | undefined>(chosen: D, before: Date | undefined): D | Date =>
  chosen && before && dayOf(chosen) === dayOf(before) ? before : chosen

type Linked = Pick<Field, '_id' | 'archived' | 'valid_from' | 'valid_to' | 'previous_field_id' | 'joined_into'>
const LINKED = { archived: 1, valid_from: 1, valid_to: 1, previous_field_id: 1, joined_into: 1 } as const

const madeOf = ({ _id, previous_field_id }: Linked): Selector[] => [
  { joined_into: _id },
  ...(previous_field_id ? [{ _id: previous_field_id }] : []),
]
const becameOf = ({ _id, joined_into }: Linked): Selector[] => [
  { previous_field_id: _id },
  ...(joined_into ? [{ _id: joined_into }] : []),
]

/** Also through fields that are archived: their own parts may still be there. */
function relatives(field: Linked, next: typeof madeOf, known = new Set([field._id])): Linked[] {
  const found = Fields.find(ownedWhere({ $and: [{ $or: next(field) }] }), { fields: LINKED })
    .fetch()
    .filter(({ _id }) => !known.has(_id))
  for (const { _id } of found) known.add(_id)
  return found.flatMap(each => [each, ...relatives(each, next, known)])
}

/** What the field was made of, and what that was made of before, the latest first. */
export function formerLand(id: string): string[] {
  const field = Fields.findOne(owned(id))
  const ended = ({ valid_to }: Linked) => valid_to?.getTime() ?? Infinity
  const former = field ? relatives(field, madeOf) : []
  return former.sort((one, other) => ended(other) - ended(one)).map(({ _id }) => _id)
}

/** Land that was divided or joined would count twice if what it was and what it became were there at one time. */
export function mustHaveItsLand(field: Linked): void {
  const isThere = ({ archived, valid_from, valid_to }: Linked) =>
    !archived && (!field.valid_to || valid_from < field.valid_to) && (!valid_to || valid_to > field.valid_from)
  if ([...relatives(field, madeOf), ...relatives(field, becameOf)].some(isThere))
    throw new Failure(501, 'fields.landIsTaken')
}
