import { Failure, owned, ownedAlive, ownedWhere } from '../../platform/data.ts'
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

/** Whether a field has the land since: one that was archived has it no more, unless that has become others itself. */
function goesOn(field: Linked): boolean {
  // what became others on the day on which it began has no end of its own
  const next = successorsOf({ ...field, valid_to: field.valid_to ?? field.valid_from })
  return next.some(each => !each.archived || goesOn(each))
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

/** What a field became together with others, whole or with a piece that was cut off it; nothing if it was only divided. */
function joinedFieldOf(field: Linked, next: readonly Linked[]): string | undefined {
  const piece = next.find(each => each.joined_into && isForAnInstant(each))
  return piece?.joined_into ?? next.find(({ _id }) => _id === field.joined_into)?._id
}

/** One field that was made of others: what `became` it, fields or pieces of them, and the `parts` of those that gave pieces. */
interface Joining {
  made: string
  became: readonly Linked[]
  parts: readonly Linked[]
}

/** How a field was made, and all others that were made with land of the same fields: these may have given pieces to several. */
function joiningsWith(joined: string): Joining[] {
  const found: Joining[] = []
  const all = new Set([joined])
  // a set goes on to what is added meanwhile
  for (const made of all) {
    const became = Fields.find(ownedWhere({ joined_into: made }), { fields: LINKED }).fetch()
    const parts = dividedWith(became.filter(isForAnInstant))
    for (const { joined_into } of parts.filter(isForAnInstant)) if (joined_into) all.add(joined_into)
    found.push({ made, became, parts })
  }
  return found
}

/**
 * All fields that became others together: `wholes` as they were before, and `next` what took their places.
 *
 * A and B each gave 2 ha to a new C, so each became its rest and a piece, and both pieces became C. Once C and the rests are
 * archived and A is opened again, `wholes` are A and B, and `next` the rests and the pieces. As long as the rest of B is still
 * there, B has its land, and A stands for itself alone.
 */
function endedWith(field: Linked, next: readonly Linked[]): { wholes: string[]; next: readonly Linked[] } {
  const alone = { wholes: [field._id], next }
  const joined = joinedFieldOf(field, next)
  if (!joined) return alone
  const joinings = joiningsWith(joined)
  // the joined field itself is archived: else this one could not be opened again
  const isStillThere = ({ made, parts }: Joining) =>
    parts.some(({ archived }) => !archived) ||
    (made !== joined && !Fields.findOne(owned(made), { fields: LINKED })?.archived)
  if (joinings.some(isStillThere)) return alone
  return {
    wholes: [...new Set(joinings.flatMap(({ became }) => became.map(uncutFieldOf)))],
    next: [...next, ...joinings.flatMap(({ parts }) => parts)],
  }
}

/** All that fields became when these pieces were cut off them: the pieces themselves, and what was left. */
function dividedWith(pieces: readonly Linked[]): Linked[] {
  if (!pieces.length) return []
  const divisions = pieces.map(({ previous_field_id, valid_from }) => ({ previous_field_id, valid_from }))
  // the same fields may have given land on that day before, which was taken back
  const firstCut = Math.min(...pieces.map(({ created }) => Number(created)))
  return Fields.find(ownedWhere({ $and: [{ $or: divisions }] }), { fields: LINKED })
    .fetch()
    .filter(({ archived }) => !archived || Number(archived) >= firstCut)
}

/**
 * What became of an ended field: `wholes` are all that became others together with it, `ids` the fields that had their land last,
 * archived or not, and `meanwhile` those between. `told` is when somebody wrote down that they became others.
 */
export function lastOnLand(
  field: Linked,
): { wholes: string[]; ids: string[]; meanwhile: string[]; told: Date } | undefined {
  const successors = successorsOf(field)
  if (!successors.length) return undefined
  const { wholes, next } = endedWith(field, successors)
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
  follow(next)
  return {
    wholes,
    ids: [...last],
    meanwhile: [...meanwhile],
    told: new Date(Math.min(...next.map(({ created }) => Number(created)))),
  }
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
