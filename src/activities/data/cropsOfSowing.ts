import { addDays, dayOf, localInstant } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { isAnnual } from '../../crops/data/annualCrops.ts'
import { asEntered, isCloverOrGrass } from '../../crops/data/enteredCrops.ts'
import { ALWAYS } from '../../crops/data/harvests.ts'
import { isOnMeadow } from '../../crops/data/meadows.ts'
import { isBeforeSummer, isWinterCrop, summerBefore } from '../../crops/data/season.ts'
import { type FieldCrop, FieldCrops } from '../../fields/data/cropRecords.ts'
import { type EndedPart, sumOfHectares } from '../../fields/data/endedParts.ts'
import { type Field, Fields, withoutOutline } from '../../fields/data/fieldRecords.ts'
import { cropsGrowing } from '../../fields/data/lateCrops.ts'
import { formerOf, type Lineage, lineageOf, sharesOfLand } from '../../fields/data/lineage.ts'
import { beginningOf } from '../../fields/data/passedOnCrops.ts'
import { owned } from '../../platform/data.ts'
import { seedsOf } from '../../reports/data/sowings.ts'
import type { Activity } from './activityRecords.ts'
import { nameOfField } from './fieldName.ts'
import { broughtBy } from './harvestedCrop.ts'
import { asEnded, eachDayOnce, endsOnParts, type WithEnded, withEnded } from './partsMakingWay.ts'
import type { ActivityFilter } from './schemas/filters.ts'
import type { sowingIn } from './sowingIn.ts'
import { areOnWhole, correctedCrop, type CropChange, isOfDays, leavesField, withSown } from './sownCrop.ts'
import { ActivityFilters } from './tables/activityFilters.ts'

interface Sowing {
  day: Date
  crop_id: string
  crop_name?: string | undefined
  /** What else was sown with it in one mixture. */
  crops?: { crop_id: string }[] | undefined
  fieldIds: string[]
  /** Of each of these fields. */
  hectares?: number[] | undefined
  /** Clover or grass that the same work has sown under it. */
  under?: { crop_id: string; crop_name?: string | undefined } | undefined
}
/** A sowing as it was stored, if it was, and as it is by now, if there still is one. */
export interface AskedSowing {
  _id?: string | undefined
  before?: Sowing | undefined
  after?: Sowing | undefined
}
/** With all that the record of a crop takes from its sowing. */
export interface SowingOfWork extends AskedSowing {
  after?: ReturnType<typeof sowingIn>
}
/** What the crops of a field need because of a sowing. */
export interface CropOfSowing extends CropChange<FieldCrop> {
  fieldId: string
  name: string
  /** Of a crop that stands beside others; null for one that has all of the field by now. */
  hectares?: number | null
  /** Its hectares that have made way for what was sown on them later. */
  ended?: EndedPart[] | undefined
  /** Those that it had when this was asked: a colleague may be asked about another part at the same time. */
  ended_before?: EndedPart[] | undefined
  /** Hectares that were sown, where that is not all of the field: others may have sown the rest meanwhile. */
  part?: number
  /** The crop that was sown; none where another one only makes way for it. */
  sown?: string | undefined
}
type Grown = WithEnded & {
  sown?: Date | undefined
  sownShare?: number | undefined
  begun?: Date | undefined
  share?: number | undefined
}
type Work = Readonly<
  Pick<Activity, '_id' | 'activity_type' | 'from_date' | 'to_date' | 'land_areas' | 'inputs' | 'activity_data'>
>

/** Days before a sowing in which the crop there was harvested, and in which the same sowing may have begun. */
const [HARVESTED, BEGUN] = [180, 60]
/** Days before its first one in which clover was sown that grew under another crop until then. */
const UNDERSOWN = 310

const isSame = (one: Sowing | undefined, other: Sowing | undefined) =>
  one?.crop_id === other?.crop_id && dayOf(one?.day) === dayOf(other?.day)

const areasOn = ({ land_areas = [] }: Work, land: ReadonlySet<string>) =>
  land_areas.filter(({ land_area_id }) => land.has(land_area_id))
const hectaresOn = (works: readonly Work[], land: ReadonlySet<string>) =>
  works.flatMap(work => areasOn(work, land)).reduce((sum, { covered_area = 0 }) => sum + covered_area, 0)

/** Whether it came with one of the fields that were joined, and has only the land of that one. */
const wasBrought = ({ land_area_id = '', covered_area, valid_from }: FieldCrop): boolean =>
  !!covered_area && +valid_from === Number(Fields.findOne(owned(land_area_id), withoutOutline)?.valid_from)

const hectaresIn = (sowing: Sowing | undefined, fieldId: string) => sowing?.hectares?.[sowing.fieldIds.indexOf(fieldId)]

/** Grass is known to grow on a meadow, whatever is sown into it. */
const isGrassThere = ({ crop_id: cropId, day }: Sowing, field: Readonly<Field>) =>
  isOnMeadow({ cropId, end: dayOf(day) }, field)

/** Whether all of the field is known to have the crop of a sowing. */
const isRecorded = ({ crop_id, share, valid_from, valid_to }: Grown, { day, ...sown }: Sowing): boolean =>
  crop_id === sown.crop_id && !share && valid_from <= leavesField(day, sown.crop_name) && (!valid_to || valid_to > day)

/** Whether land was all one field's, and was only measured anew or divided since. */
function isLandOf(fieldId: string, id: string, lineage: Lineage): boolean {
  const [former, another] = lineage.madeOf(id)
  return id === fieldId || (!!former && !another && isLandOf(fieldId, former.from._id, lineage))
}

/** A field that was divided before its next crop began has that on each part, as an entry of its own. */
const areOneCrop = (one: FieldCrop, other: FieldCrop): boolean =>
  one.crop_id === other.crop_id && +one.valid_from === +other.valid_from && !!one.land_area_id && !!other.land_area_id

export const fieldsOf = ({ before, after }: AskedSowing): Set<string> =>
  new Set([before, after].flatMap(sowing => sowing?.fieldIds ?? []))

/** Hectares of a crop that stands beside others; null for one that is recorded for all of its field. */
function hectaresBeside(
  { crop, days }: CropChange<Grown>,
  { size = 0 }: Readonly<Field>,
  sown: { crop_id?: string | undefined; share: number | undefined; hectares: number },
): number | null {
  // what had the field to itself until others were sown into it needs none
  if (days?.left && (!crop || crop.share)) return round(days.left * size, 2)
  // clover counts for all that it was entered for, whatever is sown on the rest
  const isOnPart = isCloverOrGrass(sown.crop_id ?? '') && !areOnWhole([sown])
  return days && (days.isBeside || isOnPart) ? round(sown.hectares, 2) : null
}

/** The hectares of a crop that have made way by what was sown later, or did so by its record; nothing where none have. */
function endedOf({ crop, days }: CropChange<Grown>, { size = 0 }: Readonly<Field>): EndedPart[] | undefined {
  const later = days?.ended?.map(({ valid_to, share }) => ({ valid_to, covered_area: share * size }))
  return later ? eachDayOnce(later) : crop?.ended && asEnded(crop)
}

type Find = (filter: ActivityFilter) => readonly Work[]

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

/** `byThen` tells what the field will have by the time that this is recorded. */
function cropOfSowing(
  asked: AskedSowing,
  find: Find,
  userId?: string,
): (fieldId: string, byThen?: (recorded: Grown[]) => Grown[]) => CropOfSowing[] {
  const { _id, before, after } = asked
  const fields = Fields.find(owned([...fieldsOf(asked)]), withoutOutline).frozen()
  const ids = fields.map(field => field._id)
  const lineage = lineageOf(fields)
  const sowings = [before, after].filter(sowing => !!sowing)
  if (!sowings.length) return () => []
  const begun = new Date(Math.min(...sowings.map(({ day }) => +day)))
  const which = {
    activityFields: [...ids, ...formerOf(ids, lineage)],
    activityConfirmed: ActivityFilters.CONFIRMED,
    activityPlanned: ActivityFilters.PLAN.CARRIED_OUT,
  }
  // thousands of works on hundreds of fields, and each field asks for its own several times
  const worksOn = new Map<string, Set<Work>>()
  for (const work of periodsOf(sowings).flatMap(period => find({ ...which, ...period })))
    for (const { land_area_id } of work.land_areas ?? [])
      worksOn.set(land_area_id, (worksOn.get(land_area_id) ?? new Set()).add(work))
  // with the crop that has ended for it
  const range = { fromDate: addDays(begun, -1), toDate: localInstant(ALWAYS.to) }

  /** The crops from the day on which they were sown, which may have been before the land was divided or joined. */
  function cropsOn(field: Readonly<Field>, former: ReadonlySet<string>, own: ReadonlySet<string>) {
    const since = field.valid_from
    const isOlder = sowings.every(({ day }) => dayOf(since) < dayOf(day))
    const onFormer = (id: string) =>
      FieldCrops.findByLandAreaIdWithGroups(id, addDays(since, -366), since, userId).fetch()
    const grown = [...former].flatMap(onFormer)
    // last year's crop was there before a sowing, also where the land was divided or joined only after that; not so clover: it may
    // have been ploughed by then, though it has gone on with the land since
    const wasThere = ({ crop_id, valid_from }: FieldCrop) =>
      isOlder || (isAnnual({ cropId: crop_id }) && sowings.every(({ day }) => valid_from < summerBefore(day)))
    const growing = withEnded(cropsGrowing({ fieldId: field._id, ...range }, userId), field)
    return growing
      .filter(crop => crop.land_area_id === field._id || !wasBrought(crop))
      .map(crop => {
        const begun = Number(crop.valid_from) === +since ? beginningOf(crop, grown) : crop
        const { valid_from, show_first_year_in_report } = wasThere(begun) ? begun : crop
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

  /** What is known of a field's crops, whichever fields its land was before. */
  function knownOf(field: Readonly<Field>) {
    // what was sown on fields that were joined is on it too; of one that was divided nobody knows on which part
    const own = new Set(
      [...sharesOfLand([field._id], lineage)].flatMap(([id, share]) => (round(share, 2) === 1 ? id : [])),
    )
    const former = formerOf([field._id], lineage)
    const land = new Set([...own, ...former])
    const works = [...new Set([...land].flatMap(id => [...(worksOn.get(id) ?? [])]))]
    const shareOf = (hectares: number) => hectares / (field.size || Infinity) || undefined
    const sownSince = (crop_id: string, since: Date, on: ReadonlySet<string>) =>
      works.filter(work => work.from_date >= since && seedsOf(work).includes(crop_id) && areasOn(work, on).length)
    const sownOn = ({ crop_id, valid_from }: FieldCrop) =>
      sownSince(crop_id, addDays(valid_from, isCloverOrGrass(crop_id) ? -UNDERSOWN : -BEGUN), land)
        .map(({ from_date }) => from_date)
        .sort((one, other) => +one - +other)[0]
    // what stands behind a crop that was entered for its year was sown in autumn
    const sownBy = ({ crop_name, valid_from }: FieldCrop) =>
      isWinterCrop(crop_name) && isBeforeSummer(valid_from) ? summerBefore(valid_from) : valid_from
    const harvests = works.filter(
      work =>
        work.activity_type === ActivityType.HARVESTING &&
        work.to_date >= addDays(begun, -HARVESTED) &&
        areasOn(work, land).length,
    )
    /** All works that have sown the same there: one field may take several days. */
    const sownAs = ({ crop_id, day }: Pick<Sowing, 'crop_id' | 'day'>) => sownSince(crop_id, addDays(day, -BEGUN), own)
    const hectaresOf = (sown: readonly Work[]) => hectaresOn(sown, own)
    return {
      shareOf,
      sownAs,
      hectaresOf,
      recorded: cropsOn(field, former, own).map(crop => ({
        ...crop,
        sown: sownOn(crop),
        sownShare: shareOf(hectaresOf(sownAs({ ...crop, day: sownBy(crop) }))),
      })),
      harvests: harvests.map(work => ({ ...work, ...broughtBy(work), share: shareOf(hectaresOn([work], land)) })),
    }
  }

  /** Which sowing has founded the crop of a field, and which one that crop is to follow by now. */
  function judged(was: Sowing | undefined, now: Sowing | undefined, { sownAs }: ReturnType<typeof knownOf>) {
    // where others have sown the same crop too it stays, whatever this work turns out to have been
    const others = was ? sownAs(was).filter(work => work._id !== _id) : []
    const rest = was && others[0] && { ...was, day: others[0].from_date }
    const is = now ?? rest
    const isResized = isSame(was, now) || (!now && !!rest)
    if (!isResized) return { is, isResized, founding: rest ? undefined : was, sown: is }
    // several works sow one crop, from the first of their days on
    const together = (sowing: Sowing | undefined): Sowing | undefined => {
      const days = [sowing, ...others.map(work => ({ day: work.from_date }))].map(each => Number(each?.day))
      return sowing && { ...sowing, day: new Date(Math.min(...days)) }
    }
    return { is, isResized, founding: together(was), sown: together(is) }
  }

  /**
   * What the crops of a field need. For example wheat was sown there on 25 September, which turns out to have been barley: the crop
   * that was recorded for the wheat becomes barley. Had somebody else sown more of the wheat, that would stay, and the barley be
   * recorded anew. Nothing where all is recorded already.
   */
  function changesOn(fieldId: string, byThen: (recorded: Grown[]) => Grown[] = recorded => recorded): CropOfSowing[] {
    const field = fields.find(each => each._id === fieldId)
    const [was, now] = [before, after].map(sowing => (sowing?.fieldIds.includes(fieldId) ? sowing : undefined))
    const isCorrected = !isSame(was, now) || hectaresIn(was, fieldId) !== hectaresIn(now, fieldId)
    if (!field || !isCorrected || (now && isGrassThere(now, field))) return []

    const known = knownOf(field)
    const { shareOf, sownAs, hectaresOf, recorded, harvests } = known
    const { is, isResized, founding, sown } = judged(was, now, known)
    const hectares = is ? hectaresOf(sownAs(is)) : 0
    const share = shareOf(hectares)
    const isNext = (crop: Grown, i: number) =>
      crop.crop_id === was?.crop_id && recorded.slice(0, i).some(other => areOneCrop(other, crop))
    const once = recorded.filter((crop, i) => !isNext(crop, i))
    const there = byThen(once)
    const corrected = (by?: Parameters<typeof correctedCrop>[1]) => correctedCrop(founding, by, there, harvests)
    // what it turns out to be may be recorded already, and then the other crop was never sown
    const isThere = !!is && is.crop_id !== was?.crop_id && once.some(crop => isRecorded(crop, is))
    const found = corrected(sown && { ...sown, share }) ?? (isThere ? corrected() : undefined)
    const sowingNow = sown && { ...sown, share, hectares }
    // of clover the rest goes on beside what was sown where some of it had been ploughed
    const isOpen = !!found?.crop?.ended && !found.crop.valid_to && found.crop.crop_id === is?.crop_id
    const lasting = found?.days && isOpen && { days: { ...found.days, valid_to: undefined } }
    const change = found && { ...found, ...lasting, ends: endsOnParts(found, sowingNow, there, harvests, field) }
    // a group's crop is no matter of one of its fields
    const isOwn = ({ land_area_id: id, parent_id }: FieldCrop) => !!id && !parent_id && isLandOf(fieldId, id, lineage)
    if (!change || (change.crop && !isOwn(change.crop))) return []

    const { crop, days, ends, under } = change
    const beside = hectaresBeside(change, field, { crop_id: is?.crop_id, share, hectares })
    const isAsSown = !!crop && !!days && crop.crop_id === is?.crop_id && isOfDays(crop, days)
    const isOfSize = !!crop && (crop.share ? crop.covered_area : null) === beside
    const isAsRecorded = isAsSown && !ends.length && !under
    if (isResized ? !crop || (isOfSize && !ends.length) : isAsRecorded && (was || isOfSize)) return []

    const isOnAll = !!crop && (!was || isResized)
    const ended = days && endedOf(change, field)
    const rest = days?.left ? days.left * field.size! : (beside ?? field.size ?? 0) - sumOfHectares(ended)
    const place = ended
      ? { hectares: round(rest, 2), ended, ended_before: asEnded(crop ?? {}) }
      : (beside || isOnAll) && { hectares: beside }
    const part = !areOnWhole([{ share }]) && { part: round(hectares, 2) }
    const own = { ...change, fieldId, name: nameOfField(field), sown: is?.crop_id, ...place, ...part }
    const onOtherParts = recorded.filter(other => crop && !once.includes(other) && areOneCrop(other, crop))
    const goneToo = days ? [] : (crop?.ended ?? [])
    return [own, ...[...onOtherParts, ...goneToo].map(other => ({ ...own, crop: other, ends: [] }))]
  }
  return changesOn
}

const undersown = (sowing: Sowing | undefined): Sowing | undefined =>
  sowing?.under && { ...sowing, crops: [], ...sowing.under }

/**
 * Tells what the crops of each field need, in the order in which it is to be recorded. Of the works that are known `find` gives
 * those that it is asked for.
 */
export function cropsOfSowing(asked: AskedSowing, find: Find, userId?: string): (fieldId: string) => CropOfSowing[] {
  const { before } = asked
  // of barley and clover the clover may turn out to have been sown alone
  const alone = before?.under?.crop_id === asked.after?.crop_id ? asked.after : undefined
  const after = alone ? undefined : asked.after
  const changeOn = cropOfSowing({ ...asked, after }, find, userId)
  const cloverOn = cropOfSowing({ ...asked, before: undersown(before), after: alone ?? undersown(after) }, find, userId)
  return fieldId => {
    const [change, ...onOtherParts] = changeOn(fieldId)
    const { name = '', under = [], days } = change ?? {}
    const [clover, ...cloverOnOtherParts] = cloverOn(fieldId, recorded => {
      const others = recorded.filter(({ _id }) => _id !== change?.crop?._id)
      return after && days ? (withSown(others, after, days) as Grown[]) : recorded
    })
    // the crop over it has no record yet
    const end = clover?.ends.find(({ crop }) => !crop._id)
    const moved = under.map(each => ({ ...each, ends: [], fieldId, name }))
    return [
      // it makes room for the crop above it, or takes that one's place
      ...(days ? moved : []),
      ...(change ? [end && days ? { ...change, days: { ...days, valid_to: end.valid_to } } : change] : []),
      ...(days ? [] : moved),
      ...(clover ? [{ ...clover, ends: clover.ends.filter(each => each !== end) }] : []),
      ...onOtherParts,
      ...cloverOnOtherParts,
    ]
  }
}
