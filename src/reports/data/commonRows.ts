import type { Activity } from '../../activities/data/activities.ts'
import { type Day, dayOf } from '../../core/data/dates.ts'
import type { FieldCrop } from '../../fields/data/fieldCrops.ts'
import { isGrassland } from '../../fields/data/landUses.ts'
import { blockOn, hectaresForWork } from '../../fields/data/pastLand.ts'
import { type AreasOnDay, getCoveredArea, type FieldInBook } from './areas.ts'

/** What every record book of crops says of a crop and its field. */
export interface CropRow {
  field_id: string
  fieldName: string | undefined
  /** The cadastral area. */
  landArea: string | undefined
  square: string | undefined
  code: string | undefined
  /** Nothing where no crop is known. */
  field_crop_id: string | undefined
  crop: string | undefined
  crop_mixture: boolean | undefined
  /** Of a mixture. */
  crops: string[]
  crop_from: Date | undefined
  crop_to: Date | undefined
  /** Permanent grassland without an entry: grass grows there all the same. */
  isMeadow?: boolean
  /** What the farm has drawn beside its fields, a yard or a silage pit. It goes by its name, and nothing grows there. */
  isObject?: boolean
}

export function cropRow(field: FieldInBook, crop: FieldCrop | undefined): CropRow {
  const { CTVEREC: square, ZKOD: code, district } = field.land_area ?? {}
  return {
    field_id: field._id,
    fieldName: field.name,
    landArea: district?.KUNAZEV,
    square,
    code,
    field_crop_id: crop?._id,
    crop: crop?.crop_name,
    crop_mixture: crop?.mixture,
    crops: (crop?.crops ?? []).flatMap(({ crop_name }) => (typeof crop_name === 'string' ? crop_name : [])),
    crop_from: crop?.valid_from,
    crop_to: crop?.valid_to ?? undefined,
    ...(!crop && isGrassland(field) && { isMeadow: true }),
  }
}

/** An object of the farm's own in the place of a field. */
export const objectRow = (fieldName: string): CropRow => ({
  field_id: '',
  fieldName,
  landArea: undefined,
  square: undefined,
  code: undefined,
  field_crop_id: undefined,
  crop: undefined,
  crop_mixture: undefined,
  crops: [],
  crop_from: undefined,
  crop_to: undefined,
  isObject: true,
})

/** A crop that got nothing of what a book is about has no place in it. */
export const withWork = <Row extends { activities: readonly unknown[] }>(rows: readonly Row[]): Row[] =>
  rows.filter(row => row.activities.length > 0)

/** The crop and where it stands; nothing grows where there is none. */
export interface FieldAndCrop {
  field: FieldInBook
  crop: FieldCrop | undefined
  /** Somebody is writing down a sowing, which may be the rest of it. */
  isSowing?: boolean | undefined
}

/** A work on a field, or on land that has become a part of it since. */
export interface ActivityShare {
  activity: Activity
  land: FieldInBook
  /** How much of the work on that land is meant: 1 is all of it. */
  part: number
  /** Hectares that the crop stands on here, for each that the land had. */
  whole?: number
}

export interface CropActivityRow {
  activity_id: string
  landAreaHa: number | undefined
  fieldAreaHa: number | undefined
  coveredAreaHa: number
  fromDate: Date
  toDate: Date
  /** The field that it was when the work was done, if that has been divided or merged since. */
  formerField?: string | undefined
  /** The one that it has become since, if the work was written down on that. */
  laterField?: string | undefined
  /** The block of the day, where the crop stands under another one: inspectors look a work up by that. */
  blockThen?: string | undefined
}

const codeOf = ({ CTVEREC, ZKOD }: FieldInBook['land_area'] = {}): string => [CTVEREC, ZKOD].filter(Boolean).join(' ')

/** The block that a work on some land was done on, if the crop stands under another one. */
export function otherBlockOn(day: Day, land: FieldInBook, { _id, land_area }: FieldInBook): string | undefined {
  const then = codeOf(blockOn(land, day))
  // the registry may have divided the block already when the farm hadn't heard of it, and worked the field as a whole
  const since = dayOf(land_area?.PLATNOSTOD)
  const isDivided = land._id !== _id && dayOf(land.valid_from) < since && since <= day
  return isDivided || then === codeOf(land_area) ? undefined : then || undefined
}

export function activityRow(
  field: FieldInBook,
  { activity, land, part, whole = 1 }: ActivityShare,
  areas: AreasOnDay,
): CropActivityRow {
  const day = activity.from_date
  const blockThen = otherBlockOn(dayOf(day), land, field)
  const hectares = hectaresForWork(land, activity, areas.getFieldAreaByActivityDate(land, day))
  const isLater = !!land.valid_from && !!field.valid_from && land.valid_from > field.valid_from
  return {
    activity_id: activity._id,
    fromDate: day,
    toDate: activity.to_date,
    // a part that is named before it was one says nothing of the field that it came from
    landAreaHa: areas.getAreaByActivityDate(isLater ? field : land, day),
    fieldAreaHa: hectares && hectares * whole,
    coveredAreaHa: getCoveredArea(activity, land._id) * part,
    ...(land._id !== field._id && { [isLater ? 'laterField' : 'formerField']: land.name ?? '' }),
    ...(blockThen && { blockThen }),
  }
}

const start = ({ activity }: ActivityShare) => activity.from_date.getTime()
const end = ({ activity }: ActivityShare) => activity.to_date.getTime()
export const inOrder = (one: ActivityShare, other: ActivityShare): number =>
  start(one) - start(other) || end(one) - end(other)
