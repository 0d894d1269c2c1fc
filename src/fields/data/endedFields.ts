import { Failure, owned, ownedAlive } from '../../platform/data.ts'
import { dayOf } from '../../core/data/dates.ts'
import { yearReaped } from '../../crops/data/annualCrops.ts'
import { type Field, Fields } from './fieldRecords.ts'
import { BECAME, MADE_OF, nextTo, notTakenBack, relativesOf } from './relatives.ts'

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

type Linked = Pick<
  Field,
  '_id' | 'created' | 'archived' | 'valid_from' | 'valid_to' | 'previous_field_id' | 'joined_into' | 'returned'
>
const LINKED = {
  created: 1,
  archived: 1,
  valid_from: 1,
  valid_to: 1,
  previous_field_id: 1,
  joined_into: 1,
  returned: 1,
} as const

/** Since when the farm has known the field, or what that was divided or joined from. */
export const firstKnown = (field: Linked): Date =>
  new Date(Math.min(...[field, ...relativesOf([field], MADE_OF)].map(({ created }) => created.getTime())))

/** What took the field's place when it ended, archived or not. */
export function successorsOf(field: Linked): Linked[] {
  const end = field.valid_to
  if (!end) return []
  const next = Fields.find(nextTo([field], [BECAME]), { fields: LINKED })
    .fetch()
    .filter(({ valid_from }) => valid_from >= end)
  return notTakenBack(field, next)
}

/** Land that was given up before anything is ripe in a year is nothing to plan that year with, nor to apply for subsidies with. */
export const isGivenUpBefore = (year: number, field: Linked): boolean =>
  !!field.valid_to && yearReaped(dayOf(field.valid_to)) < year && !goesOn(field)

/** Whether others that are there have the land of a field, and only from a day on. */
export const isOthersSince = (field: Linked, day: Date): boolean =>
  successorsOf(field).some(each => each.valid_from >= day && (!each.archived || goesOn(each)))

/** Whether a field has the land since: one that was archived has it no more, unless that has become others itself. */
function goesOn(field: Linked, asked = new Set<string>()): boolean {
  // land that was divided and joined again and again comes to each field on many ways
  if (asked.has(field._id)) return false
  asked.add(field._id)
  // what became others on the day on which it began has no end of its own
  const next = successorsOf({ ...field, valid_to: field.valid_to ?? field.valid_from })
  return next.some(each => !each.archived || goesOn(each, asked))
}

/**
 * Land for an instant: what fields give to a new one, or have together before others divide it anew, is a field itself on the way
 * there. It begins and ends at one instant and is archived, but crops, groups and plans pass through it as through any other, and
 * the crops stay on record there: by that what is put right later finds its way.
 */
export const isForAnInstant = ({ valid_from, valid_to }: Pick<Linked, 'valid_from' | 'valid_to'>) =>
  Number(valid_to) === Number(valid_from)

/** Whether crops can be put right there: also on land for an instant, though it is archived. */
export function mayHaveCrops(fieldId: string): boolean {
  const field = Fields.findOne(owned(fieldId), { fields: LINKED })
  return !!field && (!field.archived || isForAnInstant(field))
}

/** The field, or the one that its land was cut off for an instant. */
export const uncutFieldOf = (field: Pick<Linked, '_id' | 'valid_from' | 'valid_to' | 'previous_field_id'>): string =>
  (isForAnInstant(field) && field.previous_field_id) || field._id

/**
 * What became of an ended field: `ids` are the fields that had its land last, archived or not, and `meanwhile` those between. `told`
 * is when somebody wrote down that it became others.
 */
export function lastOnLand(field: Linked): { ids: string[]; meanwhile: string[]; told: Date } | undefined {
  const successors = successorsOf(field)
  if (!successors.length) return undefined
  const last = new Set<string>()
  const meanwhile = new Set<string>()
  const follow = (fields: readonly Linked[]) => {
    for (const each of fields) {
      const later = successorsOf(each)
      if (!later.length) last.add(each._id)
      else if (!meanwhile.has(each._id)) {
        meanwhile.add(each._id)
        follow(later)
      }
    }
  }
  follow(successors)
  const told = new Date(Math.min(...successors.map(({ created }) => Number(created))))
  return { ids: [...last], meanwhile: [...meanwhile], told }
}

/** Whether what it was made of, or what it became, has its land in its own time, as once a division was taken back. */
export function isLandTaken(field: Linked): boolean {
  const isThere = ({ archived, valid_from, valid_to }: Readonly<Linked>) =>
    !archived && (!field.valid_to || valid_from < field.valid_to) && (!valid_to || valid_to > field.valid_from)
  return [...relativesOf([field], MADE_OF), ...relativesOf([field], BECAME)].some(isThere)
}

/** Land that was divided or joined would count twice if what it was and what it became were there at one time. */
export function mustHaveItsLand(field: Linked): void {
  if (isLandTaken(field)) throw new Failure(501, 'fields.landIsTaken')
}
