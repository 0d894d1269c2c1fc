import { dayOf, endOfDay, startOfDay } from '../../../core/data/dates.ts'
import { isTangled, oturf, Tangled } from '../../../core/data/geometry/index.ts'
import type { Field } from '../../../fields/data/fields.ts'
import { borneOut, storedHectares } from '../../../fields/data/outlineCheck.ts'
import { mayBeOtherLand } from '../../../fields/data/sizeChange.ts'
import { Failure, same } from '../../../platform/data.ts'
import type { ListedField } from '../../data/landBlocks.ts'

// What becomes of a block's fields when their list is saved, as plain values that `updateFields.ts` carries out.

export interface ListedRow {
  given: ListedField
  /** As it is stored; new ones aren't yet. */
  field?: Field | undefined
  /** Of a new field that takes the place of what an ended one became: the land of that one. */
  land?: Pick<Field, 'land_area' | 'polygon'> | undefined
}

interface SavedList {
  rows: readonly ListedRow[]
  /** Fields of the day that the list no longer has. */
  gone: readonly Field[]
  /** The ends of all fields that the block has, had and will have. */
  ever: readonly Pick<Field, 'valid_to'>[]
  day: Date
  now: Date
  resizedSince?: Date | undefined
}

/**
 * A new field `begins`. One whose land is another since `ends`, and goes on as a new one; one `makesWay` that ends by its own
 * last day as new ones begin. Any other `stays`, maybe with another name.
 */
type Fate = 'begins' | 'ends' | 'makesWay' | 'stays'

export interface PlannedRow extends ListedRow {
  fate: Fate
  /** Of a new field the one whose land it takes, if that can be told. */
  giver?: Field | undefined
  /** Those whose land a field has together from now on: its own outline would not bear the hectares out. */
  joined?: readonly Field[] | undefined
}

export interface ListPlan {
  rows: PlannedRow[]
  /** When what takes the place of other fields begins. */
  at: Date
}

export function planOf({ rows, gone, ever, day, now, resizedSince }: SavedList): ListPlan {
  const starts = rows.filter(({ given }) => !given._id).map(({ given }) => given.valid_from ?? now)
  const since = resizedSince && (dayOf(resizedSince) === dayOf(now) ? now : startOfDay(resizedSince))
  const [begin = since ?? startOfDay(day)] = starts.toSorted((one, other) => +one - +other)

  const makesWay = (field: Field, { valid_to }: ListedField) =>
    !!valid_to && starts.length > 0 && startOfDay(valid_to) <= begin && (!field.valid_to || field.valid_to > begin)
  /** Gives land to a new field, takes that of one which is gone, or has had other hectares before. */
  function isReshaped(field: Field, { size }: ListedField): boolean {
    const had = field.size ?? 0
    const has = size ?? had
    if (since && mayBeOtherLand(had, has)) {
      if (since <= field.valid_from) throw new Failure(501, 'fields.size.notThen')
      return true
    }
    return has < had ? starts.length > 0 : has > had && gone.length > 0
  }
  function fateOf({ given, field }: ListedRow): Fate {
    if (!given._id) return 'begins'
    // one that ends on the day on which it is divided has had all of its land until then
    const isDividedFirst = () => endOfDay(given.valid_to!) > begin && isReshaped(field!, given)
    if (field && makesWay(field, given) && !isDividedFirst()) return 'makesWay'
    return field && isReshaped(field, given) ? 'ends' : 'stays'
  }

  const planned = rows.map(row => ({ ...row, fate: fateOf(row) }))
  const givers = giversOf(planned, gone)
  const joining = joiningOf(planned, gone, starts.length > 0)
  const replaced = planned.flatMap(({ field, fate }) => (field && fate !== 'stays' ? field : []))
  const onceFree = (from: Date) => afterThose([...gone, ...replaced], ever, from, now)
  return {
    rows: planned.map(row => {
      if (row.fate !== 'begins') return { ...row, joined: joining.get(row) }
      const valid_from = onceFree(row.given.valid_from ?? now)
      return { ...row, given: { ...row.given, valid_from }, giver: givers.get(row) }
    }),
    at: onceFree(begin),
  }
}

/** Hectares tell which field a new one was cut off: the one that has lost just as many, or else the least more. */
function giversOf(planned: readonly PlannedRow[], gone: readonly Field[]): Map<PlannedRow, Field> {
  const over = [...gone, ...planned.flatMap(({ field, fate }) => (field && fate === 'makesWay' ? field : []))]
  const lost = planned.flatMap(({ given, field, fate }) =>
    field && fate === 'ends' ? { field, hectares: (field.size ?? 0) - (given.size ?? field.size ?? 0) } : [],
  )
  // what has taken the place of several has a share of each
  if (over.length === 1) lost.unshift({ field: over[0]!, hectares: over[0]!.size ?? 0 })
  const givers = new Map<PlannedRow, Field>()
  const begun = planned.filter(({ fate }) => fate === 'begins')
  for (const row of begun.sort((one, other) => (other.given.size ?? 0) - (one.given.size ?? 0))) {
    const size = row.given.size ?? 0
    const enough = lost.filter(({ hectares }) => hectares >= size || !mayBeOtherLand(size, hectares))
    const [giver] = enough.sort((one, other) => one.hectares - other.hectares)
    if (!size || !giver) continue
    giver.hectares -= size
    givers.set(row, giver.field)
  }
  return givers
}

/**
 * The editor names whole days, and land is divided and joined in the course of one. What takes its place begins after
 * that: until then it would count twice, and a field that had no time of its own would take the work that was written
 * down on it out of the record books.
 */
function afterThose(
  former: readonly Pick<Field, 'valid_from'>[],
  ever: readonly Pick<Field, 'valid_to'>[],
  begin: Date,
  now: Date,
): Date {
  const end = endOfDay(begin)
  const begun = former.map(({ valid_from }) => valid_from).filter(at => at >= begin && at < end && at <= now)
  const ended = ever.flatMap(({ valid_to: at }) => (at && at > begin && at < end ? at : []))
  const last = Math.max(...[...begun, ...ended].map(Number))
  if (!Number.isFinite(last)) return begin
  return new Date(Math.max(last + 1, dayOf(begin) === dayOf(now) ? now.getTime() : 0))
}

const isGrown = ({ given, field }: ListedRow): boolean => (given.size ?? 0) > (field?.size ?? Infinity)

/** Whether hectares are no more than the outlines of fields have. */
const isBorneOut = ({ size = 0 }: ListedField, fields: readonly Field[]) =>
  size <= fields.reduce((sum, { polygon }) => sum + (polygon ? storedHectares(polygon) : 0), 0) * (1 + borneOut)

/**
 * Whose land each field has that got some of those which are gone, or else of those that have less. Where that is several, nobody has
 * said how they share it: the last one may lie on the land of all, as a new field between them would, until somebody draws the border.
 */
function joiningOf(
  rows: readonly PlannedRow[],
  gone: readonly Field[],
  isShared: boolean,
): ReadonlyMap<PlannedRow, readonly Field[]> {
  const grown = rows.filter(row => isGrown(row) && row.field?.polygon)
  // one that has hardly more leaves that land to the others, or to a new field
  const isOnlyOne = grown.length === 1 && gone.length > 0 && !isShared
  const takers = isOnlyOne ? grown : grown.filter(({ given, field }) => !isBorneOut(given, [field!]))
  const smaller = rows.flatMap(row => (row.fate === 'ends' && !isGrown(row) && row.field?.polygon ? row.field : []))
  return new Map(
    takers.map(row => {
      const own = row === takers.at(-1) ? takers : [row]
      const land = [...gone, ...own.map(({ field }) => field!)]
      return [row, isBorneOut(row.given, land) ? land : [...land, ...smaller]]
    }),
  )
}

/** The outline of fields together; none where one of them has none. */
export function outlineTogether(fields: readonly Field[]): Field['polygon'] {
  const outlines = fields.flatMap(({ polygon }) => polygon ?? [])
  if (outlines.length < fields.length) return undefined
  // parts made in the list all have the outline of their block
  if (outlines.every(outline => same(outline, outlines[0]))) return outlines[0]
  if (isTangled(...outlines)) throw new Tangled()
  return oturf.unionAll(outlines)?.geometry
}
