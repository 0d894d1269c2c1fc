import type { Activity } from '../../activities/data/activities.ts'
import { addDays, dayOf, type Day, localInstant } from '../../core/data/dates.ts'
import { yearReaped } from '../../crops/data/annualCrops.ts'
import {
  groundFreeFrom,
  isRestOf,
  lastDayOf,
  madeWayFor,
  READYING,
  reapedFrom,
  untilHarvest,
} from '../../crops/data/cropEnds.ts'
import { areBeside, sumOfShares, TRACE } from '../../crops/data/sharedField.ts'
import {
  isNamedBy,
  mayHaveEnded,
  ownHarvests,
  type Reaping,
  ripeFrom,
  shareBeside,
} from '../../crops/data/whoseHarvest.ts'
import { asEntered, type EnteredOnField } from '../../crops/data/enteredCrops.ts'
import { ALWAYS, aYearBefore, daysAfter, falls, latest, yearIn } from '../../crops/data/harvests.ts'
import { grassOn, isEntered, isOnMeadow } from '../../crops/data/meadows.ts'
import { harvestsApart, yearsAgain } from '../../crops/data/sownAgain.ts'
import { type FieldCrop, FieldCrops } from '../../fields/data/cropRecords.ts'
import { countsFrom, harvestYear } from '../../fields/data/cropReports.ts'
import type { Field } from '../../fields/data/fieldRecords.ts'
import { FieldsGroups, membersEver, withoutOutlines } from '../../fields/data/groupRecords.ts'
import { laterOf, type Lineage, type PassedLand } from '../../fields/data/lineage.ts'
import { grownByGroup } from '../../fields/data/grownCrops.ts'
import { asMeasuredOn } from '../../fields/data/pastLand.ts'
import { overlapping } from '../../fields/data/validity.ts'
import { ownedWhere } from '../../platform/data.ts'
import { type Growing, shareWorked } from '../data/whoseWork.ts'
import { isFoundedBy, partOfSowings } from '../data/sownPart.ts'
import { ENTERED_WITHIN, isSownWith, seedsOf, type Sowing } from '../data/sowings.ts'
import type { Works } from './bookActivities.ts'
import { isSome } from './listedLand.ts'

/** A crop on a field with its times: sown and harvested on later or earlier fields too, where it grew on. */
interface Grown extends Growing, EnteredOnField {
  former: Grown[]
  next: Map<string, Grown>
  madeWay?: readonly Grown[]
  sownInto?: Grown | undefined
  again: readonly number[]
  sowings: readonly Day[]
  unentered: readonly Day[]
  /** The last day of work for it, the first of work for the next crop, and the last of what stood there before. */
  last: Day | undefined
  free: Day | undefined
  formerEnd: Day | undefined
  /** Of what was entered for a group, that entry: a field that was divided or joined has kept it as a crop of its own. */
  byGroup?: string
}

/** What grew on a field and on what it was made of, and all harvests that were written down there. */
interface Past {
  grown: ReadonlySet<Grown>
  reaped: ReadonlySet<Reaping>
}

/** The crops of all fields with their harvests, up to the year of `until`. */
export function cropsOn(
  lineage: Lineage,
  since: Day,
  until: Day,
  works: Works,
): ReadonlyMap<string, readonly Growing[]> {
  const crops = enteredOn(lineage, since, until)
  // the latest field knows how long its crop was to stand there
  for (const { _id } of [...lineage.fields].reverse()) {
    const here = crops.get(_id)!
    for (const { to } of lineage.became(_id)) for (const crop of here) goOn(crop, crops.get(to._id)!)
    const isGone = (crop: Grown) => !crop.next.size && (crop.isPlan || wasDeleted(crop, here, lineage, works))
    crops.set(
      _id,
      here.flatMap(crop => (isGone(crop) ? (formerSeasons(crop) ?? []) : [crop])),
    )
  }

  standUntilHarvest(lineage, crops, works)
  findEnds(lineage, crops, works)
  for (const { _id } of [...lineage.fields].reverse()) {
    const here = crops.get(_id)!
    for (const crop of here) {
      const later = [...crop.next.values()].flatMap(reapedSince)
      if (!later.length) continue
      crop.reaped = [...new Set([...crop.reaped, ...later])]
      setEnd(crop, here)
    }
    for (const crop of here) {
      crop.neverOn = new Set(lineage.became(_id).flatMap(({ to }) => (wasNeverOn(to._id, crop, here) ? to._id : [])))
      crop.deletedFrom = deletedFrom(crop, here, lineage, works)
      // the next crop may be sown only on what the field became
      const onLand = [_id, ...laterOf([_id], lineage)].flatMap(id => crops.get(id)!)
      setHarvests(crop, here, onLand, until)
    }
  }
  return crops
}

/** Who deletes a crop from all that its field became says that it never was there, unless it was harvested before. */
const wasDeleted = (crop: Grown, onField: readonly Grown[], { became }: Lineage, works: Works): boolean =>
  !!crop.crop.passed_on &&
  became(crop.field._id).length > 0 &&
  !ownHarvests(crop, onField, works.harvestsOn(crop.field._id)).some(({ to_date }) => dayOf(to_date) >= ripeFrom(crop))

/** The same of single ones, while the crop grew on beside them. */
function deletedFrom(crop: Grown, onField: readonly Grown[], lineage: Lineage, works: Works): Map<string, Day> {
  if (!crop.next.size || !wasDeleted(crop, onField, lineage, works)) return new Map()
  const before = formerSeasons(crop)?.end
  const since = before ? daysAfter(before, 1) : ALWAYS.from
  const without = lineage.became(crop.field._id).filter(({ to }) => !crop.next.has(to._id) && !crop.neverOn.has(to._id))
  return new Map(without.map(({ to }) => [to._id, since]))
}

/** What stood for years has been there in those before, whatever became of it in its last. A plan has none. */
function formerSeasons(crop: Grown): Grown | undefined {
  const { valid_to } = crop.crop
  if (crop.isPlan || !valid_to) return undefined
  const year = harvestYear(crop.crop, valid_to) - 1
  const before = localInstant(`${year}-12-31`, '23:59:59.999')
  if (countsFrom({ ...crop.crop, valid_to: null }) > before) return undefined
  return { ...crop, crop: { ...crop.crop, valid_to: before, passed_on: false }, end: dayOf(before) }
}

/** Whether what stood beside a crop has on a part of the field as much more land as the crop had. */
function wasNeverOn(partId: string, crop: Grown, onField: readonly Grown[]): boolean {
  if (crop.next.has(partId)) return false
  const grown = onField.reduce((sum, other) => {
    const next = areBeside(crop, other) && areAtOnce(crop, other) ? other.next.get(partId) : undefined
    return next ? sum + next.share - other.share : sum
  }, 0)
  return grown > crop.share - TRACE
}

/** A crop whose entry had ended when the land was divided or joined grew on there, if it was harvested only then. */
function standUntilHarvest(lineage: Lineage, crops: ReadonlyMap<string, Grown[]>, works: Works): void {
  for (const field of lineage.fields) {
    const [here, begun] = [crops.get(field._id)!, dayOf(field.valid_from)]
    const before = lineage.madeOf(field._id).flatMap(({ from, taken }) => {
      const left = crops.get(from._id)!.filter(crop => !crop.next.has(field._id))
      return left.map(crop => ({ crop, there: { ...crop, share: crop.share * taken } }))
    })
    // it may have been harvested only after the land had changed once more
    const later = [field._id, ...laterOf([field._id], lineage)]
    const onLand = [...before.map(({ there }) => there), ...later.flatMap(id => crops.get(id)!)]
    for (const { crop, there } of before) {
      if (!crop.end || crop.end >= begun) continue
      const year = yearIn(crop.end)
      const reaped = [crop.field._id, ...later].flatMap(id => works.harvestsOn(id))
      const { end } = untilHarvest(there, onLand, ownHarvests(there, onLand, reaped))
      if (!end || end < begun) continue
      const isSame = (other: Grown) => other.cropId === crop.cropId && !!other.end && yearIn(other.end) === year
      const same = here.find(isSame)
      // where nobody has entered it, the former fields tell how much of this one it is on
      const share = before.reduce((sum, one) => (isSame(one.crop) ? sum + one.there.share : sum), 0)
      const next = same ?? {
        ...enteredAs(crop.crop, field),
        share: Math.min(1, share),
        isOnWhole: false,
      }
      if (!same) here.push(next)
      crop.next.set(field._id, next)
      next.former.push(crop)
    }
  }
}

/** What was known of a field is known of each of its parts, and doubles whenever these are joined again. */
const onceEach = <T>(all: readonly T[]): T[] => [...new Set(all)]

/** When each crop was sown and harvested, by what is known of its field and of what that was made of. */
function findEnds(lineage: Lineage, crops: ReadonlyMap<string, readonly Grown[]>, works: Works): void {
  const pasts = new Map<string, Past>()
  for (const field of lineage.fields) {
    const madeOf = lineage.madeOf(field._id)
    const here = crops.get(field._id)!
    const before = madeOf.map(({ from }) => pasts.get(from._id)!)
    const grown = new Set([...before.flatMap(past => [...past.grown]), ...here])
    const earlier = new Set(before.flatMap(past => [...past.reaped]))
    const onFormer = [...earlier].map(harvest => ({ ...harvest, share: 1 }))
    // whose a harvest on the former field was, may be a matter of the other parts
    const parts = madeOf.flatMap(({ from }) => lineage.became(from._id)).flatMap(({ to }) => crops.get(to._id)!)
    const reaped = works.harvestsOn(field._id)
    pasts.set(field._id, { grown, reaped: new Set([...earlier, ...reaped]) })
    findSown(here, madeOf, works.sowingsOn(field._id))
    findShares(here, field, madeOf, works.sowingsOn(field._id))
    for (const crop of here) {
      const formerly = crop.former.length
        ? onceEach(crop.former.flatMap(each => each.reaped))
        : ownHarvests(crop, parts, onFormer)
      crop.reaped = [...formerly, ...ownHarvests(crop, here, reaped)]
      if (!crop.end) findSowings(crop, here, works.sowingsOn(field._id))
    }
    for (const crop of here) setEnd(crop, here)
    for (const crop of here) {
      const isBeside = here.some(other => other !== crop && areBeside(crop, other) && areAtOnce(crop, other))
      if (crop.isOnWhole && !isBeside) crop.share = 1
      // the hectares that made way may have a record of their own, or be a field of their own by now
      const part = here.find(other => madeWayFor(crop, other, here))
      const beside = part ? undefined : standingBefore(crop, here, works.sowingsOn(field._id))
      const isOnDivided = ({ former, last }: Grown) => former.length > 0 && !!last && daysAfter(last, 1) === crop.sown
      crop.sownInto = part ?? beside ?? here.find(isOnDivided)
      crop.formerEnd = beside ? daysAfter(crop.sown, -READYING - 1) : formerEnd(crop, grown)
    }
  }
}

/** When the crops of a field were sown, also those hectares that have made way for others since. */
function findSown(here: readonly Grown[], madeOf: readonly PassedLand[], sowings: readonly Activity[]): void {
  // what grew on was sown on what the field was made of
  const ownParts = here.filter(part => !part.isOnWhole && !part.former.length)
  for (const crop of here)
    if (crop.former.length && !crop.isOnWhole) crop.madeWay = ownParts.filter(part => isRestOf(part, crop))
  for (const crop of here) {
    const sownEarlier = madeOf.length ? sowingsBefore(crop, sowings) : []
    crop.sown = [crop.sown, ...sownEarlier, ...crop.former.map(each => each.sown)].sort()[0]!
    for (const part of crop.madeWay ?? []) part.sown = crop.sown
  }
}

/** How much of its field each crop has, and what it had before some of that made way. */
function findShares(
  here: readonly Grown[],
  field: Field,
  madeOf: readonly PassedLand[],
  sowings: readonly Activity[],
): void {
  // hectares that a part of the land has brought along are no matter of measuring
  for (const crop of here)
    if (crop.former.length && crop.share < 1) crop.isOnWhole = !isSome(1 - shareFormerly(crop, madeOf))
  const onParts = here.filter(crop => !crop.isOnWhole)
  const onPartsThen = onParts.filter(({ sown }) => sown <= dayOf(field.valid_from))
  for (const crop of here) {
    if (!crop.isOnWhole) continue
    const then = shareBeside(crop, onPartsThen)
    crop.share = shareBeside(crop, onParts)
    if (then > crop.share) crop.had = then
    // what came with its land was sown on what that was before, and has its hectares since then
    const sown = crop.former.length ? undefined : partOfSowings(crop.crop, field, sowings)
    if (sown && sown < crop.share) Object.assign(crop, { room: crop.share, share: sown, isOnWhole: false })
  }
  for (const crop of here)
    if (crop.madeWay?.length) {
      crop.had = sumOfShares([crop, ...crop.madeWay].map(each => [each, each.share]))
      for (const part of crop.madeWay) part.former = crop.former
    }
}

/** Days before its field began in which a crop may have been sown that is entered from the first days of that on. */
const SOWN_BEFORE = 60

/** When the first crop of a field was sown, if somebody wrote that down only after the land had been divided. */
function sowingsBefore({ crop, field, former }: Grown, sowings: readonly Activity[]): Day[] {
  // what is written down so late is entered from the end of the crop that had made way for it
  const isLate = crop.valid_from < field.valid_from
  const since = isLate ? addDays(crop.valid_from, -ENTERED_WITHIN) : addDays(field.valid_from, -SOWN_BEFORE)
  const isFirst = !former.length && crop.valid_from < addDays(field.valid_from, 2)
  const own = sowings.filter(sowing => sowing.from_date >= since && isFoundedBy(crop, sowing))
  return isFirst ? own.map(({ from_date }) => dayOf(from_date)) : []
}

/** Of a crop without an end: when it was sown, maybe again, and since when its land has had what nobody has entered. */
function findSowings(crop: Grown, onField: readonly Grown[], sowings: readonly Activity[]): void {
  const own = sowings.filter(sowing => isSowingOf(crop, sowing))
  const unentered = sowings.filter(sowing => !onField.some(each => isSowingOf(each, sowing)))
  const harvested = crop.reaped.filter(harvest => isOfUnknown(crop, harvest))
  const formerly = (of: 'sowings' | 'unentered') => onceEach(crop.former.flatMap(each => each[of]))
  crop.sowings = [...formerly('sowings'), ...own.map(({ from_date }) => dayOf(from_date))]
  crop.unentered = [
    ...formerly('unentered'),
    ...unentered.map(({ from_date }) => dayOf(from_date)),
    ...harvested.map(({ to_date }) => `${yearReaped(dayOf(to_date))}-01-01`),
  ]
}

/** Some name no seed. */
function isSowingOf({ crop }: Grown, sowing: Sowing): boolean {
  const seeds = seedsOf(sowing)
  return !seeds.length || seeds.some(seed => isSownWith(crop, seed))
}

/** How much of a field a crop has by what it had of the land that this was made of. */
const shareFormerly = ({ former }: Grown, madeOf: readonly PassedLand[]) =>
  madeOf.reduce((sum, { from, taken }) => {
    const there = former.filter(({ field }) => field._id === from._id)
    return sum + taken * Math.min(1, sumOfShares(there.map(each => [each, each.share])))
  }, 0)

/** Until when a crop stood on a former field, its harvest on what that became tells. */
const reapedSince = ({ reaped, field }: Grown) => reaped.filter(({ to_date }) => to_date >= field.valid_from)

/** Also those entered for a group of fields. The parts of a mixture stand in the mixture. */
function enteredOn({ fields, became }: Lineage, since: Day, until: Day): Map<string, Grown[]> {
  const places = new Map(fields.map(field => [field._id, { field, crops: [] as Grown[] }]))
  const groups = new Map(
    // also those that were given up: what grew there has grown
    FieldsGroups.find(ownedWhere(), withoutOutlines)
      .frozen()
      .filter(group => membersEver(group).some(member => places.has(member.land_area_id)))
      .map(group => [group._id, group]),
  )
  const onThem = [{ land_area_id: { $in: [...places.keys()] } }, { land_areas_group_id: { $in: [...groups.keys()] } }]
  const lately = { parent_id: null, ...overlapping(localInstant(since)), $and: [{ $or: onThem }] }
  const entered = FieldCrops.find(ownedWhere(lately)).frozen()
  for (const crop of entered) {
    const place = places.get(crop.land_area_id ?? '')
    if (place && (!crop.archived || wasPlanned(crop, place.field)))
      place.crops.push(enteredThen(crop, place.field, until))
  }
  for (const crop of entered) {
    const group = !crop.archived && !crop.land_area_id && groups.get(crop.land_areas_group_id ?? '')
    if (!group) continue
    for (const id of new Set(membersEver(group).map(member => member.land_area_id))) {
      const place = places.get(id)
      if (!place) continue
      const there = grownByGroup(crop, group, place.field, until)
      const grown = there && { ...enteredAs(there, place.field), byGroup: crop._id }
      const begun = (there ?? crop).valid_from.getTime()
      // some enter a crop for a field and its group
      const kept = place.crops.find(
        own =>
          !own.byGroup &&
          (own.crop.kept_of === crop._id ||
            (own.cropId === crop.crop_id &&
              own.crop.valid_from.getTime() === begun &&
              (became(id).length > 0 || (!!grown && !areBeside(own, grown))))),
      )
      if (kept) kept.byGroup = crop._id
      else if (grown) place.crops.push(grown)
    }
  }
  const crops = new Map([...places].map(([id, { crops }]) => [id, crops]))
  for (const field of fields) {
    const here = crops.get(field._id)!
    const [next] = became(field._id)
    const left = { until: next?.to.valid_from ?? field.valid_to, goesOn: !!next }
    // what went on to other fields has no end here
    const sown = here.map(each => (each.crop.passed_on ? { ...each, end: undefined } : each))
    here.push(...grassOn(field, sown, { from: since, to: until }, left).map(crop => enteredAs(crop, field)))
  }
  return crops
}

/**
 * It was to grow on the field when that was divided or joined, so what was done for it there goes on with it. A field that
 * is there, maybe again, has the crops that it has: a plan that was given up for it must not stand for its group's crop.
 */
function wasPlanned({ archived, valid_from }: Readonly<FieldCrop>, field: Readonly<Field>): boolean {
  const hasEnded = !!field.valid_to || !!field.archived
  return hasEnded && !!archived && archived >= (field.valid_to ?? field.valid_from) && archived <= valid_from
}

const enteredAs = (crop: Readonly<FieldCrop>, field: Readonly<Field>): Grown => ({
  ...asEntered(crop, field),
  crop,
  field,
  former: [],
  next: new Map(),
  neverOn: new Set(),
  deletedFrom: new Map(),
  stands: [],
  isPlan: !!crop.archived,
  reaped: [],
  again: [],
  sowings: [],
  unentered: [],
  last: undefined,
  free: undefined,
  formerEnd: undefined,
})

/** With the share of the field that it had by a day, if that has got other hectares since. */
function enteredThen(crop: Readonly<FieldCrop>, field: Readonly<Field>, until: Day): Grown {
  const then = asMeasuredOn(crop, localInstant(until, '23:59'))
  const { share, isOnWhole } = asEntered(then, field)
  return { ...enteredAs({ ...crop, covered_area: then.covered_area }, field), share, isOnWhole }
}

/** Finds the crop on a later field that this one became a part of: the same one, harvested in the same year. */
function goOn(crop: Grown, later: readonly Grown[]): void {
  const { field, cropId } = crop
  const at = crop.isPlan ? crop.crop.archived : crop.crop.passed_on && crop.crop.valid_to
  if (!at) return
  const year = harvestYear(crop.crop, at)
  // what somebody has entered for a part of a meadow is the same grass
  const isSame = (next: Grown) => next.cropId === cropId || (!isEntered(crop.crop) && !!next.isMown)
  const same = later.filter(next => isSame(next) && harvestYear(next.crop, at) === year && !(next.crop.valid_to! < at))
  const others = same.filter(next => !next.former.some(former => former.field === field))
  const next = others.find(({ byGroup }) => byGroup === crop.byGroup) ?? others[0] ?? same[0]
  if (!next) return
  const isLonger = !crop.next.size || (crop.end && (!next.end || next.end > crop.end))
  if (isLonger) crop.end = next.end
  crop.next.set(next.field._id, next)
  next.former.push(crop)
}

/** Where an entry has no end, another crop may have been grown since that nobody has entered. */
const isOfUnknown = ({ crop, sown, end }: Grown, { cropId, to_date }: Reaping): boolean =>
  !end && !!cropId && dayOf(to_date) > daysAfter(sown, 365) && !isSownWith(crop, cropId)

function setEnd(crop: Grown, onField: readonly Grown[]): void {
  const daysOf = (harvests: readonly Reaping[]) => harvests.map(({ to_date }) => dayOf(to_date))
  const reaped = mayHaveEnded(crop, crop.reaped).filter(harvest => !isOfUnknown(crop, harvest))
  const named = daysOf(reaped.filter(harvest => isNamedBy(harvest, crop)))
  crop.last = isOnMeadow(crop, crop.field)
    ? crop.end
    : lastDayOf(untilHarvest(crop, onField, crop.reaped), onField, daysOf(reaped), named)
  crop.free = crop.last && (groundFreeFrom(crop, crop.last, onField, crop.reaped) ?? daysAfter(crop.last, 1))
}

const areAtOnce = (one: Grown, other: Grown) =>
  one.sown <= (other.last ?? FOREVER) && other.sown <= (one.last ?? FOREVER)
const FOREVER: Day = '9999-12-31'

/**
 * The crop that has left another some of its land and goes on beside it: rape that had frozen there, and was sown on more than it has
 * now, or clover, of which a part was ploughed.
 */
function standingBefore(crop: Grown, onField: readonly Grown[], sowings: readonly Activity[]): Grown | undefined {
  // last year the whole field may have had the same crop
  const isNew = (other: Grown, day: Day) => daysAfter(other.sown, -ENTERED_WITHIN) <= day && day < crop.sown
  const sownOn = (other: Grown) =>
    sowings
      .filter(sowing => isFoundedBy(other.crop, sowing) && isNew(other, dayOf(sowing.from_date)))
      .reduce((sum, sowing) => sum + (shareWorked(other, sowing) || 0), 0)
  const madeWay = (other: Grown) =>
    other.isMown
      ? !crop.isMown && !areBeside(crop, other) && crop.share < 1 - TRACE
      : areBeside(crop, other) && !areBeside(crop, { share: sownOn(other) })
  const isThere = (other: Grown) => other.sown < crop.sown && crop.sown < (other.last ?? FOREVER)
  return onField.find(other => isThere(other) && madeWay(other))
}

/** Where several crops stood before, the first of them to leave made room. */
function formerEnd(crop: Grown, grown: ReadonlySet<Grown>): Day | undefined {
  if (crop.former.length) return crop.former.map(each => each.formerEnd ?? '').sort()[0] || undefined
  const isThere = (other: Grown) =>
    other !== crop && other.sown < crop.sown && (!areBeside(crop, other) || madeWayFor(crop, other, [...grown]))
  // what went on stands on this land once more, or has grown beside it
  const before = [...grown].filter(other => isThere(other) && !other.next.size)
  const last = latest(before.map(other => other.last ?? FOREVER))
  if (!last || last >= crop.sown) return last
  const lately = before.filter(({ free }) => free && free > aYearBefore(crop.sown))
  if (!lately.length) return last
  // of land on which none of them stood, nobody knows since when it has been free
  const hasLain = lately.reduce((sum, { share }) => sum + share, 0) < crop.share - TRACE
  return hasLain ? undefined : daysAfter(lately.map(({ free }) => free!).sort()[0]!, -1)
}

/** Its harvests on the field: what came before the field began, or after it ended, stands with the others. */
function setHarvests(crop: Grown, onField: readonly Grown[], onLand: readonly Grown[], until: Day): void {
  const { field, sown, last: end, former, next, isPlan } = crop
  // what made way for a crop that was sown here right before the field began is told here, too
  const isSownBefore = (other: Grown) => !other.former.length && other.crop.valid_from >= field.valid_from
  const madeWayOn = onField.filter(isSownBefore).map(other => daysAfter(other.sown, -1))
  const begun = former.length ? [dayOf(field.valid_from), ...madeWayOn].sort()[0]! : ''
  const ended = next.size && !isPlan && field.valid_to ? dayOf(field.valid_to) : FOREVER
  const reaped = crop.reaped.map(({ to_date }) => dayOf(to_date))
  // grass that nobody has entered has its calendar years, whatever was spread before
  const formerEnd = isEntered(crop.crop) ? crop.formerEnd : sown
  crop.again = yearsAgain(crop, onField, yearIn(until) + 1)
  const times = { sown, end, formerEnd, isGrassland: isOnMeadow(crop, field) }
  for (const harvest of harvestsApart(crop, times, onField, crop.reaped, until))
    if (harvest.to >= begun && harvest.from <= ended) {
      const taken = reaped.filter(day => falls(day, harvest))
      crop.stands.push({
        growing: crop,
        harvest,
        groundFreeFrom: groundFreeFrom(crop, harvest.to, onLand, crop.reaped),
        reapedFrom: reapedFrom(crop, harvest.to, crop.reaped),
        takenOn: taken.length ? taken : [harvest.to],
        works: [],
      })
    }
}
