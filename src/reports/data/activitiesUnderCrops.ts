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
import { workedInGoes } from '../../activities/data/goes.ts'
import { dayOf, type Day } from '../../core/data/dates.ts'
import { ofHectares, restOf, sumOfShares, TRACE } from '../../crops/data/sharedField.ts'
import { ALWAYS, bareSince, falls } from '../../crops/data/harvests.ts'
import { isEntered } from '../../crops/data/meadows.ts'
import type { Field } from '../../fields/data/fieldRecords.ts'
import type { PassedLand } from '../../fields/data/lineage.ts'
import type { ActivityShare } from './commonRows.ts'
import {
  type Growing,
  type GrownField,
  type PlacedWork,
  type ShareOfWork,
  type Stand,
  isFor,
  partFor,
  partsOf,
  shareWorked,
  standsFor,
} from './whoseWork.ts'

/** A field, the earlier ones first. */
export interface Ground extends GrownField {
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
function standsForArrived(parcel: Parcel, { field, stands }: GrownField): ShareOfWork[] | undefined {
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
