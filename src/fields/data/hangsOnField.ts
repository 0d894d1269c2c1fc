import type { MultiPolygon, Polygon } from 'geojson'
import { round } from '../../core/data/numbers.ts'
import { Failure, owned, ownedWhere, type Selector } from '../../platform/data.ts'
import { type Field, Fields, withoutOutline } from './fieldRecords.ts'
import { type Had, type Origins, shareOf, stillAway } from './landOrigins.ts'
import { hectaresAtFirst, otherSince } from './pastLand.ts'
import { formerLand } from './relatives.ts'
import { mayBeOtherLand } from './sizeChange.ts'

/** A field, as far as those care who hang something on it. */
export interface Plot {
  _id: string
  /** Hectares. */
  size?: number | undefined
  polygon?: Polygon | MultiPolygon | undefined
}

export interface Ending {
  field: Plot
  /** The last instant of the field, and the first one of what takes its place. */
  at: Date
}
export interface Division extends Ending {
  parts: readonly Plot[]
}
export interface Merger {
  /** All that became one. */
  fields: readonly Plot[]
  made: Plot
  at: Date
}

/** A field is there again in place of what it had become, as after a division that was a mistake. */
export interface Return {
  field: Plot
  /** What had its land last; archived by now. */
  parts: readonly Plot[]
  /** What had it between that and the field: only what was done hangs there still. */
  meanwhile: readonly Plot[]
  /** What all of them were made of: of some land a neighbour has a share. */
  origins: Origins
  /** The last instant that it had before. */
  at: Date
  /** When it was written down that it became others, which may have been later. */
  told: Date
}

/** The hectares of a field were wrong, also in the past. */
export interface Correction {
  field: Field
  /** What it has in place of `field.size`. */
  size: number
  /** Its new outline, where a border was drawn that had been left open. */
  polygon?: Plot['polygon']
  /** Since when, if it had others before: what grows there goes by them, what was harvested before stays. */
  since?: Date | undefined
}

/** The same once it is written, with the field as it stands now: some past days may have kept their hectares. */
export interface Corrected extends Correction {
  now: Field
}

/** Changes a record after `what` has become of its field. `all` are the records that hang there, as they were before. */
type Told<W, D = unknown> = (record: D, what: W, all: readonly D[]) => void

interface Hanging<D> {
  collection: { find(selector: Selector, options: { limit: number }): { fetch(): D[] } }
  /** Where a record names its field: "field_id", or "land_areas.land_area_id" for a list of fields. */
  by: string
  /** Where nobody has as many as `MOST`, or each takes longer to change. */
  most?: Most
  /** The field ends, maybe on a day to come, and nothing takes its place. */
  ended?: Told<Ending, D>
  /** Parts take the field's place: what is done stays with it, what grows or is planned passes to them. */
  divided?: Told<Division, D>
  /** One field takes the place of several. A record that hung on two of them is told once. */
  merged?: Told<Merger, D>
  /** The field takes its place again. A record that hung on two of its parts is told once. */
  returned?: Told<Return, D>
  corrected?: Told<Corrected, D>
  /** The same of several fields at once, for records that hang on many: each is changed once. */
  correctedTogether?: Told<readonly Correction[], D>
  /** The field has other hectares from now on, whether those before were wrong or not. */
  resized?: Told<Correction, D>
}

const everything: Hanging<unknown>[] = []

/**
 * Says what becomes of the records of a collection when the field that they belong to ends, is divided or merged. Each
 * of its living records is handed over, with all of them as they were, in the transaction that changes the field.
 * Archiving a field writes nothing: questions leave out what hangs on archived land, with `onKeptLand`.
 */
export function hangsOnField<D>(hanging: Hanging<D>): void {
  everything.push(hanging as Hanging<unknown>)
}

/** Single records in place of all that hang on the fields. */
interface Entered {
  collection: Hanging<unknown>['collection']
  ids: readonly string[]
}

interface Most {
  records: number
  characters: number
  /** What to do where there are more. */
  refusal: string
}

/**
 * How much may hang on a field that is changed, or on all that become one. Everybody waits while that is done in one transaction. No
 * land has as many in ten years, unless somebody writes them down to that end.
 */
const MOST: Most = { records: 5000, characters: 20_000_000, refusal: 'fields.tooManyRecords' }

function mustBeChangedSoon(found: readonly unknown[], { records, characters, refusal }: Most): void {
  const length = () => found.reduce((sum: number, record) => sum + JSON.stringify(record).length, 0)
  if (found.length > records || length() > characters) throw new Failure(413, refusal)
}

function tell<W>(
  fields: readonly Plot[],
  what: W,
  told: (by: Hanging<unknown>) => Told<W> | undefined,
  entered?: Entered,
): void {
  for (const hanging of everything) {
    const change = told(hanging)
    if (!change || (entered && hanging.collection !== entered.collection)) continue
    // one id at a time: an equality is looked for in the stored text, a list would have every record read
    const places = fields.map(({ _id }) => ({ [hanging.by]: _id }))
    const onThem = ownedWhere({ archived: null, $and: [{ $or: places }] })
    const { most = MOST } = hanging
    const records = hanging.collection.find(onThem, { limit: most.records + 1 }).fetch()
    mustBeChangedSoon(records, most)
    for (const record of records)
      if (!entered || entered.ids.includes((record as Plot)._id)) change(record, what, records)
  }
}

export const fieldEnded = (what: Ending): void => tell([what.field], what, hanging => hanging.ended)

/** The soil stays what it was, whoever has the land. */
function passOnYieldLevel(from: readonly Plot[], to: readonly Plot[]): void {
  const said = { ...owned(from.map(({ _id }) => _id)), yield_level: { $ne: null } }
  const yield_level = Fields.findOne(said, { fields: { yield_level: 1 }, sort: { size: -1 } })?.yield_level
  if (yield_level) Fields.update(owned(to.map(({ _id }) => _id)), { $set: { yield_level } }, { multi: true })
}

/**
 * Whatever is put right on land that was redrawn is put right on all that it has been since, and everybody waits meanwhile. A farm
 * redraws a field once or twice a year at most.
 */
const [MOST_REDRAWN, MOST_FORMER_FIELDS] = [60, 1000]

function mustNotBeRedrawnForever(fields: readonly Plot[]): void {
  const former = formerLand(Fields.find(owned(fields.map(({ _id }) => _id)), withoutOutline).frozen())
  if (former.length > MOST_REDRAWN || former.flat().length > MOST_FORMER_FIELDS)
    throw new Failure(413, 'fields.tooManyRecords')
}

export function fieldDivided(what: Division): void {
  mustNotBeRedrawnForever([what.field])
  passOnYieldLevel([what.field], what.parts)
  tell([what.field], what, hanging => hanging.divided)
}
export function fieldsMerged(what: Merger): void {
  mustNotBeRedrawnForever(what.fields)
  const ids = what.fields.map(({ _id }) => _id)
  passOnYieldLevel(what.fields, [what.made])
  // parts name the field that they were made of; what was joined names what it became, archived or not
  Fields.update(owned(ids), { $set: { joined_into: what.made._id } }, { multi: true })
  tell(what.fields, what, hanging => hanging.merged)
}

/** Records were entered only after their field had become others, and go on with these as if they had been there. */
export const enteredLate = (what: Division | Merger, entered: Entered): void =>
  'made' in what
    ? tell(what.fields, what, hanging => hanging.merged, entered)
    : tell([what.field], what, hanging => hanging.divided, entered)

export const fieldReturned = (what: Return): void =>
  tell([...what.parts, ...what.meanwhile], what, hanging => hanging.returned)

/** What was done before a division stays on as much land of each part as it was, and so on that of its neighbours. */
function keepShare(field: Field): void {
  const began = `parts_began_with.${field._id}`
  Fields.update(
    { ...owned(field.previous_field_id ?? []), [began]: null },
    { $set: { [began]: hectaresAtFirst(field) } },
  )
}

export const fieldResized = (what: Correction): void => tell([what.field], what, hanging => hanging.resized)

export function fieldCorrected(what: Correction): void {
  ownCorrected(what)
  correctedTogether([what])
}

/** The first half of it, where several fields are put right: `correctedTogether` follows with all of them. */
export function ownCorrected(what: Correction): void {
  keepShare(what.field)
  const now = Fields.findOne(owned(what.field._id))
  if (now) tell([what.field], { ...what, since: otherSince(what.field, now), now }, hanging => hanging.corrected)
  fieldResized(what)
}
export function correctedTogether(what: readonly Correction[]): void {
  const fields = what.map(({ field }) => field)
  if (fields.length) tell(fields, what, hanging => hanging.correctedTogether)
}

interface Member {
  land_area_id: string
  /** Hectares of the field that are meant. */
  covered_area?: number | undefined
  /** All that the field has, as the record has noted it. */
  full_area?: number | undefined
}

/** The member on other land: what it has noted was of its own field alone. */
const onto = <M extends Member>(member: M, { _id, size }: Plot): M => ({
  ...member,
  land_area_id: _id,
  ...(member.full_area !== undefined && { full_area: size }),
})

/** A record's list of fields with the parts in place of the whole, each with its share of the hectares. */
export function onParts<M extends Member>(members: readonly M[], { field, parts }: Division): M[] {
  const whole = field.size || parts.reduce((sum, { size = 0 }) => sum + size, 0)
  const share = (hectares: number, size: number) =>
    whole ? Math.round((hectares * size * 10_000) / whole) / 10_000 : hectares / parts.length
  return members.flatMap(member => {
    const { covered_area } = member
    if (member.land_area_id !== field._id) return [member]
    return parts.map(part => ({
      ...onto(member, part),
      ...(covered_area !== undefined && { covered_area: share(covered_area, part.size ?? 0) }),
    }))
  })
}

/** A line that is drawn by hand leaves a part up to so much more or less than whoever has sown it has guessed. */
const DRAWN = 0.15
/** Shares that two measurings of the same land differ by. */
const MEASURED = 0.01
const misfitOf = (size: number, hectares: number): number => Math.abs(size - hectares) / Math.max(size, hectares)
export const isDrawnFor = (size: number, hectares: number): boolean => misfitOf(size, hectares) < DRAWN

/**
 * Of some choices of parts those whose hectares are nearest: several where nobody knows which of them is meant, none where the line is
 * elsewhere.
 */
function nearest(hectares: number, choices: readonly Plot[][]): Plot[][] {
  const misfits = choices.map(parts => {
    const size = parts.reduce((sum, part) => sum + (part.size ?? 0), 0)
    return misfitOf(size, hectares)
  })
  const least = Math.min(...misfits)
  return least < DRAWN ? choices.filter((_, i) => misfits[i]! <= 2 * least + MEASURED) : []
}

const isOnSome = (hectares: number | undefined, { field, parts }: Division): hectares is number =>
  !!hectares && parts.length > 1 && mayBeOtherLand(hectares, field.size ?? 0)

/**
 * The part that a record of some of a field goes on with, if its hectares are clearly nearest to that one's: many a field is divided
 * where two crops meet.
 */
export function ownPart(hectares: number | undefined, division: Division): Plot | undefined {
  if (!isOnSome(hectares, division)) return undefined
  const [own, ...others] = nearest(
    hectares,
    division.parts.map(part => [part]),
  )
  return others.length ? undefined : own?.[0]
}

/** Of more parts many together have any hectares, so that these tell nothing. */
const MOST_TOGETHER = 8

/**
 * The parts that a crop goes on with which was entered for all of a field, and had so many hectares of it: the line was drawn where the
 * crop ends, if one part has these, or some have them together. Where it may be on one or another, all have it until somebody says more.
 */
export function partsSown(hectares: number | undefined, division: Division): readonly Plot[] {
  if (!isOnSome(hectares, division)) return []
  const { parts } = division
  const added = (sets: Plot[][], part: Plot) => [...sets, ...sets.map(set => [...set, part])]
  const together = parts.length > MOST_TOGETHER ? parts.map(part => [part]) : parts.reduce(added, [[]])
  const some = together.filter(({ length }) => length && length < parts.length)
  const fitting = nearest(hectares, some)
  const fewest = Math.min(...fitting.map(({ length }) => length))
  const [own, ...others] = fitting.filter(({ length }) => length === fewest)
  return others.length ? parts : (own ?? [])
}

/** The same as `onParts` for what is still to come: it is for its own part, where the hectares tell that. */
export const onOwnParts = <M extends Member>(members: readonly M[], division: Division): M[] =>
  members.flatMap(member => {
    const own = member.land_area_id === division.field._id && ownPart(member.covered_area, division)
    return own ? [{ ...onto(member, own), covered_area: own.size }] : onParts([member], division)
  })

/** A record's list of fields once one of them has other hectares: what was for all of that field still is, or for more than it has. */
export const onResized = <M extends Member>(
  members: readonly M[],
  { field, size }: { field: Plot; size: number },
): M[] =>
  members.map(member => {
    const { land_area_id, covered_area } = member
    if (land_area_id !== field._id) return member
    const isAll = !!field.size && !!covered_area && !mayBeOtherLand(field.size, covered_area)
    const isMore = !!size && !!covered_area && covered_area > size
    return { ...onto(member, { ...field, size }), ...((isAll || isMore) && { covered_area: size }) }
  })

/** A record's list of fields with the merged one in place of those that it is made of, and their hectares together. */
export function onMerged<M extends Member>(members: readonly M[], { fields, made }: Merger): M[] {
  const ids = new Set(fields.map(field => field._id))
  const merged = members.filter(member => ids.has(member.land_area_id))
  if (!merged[0]) return [...members]
  const covered = merged.flatMap(member => member.covered_area ?? [])
  const whole = {
    ...onto(merged[0], made),
    ...(covered.length && { covered_area: covered.reduce((sum, hectares) => sum + hectares, 0) }),
  }
  return members.flatMap(member => (member === merged[0] ? [whole] : ids.has(member.land_area_id) ? [] : [member]))
}

/** Less is left of rounding alone. */
const LEAST_HECTARES = 0.005

/** What is left of a member once another field has taken its `share`. */
function without<M extends Member>(member: M, share: number): M[] {
  const { covered_area } = member
  if (!share) return [member]
  if ((covered_area ?? 1) * (1 - share) < LEAST_HECTARES) return []
  return [covered_area ? { ...member, covered_area: covered_area * (1 - share) } : member]
}

/**
 * A record's list of fields with one that is there again in place of what it had become. The group has 5 ha of K, to which A gave 3 ha
 * and B 2 ha: A has 3 of these again, and 2 wait for B on K. `asBefore` puts right what has been `counted` so.
 */
export function onFieldBack<M extends Member>(
  members: readonly M[],
  { field, parts, meanwhile, origins }: Return,
  had?: Had,
  asBefore = (counted: number) => counted,
): M[] {
  const land = new Set([field, ...parts, ...meanwhile].map(({ _id }) => _id))
  const away = stillAway(field._id, origins)
  const shared = members.map(member => {
    const { land_area_id } = member
    return { member, share: land.has(land_area_id) ? shareOf(field._id, land_area_id, away, had) : 0 }
  })
  const first = shared.find(({ share }) => share)
  if (!first) return [...members]
  const counted = shared.reduce((sum, { member, share }) => sum + (member.covered_area ?? 0) * share, 0)
  const back = { ...onto(first.member, field), ...(counted && { covered_area: asBefore(round(counted, 4)) }) }
  return shared.flatMap(each => [...(each === first ? [back] : []), ...without(each.member, each.share)])
}

/**
 * Hectares of a plan or a group on a field that is back: as many as it `had` there. Where nobody knows that, what was for all that the
 * field had become is for all of it again.
 */
export function hectaresBack(counted: number, { field, parts }: Return, had: number | undefined): number {
  const { size = Infinity } = field
  const land = parts.reduce((sum, part) => sum + (part.size ?? 0), 0)
  return had === undefined && !mayBeOtherLand(land, counted) ? size : Math.min(had ?? counted, size)
}
