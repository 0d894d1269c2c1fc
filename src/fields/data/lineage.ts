import { type Day, dayOf } from '../../core/data/dates.ts'
import { addUnder, owned, ownedWhere } from '../../platform/data.ts'
import { FieldCrops } from './cropRecords.ts'
import { type Field, Fields, withoutOutline } from './fieldRecords.ts'
import { areOnOneBlock, hectaresAtFirst } from './pastLand.ts'
import { BECAME, MADE_OF, notTakenBack, relativesOf } from './relatives.ts'
import { alive } from './validity.ts'

/** Land of one field that is another's since. */
export interface PassedLand {
  from: Readonly<Field>
  to: Readonly<Field>
  /** How much of the former field went there, and how much of the new one came from it: 1 is all of it. */
  given: number
  taken: number
}

export interface Lineage {
  /** The fields with all that they were made of and became; what was before goes first. */
  fields: readonly Readonly<Field>[]
  became(id: string): readonly PassedLand[]
  madeOf(id: string): readonly PassedLand[]
}

/** The past and the future of fields: how their land was divided and joined, by its hectares. */
export function lineageOf(fields: readonly Readonly<Field>[]): Lineage {
  const known = new Map([...fields, ...relativesOf(fields, MADE_OF, BECAME)].map(field => [field._id, field]))

  const links = new Links()
  const named = [...known.values()].flatMap(field => {
    const [former, joined] = [known.get(field.previous_field_id ?? ''), known.get(field.joined_into ?? '')]
    return [...(former ? [{ former, field }] : []), ...(joined ? [{ former: field, field: joined }] : [])]
  })
  for (const next of groupedBy(named, ({ former }) => former._id).values()) {
    const { former } = next[0]!
    const later = next.map(({ field }) => field)
    for (const { _id } of notTakenBack(former, later)) links.add(former._id, _id)
  }
  const unlinked = [...known.values()].filter(field => !links.before(field._id).length)
  const joined = joinedLongAgo(unlinked).filter(([former]) => !links.after(former._id).length)
  for (const [former, field] of joined) {
    known.set(former._id, former)
    links.add(former._id, field._id)
  }

  const order = formerFirst([...known.keys()], links).map(id => known.get(id)!)
  const passings = order.flatMap(from => {
    const later = links.after(from._id).map(id => known.get(id)!)
    const hectares = (field: Readonly<Field>) => from.parts_began_with?.[field._id] ?? hectaresAtFirst(field)
    return sharesOf(later, hectares).map(([to, given]): PassedLand => ({ from, to, given, taken: 0 }))
  })
  const [became, madeOf] = [groupedBy(passings, each => each.from._id), groupedBy(passings, each => each.to._id)]
  for (const former of madeOf.values())
    for (const [each, taken] of sharesOf(former, ({ from, given }) => (from.size || 0) * given)) each.taken = taken
  return { fields: order, became: id => became.get(id) ?? [], madeOf: id => madeOf.get(id) ?? [] }
}

/** The fields that these were made of, and those that they had been made of before. */
export const formerOf = (ids: readonly string[], { madeOf }: Lineage): Set<string> =>
  reached(ids, id => madeOf(id).map(({ from }) => from._id))

/** The fields that these became, and those that they have become since. */
export const laterOf = (ids: readonly string[], { became }: Lineage): Set<string> =>
  reached(ids, id => became(id).map(({ to }) => to._id))

/** Which fields had the land of this one on an earlier day: how much of each went to it, and how much of it came from each. */
export function landBefore(
  id: string,
  day: Day,
  lineage: Lineage,
  // land that was divided and joined again and again came from each of its former fields on many ways
  known = new Map<string, Omit<PassedLand, 'to'>[]>(),
): Omit<PassedLand, 'to'>[] {
  const before = known.get(id)
  if (before) return before
  const found = new Map<string, Omit<PassedLand, 'to'>>()
  for (const { from, given, taken } of lineage.madeOf(id)) {
    const wasThere = dayOf(from.valid_from) <= day
    for (const each of wasThere ? [{ from, given: 1, taken: 1 }] : landBefore(from._id, day, lineage, known)) {
      const sum = found.get(each.from._id) ?? { given: 0, taken: 0 }
      const shares = { given: sum.given + each.given * given, taken: sum.taken + each.taken * taken }
      found.set(each.from._id, { from: each.from, ...shares })
    }
  }
  const all = [...found.values()]
  known.set(id, all)
  return all
}

/** The fields with all that they were made of, the latest first, and how much of each went to them: 1 is all of it. */
export const withFormerLand = (fieldIds: readonly string[]): ReadonlyMap<string, number> =>
  sharesOfLand(fieldIds, lineageOf(Fields.find(owned(fieldIds), withoutOutline).frozen()))

export function sharesOfLand(fieldIds: readonly string[], lineage: Lineage): ReadonlyMap<string, number> {
  const shares = new Map(fieldIds.map(id => [id, 1]))
  const former = formerOf(fieldIds, lineage)
  for (const { _id } of [...lineage.fields].reverse())
    if (former.has(_id) && !shares.has(_id)) {
      const share = lineage.became(_id).reduce((sum, { to, given }) => sum + given * (shares.get(to._id) ?? 0), 0)
      shares.set(_id, Math.min(1, share))
    }
  return shares
}

function reached(ids: readonly string[], next: (id: string) => string[]): Set<string> {
  const found = new Set(ids.flatMap(next))
  // a set goes on to what is added meanwhile
  for (const id of found) for (const each of next(id)) found.add(each)
  return found
}

/** Which field was there before which, by their ids. */
class Links {
  private readonly former = new Map<string, Set<string>>()
  private readonly later = new Map<string, Set<string>>()

  add(former: string, later: string): void {
    if (former === later) return
    this.former.set(later, (this.former.get(later) ?? new Set()).add(former))
    this.later.set(former, (this.later.get(former) ?? new Set()).add(later))
  }
  before(id: string): string[] {
    return [...(this.former.get(id) ?? [])]
  }
  after(id: string): string[] {
    return [...(this.later.get(id) ?? [])]
  }
}

/**
 * Fields did not always say what they were joined into. There a crop that grew on tells it: it ended when the new field
 * began on the same soil block.
 */
function joinedLongAgo(fields: readonly Readonly<Field>[]): [former: Readonly<Field>, field: Readonly<Field>][] {
  const beginnings = [...new Set(fields.map(field => field.valid_from.getTime()))].map(time => new Date(time))
  const passedOn = { ...alive, parent_id: null, passed_on: true, valid_to: { $in: beginnings } }
  const crops = beginnings.length ? FieldCrops.find(ownedWhere(passedOn)).frozen() : []
  if (!crops.length) return []
  const ended = new Map(crops.map(({ land_area_id = '', valid_to }) => [land_area_id, valid_to?.getTime()]))
  const former = Fields.find(ownedWhere({ _id: { $in: [...ended.keys()] } })).frozen()
  return fields.flatMap(field =>
    former
      .filter(one => ended.get(one._id) === field.valid_from.getTime() && areOnOneBlock(one, field))
      .map((one): [Readonly<Field>, Readonly<Field>] => [one, field]),
  )
}

function formerFirst(ids: readonly string[], links: Links): string[] {
  const order = new Set<string>()
  const entered = new Set<string>()
  function enter(id: string): void {
    if (entered.has(id)) return
    entered.add(id)
    links.before(id).forEach(enter)
    order.add(id)
  }
  ids.forEach(enter)
  return [...order]
}

/** How much each has of them all. */
function sharesOf<T>(all: readonly T[], hectares: (one: T) => number | undefined): [T, number][] {
  const whole = all.reduce((sum, one) => sum + (hectares(one) || 0), 0)
  return all.map(one => [one, whole ? (hectares(one) || 0) / whole : 1 / all.length])
}

function groupedBy<T>(all: readonly T[], key: (one: T) => string): Map<string, T[]> {
  const groups = new Map<string, T[]>()
  for (const one of all) addUnder(groups, key(one), one)
  return groups
}
