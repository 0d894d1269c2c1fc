import { addDays, dayOf, daysBetween } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { isSownAnew } from '../../crops/data/annualCrops.ts'
import { areBeside, TRACE } from '../../crops/data/sharedField.ts'
import {
  type Entered,
  entered,
  isHarvestOf,
  isNamedBy,
  isStillThere,
  type Reaping,
  ripeFrom,
  VERY_LATE,
} from '../../crops/data/whoseHarvest.ts'
import { isCloverOrGrass, shareLeft } from '../../crops/data/enteredCrops.ts'
import { type FieldCrop, FieldCrops } from '../../fields/data/cropRecords.ts'
import { Fields, withoutOutline } from '../../fields/data/fieldRecords.ts'
import { formerOf, lineageOf } from '../../fields/data/lineage.ts'
import { begunOn, eachOnce } from '../../fields/data/passedOnCrops.ts'
import { owned } from '../../platform/data.ts'
import { StoreItems } from '../../stores/data/storeItems.ts'
import type { Activity } from './activityRecords.ts'
import type { CropBeside, CropThere } from './questions.ts'

const YEAR = 366 * 86_400_000
/** Clover stays and is harvested again and again; rape sown in August is entered up to the end of the next year. */
const isOfOneYear = ({ valid_from, valid_to }: FieldCrop) =>
  !!valid_to && valid_to.getTime() - valid_from.getTime() < 1.5 * YEAR

type Work = Pick<Activity, 'from_date' | 'to_date'> & {
  activity_type?: string | null | undefined
  land_areas?: readonly { land_area_id: string; covered_area?: number | undefined }[] | null | undefined
  activity_data?: Pick<NonNullable<Activity['activity_data']>, 'store_item_id' | 'crop_id' | 'product_name'> | undefined
}

type Harvested = Pick<Work, 'from_date' | 'land_areas' | 'activity_data'>

/** Work that takes from a field what has grown there, which may be after its entry has ended. */
export const takesCrop = (type: string | null | undefined): boolean =>
  type === ActivityType.HARVESTING || type === ActivityType.MOVING

/** What a work says that it brings: the crop of its card, else what its people have written down. */
export function broughtBy({ activity_data: data }: Pick<Work, 'activity_data'>): Pick<Reaping, 'cropId' | 'product'> {
  const card = data?.store_item_id ? StoreItems.findOne(owned(data.store_item_id)) : undefined
  return { cropId: card?.crop_id ?? data?.crop_id, product: data?.product_name }
}

/** Whether it can be ripe on that day. */
export const isGrown = (crop: FieldCrop, day: Date): boolean => ripeFrom(entered(crop)) <= dayOf(day)

/**
 * Tells the crop that each of these fields has during a work. Crops are entered up to a day and harvested when they are
 * ripe, which may be after their entry has ended, the next one was sown, or the land was divided or joined. Of several the
 * one is harvested that the work names, or that was to end about then: barley, not the clover under it or the beet beside it.
 */
export function cropsDuring(
  work: Work,
  fieldIds: readonly string[],
  userId?: string,
): (fieldId: string) => CropThere | undefined {
  const since = (day: Date, id: string) => FieldCrops.findByLandAreaIdWithGroups(id, day, work.to_date, userId).fetch()
  const standing = (id: string) => since(work.from_date, id)[0]
  if (!takesCrop(work.activity_type)) return standing
  const [day, brought] = [dayOf(work.from_date), broughtBy(work)]
  const daysFromEnd = ({ valid_to }: FieldCrop) => Math.abs(Number(valid_to ?? Infinity) - Number(work.from_date))
  const lineage = lineageOf(Fields.find(owned(fieldIds), withoutOutline).frozen())
  const fields = new Map(lineage.fields.map(field => [field._id, field]))
  return fieldId => {
    const land = [fieldId, ...formerOf([fieldId], lineage)]
    const lately = land.flatMap(id => since(addDays(work.from_date, -VERY_LATE), id))
    const hectares = Math.max(...land.map(id => fields.get(id)?.size ?? 0))
    const shareOf = (covered: number | undefined) => (covered && hectares ? covered / hectares : undefined)
    const there = eachOnce(lately)
    const onLand = there.map(crop => {
      // some enter the larger of two for all of the field
      const left = shareLeft(crop, there, fields.get(fieldId) ?? {}, hectares)
      const share = left < 1 ? left : shareOf(crop.covered_area)
      return { ...entered(crop), sown: dayOf(begunOn(crop, lately)), share, crop }
    })
    const late = (crop: Entered) => (isNamedBy(brought, crop) ? VERY_LATE : undefined)
    const ripe = onLand.filter(each => ripeFrom(each) <= day && isStillThere(each, onLand, day, late(each)))
    const share = shareOf(work.land_areas?.find(area => area.land_area_id === fieldId)?.covered_area)
    const taken = ripe.filter(each => isHarvestOf(each, ripe, { ...work, ...brought, share }))
    const [crop] = taken.map(each => each.crop).sort((one, other) => daysFromEnd(one) - daysFromEnd(other))
    if (!crop) return standing(fieldId)
    const sideBySide = ripe.filter(one => ripe.some(other => other !== one && areBeside(one, other)))
    const beside = addedUp(sideBySide, hectares)
    if (beside.length < 2) {
      const [own] = addedUp(
        taken.filter(each => each.cropId === crop.crop_id),
        hectares,
      )
      const isPart = own && fields.get(fieldId)?.size === hectares && own.hectares < (1 - TRACE) * hectares
      return { ...crop, ...(isPart && { part: { hectares: own.hectares, of: hectares } }) }
    }
    const meant = new Set(taken.flatMap(each => (sideBySide.includes(each) ? each.cropId : [])))
    return { ...crop, beside, isUnsure: meant.size > 1 }
  }
}

/** Two varieties of wheat are one crop. */
function addedUp(crops: readonly Entered[], hectares: number): CropBeside[] {
  const parts = new Map<string, CropBeside>()
  for (const { cropId: crop_id, cropName: crop_name = '', share = 1 } of crops) {
    const known = parts.get(crop_id)?.hectares ?? 0
    parts.set(crop_id, { crop_id, crop_name, hectares: round(known + share * hectares, 4) })
  }
  return [...parts.values()]
}

/**
 * A crop of this field with its harvest until the day of a work, if that was among these, and with what they have left of it;
 * the latest harvest comes first. Where crops stand side by side it may have been that of another one.
 */
export function withHarvest(
  crop: CropThere,
  fieldId: string,
  harvests: readonly Readonly<Harvested>[],
  { activity_type, from_date: day }: Readonly<Work>,
): CropThere {
  const goesOn = activity_type === ActivityType.HARVESTING
  const onField = harvests.filter(({ land_areas }) => land_areas?.some(area => area.land_area_id === fieldId))
  if (crop.beside) {
    const beside = crop.beside.map(part => {
      const ofPart = onField.filter(harvest => broughtBy(harvest).cropId === part.crop_id)
      const left = goesOn && leftOf(part, fieldId, day, ofPart)
      return { ...part, ...(left && { left }) }
    })
    return { ...crop, beside }
  }
  const { crop_id } = crop
  const ofCrop = onField.filter(({ from_date }) => isGrown(crop, from_date))
  const harvest = isOfOneYear(crop) && ofCrop.find(({ from_date }) => dayOf(from_date) <= dayOf(day))
  const hectares = crop.part?.hectares ?? Fields.findOne(owned(fieldId))?.size
  const named = ofCrop.filter(each => (broughtBy(each).cropId ?? crop_id) === crop_id)
  const left = goesOn && hectares && leftOf({ crop_id, hectares }, fieldId, day, named)
  return {
    ...crop,
    ...(harvest && { harvested: harvest.from_date }),
    ...(left && { left: { hectares: left, of: hectares } }),
  }
}

/** Hectares: nobody goes back for what two ways of measuring a field differ by. */
const NOTHING_LEFT = 0.05

/**
 * Hectares that other harvests of a crop have left for one that goes on, whichever was written down first; nothing where that
 * is all or none of it. What is mown grows on, and is cut as a whole again.
 */
function leftOf(
  { crop_id: cropId, hectares }: Pick<CropBeside, 'crop_id' | 'hectares'>,
  fieldId: string,
  day: Date,
  harvests: readonly Readonly<Harvested>[],
): number | undefined {
  if (!isSownAnew({ cropId, isMown: isCloverOrGrass(cropId) })) return undefined
  const taken = harvests
    .filter(({ from_date }) => Math.abs(daysBetween(from_date, day)) <= VERY_LATE)
    .flatMap(({ land_areas }) => land_areas?.filter(area => area.land_area_id === fieldId) ?? [])
    .reduce((sum, { covered_area = 0 }) => sum + covered_area, 0)
  return taken && hectares - taken >= NOTHING_LEFT ? round(hectares - taken, 4) : undefined
}
