import { Activities } from '../../../../activities/data/activities.ts'
import { addDays, type Day, dayOf, startOfDay } from '../../../../core/data/dates.ts'
import { computeActivityCompleteArea } from '../../../../core/data/workedArea.ts'
import { freeLand } from '../../../../fields/data/countedTwice.ts'
import { FieldCrops } from '../../../../fields/data/fieldCrops.ts'
import { type Field, Fields } from '../../../../fields/data/fields.ts'
import { type Division, fieldDivided } from '../../../../fields/data/hangsOnField.ts'
import { onParts } from '../../../../fields/data/listedFields.ts'
import { ownPart } from '../../../../fields/data/ownPart.ts'
import type { LandArea } from '../../../../fields/data/schemas/fields.ts'
import { boxed, sharedLand } from '../../../../fields/data/sharedLand.ts'
import { alive, overlapping } from '../../../../fields/data/validity.ts'
import { ownedWhere } from '../../../../platform/data.ts'
import type { FieldLeft } from '../../../data/portal/leftOut.ts'
import { followsBlock, isWithin, reaches, tomorrow } from '../../landBlocks/landUnder.ts'
import { fieldShortly, type MeasuredBlock } from './blockRecord.ts'
import { calledAfter, outlinesOf, partOf } from './partOfBlock.ts'

// A field is the farm's own or a customer's for its whole life, as each book asks it. Land that changes between them is
// another field since.

/** The farm's land, or that of customers. */
export const landOf = ({ customer }: LandArea) => ({ 'land_area.customer': customer ? 1 : { $ne: 1 } })
export const ownLand = { ...alive, ...landOf({}) }

/** The fields of today whose land the register gives to somebody else than they say go on as his. Names what he has got. */
export function changeHands(block: MeasuredBlock): FieldLeft[] {
  const { record, since } = block
  const now = { ...alive, ...overlapping(tomorrow()) }
  const others = ownedWhere({ ...now, ...landOf({ customer: record.customer ? 0 : 1 }) })
  const found = Fields.find(others)
    .frozen()
    .filter(field => isOn({ ...field, ...field.whole }, block))
  if (!found.length) return []
  // the farm's own fields may have got some of this land before, or all of it
  const had = record.customer ? [] : outlinesOf(Fields.find(ownedWhere({ ...now, ...landOf(record) })).frozen())
  const changed = found.flatMap(({ _id }) => {
    const now = Fields.findOne(_id)!
    const field = asItWas(now, since)
    const parts = isOn(field, block) ? partsOn(field, now.polygon, block, had) : []
    return parts.length ? [{ field, parts }] : []
  })
  for (const { field, parts } of changed) goOnAs(field, parts, changedOn(field, since))
  return changed.flatMap(({ field, parts }) =>
    parts.filter(part => part.land_area === record).map(({ size = field.size }) => fieldShortly({ ...field, size })),
  )
}

const isNamed = ({ land_area }: Readonly<Field>, { record }: MeasuredBlock) => land_area?.IDDPB === record.IDDPB

/** Between the two blocks that a border has moved between, where the register doesn't say since when one has its land. */
const MOST_DAYS_BETWEEN_LOADS = 60

export const isLately = (at: Date | null | undefined): boolean =>
  !!at && addDays(at, MOST_DAYS_BETWEEN_LOADS) > new Date()

/** Whether a block may have got what a field has lost: that was one change of the register. */
export function isSameChange(field: Readonly<Field>, since: Day | null | undefined): boolean {
  const lost = field.land_area?.PLATNOSTOD
  return since && lost ? dayOf(since) === dayOf(lost) : isLately(field.last_update)
}

/** A field whose own block was loaded first has lost this land already. What has been begun since is on the rest alone. */
function asItWas(field: Field, changed: Day | undefined): Field {
  const { _id, whole, last_update } = field
  const since = { ...alive, created: { $gt: last_update } }
  const isBegun = () =>
    !!FieldCrops.findOne(ownedWhere({ ...since, land_area_id: _id, eagri_crop_record: null })) ||
    !!Activities.findOne(ownedWhere({ ...since, 'land_areas.land_area_id': _id }))
  if (!whole) return field
  return followsBlock(field) && isSameChange(field, changed) && !isBegun()
    ? { ...field, ...whole }
    : { ...field, whole: undefined }
}

/** Of a field that was drawn by hand, or divided in a list, nobody knows which part a border has cut off. */
const isOn = (field: Readonly<Field>, block: MeasuredBlock): boolean =>
  isNamed(field, block) ||
  (!!field.polygon &&
    ((!block.record.customer && isWithin(field.polygon, block.polygon)) ||
      (followsBlock(field) && reaches(field.polygon, block.polygon))))

type Part = Pick<Field, 'land_area'> & Partial<Pick<Field, 'polygon' | 'size' | 'parcel'>>

/** What of a field is on the block, and what it still has beside that, which stays whose it was. */
function partsOn(
  field: Field,
  now: Field['polygon'],
  block: MeasuredBlock,
  had: ReturnType<typeof outlinesOf>,
): Part[] {
  const { record, polygon } = block
  const { polygon: land, land_area = {} } = field
  const isWhole = !land || isWithin(land, polygon)
  if (!land || (!isWhole && !followsBlock(field))) return [{ land_area: record }]
  const there = isWhole ? land : sharedLand(boxed(land), boxed(polygon))
  // strips that own fields have got year by year are theirs already
  if (!there || !reaches(land, there)) return []
  const given = freeLand(there, had)
  const rest = isWhole || !now ? undefined : freeLand(now, [{ polygon }])
  const { IDDPB: _i, ZKOD: _z, CTVEREC: _c, ...unnumbered } = land_area
  return [
    ...(given && reaches(land, given) ? [partOf(field, given, record)] : []),
    ...(rest && reaches(land, rest) ? [partOf(field, rest, isNamed(field, block) ? unnumbered : land_area)] : []),
  ]
}

/**
 * Since when it is another's. What the register said already when the field came from it was taken down wrong, and is put
 * right from the beginning; so is what nobody has worked yet, where the register says no day.
 */
function changedOn({ _id, created, valid_from }: Field, since: Day | undefined): Date {
  const at = startOfDay(since ?? new Date())
  const isLater = since ? created < at : Activities.findOne(ownedWhere({ ...alive, 'land_areas.land_area_id': _id }))
  return isLater ? at : valid_from
}

function goOnAs(field: Field, [first, ...rest]: readonly Part[], at: Date): void {
  const { _id, created: _, whole, ...kept } = field
  const begin = (part: Part, since: Partial<Field>) =>
    Fields.findOne(Fields.insert({ ...kept, ...part, last_update: new Date(), ...since }))!
  if (at <= field.valid_from) {
    Fields.update(_id, { $set: { ...first }, $unset: { whole: true } })
    for (const part of rest) begin(part, {})
    return
  }
  const parts = [first!, ...rest].map(part => begin(part, { valid_from: at, previous_field_id: _id }))
  Fields.update(_id, { $set: { ...whole, valid_to: new Date(at.getTime() - 1) } })
  for (const part of parts) Fields.update(part._id, { $set: { ...calledAfter(field, part, parts) } })
  const division = { field, parts, at }
  fieldDivided(division)
  moveWork(division)
}

/** The farm learns of it weeks later, and has worked there meanwhile. */
export function moveWork(division: Division): void {
  const { field, parts, at } = division
  const since = { 'land_areas.land_area_id': field._id, from_date: { $gte: at } }
  // all that was worked stays worked
  const whole = { ...field, size: undefined }
  for (const { _id, land_areas } of Activities.find(ownedWhere(since)).fetch()) {
    const areas = (land_areas ?? []).flatMap(area => {
      const own = area.land_area_id === field._id && ownPart(area.covered_area, division)
      return onParts([area], { field: whole, parts: own ? [own] : parts, at })
    })
    Activities.update(_id, {
      $set: { land_areas: areas, covered_area: computeActivityCompleteArea({ land_areas: areas }) },
    })
  }
}
