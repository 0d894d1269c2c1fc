// What is sown on a part of a crop, as barley where rape has frozen, ends that crop on these hectares alone. They are a record of
// their own, and whatever is asked about a sowing is answered as if the crop still had them.
import { addDays, dayOf, endOfDay } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { type Reaping, TRACE } from '../../crops/data/cropEnds.ts'
import type { FieldCrop } from '../../fields/data/cropRecords.ts'
import { type EndedPart, endedPartsOf, sumOfHectares } from '../../fields/data/endedParts.ts'
import type { Field } from '../../fields/data/fieldRecords.ts'
import { mayBeOtherLand } from '../../fields/data/sizeChange.ts'
import { same } from '../../platform/data.ts'
import { type CropChange, type CropEnd, cropMakingWay } from './sownCrop.ts'

/** A crop with all its hectares, also those that have made way. */
export interface WithEnded extends FieldCrop {
  ended?: FieldCrop[]
  /** Those of its own record. */
  own_area?: number | undefined
  share?: number | undefined
}

export function withEnded(crops: readonly FieldCrop[], { size = 0 }: Readonly<Field>): WithEnded[] {
  const found = crops.map(crop => ({ crop, ended: endedPartsOf(crop) }))
  const gone = new Set(found.flatMap(({ ended }) => ended.map(({ _id }) => _id)))
  return found.flatMap(({ crop, ended }) => {
    if (gone.has(crop._id)) return []
    const all = sumOfHectares([crop, ...ended])
    const covered_area = mayBeOtherLand(size, all) ? all : undefined
    return ended.length ? { ...crop, ended, own_area: crop.covered_area, covered_area } : crop
  })
}

const dayBefore = (day: Date): Date => endOfDay(addDays(day, -1))
const inShort = (parts: readonly Pick<FieldCrop, 'valid_to' | 'covered_area'>[] = []) =>
  parts.map(part => `${dayOf(part.valid_to)} ${round(part.covered_area ?? 0, 2)}`).sort()

/** Two crops may have been sown on one day, each on a part. */
export const eachDayOnce = (parts: readonly EndedPart[]): EndedPart[] =>
  [...new Set(parts.map(({ valid_to }) => dayOf(valid_to)))].map(day => {
    const ofDay = parts.filter(({ valid_to }) => dayOf(valid_to) === day)
    return { valid_to: ofDay[0]!.valid_to, covered_area: round(sumOfHectares(ofDay), 2) }
  })

/** The parts of a crop that have made way by its record. */
export const asEnded = ({ ended = [] }: Pick<WithEnded, 'ended'>): EndedPart[] =>
  eachDayOnce(ended.map(({ valid_to, covered_area = 0 }) => ({ valid_to: valid_to!, covered_area })))

/** A crop once `taker` is gone from the hectares that had made way for it. */
function withoutTaker<C extends WithEnded>(crop: C, taker: FieldCrop | undefined, size: number, day?: Date) {
  const { ended = [], own_area } = crop
  const until = taker && dayOf(dayBefore(taker.valid_from))
  const parts = ended.map(({ valid_to, covered_area = 0 }) => {
    const back = dayOf(valid_to) === until ? Math.min(covered_area, taker?.covered_area ?? Infinity) : 0
    return { valid_to: valid_to!, covered_area: round(covered_area - back, 2) }
  })
  const left = parts.filter(({ covered_area }) => covered_area)
  const own = own_area && own_area + sumOfHectares(ended) - sumOfHectares(left)
  // a sowing of this day may be written down later than those that have taken other hectares since
  const goneSince = sumOfHectares(left.filter(({ valid_to }) => day && valid_to > day)) / size
  return { ...crop, left, own, share: left.length && own ? own / size : crop.share, goneSince }
}

/** The ends of the other crops of a field, with the hectares of each that make way for the sown one. */
export function endsOnParts<C extends WithEnded>(
  { crop, days, ends }: CropChange<C>,
  sowing: (Parameters<typeof cropMakingWay>[0] & { hectares: number }) | undefined,
  recorded: readonly C[],
  harvests: readonly Reaping[],
  { _id: fieldId, size = 0 }: Readonly<Field>,
): CropEnd<C>[] {
  const beside = recorded.filter(other => other !== crop)
  // its own hectares may have been corrected since
  const isOnlyTaker = !beside.some(other => dayOf(other.valid_from) === dayOf(crop?.valid_from))
  const taker = crop && { ...crop, ...(isOnlyTaker && { covered_area: undefined }) }
  const others = beside.map(other => {
    const end = ends.find(each => each.crop === other)
    return {
      other,
      end,
      now: { ...withoutTaker(other, taker, size, sowing?.day), valid_to: (end ?? other).valid_to ?? undefined },
    }
  })
  const there = others.map(({ now }) => now)
  const [found, share = 0] = (sowing && days?.isBeside && cropMakingWay(sowing, there, harvests)) || []
  return others.flatMap(({ other, end, now }) => {
    // what has gone on to the parts of a divided field is put right there
    const isElsewhere = !!other.passed_on && !!crop && !!days
    if (other.land_area_id !== fieldId || other.parent_id || isElsewhere) return end ?? []
    const has = now.own ?? share * size
    const taken = now === found ? sowing!.hectares : 0
    // two who have measured the same land by their tracks differ by that much
    const isAll = taken > 0 && has - taken < has * TRACE
    const until = days && dayBefore(days.valid_from)
    const parts = taken && !isAll ? [...now.left, { valid_to: until!, covered_area: taken }] : now.left
    const ended = eachDayOnce(parts)
    const valid_to = isAll ? until : now.valid_to
    if (same(inShort(ended), inShort(other.ended))) return isAll ? { crop: other, valid_to } : (end ?? [])
    const rest = round(isAll ? has : has - taken, 2)
    const covered_area = ended.length || mayBeOtherLand(size, rest) ? rest : null
    return { crop: other, valid_to, parts: { covered_area, ended, ended_before: asEnded(other) } }
  })
}
