import { round } from '../../core/data/numbers.ts'
import { overlaps } from '../../fields/data/cropOverlaps.ts'
import { partsOfCrops } from '../../fields/data/cropsBeside.ts'
import { isForAnInstant } from '../../fields/data/endedFields.ts'
import type { FieldCrop } from '../../fields/data/fieldCrops.ts'
import type { Field } from '../../fields/data/fields.ts'
import type { Division } from '../../fields/data/hangsOnField.ts'
import { beginningOf } from '../../fields/data/passedOnCrops.ts'
import { mayBeOtherLand } from '../../fields/data/sizeChange.ts'
import { isRestOf } from './cropEnds.ts'
import { hectaresOfPart, shareLeft, shareOfField } from './enteredCrops.ts'
import { seasonPeriod } from './season.ts'
import { entered } from './whoseHarvest.ts'

// What a field's land grew as other fields, before it was divided or joined, and what it grows since.

/** What the plan tells of a field. */
export type PlannedLand = Pick<Field, '_id' | 'name' | 'size' | 'land_area'>

/** A field that had land of another one before it, or has it since. */
export interface OtherField extends PlannedLand {
  /** How much of that one's land: 1 is all of it. */
  share: number
  valid_from: Date
  /** The parts that it was divided into, with the hectares that each began with. */
  divided?: Division | undefined
}
export interface OtherLand {
  fieldId: string
  former: readonly OtherField[]
  later: readonly OtherField[]
}

/** The crops that stand at any time of a season. */
export function cropsIn(year: number, crops: readonly FieldCrop[]): FieldCrop[] {
  const { from, to } = seasonPeriod(year)
  return crops.filter(crop => overlaps(crop, { valid_from: from, valid_to: to }))
}

/** How much of a field's land a crop of another one had: all of the part that it had there for itself, else its share of all parts. */
function shareHere(crop: FieldCrop, place: OtherField, land: OtherLand, crops: readonly FieldCrop[]): number {
  // wheat that was sown last autumn has barley beside it since spring
  const beside = crops.filter(each => each.land_area_id === place._id && overlaps(each, crop))
  const shareThere = (each: FieldCrop) => shareOfField(each, beside, place)
  // one that was entered for all of its field had what the others left of it
  const had = new Map(beside.map(each => [each._id, shareThere(each) * (place.size ?? 0)]))
  const own = place.divided && partsOfCrops(beside, place.divided, ({ _id }) => had.get(_id)).get(crop._id)
  if (!own) return place.share * shareThere(crop)
  const shares = new Map([...land.former, ...land.later].map(({ _id, share }) => [_id, share])).set(land.fieldId, 1)
  return own.reduce((sum, { _id }) => sum + (shares.get(_id) ?? 0), 0)
}

/** Whether a crop had none of a field's land, though its own field had: that was divided where two crops met. */
export function isElsewhere(crop: FieldCrop, land: OtherLand, crops: readonly FieldCrop[]): boolean {
  const place = land.former.find(({ _id }) => _id === crop.land_area_id)
  return !!place?.divided && !shareHere(crop, place, land, crops)
}

/**
 * Whether a crop came to a later field with other land that was joined there: it is marked to count at once, as what was sown before,
 * and has no record on this land. `crops` are all that this land has had.
 */
export const isOfOthers = (crop: FieldCrop, { later }: OtherLand, crops: readonly FieldCrop[]): boolean =>
  !!crop.show_first_year_in_report &&
  later.some(({ _id, valid_from }) => _id === crop.land_area_id && +valid_from === +crop.valid_from) &&
  beginningOf(crop, crops) === crop

/**
 * The record on a field of a crop that went on to it from others of a past season. What all came from one of these tells how much of the
 * field it had before, too: that may have been divided where two crops met.
 */
function wentOnTo({ fieldId, former }: OtherLand, crop: FieldCrop, crops: readonly FieldCrop[], year: number) {
  const isAllFromThere = former.some(({ _id, share }) => _id === crop.land_area_id && !mayBeOtherLand(1, share))
  const later = crops.filter(({ valid_to }) => !valid_to || valid_to > seasonPeriod(year).to)
  const isHere = (own: FieldCrop) => own.land_area_id === fieldId && beginningOf(own, later)._id === crop._id
  return isAllFromThere ? later.find(isHere) : undefined
}

/**
 * Hectares of a field that a crop has in a season, if that is not all of it. Of what its land grew as other fields each has a record
 * of its own, and where the crop grew on through a division or a joining, the later ones count.
 */
export function hectaresOnLand(
  crop: FieldCrop,
  crops: readonly FieldCrop[],
  field: Field,
  land: OtherLand,
  year: number,
): number | undefined {
  const { size = 0 } = field
  const grown = crops.filter(each => !isForAnInstant(each))
  const inSeason = cropsIn(year, grown)
  const onPart = (share: number) => (share && mayBeOtherLand(size, size * share) ? round(size * share, 2) : undefined)
  const own = crop.land_area_id === field._id ? crop : wentOnTo(land, crop, crops, year)
  if (own) {
    const beside = grown.filter(each => each.land_area_id === field._id && overlaps(each, own))
    return hectaresOfPart(own, field) ?? onPart(shareLeft(own, beside, field))
  }
  const places = new Map([...land.former, ...land.later].map(place => [place._id, place]))
  const same = inSeason.filter(each => each.crop_id === crop.crop_id && overlaps(each, crop))
  const isRest = (rest: FieldCrop, part: FieldCrop) =>
    rest.land_area_id === part.land_area_id && isRestOf(entered(part), entered(rest))
  const hasGone = (each: FieldCrop) =>
    !!each.valid_to &&
    each.valid_to <= seasonPeriod(year).to &&
    (each.passed_on || same.some(rest => isRest(rest, each)))
  const share = same.reduce((sum, each) => {
    const place = places.get(each.land_area_id ?? '')
    return place && !hasGone(each) ? sum + shareHere(each, place, land, grown) : sum
  }, 0)
  return onPart(share)
}
