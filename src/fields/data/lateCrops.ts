import { dayOf } from '../../core/data/dates.ts'
import { only, owned, ownedWhere, same } from '../../platform/data.ts'
import {
  archiveCrop,
  type FieldCrop,
  FieldCrops,
  groupsByField,
  growToo,
  inGroups,
  onField,
  withParts,
} from './cropRecords.ts'
import { countsFrom, harvestYear, onNewLand } from './cropReports.ts'
import { isForAnInstant, successorsOf } from './endedFields.ts'
import { type Field, Fields, withoutOutline } from './fieldRecords.ts'
import { FieldsGroups, withoutOutlines } from './groupRecords.ts'
import { keptFromGroup } from './grownCrops.ts'
import { type Division, enteredLate, type Merger } from './hangsOnField.ts'
import { isDrawnFor } from './ownPart.ts'
import { type Lineage, lineageOf } from './lineage.ts'
import { eachWhole } from './passedOnCrops.ts'
import { isMeasuredAlike, mayBeOtherLand } from './sizeChange.ts'
import { alive, overlapping, validAt } from './validity.ts'

// Crops of fields that have become others: a sowing may be written down, or put right, only after its land has changed.

interface InRange {
  fieldId: string
  fromDate: Date
  toDate: Date
}
type Place = Pick<FieldCrop, 'land_area_id' | 'valid_from' | 'valid_to'>

/** What the crop's field became when it ended. */
function becameOf({ land_area_id = '' }: Place): Division | Merger | undefined {
  const field = Fields.findOne(owned(land_area_id), withoutOutline)
  if (!field) return undefined
  // several that were divided anew had been one for an instant
  const next = successorsOf({ ...field, valid_to: field.valid_to ?? (field.archived ? field.valid_from : undefined) })
  if (!next.length) return undefined
  const at = new Date(Math.min(...next.map(({ valid_from }) => Number(valid_from))))
  const parts = Fields.find(owned(next.map(({ _id }) => _id)), withoutOutline).fetch()
  const made = parts.find(({ _id }) => _id === field.joined_into)
  if (!made) return { field, parts, at }
  return { fields: Fields.find(ownedWhere({ joined_into: made._id }), withoutOutline).fetch(), made, at }
}

/** The same, if the crop still grew by then. */
function wentOnTo(crop: Place): Division | Merger | undefined {
  const became = becameOf(crop)
  return became && !(crop.valid_to && crop.valid_to <= became.at) ? became : undefined
}

const landOf = (became: Division | Merger) => ('made' in became ? [became.made] : became.parts).map(({ _id }) => _id)
const sinceThen = ({ valid_from }: Place, { at }: Division | Merger) => (valid_from > at ? valid_from : at)

/** All places that follow from one, each once: land that was divided and joined again and again comes to each of them on many ways. */
function following(crop: Place, next: (place: Place) => Place[]): Place[] {
  const found = new Map<string, Place>()
  for (let places = next(crop); places.length; places = places.flatMap(next)) {
    const keyOf = ({ land_area_id, valid_from }: Place) => `${land_area_id} ${Number(valid_from)}`
    places = [...new Map(places.map(place => [keyOf(place), place])).values()].filter(place => !found.has(keyOf(place)))
    for (const place of places) found.set(keyOf(place), place)
  }
  return [...found.values()]
}

/** Where and when a crop goes on, once it is entered. */
export const laterPlaces = (crop: Place): Place[] => following(crop, nextPlaces)
function nextPlaces(crop: Place): Place[] {
  const became = wentOnTo(crop)
  if (!became) return []
  const valid_from = sinceThen(crop, became)
  return landOf(became).map(land_area_id => ({ land_area_id, valid_from, valid_to: crop.valid_to }))
}

/** Where and when a crop would have stood before its field began. */
export function earlierPlaces(crop: Place): Place[] {
  // of land that was divided and joined again and again all places have the same family tree
  let lineage: Lineage | undefined
  return following(crop, ({ land_area_id = '', valid_from, valid_to }) => {
    const field = Fields.findOne(owned(land_area_id), withoutOutline)
    if (!field || dayOf(field.valid_from) <= dayOf(valid_from)) return []
    const until = valid_to && valid_to < field.valid_from ? valid_to : field.valid_from
    if (!lineage?.madeOf(field._id).length) lineage = lineageOf([field])
    return lineage.madeOf(field._id).map(({ from }) => ({ land_area_id: from._id, valid_from, valid_to: until }))
  })
}

/** What grows on a field in a range, or on what that becomes in it: each crop as it was sown, until it leaves the land. */
export function cropsGrowing({ fieldId, fromDate, toDate }: InRange, userId: string | undefined): FieldCrop[] {
  const first = { land_area_id: fieldId, valid_from: fromDate, valid_to: toDate }
  const later = laterPlaces(first)
  const groups = later.length ? groupsByField(userId) : undefined
  const asked = new Set<string>()
  // of hundreds of parts in one group the first is asked for what that grows
  function on({ land_area_id = '', valid_from }: Place): FieldCrop[] {
    const keyOf = (group: string) => `${group} ${Number(valid_from)}`
    const unasked = (groups?.get(land_area_id) ?? []).filter(group => !asked.has(keyOf(group)))
    for (const group of unasked) asked.add(keyOf(group))
    const place = groups ? inGroups(land_area_id, unasked) : onField(land_area_id, userId)
    return FieldCrops.growingAt(place, valid_from, toDate, userId).fetch()
  }
  const crops = [first, ...later].flatMap(on)
  return eachWhole([...new Map(crops.map(crop => [crop._id, crop])).values()])
}

const nextOf = (crop: FieldCrop, became: Division | Merger, archived: Date | null = null): FieldCrop[] =>
  FieldCrops.find(
    ownedWhere({
      archived,
      parent_id: null,
      crop_id: crop.crop_id,
      land_area_id: { $in: landOf(became) },
      // whoever has put its sowing right there has said when it began on the former land
      ...(crop.valid_from > became.at ? { valid_from: crop.valid_from } : validAt(became.at)),
    }),
  ).fetch()

/**
 * They go on with the land, as they would have if they had been known when that changed. What left its land first goes first: by
 * the time that land is joined all that comes to it is there, and goes on from it once.
 */
export function goOnWithLand(crops: readonly FieldCrop[]): void {
  const waiting = new Map<string, Division | Merger>()
  const wait = (crop: FieldCrop) => {
    const became = wentOnTo(crop)
    if (became) waiting.set(crop._id, became)
  }
  crops.forEach(wait)
  while (waiting.size) {
    const [_id, became] = [...waiting].reduce((one, other) => (other[1].at < one[1].at ? other : one))
    waiting.delete(_id)
    const crop = FieldCrops.findOne({ _id, archived: null })
    if (!crop || isEnteredAnew(crop)) continue
    // what it grows together with goes on with the hectares of both
    const staying = 'made' in became ? nextOf(crop, became).flatMap(takeBack) : []
    enteredLate(became, { collection: FieldCrops, ids: [_id] })
    for (const next of [...nextOf(crop, became), ...staying]) wait(next)
  }
}

/** Whether a crop begins on land for an instant: it stays on record there, though it has had no time of its own. */
function wasForAnInstant({ land_area_id = '', valid_from }: FieldCrop, at: Date): boolean {
  const field = Fields.findOne(owned(land_area_id), withoutOutline)
  return !!field && isForAnInstant(field) && same(valid_from, at)
}

/**
 * What changes in a crop's record on the old land once the crop goes on elsewhere. One that was only planned has never been there.
 * A crop of one summer still counts in that, though its day of harvest is no longer known here.
 */
export const left = (crop: FieldCrop, at: Date): Partial<FieldCrop> =>
  crop.valid_from < at || wasForAnInstant(crop, at)
    ? { valid_to: at, passed_on: true, show_first_year_in_report: countsFrom(crop) <= crop.valid_from }
    : { archived: at }

/** Fields became others on another day than was written down. */
interface OtherDay {
  /** The former fields. */
  ids: string[]
  /** The day that was written down first. */
  before: Date
  /** The right one. */
  at: Date
}

/**
 * Fields became others on another day than was written down first. A was divided into B and C on 1 July, as it was said, and then B and
 * C get 1 October for their first day. This is told of each of them, as it was before; with the last one A's crops have left it on
 * 1 October too, and wheat that was harvested in August has never left it.
 */
export function goOnSinceOtherDay({ _id, previous_field_id = '', valid_from: before }: Field): void {
  const formerly = ownedWhere({ $and: [{ $or: [{ joined_into: _id }, { _id: previous_field_id }] }] })
  const former = Fields.find(formerly, withoutOutline).fetch()
  const ids = former.map(field => field._id)
  const onFirstDay = { ...alive, previous_field_id: { $in: ids }, valid_from: before }
  if (!former.length || Fields.find(ownedWhere(onFirstDay)).count()) return
  const { valid_from: at } = Fields.findOne(owned(_id), withoutOutline)!
  const otherDay = { ids, before, at }
  setDayOfLand(otherDay)
  // land that was only there on the way from one division to the next has that day, too
  const onTheWay = former.filter(isForAnInstant)
  Fields.update(owned(onTheWay.map(land => land._id)), { $set: { valid_from: at, valid_to: at } }, { multi: true })
  if (at < before) onTheWay.forEach(goOnSinceOtherDay)
  setDayOfCrops(otherDay)
  if (at > before) onTheWay.forEach(goOnSinceOtherDay)
}

/** Of what nobody can give that day by hand: parts that are archived by now, and groups that had the former fields. */
function setDayOfLand({ ids, before, at }: OtherDay): void {
  const archived = ownedWhere({ previous_field_id: { $in: ids }, valid_from: before, valid_to: null })
  Fields.update(archived, { $set: { valid_from: at } }, { multi: true })
  const groups = ownedWhere({ 'former.land_areas.land_area_id': { $in: ids } })
  for (const { _id, former = [] } of FieldsGroups.find(groups, withoutOutlines).fetch()) {
    const since = former.map(then => (same(then.until, before) ? { ...then, until: at } : then))
    const byDay = since.sort((one, other) => Number(one.until) - Number(other.until))
    FieldsGroups.update(_id, { $set: { former: byDay } })
  }
}

function setDayOfCrops({ ids, before, at }: OtherDay): void {
  const became = becameOf({ land_area_id: ids[0]!, valid_from: at })
  if (!became) return
  const there = { parent_id: null, land_area_id: { $in: ids } }
  const went = { $or: [{ ...alive, passed_on: true }, { archived: before }] }
  leaveOnThatDay(FieldCrops.find(ownedWhere({ ...there, $and: [went] })).fetch(), became)
  if (at > before) return
  // what was harvested between the two days has grown on the new land for a while
  const stayed = { ...there, ...alive, passed_on: { $ne: true }, ...overlapping(became.at) }
  const crops = FieldCrops.find(ownedWhere(stayed)).fetch()
  enteredLate(became, { collection: FieldCrops, ids: crops.map(crop => crop._id) })
  goOnWithLand(crops.flatMap(crop => nextOf(crop, became)))
}

/** Crops had left their fields on another day. What is over by the new one has never left them. */
function leaveOnThatDay(crops: readonly FieldCrop[], became: Division | Merger): void {
  const { at } = became
  const there = { ...alive, parent_id: null, land_area_id: { $in: landOf(became) } }
  const found = crops.map(crop => {
    const valid_from = crop.archived ? crop.valid_from : crop.valid_to!
    return { crop, later: FieldCrops.find(ownedWhere({ ...there, crop_id: crop.crop_id, valid_from })).fetch() }
  })
  // of what was sown on fields that were joined the first day counts, and is written last
  found.sort((one, other) => Number(other.crop.valid_from) - Number(one.crop.valid_from))
  for (const { crop, later } of found) {
    // what a field has kept of its group's crop is the group's again on the land that it became
    const next = later.length ? later : [keptFromGroup(crop) ?? []].flat()
    const ends = next.map(({ valid_to, passed_on }) =>
      valid_to && valid_to <= at && !passed_on ? valid_to : undefined,
    )
    // it left the parts on days of their own, and other crops stand there since
    if (!next.length || new Set(ends.map(dayOf)).size > 1) continue
    if (ends[0]) stayUntil(ends[0], crop, later)
    else goOnFrom(at, crop, later)
  }
}

const setWithParts = (crop: FieldCrop, values: Partial<FieldCrop>) =>
  FieldCrops.update(withParts(crop), { $set: values }, { multi: true })

/** The crop has never left its field: what was recorded `later`, on the new land, goes. */
function stayUntil(valid_to: Date, crop: FieldCrop, later: readonly FieldCrop[]): void {
  for (const each of later) archiveCrop(each)
  setWithParts(crop, { archived: null, passed_on: false, valid_to })
}

/** The crop left its field on this day, and its `later` records, on the new land, begin then. */
function goOnFrom(at: Date, crop: FieldCrop, later: readonly FieldCrop[]): void {
  // the day on which it was first said to have left says nothing of its season
  const grown = { ...crop, valid_to: undefined }
  const { show_first_year_in_report } = crop
  for (const each of later) setWithParts(each, { show_first_year_in_report, ...onNewLand(grown, at) })
  setWithParts(crop, { archived: null, ...left(grown, at) })
}

/** The crop on the land that it went on with; with `archived` what was deleted together with it. */
export function wentOnAs(crop: FieldCrop, archived?: Date): FieldCrop[] {
  const became = crop.passed_on ? becameOf(crop) : undefined
  return became ? nextOf(crop, became, archived) : []
}

/** Whether somebody has put right since what grows on the land that it went on with: then it says no more of that. */
export function isReplacedThere(crop: FieldCrop, known = new Set<string>()): boolean {
  if (!crop.passed_on || known.has(crop._id)) return false
  // one that was found to stand needn't be asked on each way to it
  known.add(crop._id)
  const later = wentOnAs(crop)
  return !later.length || later.some(next => isReplacedThere(next, known))
}

/** Whether its field was joined with others. */
export const wasJoined = (crop: FieldCrop): boolean => 'made' in (becameOf(crop) ?? {})

/** Whether all that took its field's place has an entry of its own for it, from the sowing on, as the registry makes them. */
export function isEnteredAnew(crop: FieldCrop): boolean {
  const became = wentOnTo(crop)
  if (!became) return false
  const before = { valid_from: { $lt: became.at }, ...overlapping(became.at) }
  const there = { ...alive, parent_id: null, crop_id: crop.crop_id, ...before }
  return landOf(became).every(land_area_id => FieldCrops.find(ownedWhere({ ...there, land_area_id })).count())
}

/** Until when it grows on what its land has become, too. */
export function lastDay(crop: FieldCrop, known = new Map<string, Date | undefined>()): Date | undefined {
  if (known.has(crop._id)) return known.get(crop._id)
  const ends = wentOnAs(crop).map(next => lastDay(next, known))
  const last = ends.every(end => !!end) ? new Date(Math.max(...ends.map(Number))) : undefined
  known.set(crop._id, ends.length ? last : (crop.valid_to ?? undefined))
  return known.get(crop._id)
}

const hectaresOf = (crops: readonly FieldCrop[]): number =>
  crops.reduce((sum, { covered_area, land_area_id = '' }) => {
    return sum + (covered_area ?? Fields.findOne(owned(land_area_id), withoutOutline)?.size ?? 0)
  }, 0)

/**
 * Whether other hectares of a crop than it `had` say nothing of the land that it went on with: one part has just these, or somebody has
 * put right since what grows on the parts.
 */
export function isSettledLater(crop: FieldCrop, hectares: number, had = hectaresOf([crop])): boolean {
  const later = wentOnAs(crop)
  const there = hectaresOf(later)
  const isOnPart = later.length === 1 && isMeasuredAlike(there, hectares)
  return isOnPart || !isDrawnFor(there, crop.covered_area ?? had)
}

/** The crop on the fields that this one was made of. */
export function cameFrom({ _id, land_area_id = '', crop_id }: FieldCrop): FieldCrop[] {
  const { previous_field_id } = Fields.findOne(owned(land_area_id), withoutOutline) ?? {}
  const joined = Fields.find(ownedWhere({ joined_into: land_area_id }), withoutOutline).map(field => field._id)
  const former = { land_area_id: { $in: [...joined, previous_field_id ?? ''] }, passed_on: true }
  return FieldCrops.find(ownedWhere({ ...alive, parent_id: null, ...former, crop_id }))
    .fetch()
    .filter(each => wentOnAs(each).some(next => next._id === _id))
}

/** The entry of a crop beside another one, which came to the field together with that. */
function besideOn({ _id, land_area_id, valid_from, valid_to }: FieldCrop, crop_id = ''): FieldCrop | undefined {
  const there = { ...alive, parent_id: null, _id: { $ne: _id }, land_area_id, valid_from, valid_to }
  return FieldCrops.findOne(ownedWhere({ ...there, crop_id }))
}

/** Without hectares it has all of its field. */
function setHectares({ _id, land_area_id = '' }: FieldCrop, hectares: number): void {
  const size = Fields.findOne(owned(land_area_id), withoutOutline)?.size ?? 0
  FieldCrops.update(_id, { $set: { covered_area: mayBeOtherLand(size, hectares) ? hectares : null } })
}

/**
 * A crop after all that `next` leads to from it, with these: each once, though land that was divided and joined again and again comes
 * to each of them on many ways.
 */
function afterNext(crop: FieldCrop, next: (crop: FieldCrop) => FieldCrop[]): [FieldCrop, next: FieldCrop[]][] {
  const known = new Set<string>()
  const order: [FieldCrop, FieldCrop[]][] = []
  function enter(each: FieldCrop): void {
    if (known.has(each._id)) return
    known.add(each._id)
    const found = next(each)
    found.forEach(enter)
    order.push([each, found])
  }
  enter(crop)
  return order
}

/** Whether it came with land on which it was harvested in earlier years. */
function hasFormerHarvests(crop: FieldCrop): boolean {
  const firstHarvest = (each: FieldCrop) => harvestYear(each, each.valid_from)
  return afterNext(crop, cameFrom).some(([each]) => firstHarvest(each) < firstHarvest(crop))
}

/**
 * Clover of many years came with its land to a new field, and another crop is chosen there. The clover keeps its years, and makes way
 * at once, or on the `day` that is said: it had at least the instant in which it came. Whoever chooses it again says that it has stood
 * there all the time. Gives what changes in the entry that was the clover's; nothing where the crop has no former years.
 */
export function takePlace(crop: FieldCrop, crop_id: string, day: Date | undefined): Partial<FieldCrop> | undefined {
  const since = Number(crop.valid_from)
  if (hasFormerHarvests(crop)) {
    const valid_from = day ?? new Date(since + 1)
    growToo(crop, { valid_to: new Date(Math.max(since, Number(valid_from) - 1)), passed_on: undefined })
    // the registry has declared the clover
    return { valid_from, eagri_crop_record: undefined, show_first_year_in_report: false }
  }
  const there = { ...alive, parent_id: null, land_area_id: crop.land_area_id ?? '', crop_id }
  const before = day ? undefined : FieldCrops.findOne(ownedWhere({ ...there, valid_to: new Date(since - 1) }))
  if (!before || !hasFormerHarvests(before)) return undefined
  archiveCrop(before)
  return only(before, ['valid_from', 'eagri_crop_record'])
}

/**
 * A crop was another one, from the sowing on: also on what its field was made of, where the rest may have gone on elsewhere. What
 * grows there already of that takes them in, for one crop with two entries would have each work twice.
 */
export function correctSown(crop: FieldCrop, sown: Partial<FieldCrop>): void {
  const hectares = new Map([[crop._id, hectaresOf([crop])]])
  const crops = afterNext(crop, cameFrom)
  for (const [{ _id }, former] of [...crops].reverse())
    for (const each of former) {
      const share = (hectaresOf([each]) * hectares.get(_id)!) / hectaresOf(wentOnAs(each))
      hectares.set(each._id, (hectares.get(each._id) ?? 0) + share)
    }
  for (const [each] of crops) correctHectares(each, sown, hectares.get(each._id)!)
}

function correctHectares(crop: FieldCrop, sown: Partial<FieldCrop>, hectares: number): void {
  const had = hectaresOf([crop])
  const same = besideOn(crop, sown.crop_id)
  if (mayBeOtherLand(had, hectares)) {
    if (same) setHectares(same, hectaresOf([same]) + hectares)
    else growToo(crop, { ...sown, covered_area: hectares })
    return setHectares(crop, had - hectares)
  }
  FieldCrops.update(crop._id, { $set: sown })
  if (!same) return
  setHectares(crop, hectaresOf([crop, same]))
  archiveCrop(same)
}

/** The crop as if it had stood on its own land until the end; where it grew together with others of its kind, these stay. */
export function comeBack(crop: FieldCrop): FieldCrop {
  goOnWithLand(takeBack(crop))
  return FieldCrops.findOne(crop._id)!
}

/** The same, with those that stay: they have yet to go on with their land again. */
function takeBack(crop: FieldCrop): FieldCrop[] {
  const crops = afterNext(crop, wentOnAs)
  const ends = new Map<string, Date | undefined>()
  lastDay(crop, ends)
  const staying = new Set<string>()
  for (const [each, later] of crops) {
    if (!later.length) continue
    const own = hectaresOf([each])
    const now = later.map(({ _id }) => FieldCrops.findOne(_id)!)
    const others = hectaresOf(sameFromOthers(each)) || hectaresOfPlans(each, now)
    const onOwnLand = { valid_to: ends.get(each._id) ?? null, passed_on: false }
    FieldCrops.update(withParts(each), { $set: onOwnLand }, { multi: true })
    for (const next of now) {
      const { _id } = next
      const covered_area = (hectaresOf([next]) * others) / (own + others)
      if (others) FieldCrops.update(_id, { $set: { covered_area } })
      else archiveCrop(next)
      if (others) staying.add(_id)
      else staying.delete(_id)
    }
  }
  return [...staying].map(_id => FieldCrops.findOne(_id)!)
}

/** Hectares of the same crop that was only planned on the other fields when these were joined: it has no record there. */
function hectaresOfPlans(crop: FieldCrop, later: readonly FieldCrop[]): number {
  const [own, joined] = [hectaresOf([crop]), hectaresOf(later)]
  return wasJoined(crop) && !isDrawnFor(joined, own) ? Math.max(0, joined - own) : 0
}

/** The same crop of the other fields that were joined with this one's. */
function sameFromOthers(crop: FieldCrop): FieldCrop[] {
  const became = becameOf(crop)
  if (!became || !('made' in became)) return []
  const { _id, crop_id, valid_to } = crop
  const fields = became.fields.map(field => field._id)
  const others = { ...alive, parent_id: null, _id: { $ne: _id }, land_area_id: { $in: fields }, crop_id, valid_to }
  return FieldCrops.find(ownedWhere({ ...others, passed_on: true })).fetch()
}

/** Whether the same crop came from another of the fields that were joined: then one of them alone doesn't say what it is since. */
export const cameFromOthersToo = (crop: FieldCrop): boolean =>
  sameFromOthers(crop).some(other => same(other.varieties, crop.varieties))
