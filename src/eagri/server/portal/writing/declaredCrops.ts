import { endOfDay } from '../../../../core/data/dates.ts'
import { endBefore, freeAfter } from '../../../../crops/data/clashes.ts'
import { type FieldCrop, onField } from '../../../../fields/data/cropRecords.ts'
import { countsFrom } from '../../../../fields/data/cropReports.ts'
import { FieldCrops } from '../../../../fields/data/fieldCrops.ts'
import type { Field } from '../../../../fields/data/fields.ts'
import { alive, overlapping } from '../../../../fields/data/validity.ts'
import { matcher, ownedWhere, same, t } from '../../../../platform/data.ts'
import { EagriCrops } from '../../../data/codeLists/index.ts'
import type { DeclaredCrop } from '../portal.ts'

/**
 * A declared crop is remembered as it came, so that what the farmer has changed since is only overwritten when the
 * declaration itself has changed. Where he has entered a crop of his own, his holds.
 */
export function writeCrops(field: Field, named: readonly DeclaredCrop[]): string {
  // parts that were made since, and fields that were joined, have the earlier crops with the land that they were
  const isEarlier = ({ to }: DeclaredCrop) => !!to && to < field.valid_from
  const isAsked = !named.every(isEarlier)
  const grown = isAsked ? FieldCrops.find(ownedWhere(onField(field._id, undefined))).fetch() : []
  const declared = [...named, ...endedSince(grown, named)]
  const ofItsTime = declared.filter(crop => !isEarlier(crop))
  let written = 0
  const isHere = matcher({ ...alive, ...overlapping(field.valid_from) })
  for (const crop of declared.filter(isEarlier)) {
    const passedOn = entryOf(crop, grown, declared)
    if (!passedOn || !isHere(passedOn) || same(passedOn.eagri_crop_record!.to, crop.to)) continue
    endOnFormerLand(passedOn, crop.to!)
    written++
  }
  const crops = ofItsTime.map(crop => ({ crop, before: entryOf(crop, grown, declared), values: valuesOf(crop) }))
  // the next crop has room only once the one before it has got its end
  for (const { crop, before, values } of crops) {
    if (!before || same(before.eagri_crop_record, values.eagri_crop_record)) continue
    // one that had to wait for another, or has grown on from a former field, still begins then
    const isMoved = !same(before.eagri_crop_record?.from, crop.from) || (!!crop.to && crop.to < before.valid_from)
    const now = { ...values, valid_from: isMoved ? values.valid_from : before.valid_from }
    FieldCrops.update(before._id, { $set: now })
    Object.assign(before, now)
    written++
  }
  const heldUp: string[] = []
  for (const { before, values } of crops) {
    if (before) continue
    const { crop_name: crop, crop_id, valid_to } = values
    const former = grown.filter(matcher({ ...alive, parent_id: null, ...overlapping(values.valid_from, valid_to) }))
    const valid_from = freeFrom(values, former)
    const isRunning = !valid_to || valid_to > new Date()
    if (valid_from) {
      const id = FieldCrops.insert({ ...values, valid_from, land_area_id: field._id })
      grown.push(FieldCrops.findOne(id)!)
      written++
    } else if (isRunning && !former.some(other => other.crop_id === crop_id))
      heldUp.push(t('eagri.update.log.cropHeldUp', { crop, former: former[0]!.crop_name }))
  }
  return [...(written ? [t('eagri.update.log.crops', { count: written })] : []), ...heldUp].join(', ')
}

/**
 * Declared crops that had no end, and that the registry doesn't name any more: of a block that was joined from several it only
 * tells what all of that has. They grew until the next one was sown. What the farmer has made of them stays his.
 */
function endedSince(grown: readonly FieldCrop[], named: readonly DeclaredCrop[]): DeclaredCrop[] {
  const isNamed = (crop: FieldCrop) => named.some(each => entryOf(each, grown, named) === crop)
  return grown.flatMap(crop => {
    const { archived, crop_id, valid_to } = crop
    const record = crop.eagri_crop_record as DeclaredCrop | undefined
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
function freeFrom(crop: ReturnType<typeof valuesOf>, former: readonly FieldCrop[]): Date | undefined {
  const free = former.length ? freeAfter(former, crop) : crop.valid_from
  return free && free <= countsFrom(crop) ? free : undefined
}

/** A field that was made after a harvest had got the crop, which had no end by then: it ended on the land before. */
function endOnFormerLand(passedOn: FieldCrop, valid_to: Date): void {
  const former = { 'eagri_crop_record.id': passedOn.eagri_crop_record!.id, passed_on: true }
  const during = { valid_from: { $lte: valid_to }, valid_to: { $gt: valid_to } }
  FieldCrops.update(ownedWhere({ ...former, ...during }), { $set: { valid_to, passed_on: false } }, { multi: true })
  passedOn.archived = new Date()
  FieldCrops.update(passedOn._id, { $set: { archived: passedOn.archived } })
}

const valuesOf = (crop: DeclaredCrop) => ({
  crop_id: crop.crop,
  crop_name: EagriCrops.findOne(crop.crop)?.['lpi:NAZEV'] ?? '...',
  valid_from: crop.from,
  valid_to: crop.to ?? null,
  eagri_crop_record: { ...crop },
})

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
