import { instantAt, yearOf } from '../../core/data/clock.ts'
import { dayOf } from '../../core/data/dates.ts'
import { Nitro2016 } from '../../core/data/nitrateLimits.ts'
import { overlaps } from '../../fields/data/cropOverlaps.ts'
import type { FieldCrop } from '../../fields/data/cropRecords.ts'
import type { Field } from '../../fields/data/fieldRecords.ts'
import { hectaresOn } from '../../fields/data/pastLand.ts'
import { MEASURED } from '../../fields/data/sizeChange.ts'
import { isAnnual, isReapedInSummer, ripeIn } from './annualCrops.ts'
import { areBeside, TRACE } from './sharedField.ts'
import { type Entered, ripeFrom, shareBeside } from './whoseHarvest.ts'
import { yearIn } from './harvests.ts'
import { isOnMeadow } from './meadows.ts'

/** Clover and grass, by one crop of each, and what is mown like them: they grow on after each cut. */
const mown = new Set([
  ...['72', '315'].flatMap(id => Nitro2016.findNitroLimitRecordInAppendix3tab5(id)?.crop_ids ?? []),
  '431',
  '452',
  '467',
  '468',
  '469', // clover and lucerne with grass, kidney vetch, trefoil and melilot
])

export const isCloverOrGrass = (cropId: string): boolean => mown.has(cropId)

/** Crimson and Persian clover, annual ryegrass and annual mixtures of grass. */
const mownForAYear = new Set(['74', '76', '321', '453'])
/** Clover, lucerne and grass that are sown once, and stand until somebody ploughs them. */
export const staysForYears = (cropId: string): boolean => mown.has(cropId) && !mownForAYear.has(cropId)

export interface EnteredOnField extends Entered {
  share: number
  /** It was entered for all that the field had, however that was measured. */
  isOnWhole: boolean
}

type OnLand = Readonly<Pick<Field, 'land_area' | 'parcel' | 'size' | 'can_update'> & Partial<Pick<Field, 'valid_from'>>>

/** Many crops are entered for the whole year, and leave the field in summer: barley by the end of August, and maize a month later. */
export function lastDayStanding({ crop_id: cropId, valid_from, valid_to }: Readonly<FieldCrop>): Date {
  if (!valid_to) return new Date()
  const isGoneInSummer = isReapedInSummer({ cropId }) && valid_from < instantAt(yearOf(valid_to), 7)
  const autumn = instantAt(yearOf(valid_to), isGoneInSummer ? 9 : 10)
  return valid_from < autumn && autumn < valid_to ? new Date(Number(autumn) - 1) : valid_to
}

/** A crop by its entry, on a field of so many hectares, or of those that this had then. */
export function asEntered(crop: Readonly<FieldCrop>, field: OnLand, size?: number): EnteredOnField {
  const { crop_id, crop_name, covered_area, valid_from, valid_to } = crop
  const end = valid_to ? dayOf(valid_to) : undefined
  // a crop may be older than its field, whose record tells of the time before only what one of the joined ones had
  const had = (day: Date) => hectaresOn(field, field.valid_from && field.valid_from > day ? field.valid_from : day)
  const whole = covered_area && (size ?? had(lastDayStanding(crop)))
  return {
    cropId: crop_id,
    cropName: crop_name,
    isMown: isCloverOrGrass(crop_id) || isOnMeadow({ cropId: crop_id, end }, field),
    sown: dayOf(valid_from),
    end,
    share: whole ? Math.min(1, covered_area / whole) : 1,
    // the registry may have made the field larger while it stood there
    isOnWhole:
      !covered_area || [valid_from, valid_to ?? new Date()].some(day => covered_area >= MEASURED * (had(day) ?? 0)),
  }
}

/** Whether two crops of a field are recorded for one time, each on a part of it, or one on what the other leaves. */
export function standBeside(one: Readonly<FieldCrop>, other: Readonly<FieldCrop>, field: OnLand): boolean {
  const [first, second] = [asEntered(one, field), asEntered(other, field)]
  const haveParts = first.isOnWhole !== second.isOnWhole || areBeside(first, second)
  return haveParts && overlaps(one, other)
}

/** How much of its field a crop can have beside those that were entered for a part of that. */
export function shareLeft(
  crop: Readonly<FieldCrop>,
  onField: readonly Readonly<FieldCrop>[],
  field: OnLand,
  size = field.size,
): number {
  const { isOnWhole, ...main } = asEntered(crop, field)
  if (!isOnWhole) return 1
  const onParts = onField.map(other => asEntered(other, field, size)).filter(other => !other.isOnWhole)
  return shareBeside({ ...main, share: 1 }, onParts)
}

/** How much of its field a crop has: the part that it was entered for, else what the others leave of it. */
export function shareOfField(
  crop: Readonly<FieldCrop>,
  onField: readonly Readonly<FieldCrop>[],
  field: OnLand,
): number {
  const { isOnWhole, share } = asEntered(crop, field)
  return isOnWhole ? shareLeft(crop, onField, field) : share
}

/** Hectares of a crop that was entered for a part of its field. */
export const hectaresOfPart = (crop: Readonly<FieldCrop>, field: OnLand): number | undefined =>
  crop.covered_area && !asEntered(crop, field).isOnWhole ? crop.covered_area : undefined

/**
 * The crop that a field is named by, out of all that stand there, the one sown last first: that one, unless another beside it
 * has more of the field. What was ripe when it was sown is stubble by now, however long its entry runs.
 */
export function mainCrop<C extends Readonly<FieldCrop>>([last, ...others]: readonly C[], field: OnLand): C | undefined {
  if (!last || !others.length) return last
  const sown = dayOf(last.valid_from)
  function isStubble(crop: C): boolean {
    const entered = asEntered(crop, field)
    return isAnnual(entered) && ripeIn(yearIn(ripeFrom(entered)), entered) <= sown
  }
  const beside = [last, ...others.filter(other => standBeside(last, other, field) && !isStubble(other))]
  const shares = beside.map(crop => shareOfField(crop, beside, field))
  const most = Math.max(...shares)
  return beside.find((_, i) => shares[i]! > most - TRACE)
}
