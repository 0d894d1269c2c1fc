import { yearOf } from '../../../../core/data/clock.ts'
import { dayOf, endOfDay } from '../../../../core/data/dates.ts'
import { isReapedInAutumn, leavesBy } from '../../../../crops/data/annualCrops.ts'
import { endBefore, freeAfter } from '../../../../crops/data/clashes.ts'
import { type FieldCrop, onField } from '../../../../fields/data/cropRecords.ts'
import { countsFrom } from '../../../../fields/data/cropReports.ts'
import { FieldCrops } from '../../../../fields/data/fieldCrops.ts'
import type { Field } from '../../../../fields/data/fields.ts'
import { alive, overlapping } from '../../../../fields/data/validity.ts'
import { matcher, ownedWhere, same, t } from '../../../../platform/data.ts'
import { EagriCrops } from '../../../data/codeLists/index.ts'
import type { DeclaredCrop } from '../portal.ts'
import { namesOf } from './measuring.ts'

/**
 * A declared crop is remembered as it came, so that what the farmer has put right since shows, and stays. Where he has entered a
 * crop of his own, his holds. Of several crops at a time nobody knows which one a part has that he has divided off himself.
 */
export function writeCrops(field: Field, named: readonly DeclaredCrop[], isOwnPart = false): string {
  // parts that were made since, and fields that were joined, have the earlier crops with the land that they were
  const isEarlier = ({ to }: DeclaredCrop) => !!to && to < field.valid_from
  if (named.every(isEarlier)) return ''
  const grown = FieldCrops.find(ownedWhere(onField(field._id, undefined))).fetch()
  const declared = [...named, ...endedSince(grown, named)]
  const entered = (crop: DeclaredCrop) => entryOf(crop, grown, declared)

  let written = 0
  for (const crop of declared.filter(isEarlier)) {
    const passedOn = entered(crop)
    if (!passedOn || !hasEndedBefore(field, passedOn, crop)) continue
    endOnFormerLand(passedOn, crop.to!)
    written++
  }

  const ofItsTime = declared.filter(crop => !isEarlier(crop))
  const crops = ofItsTime.map(crop => ({ crop, before: entered(crop), values: valuesOf(crop) }))
  // the next crop has room only once the one before it has got its end
  const inTime = crops.toSorted((one, other) => Number(one.values.valid_from) - Number(other.values.valid_from))
  for (const { before, values } of inTime) if (before && correct(before, values, grown)) written++

  const unclear = isOwnPart ? besideOthers(ofItsTime) : []
  const heldUp: string[] = []
  let isAnyUndecided = false
  for (const { crop, before, values } of crops) {
    if (before) continue
    const { growsFrom, heldUpBy, isUndecided } = outcomeOf(values, grown, unclear.includes(crop))
    if (growsFrom) {
      const id = FieldCrops.insert({ ...values, valid_from: growsFrom, land_area_id: field._id })
      grown.push(FieldCrops.findOne(id)!)
      written++
    }
    if (heldUpBy) heldUp.push(t('eagri.update.log.cropHeldUp', { crop: values.crop_name, former: heldUpBy.crop_name }))
    if (isUndecided) isAnyUndecided = true
  }
  if (isAnyUndecided)
    heldUp.push(t('eagri.update.log.cropsOfParts', { field: namesOf([field]), crops: cropNames(unclear) }))
  return [...(written ? [t('eagri.update.log.crops', { count: written })] : []), ...heldUp].join(', ')
}

/** Whether a crop that the field has got from former land was over, as the registry says now, before there was the field. */
function hasEndedBefore(field: Field, passedOn: FieldCrop, { to }: DeclaredCrop): boolean {
  const isHere = matcher({ ...alive, ...overlapping(field.valid_from) })
  return isHere(passedOn) && !same(declarationOf(passedOn)!.to, to) && !hasOwnEnd(passedOn)
}

/** Brings the entry of a crop to what is declared now. True if another crop or other days stand there than before. */
function correct(entry: FieldCrop, values: CropValues, grown: readonly FieldCrop[]): boolean {
  if (same(entry.eagri_crop_record, values.eagri_crop_record)) return false
  const corrected = asCorrected(values, entry)
  const now = { ...corrected, valid_from: besideFormer(corrected.valid_from, entry, grown) }
  const isOther = SAID.some(name => !same(now[name] ?? null, entry[name] ?? null))
  FieldCrops.update(entry._id, { $set: now })
  Object.assign(entry, now)
  return isOther
}

/** What becomes of a declared crop that the field doesn't have yet. With none of these it is left out, and nobody is told. */
interface Outcome {
  growsFrom?: Date
  /** The farmer's own crop, which stands there at that time. */
  heldUpBy?: FieldCrop | undefined
  /** The farmer has to say whether this part has it. */
  isUndecided?: boolean
}

function outcomeOf(values: CropValues, grown: readonly FieldCrop[], isUnclear: boolean): Outcome {
  const { crop_id, valid_from, valid_to } = values
  const former = grown.filter(matcher({ ...alive, parent_id: null, ...overlapping(valid_from, valid_to) }))
  const isRunning = !valid_to || valid_to > new Date()
  if (isUnclear) return { isUndecided: isRunning && !former.length }
  const growsFrom = freeFrom(values, former)
  if (growsFrom) return { growsFrom }
  const isThereAlready = former.some(other => other.crop_id === crop_id)
  return isRunning && !isThereAlready ? { heldUpBy: former[0] } : {}
}

/** Crops that are declared for the same time as another one. */
const besideOthers = (declared: readonly DeclaredCrop[]) =>
  declared.filter(({ crop, from, to }) =>
    declared.some(other => other.crop !== crop && (!to || other.from < to) && (!other.to || from < other.to)),
  )

const cropNames = (declared: readonly DeclaredCrop[]) =>
  [...new Set(declared.map(crop => valuesOf(crop).crop_name))].join(', ')

/**
 * Declared crops that had no end, and that the registry doesn't name any more: of a block that was joined from several it only
 * tells what all of that has. They grew until the next one was sown. What the farmer has made of them stays his.
 */
function endedSince(grown: readonly FieldCrop[], named: readonly DeclaredCrop[]): DeclaredCrop[] {
  const isNamed = (crop: FieldCrop) => named.some(each => entryOf(each, grown, named) === crop)
  return grown.flatMap(crop => {
    const { archived, crop_id, valid_to } = crop
    const record = declarationOf(crop)
    if (archived || valid_to || !record || record.to || record.crop !== crop_id || isNamed(crop)) return []
    const sown = { crop_id, valid_from: record.from }
    // another one of the same harvest is what the registry has of the land beside it
    const next = named.filter(each => each.crop !== crop_id && each.from > countsFrom(sown)).map(({ from }) => from)
    if (!next.length) return []
    const begins = new Date(Math.min(...next.map(Number)))
    return [{ ...record, to: endOfDay(endBefore(sown, begins)) }]
  })
}

/**
 * From when on a crop has room after others. Many enter a crop for the whole year, though the next one is sown in autumn: that
 * can wait until the year that it counts from.
 */
function freeFrom(crop: CropValues, former: readonly FieldCrop[]): Date | undefined {
  const free = former.length ? freeAfter(former, crop) : crop.valid_from
  return free && free <= countsFrom(crop) ? free : undefined
}

/** A first day that is corrected to an earlier one takes no land from what stood there until the crop had begun. */
function besideFormer(valid_from: Date, before: FieldCrop, grown: readonly FieldCrop[]): Date {
  const stoodThen = matcher({ ...alive, parent_id: null, ...overlapping(valid_from, before.valid_from) })
  const standsBeside = matcher(overlapping(before.valid_from, before.valid_to))
  const former = grown.filter(crop => crop !== before && stoodThen(crop) && !standsBeside(crop))
  return former.length ? (freeAfter(former, { valid_from }) ?? valid_from) : valid_from
}

/** A field that was made after a harvest had got the crop, which had no end by then: it ended on the land before. */
function endOnFormerLand(passedOn: FieldCrop, valid_to: Date): void {
  const former = { 'eagri_crop_record.id': passedOn.eagri_crop_record!.id, passed_on: true }
  const during = { valid_from: { $lte: valid_to }, valid_to: { $gt: valid_to } }
  FieldCrops.update(ownedWhere({ ...former, ...during }), { $set: { valid_to, passed_on: false } }, { multi: true })
  passedOn.archived = new Date()
  FieldCrops.update(passedOn._id, { $set: { archived: passedOn.archived } })
}

/** As the registry had it when that was last read. */
export const declarationOf = ({ eagri_crop_record }: Pick<FieldCrop, 'eagri_crop_record'>) =>
  eagri_crop_record as DeclaredCrop | undefined

/** Whether the farmer has put right when a declared crop ends. */
const hasOwnEnd = (crop: FieldCrop): boolean => dayOf(crop.valid_to) !== dayOf(declarationOf(crop)?.to)

/** What a declaration says of a crop. */
const SAID = ['crop_id', 'valid_from', 'valid_to'] as const

/**
 * A declaration changes when its crop is over, when the block gets another number, or when something else was declared. Of the
 * crop and its days what isn't as it was declared before has been put right, and stays.
 */
function asCorrected(values: CropValues, before: FieldCrop): CropValues {
  const { crop, from } = declarationOf(before)!
  const { crop_id, crop_name = '...' } = before.crop_id === crop ? values : before
  const valid_to = hasOwnEnd(before) ? (before.valid_to ?? null) : endOf(values, crop_id)
  // one that had to wait for another, or has grown on from a former field, still begins then
  const begins = [before.valid_from, values.valid_from]
  if (dayOf(before.valid_from) === dayOf(from)) begins.reverse()
  const valid_from = begins.find(day => !valid_to || day <= valid_to)!
  return { ...values, crop_id, crop_name, valid_from, valid_to }
}

/** The end of a declared crop for what the farmer has sown in its place: maize still stands when wheat is reaped. */
function endOf({ crop_id: declared, valid_to }: CropValues, cropId: string): Date | null {
  const isReapedLater = isReapedInAutumn({ cropId }) && !isReapedInAutumn({ cropId: declared })
  return valid_to && isReapedLater ? endOfDay(leavesBy(yearOf(valid_to), { cropId })) : valid_to
}

const valuesOf = (crop: DeclaredCrop) => ({
  crop_id: crop.crop,
  crop_name: EagriCrops.findOne(crop.crop)?.['lpi:NAZEV'] ?? '...',
  valid_from: crop.from,
  valid_to: crop.to ?? null,
  eagri_crop_record: { ...crop },
})
type CropValues = ReturnType<typeof valuesOf>

/**
 * The entry of a declared crop. A block that has got a new number, or was a part of another, may have the same crop under a
 * new id. What was removed from the field counts only where nothing has taken its place.
 */
function entryOf(
  { id, crop, from }: DeclaredCrop,
  grown: readonly FieldCrop[],
  declared: readonly DeclaredCrop[],
): FieldCrop | undefined {
  const entries = grown.filter(({ eagri_crop_record: record }) => {
    const isRenamed =
      record?.crop === crop && same(record.from, from) && !declared.some(other => other.id === record.id)
    return record?.id === id || isRenamed
  })
  return entries.find(({ archived }) => !archived) ?? entries[0]
}
