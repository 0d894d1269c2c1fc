// What is known of the fields of a sowing, whichever fields their land was before: what grows there, and what was sown and harvested.
// Wheat was sown on A and B, and since then these were joined to C: it was sown on C. Where A was divided into C and D, nobody knows
// how much of the wheat is on C. So there are two kinds of former fields:
//
//   `whole`    all of their land is in this field: A and B, and the field itself. Hectares that were sown there count
//   `former`   this field has some of their land at least: A. They only tell when something was sown or harvested

import { instantAt, yearOf } from '../../core/data/clock.ts'
import { addDays, dayOf, localInstant } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { isAnnual } from '../../crops/data/annualCrops.ts'
import type { Reaping } from '../../crops/data/whoseHarvest.ts'
import { asEntered, isCloverOrGrass } from '../../crops/data/enteredCrops.ts'
import { ALWAYS } from '../../crops/data/harvests.ts'
import { isBeforeSummer, isWinterCrop, summerBefore } from '../../crops/data/season.ts'
import { type FieldCrop, FieldCrops } from '../../fields/data/cropRecords.ts'
import { type Field, Fields, withoutOutline } from '../../fields/data/fieldRecords.ts'
import { overlaps } from '../../fields/data/cropOverlaps.ts'
import { cropsAsOwn } from '../../fields/data/grownCrops.ts'
import { cropsGrowing } from '../../fields/data/lateCrops.ts'
import { formerOf, laterOf, type Lineage, lineageOf, sharesOfLand } from '../../fields/data/lineage.ts'
import { beginningOf } from '../../fields/data/passedOnCrops.ts'
import { owned, ownedWhere } from '../../platform/data.ts'
import { seedsOf } from '../../reports/data/sowings.ts'
import type { Activity } from './activityRecords.ts'
import { type WithEnded, withEnded } from './endsOnParts.ts'
import { leavesField, type Recorded, type Sowing as SowingOnField } from './fateOfCrop.ts'
import { broughtBy } from './harvestedCrop.ts'
import type { ActivityFilter } from './schemas/filters.ts'
import { type SowingInWork, sowingIn } from './sowingIn.ts'
import { ActivityFilters } from './tables/activityFilters.ts'

type Sowing = Pick<SowingOnField, 'day' | 'crop_id' | 'crop_name'>
type Work = Readonly<
  Pick<Activity, '_id' | 'activity_type' | 'done' | 'from_date' | 'to_date' | 'land_areas' | 'inputs' | 'activity_data'>
>
/** Of the works that are known those that it is asked for. */
export type Find = (filter: ActivityFilter) => readonly Work[]

export type Grown = WithEnded & Pick<Recorded, 'sown' | 'sownShare' | 'since' | 'begun'>

/** All works that have sown one crop on a field, which may take several days. */
export interface Sown {
  hectares: number
  /** How much of the field that is; none where nobody has told any hectares. */
  share: number | undefined
}
export interface KnownField {
  recorded: Grown[]
  harvests: Reaping[]
  sownAs: (sowing: Sowing) => Sown
  /** The first day on which other works have sown the same. */
  sownByOthers: (sowing: Sowing) => Date | undefined
  /** Whether it is recorded on land that was all this field's. */
  isOwn: (crop: FieldCrop) => boolean
}

/** Days before a sowing in which the crop there was harvested. */
const HARVEST_DAYS = 180
/** Days in which several works sow one crop. */
export const SOWING_DAYS = 60
/** Days for which clover grows under the crop that it was sown into, before it is recorded itself. */
const UNDERSOWN_DAYS = 310

/**
 * When something was done that matters to the sowings. Where a year was mistyped, what was done between that and the right one
 * says nothing of either.
 */
function periodsOf(sowings: readonly Sowing[]): { from: Date; to: Date }[] {
  const periods = sowings
    .map(({ day, crop_name }) => ({
      from: addDays(day, -HARVEST_DAYS - UNDERSOWN_DAYS),
      to: leavesField(day, crop_name),
    }))
    .sort((one, other) => +one.from - +other.from)
  const [first, last] = [periods[0]!, periods.at(-1)!]
  return first.to < last.from ? periods : [{ from: first.from, to: new Date(Math.max(+first.to, +last.to)) }]
}

/** The works on each piece of land: thousands on hundreds of fields, and each field asks for its own several times. */
function worksOnLand(land: readonly string[], sowings: readonly Sowing[], find: Find): ReadonlyMap<string, Set<Work>> {
  const which = {
    activityFields: [...land],
    activityConfirmed: ActivityFilters.CONFIRMED,
    activityPlanned: ActivityFilters.PLAN.CARRIED_OUT,
  }
  const works = new Map<string, Set<Work>>()
  for (const work of periodsOf(sowings).flatMap(period => find({ ...which, ...period })))
    for (const { land_area_id } of work.land_areas ?? [])
      works.set(land_area_id, (works.get(land_area_id) ?? new Set()).add(work))
  return works
}

/** What had been sown on a field, or on the land that it was made of, by the day of a sowing; the latest first. */
export function sownBefore(field: Readonly<Field>, sowing: Sowing, find: Find): SowingInWork[] {
  const land = [field._id, ...formerOf([field._id], lineageOf([field]))]
  const works = new Set([...worksOnLand(land, [sowing], find).values()].flatMap(onField => [...onField]))
  return [...works]
    .filter(work => work.from_date < sowing.day)
    .sort((one, other) => +other.from_date - +one.from_date)
    .flatMap(work => sowingIn(work) ?? [])
    .map(sown => ({ ...sown, fieldIds: [field._id], hectares: [] }))
}

const areasOn = ({ land_areas = [] }: Work, land: ReadonlySet<string>) =>
  land_areas.filter(({ land_area_id }) => land.has(land_area_id))
const hectaresOn = (works: readonly Work[], land: ReadonlySet<string>) =>
  works.flatMap(work => areasOn(work, land)).reduce((sum, { covered_area = 0 }) => sum + covered_area, 0)

const firstDayOf = (works: readonly Work[]): Date | undefined =>
  works.map(({ from_date }) => from_date).sort((one, other) => +one - +other)[0]

/**
 * The same crop on the fields that were joined or divided, if it was recorded there for the time after that: each has lost it on that
 * day, and the new field has it from its own first day on.
 */
function plannedOnFormer({ land_area_id = '', crop_id, ...days }: FieldCrop, { madeOf }: Lineage): FieldCrop[] {
  const [passed] = madeOf(land_area_id)
  if (!passed) return []
  const land = { $in: madeOf(land_area_id).map(({ from }) => from._id) }
  const there = { archived: passed.to.valid_from, parent_id: null, land_area_id: land, crop_id }
  return FieldCrops.find(ownedWhere(there))
    .fetch()
    .filter(crop => overlaps(crop, days))
}

/** Whether a crop came with others of the fields that were joined, and has no land of this one, which became the `later` ones. */
function wasBrought(crop: FieldCrop, fieldId: string, later: ReadonlySet<string>, lineage: Lineage): boolean {
  const { land_area_id = '', covered_area, valid_from } = crop
  if (!covered_area || land_area_id === fieldId) return false
  if (+valid_from === Number(Fields.findOne(owned(land_area_id), withoutOutline)?.valid_from)) return true
  const former = plannedOnFormer(crop, lineage)
  const isOfOthers = (each: FieldCrop) =>
    each.land_area_id !== fieldId && (!later.has(each.land_area_id ?? '') || wasBrought(each, fieldId, later, lineage))
  return former.length > 0 && former.every(isOfOthers)
}

/** Whether land was all one field's, and was only measured anew or divided since. */
function isLandOf(fieldId: string, id: string, lineage: Lineage): boolean {
  const [former, another] = lineage.madeOf(id)
  return id === fieldId || (!!former && !another && isLandOf(fieldId, former.from._id, lineage))
}

/** What stands behind a crop that was entered for its year was sown in autumn. */
export const dayOfSowing = ({ crop_name, valid_from }: FieldCrop): Date =>
  isWinterCrop(crop_name) && isBeforeSummer(valid_from) ? summerBefore(valid_from) : valid_from

/** Whether the crop of a sowing that is put right is this one. The same crop may have stood there a year before. */
const isOfSowing = ({ crop_id, valid_from }: FieldCrop, sowings: readonly Sowing[]): boolean =>
  sowings.some(sowing => sowing.crop_id === crop_id && valid_from >= summerBefore(sowing.day))

/** The fields that had the land of this one before, and those that have it since. */
type Land = Record<'former' | 'whole' | 'later', ReadonlySet<string>>

/** Tells of each field what is known of it; `_id` is the work that has sown, if it is stored. */
export function knownLand(
  fields: readonly Readonly<Field>[],
  sowings: readonly Sowing[],
  _id: string | undefined,
  find: Find,
  userId?: string,
): (field: Readonly<Field>) => KnownField {
  const ids = fields.map(field => field._id)
  const lineage = lineageOf(fields)
  const worksOn = worksOnLand([...ids, ...formerOf(ids, lineage), ...laterOf(ids, lineage)], sowings, find)
  const first = new Date(Math.min(...sowings.map(({ day }) => +day)))

  /** The crops from the day on which they were sown, which may have been before the land was divided or joined. */
  function cropsOn(field: Readonly<Field>, { former, whole, later }: Land): Grown[] {
    const since = field.valid_from
    const isSownSince = sowings.every(({ day }) => dayOf(since) < dayOf(day))
    const onFormer = [...former].flatMap(id =>
      FieldCrops.findByLandAreaIdWithGroups(id, addDays(since, -366), since, userId).fetch(),
    )
    // with the crop that has ended for the sown one, on the first day of that
    const range = { fieldId: field._id, fromDate: addDays(first, -SOWING_DAYS), toDate: localInstant(ALWAYS.to) }
    return withEnded(cropsAsOwn(cropsGrowing(range, userId), field), field)
      .filter(crop => !wasBrought(crop, field._id, later, lineage))
      .map(crop => {
        const beginning = Number(crop.valid_from) === +since ? beginningOf(crop, onFormer) : crop
        // what the sowing itself has on this field keeps its days there
        const { valid_from, show_first_year_in_report } =
          !isSownSince && isOfSowing(beginning, sowings) ? crop : beginning
        const { share, isOnWhole } = asEntered(crop, field)
        const wasOnJoined = beginning !== crop && whole.has(beginning.land_area_id ?? '')
        return {
          ...crop,
          valid_from,
          show_first_year_in_report,
          ...(valid_from < crop.valid_from ? { since } : wasOnJoined && { begun: beginning.valid_from }),
          ...(!isOnWhole && { share }),
        }
      })
  }

  return field => {
    const shares = sharesOfLand([field._id], lineage)
    const whole = new Set([...shares].flatMap(([id, share]) => (round(share, 2) === 1 ? id : [])))
    const former = formerOf([field._id], lineage)
    const later = laterOf([field._id], lineage)
    const land = new Set([...whole, ...former])
    const works = [...new Set([...land, ...later].flatMap(id => [...(worksOn.get(id) ?? [])]))]
    const shareOf = (hectares: number) => hectares / (field.size || Infinity) || undefined
    /** Works that have sown a crop for one harvest: the next wheat may be sown there in the same year. */
    function sowingsOf({ crop_id, crop_name, day }: Sowing, on: ReadonlySet<string>, days = SOWING_DAYS) {
      const [first, leaves] = [addDays(day, -days), leavesField(day, crop_name)]
      const isForNextYear = isAnnual({ cropId: crop_id }) && yearOf(leaves) > yearOf(day)
      const last = isForNextYear ? instantAt(yearOf(leaves), 7) : leaves
      const isOfHarvest = ({ from_date }: Work) => from_date >= first && from_date <= last
      return works.filter(work => isOfHarvest(work) && seedsOf(work).includes(crop_id) && areasOn(work, on).length)
    }
    function sownAs(sowing: Sowing, on: ReadonlySet<string> = whole): Sown {
      // what is sown once more has no more land than before
      const hectares = Math.min(hectaresOn(sowingsOf(sowing, on), on), field.size || Infinity)
      return { hectares, share: shareOf(hectares) }
    }
    /** The sowing of a recorded crop, which may have been on what the field has become since. */
    function sowingOf(crop: FieldCrop): Pick<Grown, 'sown' | 'sownShare'> {
      const sowing = { ...crop, day: dayOfSowing(crop) }
      const days = isCloverOrGrass(crop.crop_id) ? UNDERSOWN_DAYS : SOWING_DAYS
      const withItsLand = (ids: ReadonlySet<string>) => new Set([...ids, crop.land_area_id ?? ''])
      return {
        sown: firstDayOf(sowingsOf(sowing, withItsLand(land), days)),
        sownShare: sownAs(sowing, withItsLand(whole)).share,
      }
    }
    const harvests = works.filter(
      work =>
        work.activity_type === ActivityType.HARVESTING &&
        work.to_date >= addDays(first, -HARVEST_DAYS) &&
        areasOn(work, land).length,
    )
    return {
      recorded: cropsOn(field, { former, whole, later }).map(crop => ({ ...crop, ...sowingOf(crop) })),
      harvests: harvests.map(work => ({ ...work, ...broughtBy(work), share: shareOf(hectaresOn([work], land)) })),
      sownAs,
      sownByOthers: sowing => firstDayOf(sowingsOf(sowing, whole).filter(work => work._id !== _id)),
      isOwn: ({ land_area_id: id, parent_id }) => !!id && !parent_id && isLandOf(field._id, id, lineage),
    }
  }
}
