import type { Activity } from '../../activities/data/activities.ts'
import { likeThese, timeOfGoes } from '../../activities/data/goes.ts'
import { type Day, dayOf, localInstant } from '../../core/data/dates.ts'
import { TRACE } from '../../crops/data/sharedField.ts'
import { aYearBefore, type Harvest, yearIn } from '../../crops/data/harvests.ts'
import { isEntered } from '../../crops/data/meadows.ts'
import type { Field } from '../../fields/data/fieldRecords.ts'
import {
  formerOf,
  landBefore,
  type Lineage,
  lineageOf,
  type PassedLand,
  sharesOfLand,
} from '../../fields/data/lineage.ts'
import { hectaresOn } from '../../fields/data/pastLand.ts'
import type { Selector } from '../../platform/data.ts'
import { inTurns, whenFree } from '../../platform/server.ts'
import { getCoveredArea } from '../data/areas.ts'
import { type Ground, placeWorks } from '../data/activitiesUnderCrops.ts'
import {
  endWhereSown,
  type Growing,
  isFor,
  onSomePart,
  shareWorked,
  type ShareOfWork,
  type Stand,
  standsFor,
  type PlacedWork,
} from '../data/whoseWork.ts'
import { periodOf } from '../data/periods.ts'
import { inPortions } from './activitiesByMonth.ts'
import { cropsOn } from './cropHistory.ts'
import { type Works, worksDuring } from './bookActivities.ts'

export interface History {
  /** The fields, with what they were made of and became. */
  lineage: Lineage
  works: Works
  cropsOn(fieldId: string): readonly Growing[]
  /** The harvests on a field, the earliest first, with the works for them; and the works that no crop is known for. */
  standsOn(fieldId: string): readonly Stand[]
  bareOn(fieldId: string): readonly PlacedWork[]
  /** Of work that names a later field than was there on its day: the harvests on former ones that it is for, with its shares. */
  formerlyFor(work: Doing, field: Readonly<Field>, worked?: number): ShareOfWork[]
}
type Doing = Parameters<typeof standsFor>[1]

/**
 * What has grown on fields from one day to another, and the works of some kind that were done for it. One that is still being
 * `written` is placed among them, in place of what is stored of it.
 */
export async function historyOf(
  fields: readonly Readonly<Field>[],
  { from, to }: Harvest,
  which: Selector,
  written?: Activity,
): Promise<History> {
  // a crop may have been sown a year before its harvest, and the land have lain bare for another
  const yearOf = (day: string) => Math.max(1972, yearIn(day))
  const since = `${yearOf(from) - 2}-01-01`
  const lineage = lineageOf(fields)
  const works = await worksDuring({ from: since, to: `${yearOf(to) + 1}-12-31` }, lineage.fields, which)
  await whenFree()
  const crops = cropsOn(lineage, since, to, works)
  const grounds = new Map<string, Ground>()
  for await (const field of inTurns(lineage.fields)) {
    const { _id } = field
    const stands = crops.get(_id)!.flatMap(growing => growing.stands)
    stands.push(...stubbleOn(field, lineage.madeOf(_id), id => grounds.get(id)!.stands))
    // of those that end on one day the larger has what the smaller leave
    stands.sort(
      (one, other) => one.harvest.to.localeCompare(other.harvest.to) || one.growing.share - other.growing.share,
    )
    const land = [_id, ...formerOf([_id], lineage)]
    endWhereSown(
      { field, stands },
      land.flatMap(id => works.sowingsOn(id)),
    )
    const became = lineage.became(_id)
    const done = [...works.on(_id), ...writtenOn(_id, written)]
    const endsLater = endsAfter(field, to, became)
    grounds.set(_id, { field, stands, works: done, goes: [], became, endsLater, bare: [] })
  }
  const formerHarvests = (work: Doing, field: Readonly<Field>, worked: number | undefined) =>
    harvestsBefore(work, field, worked, lineage, id => grounds.get(id)!)
  /**
   * Puts a work with the harvests on former fields that it is for, and the rest of it with what has come to this one, or bare.
   * False if there are none.
   */
  function placeOnFormer(activity: Activity, { field, stands, bare }: Ground): boolean {
    const worked = shareWorked({ field }, activity)
    const found = formerHarvests(activity, field, worked || undefined)
    const work = { activity, land: field }
    for (const { stand, part, cover } of found)
      stand.works.push({ ...work, on: stand.growing.field, part, cover, left: part })
    if (!found.length) return false
    let rest = found.reduce((left, { part }) => left - part, 1)
    const put = (where: PlacedWork[], part: number) => where.push({ ...work, on: field, part, cover: part, left: part })
    // a crop on a part of the land has had all of its own there
    const hasItsPart = ({ growing }: Stand) => found.some(({ stand }) => grownOn(growing).includes(stand.growing))
    const others = stands.filter(stand => !hasItsPart(stand))
    for (const [{ works }, share] of rest > TRACE ? standsFor(others, activity, worked || undefined) : []) {
      const part = Math.min(share, rest)
      put(works, part)
      rest -= part
    }
    put(bare, rest)
    return true
  }
  for (const ground of grounds.values())
    if (lineage.madeOf(ground.field._id).length)
      ground.works = ground.works.filter(work => !placeOnFormer(work, ground))
  await findGoes([...grounds.values()], written)
  const shares = new Map<string, ReadonlyMap<string, number>>()
  placeWorks([...grounds.values()], ({ _id }) => {
    const known = shares.get(_id) ?? sharesOfLand([_id], lineage)
    shares.set(_id, known)
    return known
  })
  return {
    lineage,
    works,
    cropsOn: id => crops.get(id)?.filter(growing => !growing.isPlan) ?? [],
    standsOn(id) {
      const { stands = [], endsLater = false } = grounds.get(id) ?? {}
      return stands.filter(({ growing }) => endsLater || !growing.isPlan)
    },
    bareOn: id => grounds.get(id)?.bare ?? [],
    formerlyFor: (work, field, worked) => formerHarvests(work, field, worked).map(({ stand, part }) => [stand, part]),
  }
}

/**
 * Work may be written down on a field of today for a day on which its land was other fields. It is for what grew there then, if
 * that was harvested before the field began; a crop that went on with the land is found on the field itself. In a book that ends
 * before the former fields do, it is for what grew there in any case.
 */
function harvestsBefore(
  work: Doing,
  { _id, valid_from }: Readonly<Field>,
  worked: number | undefined,
  lineage: Lineage,
  groundOf: (fieldId: string) => Ground,
): { stand: Stand; part: number; cover: number }[] {
  if (work.from_date >= valid_from) return []
  const [day, firstDay] = [dayOf(work.from_date), dayOf(valid_from)]
  if (day === firstDay) return []
  // who writes down a sowing only on the field of today has its crop there alone
  const isSownHere = ({ growing }: Stand) => !growing.former.length && growing.sown <= day
  if (groundOf(_id).stands.some(stand => isSownHere(stand) && isFor(stand, work, day))) return []
  // what was done on bare land is for the first crop that was sown there, maybe on what that had become meanwhile
  const beginnings = [...formerOf([_id], lineage)].map(id => dayOf(groundOf(id).field.valid_from))
  for (const then of [day, ...beginnings.filter(each => each > day).sort()]) {
    const found = landBefore(_id, then, lineage).map(({ from, ...shares }) => {
      const { stands, endsLater } = groundOf(from._id)
      return { ...shares, endsLater, stands: standsFor(stands, work, worked && worked * shares.given) }
    })
    if (found.every(({ stands }) => !stands.length)) continue
    return found.flatMap(({ given, taken, endsLater, stands }) => {
      const isOver = endsLater || stands.every(([{ harvest }]) => harvest.to < firstDay)
      return isOver ? stands.map(([stand, share]) => ({ stand, part: share * taken, cover: share * given })) : []
    })
  }
  return []
}

/** Whether a field has ended after this day. Land that lay in no field until others had it counts as its own for that time. */
export function endsAfter({ valid_to }: Readonly<Field>, day: Day, became: readonly PassedLand[]): boolean {
  const last = localInstant(day, '23:59:59.999')
  const isOthersLater = became.length > 0 && became.every(({ to }) => to.valid_from > last)
  return !!valid_to && (valid_to >= last || isOthersLater)
}

/** Whoever asks for a month, a machine or a person may miss the other goes of a work. */
async function findGoes(grounds: readonly Ground[], written: Activity | undefined): Promise<void> {
  const worked = grounds.flatMap(ground => {
    const works = onSomePart(ground)
    return works.length ? { ground, works } : []
  })
  if (!worked.length) return
  const works = worked.flatMap(each => each.works)
  const fieldIds = worked.map(({ ground }) => ground.field._id)
  for await (const portion of inPortions(likeThese(works, fieldIds), periodOf(timeOfGoes(works))))
    for (const { ground } of worked)
      ground.goes.push(
        ...portion.filter(work => work._id !== written?._id && getCoveredArea(work, ground.field._id) > 0),
      )
  for (const { ground } of worked) ground.goes.push(...writtenOn(ground.field._id, written))
}

const writtenOn = (fieldId: string, written: Activity | undefined): Activity[] =>
  written && getCoveredArea(written, fieldId) ? [written] : []

/** No day is within it, and no period touches it, not even one that is open at both ends. */
const OVER: Harvest = { from: '9999-12-31', to: '0000-01-01' }

/**
 * What was harvested on the land in the year before it was divided or joined into this field. Nothing is done for it here
 * any more, but it may still be carted away.
 */
function stubbleOn(
  { _id, valid_from }: Readonly<Field>,
  madeOf: readonly PassedLand[],
  standsOn: (fieldId: string) => readonly Stand[],
): Stand[] {
  const since = aYearBefore(dayOf(valid_from))
  const found = new Map<string, Stand>()
  for (const { from, taken } of madeOf)
    for (const { growing, takenOn, ...stand } of standsOn(from._id)) {
      const next = growing.next.get(_id)
      if (growing.isPlan || next?.stands.length || !takenOn.some(day => day >= since)) continue
      const { _id: cropId } = (next ?? growing).crop
      const share = growing.share * taken + (found.get(cropId)?.growing.share ?? 0)
      const here = { ...growing, crop: asSown(growing), share, former: [], next: new Map<string, Growing>() }
      found.set(cropId, { ...stand, growing: here, harvest: OVER, takenOn, works: [] })
    }
  return [...found.values()]
}

/** The field with the hectares and the block that its land had on a day, though it may have been other fields then. */
export function landOn(
  field: Readonly<Field>,
  day: Date,
  lineage: Lineage,
  // land that was divided and joined again and again came from each of its former fields on many ways
  known = new Map<string, Readonly<Field>>(),
): Readonly<Field> {
  const found = known.get(field._id)
  if (found) return found
  const before = day < field.valid_from ? lineage.madeOf(field._id) : []
  const former = before.map(({ from, ...share }) => ({ ...share, land: landOn(from, day, lineage, known) }))
  const [most] = former.toSorted((one, other) => other.taken - one.taken)
  if (!most) return field
  const { land_area, former_blocks, former_users } = most.land
  const size = former.reduce((sum, { given, land }) => sum + given * (hectaresOn(land, day) ?? 0), 0)
  const land = { ...field, land_area, former_blocks, former_users, size, parcel: undefined }
  known.set(field._id, land)
  return land
}

/** One that grew on when its field was divided or joined had been sown before. */
export const asSown = ({ crop, sown, former }: Growing): Growing['crop'] =>
  former.some(before => isEntered(before.crop)) ? { ...crop, valid_from: localInstant(sown) } : crop

/** When a crop ends, also where it grows on since its field was divided or joined; nothing where that is open. */
function endOf(growing: Growing): Date | undefined {
  const entered = ({ next }: Growing) => [...next.values()].filter(each => isEntered(each.crop))
  const all = new Set([growing])
  // a set goes on to what is added meanwhile
  for (const each of all) for (const later of entered(each)) all.add(later)
  const ends = [...all].filter(each => !entered(each).length).map(({ crop }) => crop.valid_to)
  return ends.every(end => !!end) ? new Date(Math.max(...ends.map(Number))) : undefined
}

/** A crop as books date it, where somebody has entered it. */
export const entryOf = (growing: Growing): Growing['crop'] | undefined =>
  isEntered(growing.crop) ? { ...asSown(growing), valid_to: endOf(growing) } : undefined

/** The crop with all that it was on fields that were divided or joined since. */
export function grownOn(growing: Growing): Growing[] {
  const all = new Set([growing])
  // a set goes on to what is added meanwhile
  for (const each of all) for (const former of each.former) all.add(former)
  return [...all]
}

/** All harvests of a crop: those from before its field was divided or joined stand on what the field was then. */
export function allStandsOf(growing: Growing): Stand[] {
  const [, ...former] = grownOn(growing)
  return [...growing.stands, ...former.flatMap(({ stands }) => stands.filter(stand => !goesOn(stand)))]
}

/** The same harvest on a later field. */
const standOn = ({ growing, harvest }: Stand, fieldId: string): Stand | undefined =>
  growing.next.get(fieldId)?.stands.find(later => later.harvest.from <= harvest.to)

export const goesOn = (stand: Stand): boolean => [...stand.growing.next.keys()].some(id => standOn(stand, id))

/** What was done for a harvest on the fields that its own became, told as if that were still there. */
export const doneSince = (stand: Stand, lineage: Lineage): PlacedWork[] => [
  ...worksSince(stand, lineage, new Map()).values(),
]

/** The same by the works as they stand there: each once, though land that was divided and joined since comes to it on many ways. */
function worksSince(
  stand: Stand,
  lineage: Lineage,
  known: Map<Stand, ReadonlyMap<PlacedWork, PlacedWork>>,
): ReadonlyMap<PlacedWork, PlacedWork> {
  const before = known.get(stand)
  if (before) return before
  const found = new Map<PlacedWork, PlacedWork>()
  for (const { to, given, taken } of lineage.became(stand.growing.field._id)) {
    const later = standOn(stand, to._id)
    if (!later) continue
    const own = later.works.map((work): [PlacedWork, PlacedWork] => [work, work])
    for (const [standing, work] of [...own, ...worksSince(later, lineage, known)]) {
      const { left, cover } = found.get(standing) ?? { left: 0, cover: 0 }
      found.set(standing, { ...work, left: left + work.left * taken, cover: cover + work.cover * given })
    }
  }
  known.set(stand, found)
  return found
}
