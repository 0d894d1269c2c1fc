// What is sown on a part of a crop, as barley where rape has frozen, ends that crop on these hectares alone. They are a record of
// their own, and whatever is asked about a sowing is answered as if the crop still had them. Of 10 ha of rape, with barley on 4 ha:
//
//   the rape had 10 ha               `covered_area` of a crop as it is here, where that is not all of its field
//   4 ha of it have made way         `ended`, with the last day of the rape there
//   6 ha are left                    `area_left`, the hectares of its own record
//
// A share is so much of the field.

import { addDays, dayOf, endOfDay } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { TRACE } from '../../crops/data/sharedField.ts'
import type { Reaping } from '../../crops/data/whoseHarvest.ts'
import type { FieldCrop } from '../../fields/data/cropRecords.ts'
import { type EndedPart, endedPartsOf, sumOfHectares } from '../../fields/data/endedParts.ts'
import type { Field } from '../../fields/data/fieldRecords.ts'
import { areOfOneSpring, hasRoomOnParts } from '../../fields/data/sharedOut.ts'
import { mayBeOtherLand } from '../../fields/data/sizeChange.ts'
import { same } from '../../platform/data.ts'
import type { Recorded, Sowing } from './fateOfCrop.ts'
import { cropsLosingLand } from './losingLand.ts'
import type { CropChange, CropEnd } from './sownCrop.ts'

type Parts = NonNullable<CropEnd<WithEnded>['parts']>

/** A crop with all the hectares that it had, also those that have made way. */
export interface WithEnded extends FieldCrop {
  ended?: FieldCrop[]
  area_left?: number | undefined
  share?: number | undefined
  /** When its land became this field, if it was sown before that. */
  since?: Date | undefined
}

/** The same in hectares alone: those that are left, where that is known, and those that have made way. */
interface Hectares {
  left: number | undefined
  ended: readonly EndedPart[]
}

export function withEnded(crops: readonly FieldCrop[], { size = 0 }: Readonly<Field>): WithEnded[] {
  const found = crops.map(crop => ({ crop, ended: endedPartsOf(crop) }))
  const gone = new Set(found.flatMap(({ ended }) => ended.map(({ _id }) => _id)))
  return found.flatMap(({ crop, ended }) => {
    if (gone.has(crop._id)) return []
    const had = sumOfHectares([crop, ...ended])
    const covered_area = mayBeOtherLand(size, had) ? had : undefined
    return ended.length ? { ...crop, ended, area_left: crop.covered_area, covered_area } : crop
  })
}

const dayBefore = (day: Date): Date => endOfDay(addDays(day, -1))

/** Two crops may have been sown on one day, each on a part. */
export const eachDayOnce = (parts: readonly EndedPart[]): EndedPart[] =>
  [...new Set(parts.map(({ valid_to }) => dayOf(valid_to)))].map(day => {
    const ofDay = parts.filter(({ valid_to }) => dayOf(valid_to) === day)
    return { valid_to: ofDay[0]!.valid_to, covered_area: round(sumOfHectares(ofDay), 2) }
  })

/** The parts of a crop that have made way by its record. */
export const asEnded = ({ ended = [] }: Pick<WithEnded, 'ended'>): EndedPart[] =>
  eachDayOnce(ended.map(({ valid_to, covered_area = 0 }) => ({ valid_to: valid_to!, covered_area })))

/** What a crop has once these are recorded of it. */
export const afterEnd = (crop: WithEnded, { covered_area, ended }: Parts): Pick<WithEnded, 'ended' | 'area_left'> => ({
  ended: ended.map(part => ({ ...crop, ...part })),
  area_left: covered_area ?? undefined,
})

/**
 * The hectares that had made way for a crop whose sowing is put right or taken back. Where no other one was sown on its day these are
 * all that ended the day before, as its own hectares may have been corrected since.
 */
function freedBy({ crop }: CropChange<WithEnded>, others: readonly WithEnded[]): EndedPart | undefined {
  if (!crop) return undefined
  const isAlone = !others.some(other => dayOf(other.valid_from) === dayOf(crop.valid_from))
  return { valid_to: dayBefore(crop.valid_from), covered_area: isAlone ? Infinity : (crop.covered_area ?? Infinity) }
}

/** A crop with what it gets back of the `freed` hectares: the 4 ha on which no barley was sown after all are rape again. */
function withFreed({ ended = [], area_left }: WithEnded, freed: EndedPart | undefined): Hectares {
  const still = ended.flatMap(({ valid_to, covered_area = 0 }) => {
    const isFreed = !!freed && dayOf(valid_to) === dayOf(freed.valid_to)
    const hectares = round(isFreed ? Math.max(0, covered_area - freed.covered_area) : covered_area, 2)
    return hectares ? { valid_to: valid_to!, covered_area: hectares } : []
  })
  return { left: area_left && area_left + sumOfHectares(ended) - sumOfHectares(still), ended: still }
}

/** Once something is sown on a part of a crop: these hectares of it have made way, or all of it has ended. */
function makeWay({ left = 0, ended }: Hectares, sown: number, valid_to: Date): Hectares & { end?: Date } {
  // two who have measured the same land by their tracks differ by that much
  const isAll = left - sown < left * TRACE
  if (isAll) return { left, ended, end: valid_to }
  return { left: left - sown, ended: [...ended, { valid_to, covered_area: sown }] }
}

const inShort = (parts: readonly EndedPart[]) =>
  parts.map(part => `${dayOf(part.valid_to)} ${round(part.covered_area, 2)}`).sort()

/** What is to be recorded of a crop that has these hectares by now: its parts, where others have made way than before, or an end alone. */
function endWith<C extends WithEnded>(
  crop: C,
  { left = 0, ended }: Hectares,
  end: CropEnd<C> | undefined,
  size: number,
): CropEnd<C> | undefined {
  const [before, now] = [asEnded(crop), eachDayOnce(ended)]
  if (same(inShort(now), inShort(before))) return end
  const rest = round(left, 2)
  const covered_area = now.length || mayBeOtherLand(size, rest) ? rest : null
  const valid_to = (end ?? crop).valid_to ?? undefined
  return { crop, valid_to, parts: { covered_area, ended: now, ended_before: before } }
}

/**
 * Whether a crop on some of a field that was divided since is on its other parts: here another one was sown in the same spring, and
 * nothing was harvested before that.
 */
function isOnOtherParts(
  crop: WithEnded & Pick<Recorded, 'sown'>,
  { day, crop_name, hectares }: Sowing & { hectares: number },
  harvests: readonly Reaping[],
  size: number,
): boolean {
  const { sown = crop.valid_from } = crop
  const isReaped = harvests.some(({ to_date }) => to_date > sown && to_date <= day)
  const isOfSpring = areOfOneSpring({ ...crop, valid_from: sown }, { crop_name, valid_from: day })
  return !!crop.on_each_part && isOfSpring && !isReaped && hasRoomOnParts(crop, Math.max(0, size - hectares))
}

/**
 * The ends of the other crops of a field, with the hectares of each that make way for the sown one. First all get back what the crop of
 * the change had taken from them, and then the sown one takes what it needs by now.
 */
export function endsOnParts<C extends WithEnded>(
  change: CropChange<C>,
  sowing: (Sowing & { hectares: number }) | undefined,
  recorded: readonly C[],
  harvests: readonly Reaping[],
  { _id: fieldId, size = 0 }: Readonly<Field>,
): CropEnd<C>[] {
  const { crop, days, ends } = change
  const others = recorded.filter(other => other !== crop)
  const freed = freedBy(change, others)
  const there = others.map(other => {
    const end = ends.find(each => each.crop === other)
    const hectares = withFreed(other, freed)
    const { left, ended } = hectares
    const share = ended.length && left ? left / size : other.share
    // a sowing of this day may be written down later than those that have taken other hectares since
    const madeWaySince = sumOfHectares(ended.filter(({ valid_to }) => sowing && valid_to > sowing.day)) / size
    // last year's rape that ends for the next one was still there
    const valid_to =
      end?.valid_to && other.valid_to && end.valid_to < other.valid_to ? other.valid_to : (end ?? other).valid_to
    return { ...other, valid_to, share, madeWaySince, recorded: other, hectares, end }
  })
  const makingWay = sowing && days?.isBeside ? cropsLosingLand(sowing, there, harvests) : []

  return there.flatMap(standing => {
    const { recorded: other, hectares, end } = standing
    if (other.land_area_id !== fieldId || other.parent_id) return end ?? []
    // what was sown on several days may be on record only from the last of them on
    const hasBegun = !!days && other.valid_from < days.valid_from
    const loss = hasBegun ? makingWay.find(each => each.crop === standing) : undefined
    if (sowing && (loss || end) && isOnOtherParts(other, sowing, harvests, size))
      return end ? { crop: other, valid_to: dayBefore(other.valid_from) } : []
    if (!loss || !days) return endWith(other, hectares, end, size) ?? []
    const had = { ...hectares, left: hectares.left ?? loss.share * size }
    const last = dayBefore(days.valid_from)
    const now = makeWay(had, loss.taken * size, other.since && other.since > last ? endOfDay(other.since) : last)
    return endWith(other, now, now.end ? { crop: other, valid_to: now.end } : end, size) ?? []
  })
}
