// The one rule by which record books say on which land and under which crop a work stands.
//
// A work is for the first crop that is harvested after it on the same land. Land keeps its past when fields are divided
// or joined, so the work goes on with it, by hectares, until it meets that harvest. Where there is none, it stays where
// it was done. So each hectare, litre and minute of a work stands in a book once, whatever has become of its field.
// A book that ends before a field was divided or joined tells its crops and their works as they were.
//
// For example 10 ha are fertilised in March and divided in May, into 6 ha and 4 ha, and maize is sown on both. When it is
// harvested, 6 ha of the work stand with the one maize and 4 ha with the other. Had the 4 ha stayed bare, theirs would still
// stand with the former field. activitiesUnderCrops.test.ts plays this.
import type { Activity } from '../../activities/data/activities.ts'
import { isPORapplicable } from '../../activities/data/approvedUse.ts'
import { ALL_OVER, BARE, workedInGoes } from '../../activities/data/goes.ts'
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
import { ALWAYS, aYearBefore, bareSince, daysAfter, falls, type Harvest, latest } from '../../crops/data/harvests.ts'
import { isEntered } from '../../crops/data/meadows.ts'
import { EagriCrops } from '../../eagri/data/codeLists/crops.ts'
import { EagriPlantsProtections } from '../../eagri/data/codeLists/protections.ts'
import type { FieldCrop } from '../../fields/data/cropRecords.ts'
import { isForAnInstant } from '../../fields/data/endedFields.ts'
import type { Field } from '../../fields/data/fieldRecords.ts'
import type { PassedLand } from '../../fields/data/lineage.ts'
import { hectaresOn } from '../../fields/data/pastLand.ts'
import { getCoveredArea } from './areas.ts'
import type { ActivityShare } from './commonRows.ts'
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
  /** Days on which some of it was harvested; where nobody has written that down, its last one. */
  takenOn: readonly Day[]
  works: PlacedWork[]
}

/** A field, the earlier ones first. */
export interface Ground {
  field: Readonly<Field>
  /** The earliest harvest first. */
  stands: readonly Stand[]
  /** Done on the field itself. */
  works: readonly Activity[]
  /** What may be goes of works on some part of the field, whichever works were asked for. */
  goes: Activity[]
  became: readonly PassedLand[]
  /** The field was there until after the time of the book, or its land in no other one. */
  endsLater: boolean
  /** What no crop is known for. */
  bare: PlacedWork[]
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

/** A crop with the share of its field that it has. */
type PartOfField = [crop: Stand, ofField: number]
/** A crop with the share of a work that was for it. */
export type ShareOfWork = [crop: Stand, ofWork: number]

type Doing = Pick<Activity, 'from_date' | 'activity_type' | 'activity_data' | 'land_areas'> & Sowing

function isFor(stand: Stand, work: Doing, day: Day): boolean {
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
  const [first, last] = [daysAfter(day, -ENTERED_AROUND), daysAfter(day, ENTERED_AROUND)]
  const there = stands.filter(({ growing }) => growing.sown <= last)
  const named = ofSeeds(seeds, there)
  if (named.length) return named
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
export function endWhereSown({ field, stands }: Pick<Ground, 'field' | 'stands'>, sowings: readonly Activity[]): void {
  const followers = new Map(stands.map(stand => [stand, new Set<Growing>()]))
  const sownOn = new Map<Stand, number>()
  const inOrder = [...sowings].sort((one, other) => one.from_date.getTime() - other.from_date.getTime())
  for (const sowing of inOrder) {
    const [day, begun] = [dayOf(sowing.from_date), sowing.from_date]
    const share = shareWorked({ field }, sowing)
    for (const [next] of standsFor(stands, sowing, share || undefined)) {
      if (isFoundedBy(next.growing.crop, sowing)) sownOn.set(next, (sownOn.get(next) ?? 0) + share)
      for (const [stand, sown] of followers)
        if (isFollowedBy(stand, next, begun) && haveLandOf(stand.growing, [...sown.add(next.growing)]))
          stand.resownFrom ??= begun
      if (day < next.harvest.from) next.harvest = { ...next.harvest, from: day }
    }
  }
  // on what the field was made of there may have been other hectares
  for (const [stand, share] of sownOn) if (share && !stand.growing.former.length) stand.sownOn = share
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
  const found = onStanding(workedParts(partsOf(stands, work), work, covered), stands, work)
  const [[crop, share] = [], ...others] = found
  // where one crop has a part and nothing is known of the rest, work is for the crop as far as that goes
  if (!crop || !share || others.length || !covered) return found
  const part = share / Math.min(1, covered)
  return [[crop, restOf([[crop, part]]) ? part : 1]]
}

/** Who works all of a crop makes no ground ready, though another one is sown into a part of it some days later. */
function onStanding(found: ShareOfWork[], stands: readonly Stand[], work: Doing): ShareOfWork[] {
  const day = dayOf(work.from_date)
  const shares = new Map<Stand, number>()
  for (const [stand, share] of found) {
    const { sown, sownInto } = stand.growing
    const isThere = ({ growing, harvest }: Stand) => growing === sownInto && falls(day, harvest)
    const former = day < sown ? stands.find(isThere) : undefined
    const worked = former && isRestWorked(former.growing, found, stands, work) ? former : stand
    shares.set(worked, (shares.get(worked) ?? 0) + share)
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

/** What of a work on so much of the field was on each of its parts, the most first: forms name the first crop. */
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
  const found = besideBareLand(inOrder, worked, isMeant) ?? ofHectares(inOrder, worked, isMeant)
  const whole = restOf(found) ? 1 : sumOfShares(found)
  return found.map(([stand, share]): ShareOfWork => [stand, share / whole]).sort(([, one], [, other]) => other - one)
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
  const byEntry = entered.filter(([, share], i) => share > sown[i]![1])
  const [[named] = [], ...others] = ofHectares([...sown, [undefined, allSown], ...byEntry], worked)
  if (named && !others.length) return [[named, 1]]
  const onBare = Math.min(1, Math.max(0, worked - allSown) / bare)
  const reached = allSown + onBare * bare
  return sown.map(([stand, share], i) => [stand, (share + onBare * (parts[i]![1] - share)) / reached])
}

/** The parts of a field, each with the crop that a work on all of it was for there; of crops that it names, those alone. */
function partsOf(stands: readonly Stand[], work: Doing): PartOfField[] {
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
  const crops = new Set([...stubbleOf(stands, work, day), ...(named.length ? named : there)])
  const parts = sideBySide([...crops], stand => shareOnDay(stand, stands, day))
  const worked = named.length ? sumOfShares(parts) : 1
  return parts.map(([stand, share]) => [stand, share / worked])
}

/** Where rape has frozen on a part, and barley was sown into that, the rape had all that it was sown on until then. */
function shareOnDay({ growing, harvest, sownOn = 0 }: Stand, stands: readonly Stand[], day: Day): number {
  // these hectares may have a record of their own
  const isRest = ({ growing: { crop, sown } }: Stand) =>
    crop !== growing.crop && crop.crop_id === growing.crop.crop_id && sown === growing.sown
  if (stands.some(isRest)) return growing.share
  const makesWay = ({ growing: other, harvest: its }: Stand) =>
    day < its.from && other.sown <= harvest.to && areBeside(growing, other) && !areBeside({ share: sownOn }, other)
  return stands.some(makesWay) ? Math.min(1, sownOn) : growing.share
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

/** What a crop is on a field that its own became, with the hectares that have made way there since. */
function grownOnTo(crop: Pick<Growing, 'next'> | undefined, { _id }: Readonly<Field>): [Growing, number][] {
  const next = crop?.next.get(_id)
  return next ? [next, ...(next.madeWay ?? [])].map(each => [each, each.share]) : []
}

/**
 * Where the land of a crop on a field went, 1 being all of it. A field that is divided leaves each part some of what grew
 * there, until somebody says which part was whose.
 */
export function landOfCrop({ share, next, neverOn }: Growing, became: readonly PassedLand[]): [PassedLand, number][] {
  const byLand = became.map((passed): [PassedLand, number] => [passed, passed.given])
  const isDivided = became.every(({ taken }) => taken > 1 - TRACE)
  const hadOn = (crop: Growing | undefined) => crop?.had ?? crop?.share ?? 0
  const goesTo = ({ to }: PassedLand) => hadOn(next.get(to._id)) / share
  const known = byLand.map(([passed, given]): [PassedLand, number] => [passed, given * goesTo(passed)])
  if (!isDivided || !share || !sumOfShares(known)) return byLand
  const others = byLand.filter(([{ to }]) => !next.has(to._id) && !neverOn.has(to._id))
  const left = others.length ? restOf(known) : 0
  const land = known.filter(([{ to }]) => !neverOn.has(to._id))
  return land.map(([passed, part]) => [
    passed,
    next.has(passed.to._id) ? (part * (1 - left)) / sumOfShares(known) : (left * passed.given) / sumOfShares(others),
  ])
}

/** Whether somebody has deleted a crop from what its field became, so that it was not on that land on a day. */
export const wasDeletedFrom = ({ deletedFrom }: Growing, { _id }: Readonly<Field>, day: Day): boolean =>
  (deletedFrom.get(_id) ?? ALWAYS.to) <= day

/** A part of a work on its way with the land. */
interface Parcel extends Pick<PlacedWork, 'activity' | 'land' | 'part' | 'cover'> {
  /** The crop that it was done for, where that grows on. */
  growing?: Growing | undefined
  /** Of all that the former field became it was done on this one alone. */
  isHereAlone?: boolean
  /** Where it stands as long as nothing later takes it. */
  from: PlacedWork
}

/** A field with the bare land that goes on to others. */
type Passing = Ground & { bareParts: [PassedLand, number][] }

/** How much of each field, by its id, went to this one. */
type WentTo = (field: Readonly<Field>) => ReadonlyMap<string, number>

/** Puts the works of all fields where they count. The earlier fields come first, and pass on what later ones may harvest. */
export function placeWorks(grounds: readonly Ground[], wentTo: WentTo): void {
  const arriving = new Map(grounds.map(({ field }) => [field._id, [] as Parcel[]]))
  for (const ground of grounds) {
    const workedOf = workedOn(ground)
    const goingOn = ground.works.flatMap(activity => placeOwn(ground, activity, workedOf(activity)))
    goingOn.push(...placeArrived(ground, arriving.get(ground.field._id) ?? []))
    goingOn.push(...underCropsGoingOn(ground))
    const passing = { ...ground, bareParts: barePartsOf(ground) }
    for (const parcel of goingOn)
      for (const [fieldId, part] of partsOnLaterFields(parcel, passing, wentTo)) arriving.get(fieldId)?.push(part)
  }
  for (const { stands, bare, endsLater } of grounds)
    for (const { growing, works } of stands) if (growing.isPlan && !endsLater) bare.push(...works.splice(0))
}

/** The works for crops that grow on when their field is divided or joined. */
const underCropsGoingOn = ({ stands, endsLater }: Ground): Parcel[] =>
  stands.flatMap(({ growing, works }) =>
    growing.next.size && !endsLater ? works.map(standing => ({ ...standing, growing, from: standing })) : [],
  )

/** What of a work goes on to each of the fields that its land became, by their ids. */
const partsOnLaterFields = (parcel: Parcel, ground: Passing, wentTo: WentTo): [string, Parcel][] => {
  const land = landWorked(parcel, ground, wentTo).filter(([, part]) => part)
  const isHereAlone = land.length === 1 && ground.became.length > 1
  return land.flatMap(([{ to, given, taken }, part]): [string, Parcel][] => {
    const there = grownOnTo(parcel.growing, to)
    const isWithoutItsCrop = !!parcel.growing && !there.length && !parcel.growing.isPlan && !wasDeletedBy(parcel, to)
    if (isWithoutItsCrop && !isFree(parcel, to)) return []
    const whole = { ...scaled(parcel, part, (taken * part) / given), isHereAlone }
    if (!there.length) return [[to._id, { ...whole, growing: undefined }]]
    return there.map(([growing, share]) => [to._id, { ...scaled(whole, share / sumOfShares(there)), growing }])
  })
}

const wasDeletedBy = ({ growing, activity }: Parcel, field: Readonly<Field>) =>
  wasDeletedFrom(growing!, field, dayOf(activity.from_date))

/** Where the land of a parcel went. What was written down late names a later field, and was done on the land of that alone. */
function landWorked(parcel: Parcel, ground: Passing, wentTo: WentTo): [PassedLand, number][] {
  const all = landOfParcel(parcel, ground)
  if (parcel.land.valid_from <= ground.field.valid_from) return all
  const shares = wentTo(parcel.land)
  const there = all.map(([passed, part]): [PassedLand, number] => [passed, part * (shares.get(passed.to._id) ?? 0)])
  const whole = sumOfShares(there)
  return whole ? there.map(([passed, part]) => [passed, part / whole]) : all
}

/**
 * What the crops that go on leave of each part that a field becomes; of bare land nobody knows more. Barley is on record until December,
 * though its land has been free since summer.
 */
function barePartsOf({ field, stands, became }: Ground): [PassedLand, number][] {
  const until = field.valid_to ? dayOf(field.valid_to) : ALWAYS.to
  const isStanding = ({ next, last = ALWAYS.to }: Growing) => next.size > 0 && last >= until
  const goingOn = new Set(stands.flatMap(({ growing }) => (isStanding(growing) ? growing : [])))
  const taken = new Map<PassedLand, number>()
  for (const crop of goingOn)
    for (const [passed, part] of landOfCrop(crop, became))
      if (crop.next.has(passed.to._id)) taken.set(passed, (taken.get(passed) ?? 0) + crop.share * part)
  const left = became.map((passed): [PassedLand, number] => [
    passed,
    Math.max(0, passed.given - (taken.get(passed) ?? 0)),
  ])
  return sumOfShares(left) > TRACE ? left : became.map(passed => [passed, passed.given])
}

/**
 * What was done before a field was divided, on as many hectares as one part has of it since, was done there, if that land was bare
 * or some part was made ready for another crop by then.
 */
function landOfParcel(
  { growing, activity, land, part }: Parcel,
  { field, became, bareParts }: Passing,
): [PassedLand, number][] {
  const parts = growing ? landOfCrop(growing, became) : bareParts
  if (growing && !parts.some(([{ to }]) => hasMadeWay(growing.next.get(to._id), activity))) return parts
  const worked = (shareWorked({ field }, activity) * part) / (growing?.share ?? 1)
  const isOnPart = land === field && worked < 1 - TRACE
  const found = ofHectares(parts, isOnPart ? worked : undefined)
  return found.map(([passed, share]) => [passed, share / sumOfShares(found)])
}

/** Whether a work was done when the land of a crop was for the next one. */
function hasMadeWay(crop: Growing | undefined, work: Activity): boolean {
  const day = dayOf(work.from_date)
  const begun = crop?.stands.filter(({ harvest }) => harvest.from <= day) ?? []
  return begun.length > 0 && !begun.some(stand => isFor(stand, work, day))
}

const scaled = <P extends { part: number; cover: number }>(parcel: P, part: number, cover = part): P => ({
  ...parcel,
  part: parcel.part * part,
  cover: parcel.cover * cover,
})

/** What a field got that has been divided from a past day, or is gone altogether, is its successors' in any case. */
const isFree = ({ activity, from }: Parcel, field: Readonly<Field>) =>
  activity.from_date >= field.valid_from || (!!from.on.archived && !field.archived)

export const shareWorked = ({ field }: Pick<Ground, 'field'>, activity: Activity) =>
  getCoveredArea(activity, field._id) / (hectaresOn(field, activity.from_date) || NaN)

/**
 * The one of these parts that a work was on, if it was on so much of the field, or all of them; nothing where it may have been on
 * several.
 */
function partFor(parts: PartOfField[], work: Doing, worked: number): Stand | string | undefined {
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
export const onSomePart = (ground: Pick<Ground, 'field' | 'stands' | 'works'>): Activity[] =>
  ground.works.filter(work => {
    if (!ground.stands.length || !(shareWorked(ground, work) < 1 - TRACE)) return false
    const parts = partsOf(ground.stands, work)
    return parts.length !== 1 || restOf(parts) > 0
  })

/** How much of the field was worked: what was done in several goes tells together for which crop it was. */
function workedOn(ground: Ground): (activity: Activity) => number {
  // each is asked for again and again, and may name hundreds of fields
  const shares = new Map(ground.goes.map(work => [work, shareWorked(ground, work)]))
  const shareOf = (activity: Activity) => shares.get(activity) ?? shareWorked(ground, activity)
  const parts = new Map(ground.goes.map(work => [work, partsOf(ground.stands, work)]))
  const inGoes = workedInGoes(ground.goes, shareOf, (work, worked) => partFor(parts.get(work)!, work, worked))
  return activity => inGoes.get(activity._id) ?? shareOf(activity)
}

/** `worked` is how much of the field was. */
function placeOwn({ field, stands, bare, became }: Ground, activity: Activity, worked: number): Parcel[] {
  const whole = { activity, land: field, on: field, part: 1, cover: 1, left: 1 }
  const put = (where: PlacedWork[], share: number): PlacedWork => {
    const standing = { ...scaled(whole, share), left: share }
    where.push(standing)
    return standing
  }
  const isLate = became.length > 0 && !!field.valid_to && activity.from_date >= field.valid_to
  const found = standsFor(stands, activity, worked)
  const goingOn: Parcel[] = []
  for (const [{ growing, works }, share] of found)
    if (isLate && growing.next.size) {
      const from = put(bare, share)
      goingOn.push({ ...from, growing, from })
    } else put(works, share)
  if (!restOf(found)) return goingOn
  const from = put(bare, restOf(found))
  return [...goingOn, { ...from, from }]
}

/** What no crop was known for on its own land lay there for this one, whenever other parts of the field were harvested. */
function onBareLand(stand: Stand): Stand {
  const { harvest, growing } = stand
  const since = bareSince(growing.sown)
  return isEntered(growing.crop) && harvest.from <= growing.sown && since < harvest.from
    ? { ...stand, harvest: { ...harvest, from: since } }
    : stand
}

/**
 * Whether what was done for this harvest has been found on the former fields. Clover has a new one each year, and where nothing
 * grows beside it, all that was done there since is for it.
 */
const isGoingOn = ({ growing: { former, share }, harvest }: Stand) =>
  former.length > 0 &&
  (share < 1 - TRACE || former.some(({ stands }) => stands.some(before => before.harvest.to >= harvest.from)))

/**
 * The harvests here that a work on a former field was for, each with its share of the work; nothing where that stays with the
 * crop that it was done for.
 */
function standsForArrived(
  parcel: Parcel,
  { field, stands }: Pick<Ground, 'field' | 'stands'>,
): ShareOfWork[] | undefined {
  const { growing, activity, isHereAlone } = parcel
  const day = dayOf(activity.from_date)
  const sameCrop = growing?.stands.find(stand => isFor(stand, activity, day))
  if (sameCrop) return [[sameCrop, 1]]
  const standing = growing?.stands.find(({ harvest }) => falls(day, harvest))
  const isForNext = !growing || isFree(parcel, field) || (hasMadeWay(growing, activity) && (isHereAlone || !standing))
  return isForNext ? standsFor(stands, activity) : standing && [[standing, 1]]
}

/** Puts works on former fields under the crops of this one, and gives back what no crop here is known for: it goes on. */
function placeArrived(ground: Ground, parcels: readonly Parcel[]): Parcel[] {
  const { field, stands, bare } = ground
  const begunHere = { field, stands: stands.filter(stand => !isGoingOn(stand)).map(onBareLand) }
  const put = puttingOn(field)
  const goingOn = new Map<PlacedWork, Parcel>()
  for (const { growing, ...parcel } of parcels) {
    const found = standsForArrived({ ...parcel, growing }, begunHere)
    if (!found) continue
    for (const [{ works }, share] of found) put(works, scaled(parcel, share))
    if (!restOf(found)) continue
    const rest = scaled(parcel, restOf(found))
    const from = parcel.from.on.archived && !field.archived ? put(bare, rest) : parcel.from
    const before = goingOn.get(from) ?? { ...rest, part: 0, cover: 0, from }
    goingOn.set(from, { ...before, part: before.part + rest.part, cover: before.cover + rest.cover })
  }
  return [...goingOn.values()]
}

/** Moves works from where they stood to a later field, where what was divided and is joined again stands as one. */
function puttingOn(field: Readonly<Field>): (where: PlacedWork[], parcel: Parcel) => PlacedWork {
  const standings = new Map<PlacedWork[], Map<string, PlacedWork>>()
  return (where, { activity, land, part, cover, from }) => {
    const there = standings.get(where) ?? new Map<string, PlacedWork>()
    standings.set(where, there)
    const id = `${land._id} ${activity._id}`
    const standing = there.get(id) ?? { activity, land, on: field, part: 0, cover: 0, left: 0 }
    if (!there.has(id)) where.push(standing)
    there.set(id, standing)
    from.left -= part
    standing.part += part
    standing.cover += cover
    standing.left += part
    return standing
  }
}

/** Fractions leave a trace of what is gone. */
export const countsHere = ({ left }: PlacedWork): boolean => left > 1e-9

/**
 * The work as a book tells it of a crop on `share` of the field: what of it stands here, or `wholly` all that was for the crop, also
 * what later fields tell.
 */
export const workOf = (
  { activity, land, part, cover, left }: PlacedWork,
  share = cover,
  wholly = false,
): ActivityShare => {
  const told = wholly ? part : left
  return { activity, land, part: told, whole: (told * share) / cover }
}
