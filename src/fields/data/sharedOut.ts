// A crop on some of a field that is divided elsewhere is shared out over the parts, as nobody knows where it is: 5 ha of barley are 3.5 ha
// on a part of 7 ha, and 1.5 ha on one of 3 ha. Once maize is sown on all of the smaller one, they are on the larger one.

import { shareSown } from '../../activities/data/sownHectares.ts'
import { yearOf } from '../../core/data/clock.ts'
import { round } from '../../core/data/numbers.ts'
import { isCloverOrGrass } from '../../crops/data/enteredCrops.ts'
import { isBeforeSummer, isWinterCrop } from '../../crops/data/season.ts'
import { owned, ownedAlive, ownedWhere } from '../../platform/data.ts'
import { archiveCrop, type FieldCrop, FieldCrops } from './cropRecords.ts'
import { areTogether, roomBeside } from './cropsBeside.ts'
import { Fields, withoutOutline } from './fieldRecords.ts'
import { mayBeOtherLand } from './sizeChange.ts'
import { alive, overlapping } from './validity.ts'

type Sown = Pick<FieldCrop, 'crop_name' | 'valid_from'>

/** Whether two crops were sown in one spring: where one of them stands, the other has never been. */
export const areOfOneSpring = (one: Sown, other: Sown): boolean =>
  yearOf(one.valid_from) === yearOf(other.valid_from) &&
  [one, other].every(({ crop_name, valid_from }) => isBeforeSummer(valid_from) && !isWinterCrop(crop_name))

interface OnPart {
  crop: FieldCrop
  size: number
  /** Hectares that the other crops leave to it there. */
  room: number
}
interface SharedOut {
  parts: OnPart[]
  /** Its record on the field that was divided. */
  former?: FieldCrop | undefined
}

const shared = { ...alive, parent_id: null, on_each_part: true } as const
const sharedOn = ({ land_area_id }: Pick<FieldCrop, 'land_area_id'>): FieldCrop[] =>
  land_area_id ? FieldCrops.find(ownedWhere({ ...shared, land_area_id })).fetch() : []

/** What grows beside a crop, with hectares also where it was recorded for all of the field. */
function othersBeside(crop: FieldCrop): FieldCrop[] {
  const { _id, land_area_id = '' } = crop
  const field = Fields.findOne(owned(land_area_id), withoutOutline)
  const there = { ...alive, parent_id: null, land_area_id, _id: { $ne: _id } }
  return FieldCrops.find(ownedWhere(there))
    .fetch()
    .filter(other => areTogether(crop, other))
    .map(other => ({
      ...other,
      covered_area: other.covered_area ?? (field?.size ?? 0) * (shareSown(other, field!) ?? 1),
    }))
}

const roomFor = (crop: FieldCrop, size: number): number => roomBeside(crop, othersBeside(crop), size)

/** The crop on all parts over which it is shared out; none where one of them has become other fields since. */
function sharedOut({ land_area_id = '', crop_id, valid_from }: FieldCrop): SharedOut {
  const { previous_field_id } = Fields.findOne(owned(land_area_id), withoutOutline) ?? {}
  if (!previous_field_id) return { parts: [] }
  const land = Fields.find(ownedWhere({ previous_field_id }), withoutOutline).fetch()
  const parts = land.flatMap(({ _id, size = 0 }) => {
    const crop = FieldCrops.findOne(ownedWhere({ ...shared, land_area_id: _id, crop_id, valid_from }))
    return crop ? { crop, size, room: roomFor(crop, size) } : []
  })
  const before = { ...alive, parent_id: null, land_area_id: previous_field_id, crop_id, valid_to: valid_from }
  const former = FieldCrops.findOne(ownedWhere(before))
  return { parts: parts.some(({ crop }) => crop.passed_on) ? [] : parts, former }
}

/** The hectares of each part, in proportion to its size as far as there is room; nothing where that is too little for all of them. */
function sharesOf({ parts, former }: SharedOut): ReadonlyMap<FieldCrop, number> | undefined {
  const { covered_area: hectares = 0 } = former ?? {}
  const leastRoomFirst = [...parts].sort((one, other) => one.room / one.size - other.room / other.size)
  let [left, land] = [hectares, parts.reduce((sum, { size }) => sum + size, 0)]
  const shares = new Map<FieldCrop, number>()
  for (const { crop, size, room } of leastRoomFirst) {
    const share = Math.min(room, (left * size) / land)
    shares.set(crop, round(share, 4))
    left -= share
    land -= size
  }
  return hectares && !mayBeOtherLand(hectares, hectares - left) ? shares : undefined
}

/** Shares a crop out anew over the parts that have it by now, if there is room for all of it. */
export function shareOut(crop: FieldCrop): void {
  for (const [each, covered_area] of sharesOf(sharedOut(crop)) ?? [])
    if (covered_area) FieldCrops.update(each._id, { $set: { covered_area } })
    else archiveCrop(each)
}

/** Whether there is room for all of a crop on its parts if this one has only so many hectares for it. */
export function hasRoomOnParts({ _id }: Pick<FieldCrop, '_id'>, hectares: number): boolean {
  const crop = FieldCrops.findOne({ ...ownedAlive(_id), on_each_part: true })
  if (!crop) return false
  const { parts, former } = sharedOut(crop)
  const withLess = parts.map(part => (part.crop._id === _id ? { ...part, room: Math.min(part.room, hectares) } : part))
  return !!sharesOf({ parts: withLess, former })
}

/** What is shared out has more on the other parts once a crop of the same spring leaves it too little room on this one. */
export function makeRoomOn(place: Pick<FieldCrop, 'land_area_id'>): void {
  for (const crop of sharedOn(place)) {
    const { parts, former } = sharedOut(crop)
    const room = parts.find(part => part.crop._id === crop._id)?.room ?? Infinity
    const { covered_area = 0 } = crop
    // clover is sown under the others
    const isInItsPlace = (other: FieldCrop) => !isCloverOrGrass(other.crop_id) && areOfOneSpring(former!, other)
    if (former && covered_area > room && mayBeOtherLand(covered_area, room) && othersBeside(crop).some(isInItsPlace))
      shareOut(crop)
  }
}

/** What was deleted from a part for a crop of the same spring has never been there: all of it is on the others. */
export function takeRoomOf(sown: FieldCrop): void {
  const { land_area_id, valid_from, valid_to } = sown
  if (!land_area_id || isCloverOrGrass(sown.crop_id)) return
  const gone = { ...shared, archived: { $ne: null }, land_area_id, ...overlapping(valid_from, valid_to) }
  for (const crop of FieldCrops.find(ownedWhere(gone)).fetch()) {
    const { former } = sharedOut(crop)
    if (former && areOfOneSpring(former, sown)) shareOut(crop)
  }
}

/** The record of a crop that came to a part with its land, and was deleted there: since then it is on the others. */
export function sharedBefore(crop: Partial<FieldCrop> & Pick<FieldCrop, 'valid_from'>): FieldCrop | undefined {
  const { land_area_id, crop_id, covered_area, valid_from, valid_to } = crop
  if (!land_area_id || covered_area) return undefined
  const since = { $and: [{ valid_from: { $gte: valid_from } }, overlapping(valid_from, valid_to)] }
  const gone = { ...shared, archived: { $ne: null }, land_area_id, crop_id, ...since }
  return FieldCrops.find(ownedWhere(gone), { sort: { archived: -1 } })
    .fetch()
    .find(each => sharedOut(each).parts.length && roomFor(each, Fields.findOne(owned(land_area_id))?.size ?? 0))
}
