// A crop of which some hectares have made way for another one has two records: one for these, up to the day before that was sown,
// and its own for the rest.
import { type Day, dayOf } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { isRestOf } from '../../crops/data/cropEnds.ts'
import { entered } from '../../crops/data/whoseHarvest.ts'
import { date, list, number, only, ownedWhere, record } from '../../platform/data.ts'
import { archiveCrop, type FieldCrop, FieldCrops, growToo } from './cropRecords.ts'
import { SOWN } from './schemas/fieldCrops.ts'
import { alive } from './validity.ts'

export const EndedParts = record({
  parts: list(record({ valid_to: date(), covered_area: number().min(0) })).max(50),
})
export type EndedPart = Required<Pick<FieldCrop, 'covered_area'>> & { valid_to: Date }

/** Those hectares of a crop that have made way while the rest grew on. */
export function endedPartsOf(crop: Omit<FieldCrop, 'company_id'>): FieldCrop[] {
  const { _id, land_area_id, crop_id, valid_from, covered_area } = crop
  if (!land_area_id || !covered_area) return []
  const same = { ...alive, parent_id: null, _id: { $ne: _id }, land_area_id, crop_id, valid_from }
  return FieldCrops.find(ownedWhere(same))
    .fetch()
    .filter(part => part.covered_area && isRestOf(entered(part), entered(crop)))
}

/**
 * What somebody says of all parts of a crop, with what a colleague has said of them since he was asked (`seen`): where one has sown
 * 2 ha of frozen rape anew, and the other 3 ha on the same day, 5 ha have made way.
 */
export function withOthers(
  said: readonly EndedPart[],
  seen: readonly EndedPart[],
  now: readonly Pick<FieldCrop, 'valid_to' | 'covered_area'>[],
): EndedPart[] {
  const days = new Map([...said, ...now].map(({ valid_to }) => [dayOf(valid_to), valid_to!]))
  return [...days].flatMap(([day, valid_to]) => {
    const [own, before, stored] = [said, seen, now].map(parts => hectaresUntil(parts, day)) as [number, number, number]
    const isAgreed = own === stored || stored === before
    const covered_area = isAgreed ? own : round(own + stored - before, 2)
    return covered_area > 0 ? { valid_to, covered_area } : []
  })
}
const hectaresUntil = (parts: readonly Pick<FieldCrop, 'valid_to' | 'covered_area'>[], day: Day): number =>
  round(sumOfHectares(parts.filter(({ valid_to }) => dayOf(valid_to) === day)), 2)

export const sumOfHectares = (parts: readonly Pick<FieldCrop, 'covered_area'>[] = []): number =>
  parts.reduce((sum, { covered_area = 0 }) => sum + covered_area, 0)

/** Says of all parts of a crop that have made way how many hectares they have, whoever has said it before. */
export function endOnParts(crop: FieldCrop, stored: readonly FieldCrop[], said: readonly EndedPart[]): void {
  const daysSaid = said.map(({ valid_to }) => dayOf(valid_to))
  for (const part of stored) if (!daysSaid.includes(dayOf(part.valid_to))) archiveCrop(part)
  for (const part of said) {
    const record = stored.find(({ valid_to }) => dayOf(valid_to) === dayOf(part.valid_to))
    if (record)
      FieldCrops.update(record._id, { $set: { ...only(crop, [...SOWN, 'crop_name', 'valid_from']), ...part } })
    // the rest may have gone on with what the field has become since
    else growToo(crop, { ...part, passed_on: undefined })
  }
}
