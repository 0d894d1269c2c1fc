// What the crops of each field need because of a sowing, step by step:
//
//   knownLand         what grows on the field, and what was sown and harvested there
//   fateOfCrop        what becomes of each crop there: it was harvested, is replaced, or grows on
//   daysOfSown        the days for which the sown crop is recorded then
//   cloverUnder       clover and grass under it are recorded behind it
//   sownCrop          the same where a sowing is put right or taken back: its crop gets other days, or goes
//   endsOnParts       where it is on a part of the field, the hectares that the others lose; losingLand tells which
//   plansOnLaterLand  where the field has become others since, the plans that make way there
//
// This file puts these together, and leaves out what is recorded already. Nothing is written: the caller asks the user first, and
// recordedCrops says then what is saved. How the crops were before a sowing is kept with it (cropsForSowings). Once that is put right or
// taken back, the server needs no guess: cropsBefore has them as they were, and then recorded as if it had been told so at first.
import { dayOf } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { isCloverOrGrass } from '../../crops/data/enteredCrops.ts'
import { isOnMeadow } from '../../crops/data/meadows.ts'
import { type FieldCrop, FieldCrops } from '../../fields/data/cropRecords.ts'
import { overlaps } from '../../fields/data/cropOverlaps.ts'
import { type EndedPart, sumOfHectares } from '../../fields/data/endedParts.ts'
import { type Field, Fields, withoutOutline } from '../../fields/data/fieldRecords.ts'
import { isSettledLater } from '../../fields/data/lateCrops.ts'
import { lineageOf } from '../../fields/data/lineage.ts'
import { mayBeOtherLand } from '../../fields/data/sizeChange.ts'
import { owned, ownedWhere } from '../../platform/data.ts'
import { begunBehind, behindFormer } from './afterFormerLand.ts'
import { isOfDays, withSown } from './daysOfSown.ts'
import { afterEnd, asEnded, eachDayOnce, endsOnParts } from './endsOnParts.ts'
import { areOnWhole, leavesField } from './fateOfCrop.ts'
import { nameOfField } from './fieldName.ts'
import { type Find, type Grown, type KnownField, knownLand, sownBefore, type Sown } from './knownLand.ts'
import type { SowingInWork, sowingIn } from './sowingIn.ts'
import { endsOnLaterLand } from './plansOnLaterLand.ts'
import { correctedCrop, type CropChange } from './sownCrop.ts'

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
  /** Nothing else that is asked about at the same time was sown on its land. */
  alone?: boolean | undefined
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
  /** Its sowing, where that isn't the one that was asked about. */
  sowing?: SowingInWork | undefined
  /** A sowing that is taken back, by its name: first all crops that were changed for it are as before. */
  takenBack?: string
  /** What is recorded then for the sowing as it is by now; the rest of the change only tells what comes of it. */
  anew?: CropOfSowing[]
}

export const fieldsOf = ({ before, after }: AskedSowing): Set<string> =>
  new Set([before, after].flatMap(sowing => sowing?.fieldIds ?? []))

/** A sowing on one field, with all others that have sown the same crop there. */
type SownThere = Omit<Sowing, 'hectares'> & Sown
/** What a sowing that was written down, put right or taken back means to the crop of a field. */
interface Meaning {
  /** The sowing that its recorded crop is of, if that has to follow. */
  founding: Sowing | undefined
  /** What is sown there by now. */
  sown: SownThere | undefined
  /** The field has the same crop as before, sown on other hectares or days. */
  isSameCrop: boolean
}

const isSame = (one: Sowing | undefined, other: Sowing | undefined) =>
  one?.crop_id === other?.crop_id && dayOf(one?.day) === dayOf(other?.day)
const hectaresIn = (sowing: Sowing | undefined, fieldId: string) => sowing?.hectares?.[sowing.fieldIds.indexOf(fieldId)]

/**
 * What was wheat turns out to have been barley: the crop that was recorded for the wheat becomes barley. Had somebody else sown more
 * of the wheat, that would stay, and the barley be recorded anew.
 */
function meaningOf(was: Sowing | undefined, now: Sowing | undefined, { sownAs, sownByOthers }: KnownField): Meaning {
  const dayOfOthers = was && sownByOthers(was)
  const is = now ?? (dayOfOthers && { ...was, day: dayOfOthers })
  const isSameCrop = isSame(was, now) || (!now && !!dayOfOthers)
  // several works sow one crop, from the first of their days on
  const together = (sowing: Sowing) =>
    isSameCrop && dayOfOthers && dayOfOthers < sowing.day ? { ...sowing, day: dayOfOthers } : sowing
  return {
    founding: was && (isSameCrop || !dayOfOthers) ? together(was) : undefined,
    sown: is && { ...together(is), ...sownAs(is) },
    isSameCrop,
  }
}

/** Grass is known to grow on a meadow, whatever is sown into it. */
const isGrassThere = ({ crop_id: cropId, day }: Sowing, field: Readonly<Field>) =>
  isOnMeadow({ cropId, end: dayOf(day) }, field)

/** Whether all of the field is known to have the crop of a sowing. */
const isRecorded = ({ crop_id, share, valid_from, valid_to }: Grown, { day, ...sown }: SownThere): boolean =>
  crop_id === sown.crop_id && !share && valid_from <= leavesField(day, sown.crop_name) && (!valid_to || valid_to > day)

/**
 * Whether two entries are one crop: a field that was divided before its next crop began has that on each part, as an entry of its own.
 */
const areOneCrop = (one: FieldCrop, other: FieldCrop): boolean =>
  one.crop_id === other.crop_id && +one.valid_from === +other.valid_from && !!one.land_area_id && !!other.land_area_id

/** The crops of a field, and apart from them further entries of the sown one: what becomes of its first entry becomes of these. */
function withoutFurtherEntries(recorded: readonly Grown[], sown: Sowing | undefined): [Grown[], further: Grown[]] {
  const isFurther = (crop: Grown, i: number) =>
    crop.crop_id === sown?.crop_id && recorded.slice(0, i).some(other => areOneCrop(other, crop))
  const further = recorded.filter(isFurther)
  return [recorded.filter(crop => !further.includes(crop)), further]
}

/** What becomes of the crop that a sowing was of, and of the others there. */
function changeFor(
  { founding, sown }: Meaning,
  there: readonly Grown[],
  { harvests, recorded }: KnownField,
  field: Readonly<Field>,
): CropChange<Grown> | undefined {
  const correction = correctedCrop(founding, sown, there, harvests)
  // what it turns out to be may be recorded already, and then the other crop was never sown
  const isOther = !!founding && !!sown && sown.crop_id !== founding.crop_id
  const isThere = isOther && recorded.some(crop => isRecorded(crop, sown))
  const change = correction ?? (isThere ? correctedCrop(founding, undefined, there, harvests) : undefined)
  if (!change) return undefined
  // of clover the rest goes on beside what was sown where some of it had been ploughed
  const { crop, days } = change
  const isOpen = !!crop?.ended && !crop.valid_to && crop.crop_id === sown?.crop_id
  const lasting = days && isOpen ? { ...days, valid_to: undefined } : days
  const ends = endsOnParts(change, sown, there, harvests, field)
  return { ...change, days: lasting, ends: endsOnLaterLand({ ...change, ends }, sown, there, harvests, field) }
}

/** Hectares of a crop that stands beside others; null for one that is recorded for all of its field. */
function hectaresBeside(
  { crop, days }: CropChange<Grown>,
  sown: SownThere | undefined,
  { size = 0 }: Readonly<Field>,
): number | null {
  // what had the field to itself until others were sown into it needs none
  if (days?.left && (!crop || crop.share)) return round(days.left * size, 2)
  // clover counts for all that it was entered for, whatever is sown on the rest
  const isOnPart = !!sown && !areOnWhole([sown])
  // and so does what went on with its land, as these tell which parts of that it is on
  const counts = days?.isBeside || (isOnPart && (isCloverOrGrass(sown.crop_id) || crop?.passed_on))
  return sown && days && counts ? round(sown.hectares, 2) : null
}

/** The hectares of a crop that have made way by what was sown later, or did so by its record; nothing where none have. */
function endedOf({ crop, days }: CropChange<Grown>, { size = 0 }: Readonly<Field>): EndedPart[] | undefined {
  const later = days?.ended?.map(({ valid_to, share }) => ({ valid_to, covered_area: share * size }))
  const ended = later ? eachDayOnce(later) : crop?.ended && asEnded(crop)
  // it may be recorded only from a day on by which the others were there
  return ended?.filter(({ valid_to }) => !days || valid_to > days.valid_from)
}

/** Whether the field's crop is recorded as it was sown, with all others that end for it. */
function isAsRecorded(
  { crop, days, ends, under }: CropChange<Grown>,
  { sown, isSameCrop }: Meaning,
  beside: number | null,
  isNew: boolean,
): boolean {
  const isOfSize = !!crop && (crop.share ? crop.covered_area : null) === beside
  if (isSameCrop) return !crop || (isOfSize && !ends.length)
  const isAsSown = !!crop && !!days && crop.crop_id === sown?.crop_id && isOfDays(crop, days)
  return isAsSown && !ends.length && !under && (!isNew || isOfSize)
}

/** The hectares that are to be recorded, where anything is to be said of them. */
function placeOf(
  change: CropChange<Grown>,
  beside: number | null,
  isOnAll: boolean,
  field: Readonly<Field>,
): Pick<CropOfSowing, 'hectares' | 'ended' | 'ended_before'> {
  const { crop, days } = change
  const ended = days && endedOf(change, field)
  if (!ended) return beside || isOnAll ? { hectares: beside } : {}
  const { size = 0 } = field
  const [had, gone] = [beside ?? size, sumOfHectares(ended)]
  const left = days.left ? days.left * size : had - gone
  const ended_before = asEnded(crop ?? {})
  if (left >= 0) return { hectares: round(left, 2), ended, ended_before }
  // of fewer hectares than have made way by its record those that still stand were its own, and the others took bare land too
  const standing = Math.min(had, crop?.area_left ?? 0)
  const fewer = ended.map(part => ({ ...part, covered_area: round((part.covered_area * (had - standing)) / gone, 2) }))
  return { hectares: round(standing, 2), ended: fewer.filter(part => part.covered_area), ended_before }
}

/** What the crops of a field need. `byThen` tells what it will have by the time that this is recorded. */
type ChangesOn = (fieldId: string, byThen?: (recorded: Grown[], field: Readonly<Field>) => Grown[]) => CropOfSowing[]

/**
 * What one crop of a sowing needs on each of its fields: `before` is the sowing as it was stored, `after` as it is by now. Of 10 ha of
 * rape that are on record, with barley on 4 ha:
 *
 *   the barley is written down   no before     a new record of 4 ha, and the rape ends on these
 *   it was on 5 ha               both          its record gets 5 ha, and the rape ends on one more
 *   it is deleted                no after      its record goes, and the rape has 10 ha again
 */
function changesOfCrop({ _id, before, after }: AskedSowing, find: Find, userId?: string): ChangesOn {
  const fields = Fields.find(owned([...fieldsOf({ before, after })]), withoutOutline).frozen()
  const sowings = [before, after].filter(sowing => !!sowing)
  if (!sowings.length) return () => []
  const knownOf = knownLand(fields, sowings, _id, find, userId)

  return (fieldId, byThen = recorded => recorded) => {
    const field = fields.find(each => each._id === fieldId)
    const [was, now] = [before, after].map(sowing => (sowing?.fieldIds.includes(fieldId) ? sowing : undefined))
    const isChanged = !isSame(was, now) || hectaresIn(was, fieldId) !== hectaresIn(now, fieldId)
    if (!field || !isChanged || (now && isGrassThere(now, field))) return []

    const known = knownOf(field)
    const meaning = meaningOf(was, now, known)
    const { sown, isSameCrop } = meaning
    const begun = known.recorded.map(crop => begunBehind(crop, fieldId, was))
    const [recorded, further] = withoutFurtherEntries(begun, was)
    const found = changeFor(meaning, byThen(recorded, field), { ...known, recorded }, field)
    if (!found && was && !now) return changesOnFormer(was, field, find, userId)
    const change = found && behindFormer(found, fieldId, sown?.crop_id)
    if (!change || (change.crop && !known.isOwn(change.crop))) return []

    const { crop, days } = change
    if (isSameCrop && crop?.passed_on && sown && isSettledLater(crop, sown.hectares, hectaresIn(was, fieldId)))
      return []
    const beside = hectaresBeside(change, sown, field)
    if (isAsRecorded(change, meaning, beside, !was)) return []
    const own: CropOfSowing = {
      ...change,
      fieldId,
      name: nameOfField(field),
      sown: sown?.crop_id,
      ...placeOf(change, beside, !!crop && (!was || isSameCrop), field),
      ...(!areOnWhole([sown ?? {}]) && { part: round(sown!.hectares, 2) }),
    }
    const onOtherParts = further.filter(other => crop && areOneCrop(other, crop))
    // what had made way goes with a crop that was never sown
    const goneToo = days ? [] : (crop?.ended ?? [])
    return [own, ...[...onOtherParts, ...goneToo].map(other => ({ ...own, crop: other, ends: [] }))]
  }
}

/**
 * A sowing from before its field was made of others is never to have been: what was recorded for it there, on just its hectares, goes.
 */
function changesOnFormer(was: Sowing, field: Readonly<Field>, find: Find, userId?: string): CropOfSowing[] {
  if (was.day >= field.valid_from) return []
  const hectares = hectaresIn(was, field._id) ?? field.size ?? 0
  const isOfSowing = ({ crop, days }: CropOfSowing) =>
    !days && !!crop?.covered_area && !mayBeOtherLand(crop.covered_area, hectares) && crop.created >= field.created
  return lineageOf([field])
    .madeOf(field._id)
    .flatMap(({ from }) => {
      const before = { ...was, fieldIds: [from._id], hectares: [hectares] }
      return changesOfCrop({ before }, find, userId)(from._id).filter(isOfSowing)
    })
}

/** The crops of a field once a change is recorded. */
function withChange(recorded: readonly Grown[], change: CropOfSowing, { size = 0 }: Readonly<Field>): Grown[] {
  const { crop: own, days, hectares, ends } = change
  return recorded.flatMap(crop => {
    if (crop._id === own?._id) {
      if (!days) return []
      const { valid_from, valid_to } = { ...crop, ...days }
      return { ...crop, valid_from, valid_to, ...(hectares && { share: hectares / size }) }
    }
    const end = ends.find(each => each.crop._id === crop._id)
    return end ? { ...crop, valid_to: end.valid_to, ...(end.parts && afterEnd(crop, end.parts)) } : crop
  })
}

/** Two changes of a field, one after the other. What a crop gets back by the first, and loses by the second, is said once. */
function inOne(first: CropOfSowing, second: CropOfSowing): CropOfSowing[] {
  const endIn = ({ ends }: CropOfSowing, { _id }: FieldCrop) => ends.find(({ crop }) => crop._id === _id)
  const ends = second.ends.map(end => {
    const before = endIn(first, end.crop)
    if (!before) return end
    const parts = end.parts ?? before.parts
    return {
      ...end,
      crop: before.crop,
      parts: parts && { ...parts, ended_before: before.parts?.ended_before ?? parts.ended_before },
    }
  })
  return [
    { ...first, ends: first.ends.filter(({ crop }) => !endIn(second, crop)) },
    { ...second, ends },
  ]
}

const undersown = <S extends Sowing>(sowing: S | undefined): S | undefined =>
  sowing?.under && { ...sowing, crops: [], ...sowing.under }

/**
 * The crops that are to be recorded anew once one is known never to have been sown. What had been sown before, and was recorded only
 * behind the last harvest, was deleted for it: rape behind barley, where wheat was written down in October.
 */
function deletedFor(taken: Sowing, changes: readonly CropOfSowing[], find: Find, userId?: string): CropOfSowing[] {
  const never = changes.find(({ crop, days }) => crop?.crop_id === taken.crop_id && !days)
  const field = never && Fields.findOne(owned(never.fieldId), withoutOutline)
  const were = { land_area_id: never?.fieldId ?? '', parent_id: null, archived: { $ne: null } }
  const deleted = field ? FieldCrops.distinct('crop_id', ownedWhere(were)) : []
  if (!field || !deleted.length) return []
  const again: CropOfSowing[] = []
  const withAgain = (recorded: readonly Grown[], { sowing, days, part }: CropOfSowing) =>
    withSown(recorded, { ...sowing!, share: part && part / (field.size || Infinity) }, days!) as Grown[]
  for (const sown of sownBefore(field, taken, find))
    for (const sowing of [sown, undersown(sown)].filter(each => each && deleted.includes(each.crop_id))) {
      const changesOn = changesOfCrop({ after: sowing }, find, userId)
      const [change] = changesOn(field._id, recorded =>
        again.reduce(
          withAgain,
          changes.reduce<Grown[]>((there, each) => withChange(there, each, field), recorded),
        ),
      )
      const { days, crop, ends = [] } = change ?? {}
      if (change && days && !crop && overlaps(days, never.crop!))
        again.push({ ...change, ends: ends.filter(end => end.crop._id), sowing })
    }
  return again
}

/**
 * Tells what the crops of each field need, in the order in which it is to be recorded. Of the works that are known `find` gives
 * those that it is asked for.
 */
export function cropsOfSowing(asked: AskedSowing, find: Find, userId?: string): (fieldId: string) => CropOfSowing[] {
  const { before } = asked
  // of barley and clover the clover may turn out to have been sown alone
  const cloverAlone = before?.under?.crop_id === asked.after?.crop_id ? asked.after : undefined
  const after = cloverAlone ? undefined : asked.after
  const clover = { ...asked, before: undersown(before), after: cloverAlone ?? undersown(after) }
  const changesOn = changesOfCrop({ ...asked, after }, find, userId)
  // others may have sown the same, which keeps its own hectares, and makes room for what this sowing turns out to be
  const isOther = !!before && !!after && before.crop_id !== after.crop_id
  const lessOn = isOther ? changesOfCrop({ ...asked, after: undefined }, find, userId) : () => []
  const cloverOn = changesOfCrop(clover, find, userId)

  return fieldId => {
    const reduced = lessOn(fieldId).find(({ days }) => days)
    const [changed, ...mainElsewhere] = changesOn(fieldId, (recorded, field) =>
      reduced ? withChange(recorded, reduced, field) : recorded,
    )
    const [less, main] = reduced && changed ? inOne(reduced, changed) : [reduced, changed]
    const { name = '', under = [], days } = main ?? {}
    const [below, ...belowElsewhere] = cloverOn(fieldId, recorded => {
      const others = recorded.filter(({ _id }) => _id !== main?.crop?._id)
      return after && days ? (withSown(others, after, days) as Grown[]) : recorded
    })
    // the crop above the clover has no record yet that could end for it: it is recorded with that end
    const endOfMain = below?.ends.find(({ crop }) => !crop._id)
    const recordedMain = main && days && endOfMain ? { ...main, days: { ...days, valid_to: endOfMain.valid_to } } : main
    const movedClover = under.map(each => ({ ...each, ends: [], fieldId, name }))
    const changes = [
      less,
      // clover that was recorded before makes room for the crop above it, or takes the place of one that was never sown
      ...(days ? [...movedClover, recordedMain] : [recordedMain, ...movedClover]),
      below && { ...below, ends: below.ends.filter(each => each !== endOfMain) },
      ...mainElsewhere,
      ...belowElsewhere,
    ].filter(change => !!change)
    return before ? [...changes, ...deletedFor(before, changes, find, userId)] : changes
  }
}
