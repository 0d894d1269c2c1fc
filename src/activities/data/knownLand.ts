// What is known of the fields of a sowing, whichever fields their land was before: what grows there, and what was sown and harvested.

import { addDays, dayOf, localInstant } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import type { Reaping } from '../../crops/data/cropEnds.ts'
import { asEntered, isCloverOrGrass } from '../../crops/data/enteredCrops.ts'
import { ALWAYS } from '../../crops/data/harvests.ts'
import { isBeforeSummer, isWinterCrop, summerBefore } from '../../crops/data/season.ts'
import { type FieldCrop, FieldCrops } from '../../fields/data/cropRecords.ts'
import { type Field, Fields, withoutOutline } from '../../fields/data/fieldRecords.ts'
import { cropsAsOwn } from '../../fields/data/grownCrops.ts'
import { cropsGrowing } from '../../fields/data/lateCrops.ts'
import { formerOf, type Lineage, lineageOf, sharesOfLand } from '../../fields/data/lineage.ts'
import { beginningOf } from '../../fields/data/passedOnCrops.ts'
import { owned } from '../../platform/data.ts'
import { seedsOf } from '../../reports/data/sowings.ts'
import type { Activity } from './activityRecords.ts'
import { leavesField } from './fateOfCrop.ts'
import { broughtBy } from './harvestedCrop.ts'
import { type WithEnded, withEnded } from './partsMakingWay.ts'
import type { ActivityFilter } from './schemas/filters.ts'
import { ActivityFilters } from './tables/activityFilters.ts'

interface Sowing {
  day: Date
  crop_id: string
  crop_name?: string | undefined
}
type Work = Readonly<
  Pick<Activity, '_id' | 'activity_type' | 'from_date' | 'to_date' | 'land_areas' | 'inputs' | 'activity_data'>
>
/** Of the works that are known those that it is asked for. */
export type Find = (filter: ActivityFilter) => readonly Work[]

export type Grown = WithEnded & {
  /** The day of its sowing, and how much of its field that was on, where somebody has written that down. */
  sown?: Date | undefined
  sownShare?: number | undefined
  /** When its land became this field, if it was sown before that. */
  since?: Date | undefined
  /** When it was recorded from on one of the fields that were joined, if it has its own days only since then. */
  begun?: Date | undefined
}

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

/** Days before a sowing in which the crop there was harvested, and in which the same sowing may have begun. */
const [HARVESTED, BEGUN] = [180, 60]
/** Days before its first one in which clover was sown that grew under another crop until then. */
const UNDERSOWN = 310

/**
 * When something was done that matters to the sowings. Where a year was mistyped, what was done between that and the right one
 * says nothing of either.
 */
function periodsOf(sowings: readonly Sowing[]): { from: Date; to: Date }[] {
  const periods = sowings
    .map(({ day, crop_name }) => ({ from: addDays(day, -HARVESTED - UNDERSOWN), to: leavesField(day, crop_name) }))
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

const areasOn = ({ land_areas = [] }: Work, land: ReadonlySet<string>) =>
  land_areas.filter(({ land_area_id }) => land.has(land_area_id))
const hectaresOn = (works: readonly Work[], land: ReadonlySet<string>) =>
  works.flatMap(work => areasOn(work, land)).reduce((sum, { covered_area = 0 }) => sum + covered_area, 0)

const firstDayOf = (works: readonly Work[]): Date | undefined =>
  works.map(({ from_date }) => from_date).sort((one, other) => +one - +other)[0]

/** Whether it came with one of the fields that were joined, and has only the land of that one. */
const wasBrought = ({ land_area_id = '', covered_area, valid_from }: FieldCrop): boolean =>
  !!covered_area && +valid_from === Number(Fields.findOne(owned(land_area_id), withoutOutline)?.valid_from)

/** Whether land was all one field's, and was only measured anew or divided since. */
function isLandOf(fieldId: string, id: string, lineage: Lineage): boolean {
  const [former, another] = lineage.madeOf(id)
  return id === fieldId || (!!former && !another && isLandOf(fieldId, former.from._id, lineage))
}

/** What stands behind a crop that was entered for its year was sown in autumn. */
const dayOfSowing = ({ crop_name, valid_from }: FieldCrop): Date =>
  isWinterCrop(crop_name) && isBeforeSummer(valid_from) ? summerBefore(valid_from) : valid_from

/** Tells of each field what is known of it; `_id` is the work that has sown, if it is stored. */
export function knownLand(
  fields: readonly Readonly<Field>[],
  sowings: readonly Sowing[],
  _id: string | undefined,
  find: Find,
  userId: string | undefined,
): (field: Readonly<Field>) => KnownField {
  const ids = fields.map(field => field._id)
  const lineage = lineageOf(fields)
  const worksOn = worksOnLand([...ids, ...formerOf(ids, lineage)], sowings, find)
  const first = new Date(Math.min(...sowings.map(({ day }) => +day)))

  /** The crops from the day on which they were sown, which may have been before the land was divided or joined. */
  function cropsOn(field: Readonly<Field>, former: ReadonlySet<string>, own: ReadonlySet<string>): Grown[] {
    const since = field.valid_from
    const isOlder = sowings.every(({ day }) => dayOf(since) < dayOf(day))
    const onFormer = (id: string) =>
      FieldCrops.findByLandAreaIdWithGroups(id, addDays(since, -366), since, userId).fetch()
    const grown = [...former].flatMap(onFormer)
    // the crop of a sowing that is put right has its own days there; last year's may have been the same one
    const isOfSowing = ({ crop_id, valid_from }: FieldCrop) =>
      !isOlder && sowings.some(sowing => sowing.crop_id === crop_id && valid_from >= summerBefore(sowing.day))
    // with the crop that has ended for the sown one
    const range = { fieldId: field._id, fromDate: addDays(first, -1), toDate: localInstant(ALWAYS.to) }
    return withEnded(cropsAsOwn(cropsGrowing(range, userId), field), field)
      .filter(crop => crop.land_area_id === field._id || !wasBrought(crop))
      .map(crop => {
        const begun = Number(crop.valid_from) === +since ? beginningOf(crop, grown) : crop
        const { valid_from, show_first_year_in_report } = isOfSowing(begun) ? crop : begun
        const { share, isOnWhole } = asEntered(crop, field)
        const isOnlyHere = begun !== crop && own.has(begun.land_area_id ?? '')
        return {
          ...crop,
          valid_from,
          show_first_year_in_report,
          ...(valid_from < crop.valid_from ? { since } : isOnlyHere && { begun: begun.valid_from }),
          ...(!isOnWhole && { share }),
        }
      })
  }

  return field => {
    // what was sown on fields that were joined is on it too; of one that was divided nobody knows on which part
    const shares = sharesOfLand([field._id], lineage)
    const own = new Set([...shares].flatMap(([id, share]) => (round(share, 2) === 1 ? id : [])))
    const former = formerOf([field._id], lineage)
    const land = new Set([...own, ...former])
    const works = [...new Set([...land].flatMap(id => [...(worksOn.get(id) ?? [])]))]
    const shareOf = (hectares: number) => hectares / (field.size || Infinity) || undefined
    const sowingsOf = (crop_id: string, since: Date, on: ReadonlySet<string>) =>
      works.filter(work => work.from_date >= since && seedsOf(work).includes(crop_id) && areasOn(work, on).length)

    const together = ({ crop_id, day }: Sowing) => sowingsOf(crop_id, addDays(day, -BEGUN), own)
    function sownAs(sowing: Sowing): Sown {
      const hectares = hectaresOn(together(sowing), own)
      return { hectares, share: shareOf(hectares) }
    }
    const sownOn = ({ crop_id, valid_from }: FieldCrop) =>
      firstDayOf(sowingsOf(crop_id, addDays(valid_from, isCloverOrGrass(crop_id) ? -UNDERSOWN : -BEGUN), land))
    const harvests = works.filter(
      work =>
        work.activity_type === ActivityType.HARVESTING &&
        work.to_date >= addDays(first, -HARVESTED) &&
        areasOn(work, land).length,
    )
    return {
      recorded: cropsOn(field, former, own).map(crop => ({
        ...crop,
        sown: sownOn(crop),
        sownShare: sownAs({ ...crop, day: dayOfSowing(crop) }).share,
      })),
      harvests: harvests.map(work => ({ ...work, ...broughtBy(work), share: shareOf(hectaresOn([work], land)) })),
      sownAs,
      sownByOthers: sowing => firstDayOf(together(sowing).filter(work => work._id !== _id)),
      isOwn: ({ land_area_id: id, parent_id }) => !!id && !parent_id && isLandOf(field._id, id, lineage),
    }
  }
}
