// Of the crops on one field the one that a work was for: by what the work names, by its day, and by the hectares that were worked. Where
// nothing of that tells, it was for all that stood there.
import type { Activity } from '../../activities/data/activities.ts'
import { isPORapplicable } from '../../activities/data/approvedUse.ts'
import { ALL_OVER, BARE } from '../../activities/data/goes.ts'
import { dayOf, type Day } from '../../core/data/dates.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import {
  areBeside,
  fitBeside,
  haveLandOf,
  LEAST_WORKED,
  ofHectares,
  restOf,
  someOf,
  sumOfShares,
  TRACE,
} from '../../crops/data/sharedField.ts'
import { hayUnder, isNamedBy, LATE, type Reaping } from '../../crops/data/whoseHarvest.ts'
import { aYearBefore, daysAfter, falls, type Harvest, latest } from '../../crops/data/harvests.ts'
import { EagriCrops } from '../../eagri/data/codeLists/crops.ts'
import { EagriPlantsProtections } from '../../eagri/data/codeLists/protections.ts'
import type { FieldCrop } from '../../fields/data/cropRecords.ts'
import { isForAnInstant } from '../../fields/data/endedFields.ts'
import type { Field } from '../../fields/data/fieldRecords.ts'
import { hectaresOn } from '../../fields/data/pastLand.ts'
import { getCoveredArea } from './areas.ts'
import {
  findMadeWay,
  type Founding,
  type GaveWay,
  hadMore,
  isSameCrop,
  MEASURABLE,
  shareOnDay,
  type TakenLand,
} from './madeWay.ts'
import { isGroundWork, isHaymaking, isProtection, isWithStraw } from './groundWork.ts'
import { ENTERED_WITHIN, isEnteredAs, isSameKind, isSownWith, nameOfSeed, seedsOf, type Sowing } from './sowings.ts'
import { isFoundedBy } from './sownPart.ts'

/** A crop on one field. */
export interface Growing {
  crop: Readonly<FieldCrop>
  field: Readonly<Field>
  /** Maybe on a former field. */
  sown: Day
  /** The last day of work for it, once that is known. */
  last?: Day | undefined
  /** Later years in which it may have been sown again on its entry. */
  again: readonly number[]
  /** Its harvests that were written down, also those on former fields. */
  reaped: readonly Reaping[]
  /** How much of the field it is on. */
  share: number
  /** The same with the land beside it, where it was entered for that too, and has only been sown on a part. */
  room?: number
  /** The same when the field took the place of others, if some has made way for another crop since. */
  had?: number
  /** Clover and grass grow on after each cut. */
  isMown?: boolean
  /** The same crop on what the field was made of, and by their ids on the fields that it became. */
  former: Growing[]
  next: Map<string, Growing>
  /** Those of its hectares that have made way for another crop here while the rest grew on. */
  madeWay?: readonly Growing[]
  /** What had its land until it was sown, while the rest of that grew on. */
  sownInto?: Growing | undefined
  /** What its field became without it: those that had stood beside it have its land there. */
  neverOn: Set<string>
  /** The others of them from which somebody has deleted it, each with the day since which it had not been there. */
  deletedFrom: Map<string, Day>
  stands: Stand[]
  /** It was to be sown here, but the field was divided or joined before. */
  isPlan: boolean
}

/** One harvest of a crop on one field. */
export interface Stand {
  growing: Growing
  harvest: Harvest
  /** From which day on the ground is worked for what comes next. */
  groundFreeFrom: Day | undefined
  /** On which day somebody began to harvest the last of it, if that is written down. */
  reapedFrom: Day | undefined
  /** When the next crop was sown on its land, if that is written down. */
  resownFrom?: Date
  /** How much of the field it was sown on there, if that is written down; it may have been entered for more. */
  sownOn?: number
  /** What others have taken of its land since then, and what it has taken itself. */
  gaveWay?: GaveWay
  took?: TakenLand
  /** Days on which some of it was harvested; where nobody has written that down, its last one. */
  takenOn: readonly Day[]
  works: PlacedWork[]
}

/** A work, or a part of one, where it counts. */
export interface PlacedWork {
  activity: Activity
  /** Where it was done, and the field that it stands with. */
  land: Readonly<Field>
  on: Readonly<Field>
  /** How much of the work on that land it is: 1 is all of it. */
  part: number
  /** The share of the field `on` that this part of the land makes up: a half where two equal fields were joined. */
  cover: number
  /** What of `part` stands here in the books, and not with the crop on later fields. */
  left: number
}

/** A field with all harvests of its crops. */
export interface GrownField {
  field: Readonly<Field>
  /** The earliest harvest first. */
  stands: readonly Stand[]
}

/** A crop with the share of its field that it has. */
type PartOfField = [crop: Stand, ofField: number]
/** A crop with the share of a work that was for it. */
export type ShareOfWork = [crop: Stand, ofWork: number]

type Doing = Pick<Activity, 'from_date' | 'activity_type' | 'activity_data' | 'land_areas'> & Sowing

export function isFor(stand: Stand, work: Doing, day: Day): boolean {
  const { growing, harvest, groundFreeFrom, reapedFrom, resownFrom } = stand
  const isHarvest = work.activity_type === ActivityType.HARVESTING
  // nobody reaps what isn't sown yet
  if (isHarvest && day < growing.sown) return false
  if (isSownEarly(stand, work, day)) return true
  if (!falls(day, harvest)) return false
  if (!isHarvest && resownFrom && work.from_date >= resownFrom) return false
  // nobody feeds or sprays what he harvests on the same day; its hours say nothing, as of most work the length alone is told
  const free = isGroundWork(work) ? groundFreeFrom : isProtection(work) && reapedFrom
  return !free || day < free
}

/** Days for which clover stands under another crop at most, before a new year begins with its own entry. */
const UNDERSOWN_WITHIN = 365

/** Some enter a crop from a later day than that on which they have sown it. */
const isSownEarly = ({ growing: { crop, sown, isMown }, harvest }: Stand, work: Doing, day: Day): boolean =>
  work.activity_type === ActivityType.PLANTING &&
  day < sown &&
  sown <= daysAfter(day, isMown ? UNDERSOWN_WITHIN : ENTERED_WITHIN) &&
  harvest.from <= sown &&
  seedsOf(work).some(seed => isSownWith(crop, seed))

/** Days around a sowing in which its crop is mostly entered. */
const ENTERED_AROUND = 30

/**
 * The crops that were sown: those of the seed, where they stand or are entered within a month; else what was entered just
 * then, as a mixture has a name of its own; else a crop of that seed which is entered later. Clover may be entered only once
 * the barley above it, which was entered just then, is gone.
 */
function sownOf(work: Doing, stands: readonly Stand[], day: Day): Stand[] {
  const seeds = seedsOf(work)
  if (!seeds.length) return []
  // to read the names of seeds takes longer than all the rest, and a crop that stands there alone is meant in any case
  if (stands.length === 1 && stands[0]!.growing.sown <= day) return [...stands]
  const last = daysAfter(day, ENTERED_AROUND)
  const there = stands.filter(({ growing }) => growing.sown <= last)
  const named = ofSeeds(seeds, there)
  if (named.length) return named
  const first = daysAfter(day, -ENTERED_AROUND)
  const entered = there.filter(({ growing }) => growing.sown >= first)
  const later = there.length < stands.length ? ofSeeds(seeds, stands) : []
  const isMown = ({ growing }: Stand) => !!growing.isMown
  const undersown = entered.some(isMown) ? [] : later.filter(isMown)
  const ways = [undersown, newest(entered), later, newest(there)]
  return ways.find(found => found.length) ?? []
}

/** Of maize for grain and for silage the one that was entered as it was sown. */
const ofSeeds = (seeds: readonly string[], stands: readonly Stand[]): Stand[] =>
  seeds.flatMap(seed => {
    const same = stands.filter(({ growing }) => isEnteredAs(growing.crop, seed))
    if (same.length || !stands.length) return same
    const name = nameOfSeed(seed)
    return stands.filter(({ growing }) => isSameKind(name, growing.crop.crop_name))
  })

function newest(stands: readonly Stand[]): Stand[] {
  const last = latest(stands.map(({ growing }) => growing.sown))
  return stands.filter(({ growing }) => growing.sown === last)
}

/** Those of the crops on a field for which the work was by what it says itself. */
function meantIn(work: Doing, stands: readonly Stand[], day: Day): Stand[] {
  if (work.activity_type === ActivityType.PLANTING) return sownOf(work, stands, day)
  const isHay = isHaymaking(work)
  if (!isHay && work.activity_type !== ActivityType.HARVESTING) return []
  const named = stands.filter(stand => isNamedIn(work, stand))
  if (named.length || !isHay) return named
  // green rye is mown too, so beside it the hectares tell whether grass was
  const hay = hayUnder(
    stands.map(({ growing }) => growing),
    day,
  )
  return stands.filter(({ growing }) => hay.includes(growing))
}

const isNamedIn = ({ activity_data }: Doing, { growing: { crop } }: Stand) =>
  isNamedBy(
    { cropId: activity_data?.crop_id, product: activity_data?.product_name },
    { cropId: crop.crop_id, cropName: crop.crop_name },
  )

/**
 * Once all of its land is sown anew, no work is for a crop, though nobody may have written down its harvest. The sowings may
 * have been on what the field was made of.
 */
export function endWhereSown({ field, stands }: GrownField, sowings: readonly Activity[]): void {
  const followers = new Map(stands.map(stand => [stand, new Set<Growing>()]))
  const sownOn = new Map<Stand, number>()
  const foundings: Founding[] = []
  const inOrder = [...sowings].sort((one, other) => one.from_date.getTime() - other.from_date.getTime())
  for (const sowing of inOrder) {
    const [day, begun] = [dayOf(sowing.from_date), sowing.from_date]
    const share = shareWorked({ field }, sowing)
    const crops = new Set<Stand>()
    foundings.push({ share, crops })
    for (const [next] of standsFor(stands, sowing, share || undefined)) {
      if (isFoundedBy(next.growing.crop, sowing)) {
        sownOn.set(next, (sownOn.get(next) ?? 0) + share)
        crops.add(next)
      }
      for (const [stand, sown] of followers)
        if (isFollowedBy(stand, next, begun) && haveLandOf(stand.growing, [...sown.add(next.growing)]))
          stand.resownFrom ??= begun
      if (day < next.harvest.from) next.harvest = { ...next.harvest, from: day }
    }
  }
  // on what the field was made of there may have been other hectares
  for (const [stand, share] of sownOn) if (share && !stand.growing.former.length) stand.sownOn = share
  if (stands.length > 1) findMadeWay(stands, foundings)
}

/** Clover and grass may have been sown under it. */
const isFollowedBy = ({ growing, harvest, groundFreeFrom }: Stand, next: Stand, at: Date): boolean =>
  growing !== next.growing &&
  harvest.to < next.harvest.to &&
  !areBeside(growing, next.growing) &&
  (!next.growing.isMown || (!!groundFreeFrom && groundFreeFrom <= dayOf(at)))

/** How long straw lies on a field. */
const STRAW_DAYS = 21

/**
 * Whoever carts something away takes it from what was harvested last, for some weeks, whatever has been sown since. Beet
 * lies in its heap until winter, but then he says what he carts; what that leaves of a joined field was harvested before it
 * or after it. Whoever turns or bales something right after a harvest has straw.
 */
function stubbleOf(stands: readonly Stand[], work: Doing, day: Day): Stand[] {
  if (work.activity_type !== ActivityType.MOVING && !isWithStraw(work)) return []
  const takenSince = (since: Day) => {
    const lastTaken = (stand: Stand) => latest(stand.takenOn.filter(each => since <= each && each <= day)) ?? ''
    return stands.filter(lastTaken).sort((one, other) => (lastTaken(one) > lastTaken(other) ? -1 : 1))
  }
  if (isWithStraw(work)) return takenSince(daysAfter(day, -STRAW_DAYS))
  const ofYear = takenSince(aYearBefore(day))
  const named = ofYear.filter(stand => isNamedIn(work, stand))
  return named.length ? [...named, ...ofYear] : takenSince(daysAfter(day, -LATE))
}

/**
 * The harvests on a field that a work is for, with the share of it that each has. Where crops stand together, a work is for
 * what it names: the crop of a harvest, the seed of a sowing, clover and grass where hay is made. Else it is for the one
 * that has as many hectares as it, or as all its goes; else for all of them, by their hectares. `covered` says how much of
 * the field was worked.
 */
export function standsFor(stands: readonly Stand[], work: Doing, covered?: number): ShareOfWork[] {
  const found = onStanding(workedParts(partsOf(stands, work), work, covered), stands, work, covered)
  const [[crop, share] = [], ...others] = found
  // where one crop has a part and nothing is known of the rest, work is for the crop as far as that goes
  if (!crop || !share || others.length || !covered) return found
  const part = share / Math.min(1, covered)
  return [[crop, restOf([[crop, part]]) ? part : 1]]
}

/**
 * Who works all of a crop makes no ground ready, though another one is sown into a part of it some days later. That may be on more land
 * than the crop had: there the ground was made ready.
 */
function onStanding(found: ShareOfWork[], stands: readonly Stand[], work: Doing, covered = 1): ShareOfWork[] {
  const day = dayOf(work.from_date)
  const shares = new Map(found)
  for (const [stand, share] of found) {
    const { sown, sownInto } = stand.growing
    const isThere = ({ growing, harvest }: Stand) => growing === sownInto && falls(day, harvest)
    const former = day < sown ? stands.find(isThere) : undefined
    if (!former || !isRestWorked(former.growing, found, stands, work)) continue
    const had = shares.get(former) ?? 0
    const most = shareOnDay(former, day) / Math.min(1, covered)
    const onFormer = most - had > share - TRACE ? share : Math.max(0, most - had)
    if (onFormer) shares.set(former, had + onFormer)
    const left = shares.get(stand)! - onFormer
    if (left > 0) shares.set(stand, left)
    else shares.delete(stand)
  }
  return [...shares]
}

/**
 * Whether a work was also on the hectares of a crop that grew on when these made way. It may have been written down late, when they
 * were a field of their own.
 */
function isRestWorked(part: Growing, found: ShareOfWork[], stands: readonly Stand[], work: Doing): boolean {
  const isSame = ({ growing: { crop, sown } }: Stand) => crop.crop_id === part.crop.crop_id && sown === part.sown
  if (found.some(([stand]) => isSame(stand))) return true
  const onWhole = [...part.former, ...stands.filter(isSame).map(({ growing }) => growing)]
  const later = onWhole.flatMap(({ next }) => [...next.values()]).filter(({ field }) => field !== part.field)
  const isOn = ({ _id }: Readonly<Field>) => work.land_areas?.some(area => area.land_area_id === _id)
  return later.some(rest => isOn(rest.field) && rest.stands.some(stand => isFor(stand, work, dayOf(work.from_date))))
}

/** Whether the field was chosen by the group that the crop was entered for. */
const isOfGroup = ({ land_areas = [] }: Doing, { field, crop }: Growing): boolean =>
  land_areas.some(
    ({ land_area_id, land_areas_group_id: group }) =>
      land_area_id === field._id && !!group && group === crop.land_areas_group_id,
  )

const cameFrom =
  (fieldId: string) =>
  ({ field, former }: Growing): boolean =>
    field._id === fieldId || (isForAnInstant(field) && former.some(cameFrom(fieldId)))

/** Whether the work was planned for a field that has given some of its land to this one, and the crop came with that. */
const isOfPlanned = ({ land_areas = [] }: Doing, { field, former }: Growing): boolean =>
  land_areas.some(
    ({ land_area_id, joined = [] }) =>
      land_area_id === field._id && joined.some(planned => former.some(cameFrom(planned.land_area_id))),
  )

/** Of crops side by side the one in which alone the products of a work may be used: on half of a field maize herbicide was on maize. */
function onlyAllowedIn(parts: readonly PartOfField[], { inputs = [] }: Doing): PartOfField | undefined {
  const ids = inputs.flatMap(({ input_type, input_id }) => (input_type === 'protection' && input_id) || [])
  if (parts.length < 2 || !ids.length) return undefined
  const products = ids.map(id => EagriPlantsProtections.findOne(id))
  const mayHave = ([{ growing }]: PartOfField) => {
    const crop = EagriCrops.findOne(growing.crop.crop_id ?? '')
    return products.every(product => isPORapplicable(product, crop))
  }
  const [only, ...others] = parts.filter(mayHave)
  return others.length ? undefined : only
}

/**
 * What of a work on so much of the field was on each of its parts, the most first: forms name the first crop. The first of these rules
 * that tells something holds:
 *
 *   1. it was on what came with the field for which it was planned
 *   2. it was on the only crop in which its products may be used
 *   3. where a single crop was sown on a part, it was on that, unless more was worked
 *   4. its hectares tell the crop, first among those of the group by which the field was chosen
 */
function workedParts(parts: PartOfField[], work: Doing, worked: number | undefined): ShareOfWork[] {
  const planned = parts.filter(([{ growing }]) => isOfPlanned(work, growing))
  const there = sumOfShares(planned)
  if (planned.length && worked !== undefined && worked < there + TRACE)
    return planned.map(([stand, share]) => [stand, share / there])
  const allowed = worked === undefined ? undefined : onlyAllowedIn(parts, work)
  if (allowed && worked! < allowed[1] + TRACE) return [[allowed[0], 1]]
  const day = dayOf(work.from_date)
  const isChosen = ({ growing }: Stand) => isOfGroup(work, growing)
  const chosen = parts.filter(([stand]) => isChosen(stand))
  const isMeant = chosen.length ? isChosen : ({ growing }: Stand) => growing.sown <= day
  const inOrder = [...new Set([...chosen, ...parts])]
  const [[only, share] = [], ...others] = inOrder
  // nobody works the land that was left bare beside a crop, unless he works more than the crop has
  if (only?.growing.room && !others.length && worked && worked < share! * (1 + TRACE)) return [[only, 1]]
  const found =
    besideBareLand(inOrder, worked, isMeant) ??
    ofWholeCrop(inOrder, worked, isMeant, day) ??
    ofHectares(inOrder, worked, isMeant)
  const whole = restOf(found) ? 1 : sumOfShares(found)
  return found.map(([stand, share]): ShareOfWork => [stand, share / whole]).sort(([, one], [, other]) => other - one)
}

/**
 * The same before some of a crop made way for others; nothing once it has. Its hectares are those of all its records then, but whoever
 * works just as many as one of these has now has seen what is frozen. Nobody works what lies bare beside it, unless that is all for
 * another crop.
 */
function ofWholeCrop(
  parts: readonly PartOfField[],
  worked: number | undefined,
  isMeant: (crop: Stand) => boolean,
  day: Day,
): PartOfField[] | undefined {
  if (worked === undefined || !parts.some(([stand]) => hadMore(stand, day))) return undefined
  const isAsMuch = (share: number) => Math.abs(share - worked) < MEASURABLE
  const recordsOf = (stand: Stand) => parts.filter(([other]) => isSameCrop(stand, other))
  const crops = parts.flatMap(([stand]): PartOfField[] => {
    const records = recordsOf(stand)
    return records[0]![0] === stand ? [[stand, sumOfShares(records)]] : []
  })
  const isOnWhole = crops.some(([stand, share]) => hadMore(stand, day) && isAsMuch(share))
  const now = parts.map(([stand]): PartOfField => [stand, stand.growing.share])
  if (!isOnWhole && now.some(([stand, share]) => hadMore(stand, day) && isAsMuch(share)))
    return ofHectares(now, worked, isMeant)

  const [standing, ...others] = crops.filter(([{ growing }]) => growing.sown <= day)
  const isForNext = crops.some(([{ growing, took }, share]) => day < growing.sown && !took && isAsMuch(share))
  const isOnOne = standing && !others.length && !isForNext && worked < standing[1] * (1 + TRACE)
  const meant: PartOfField[] = isOnOne ? [[standing[0], 1]] : ofHectares(crops, worked, isMeant)
  if (meant === crops) return undefined
  return meant.flatMap(([stand, share]) => {
    const records = recordsOf(stand)
    return records.map(([each, own]): PartOfField => [each, (share * own) / sumOfShares(records)])
  })
}

/**
 * Where crops side by side were sown on less than they have by their entries, the land between them is nobody's: a work is for
 * the crop that was sown on as many hectares, else for all of them, and on the bare land only with what they leave of it. Nothing
 * where there is no such land.
 *
 * Of 10 ha beet was entered for 6 and sown on 5, and rye was entered for 4 and sown on 3. Work on 5 or 6 ha was for the beet, on 3
 * or 4 ha for the rye, on 8 ha for both.
 */
function besideBareLand(
  parts: PartOfField[],
  worked: number | undefined,
  isMeant: (crop: Stand) => boolean,
): ShareOfWork[] | undefined {
  const sown = parts.map(([stand, share]): PartOfField => [stand, Math.min(share, stand.sownOn ?? share)])
  const entered = parts.map(([stand, share]): PartOfField => [stand, Math.max(share, stand.growing.room ?? 0)])
  const [allSown, bare] = [sumOfShares(sown), sumOfShares(entered) - sumOfShares(sown)]
  if (worked === undefined || parts.length < 2 || restOf(entered) || bare < TRACE) return undefined
  const meant = ofHectares(sown, worked, isMeant)
  if (meant.length && meant.length < parts.length) return meant
  // who names the hectares of a crop's entry means that crop, unless another was sown on as many, or all of them together were
  // all of the field says nothing of any
  const byEntry = entered.filter(([, share], i) => share > sown[i]![1] && share < 1 - TRACE)
  const [[named] = [], ...others] = ofHectares([...sown, [undefined, allSown], ...byEntry], worked)
  if (named && !others.length) return [[named, 1]]
  const onBare = Math.min(1, Math.max(0, worked - allSown) / bare)
  const reached = allSown + onBare * bare
  return sown.map(([stand, share], i) => [stand, (share + onBare * (parts[i]![1] - share)) / reached])
}

/** The parts of a field, each with the crop that a work on all of it was for there; of crops that it names, those alone. */
export function partsOf(stands: readonly Stand[], work: Doing): PartOfField[] {
  const day = dayOf(work.from_date)
  // on the day of a harvest the next crop has its first work, but not in place of what stands beside
  const toBeSown = ({ growing }: Stand) => (growing.sown > day ? growing.sown : '')
  const found = stands.filter(each => isFor(each, work, day))
  // clover keeps what is left of it by the crop for which a part is ploughed
  const isPloughed = ({ growing, harvest }: Stand) =>
    !!growing.isMown &&
    found.some(
      next =>
        !next.growing.isMown && toBeSown(next) && next.growing.sown < harvest.to && !areBeside(growing, next.growing),
    )
  const place = (stand: Stand) => (isPloughed(stand) ? 'last' : toBeSown(stand))
  const there = found.sort((one, other) => place(one).localeCompare(place(other)))
  const named = meantIn(work, there, day)
  // what was sown only into others had no land before
  const withLand = there.filter(stand => !stand.took || shareOnDay(stand, day) > MEASURABLE)
  const crops = new Set([...stubbleOf(stands, work, day), ...(named.length ? named : withLand)])
  const parts = sideBySide([...crops], stand => shareOnDay(stand, day))
  const worked = named.length ? sumOfShares(parts) : 1
  return parts.map(([stand, share]) => [stand, share / worked])
}

/** Gives each crop its part of the field, in their order, as long as there is room beside the others. */
function sideBySide(crops: readonly Stand[], shareOf: (crop: Stand) => number): PartOfField[] {
  const parts: PartOfField[] = []
  const isOnAsMuch = (one: Stand, other: Stand) => Math.abs(shareOf(one) - shareOf(other)) < TRACE
  // of two on as many hectares the second has mostly followed the first on its part, or stands under it
  const isSecond = (crop: Stand, i: number) => crops.slice(0, i).some(first => isOnAsMuch(first, crop))
  function place(crop: Stand): void {
    const share = shareOf(crop)
    if (fitBeside(sumOfShares(parts) + share)) parts.push([crop, share])
  }
  for (const [i, crop] of crops.entries()) if (!isSecond(crop, i)) place(crop)
  // where the others leave land bare it stands there, as the second half of a field does
  for (const [i, crop] of crops.entries()) if (isSecond(crop, i) && restOf(parts)) place(crop)

  // a crop on more of the field than these, as clover under barley, has the rest to itself
  const placed = sumOfShares(parts)
  const larger = crops.find(crop => shareOf(crop) > placed + TRACE)
  return larger ? [...parts, [larger, shareOf(larger) - placed]] : parts
}

export const shareWorked = ({ field }: Pick<GrownField, 'field'>, activity: Activity) =>
  getCoveredArea(activity, field._id) / (hectaresOn(field, activity.from_date) || NaN)

/**
 * The one of these parts that a work was on, if it was on so much of the field, or all of them; nothing where it may have been on
 * several.
 */
export function partFor(parts: PartOfField[], work: Doing, worked: number): Stand | string | undefined {
  const meant = workedParts(parts, work, worked)
  const [[stand, part] = [BARE, 1] as const, ...others] = meant
  // where there are several crops, each may have been worked by itself instead
  if (parts.length && Math.abs(worked - 1) < TRACE) return parts.length > 1 || restOf(parts) ? ALL_OVER : 'all'
  if (others.length) {
    const crops = meant.map(([{ growing }]) => growing.crop)
    return someOf(crops, parts) ?? (worked > LEAST_WORKED ? ALL_OVER : undefined)
  }
  return part < 1 ? undefined : stand
}

/** Works on less than the field, where their hectares tell which part of it they were on, maybe with those of other goes. */
export const onSomePart = (ground: GrownField & { works: readonly Activity[] }): Activity[] =>
  ground.works.filter(work => {
    if (!ground.stands.length || !(shareWorked(ground, work) < 1 - TRACE)) return false
    const parts = partsOf(ground.stands, work)
    return parts.length !== 1 || restOf(parts) > 0
  })
