// A crop of which some hectares have made way for another one has two records: one for these, up to the day before that was sown,
// and its own for the rest.
import { type Day, dayOf } from '../../core/data/dates.ts'
import { round } from '../../core/data/numbers.ts'
import { date, list, number, only, ownedWhere, record } from '../../platform/data.ts'
import { type FieldCrop, FieldCrops, growToo, withParts } from './cropRecords.ts'
import { SOWN } from './schemas/fieldCrops.ts'
import { alive } from './validity.ts'

export const EndedParts = record({
  parts: list(record({ valid_to: date(), covered_area: number().min(0) })).max(50),
})
export type EndedPart = Required<Pick<FieldCrop, 'covered_area'>> & { valid_to: Date }

/** Those hectares of a crop that have made way while the rest grew on. */
export function endedPartsOf(crop: Omit<FieldCrop, 'company_id'>): FieldCrop[] {
  const { _id, land_area_id, crop_id, valid_from, valid_to, covered_area } = crop
  if (!land_area_id || !covered_area) return []
  const same = { ...alive, parent_id: null, _id: { $ne: _id }, land_area_id, crop_id, valid_from }
  return FieldCrops.find(ownedWhere(same))
    .fetch()
    .filter(part => part.covered_area && part.valid_to && (!valid_to || part.valid_to < valid_to))
}

/**
 * What somebody says of all parts of a crop, with what a colleague has said of them since he was asked (`seen`): each may have sown
 * another part of the same rape.
 */
export function withOthers(
  said: readonly EndedPart[],
  seen: readonly EndedPart[],
  now: readonly Pick<FieldCrop, 'valid_to' | 'covered_area'>[],
): EndedPart[] {
  const days = new Map([...said, ...now].map(({ valid_to }) => [dayOf(valid_to), valid_to!]))
  return [...days].flatMap(([day, valid_to]) => {
    const [his, before, theirs] = [said, seen, now].map(parts => hectaresUntil(parts, day)) as [number, number, number]
    const isAgreed = his === theirs || theirs === before
    const covered_area = isAgreed ? his : round(his + theirs - before, 2)
    return covered_area > 0 ? { valid_to, covered_area } : []
  })
}
const hectaresUntil = (parts: readonly Pick<FieldCrop, 'valid_to' | 'covered_area'>[], day: Day): number =>
  round(sumOfHectares(parts.filter(({ valid_to }) => dayOf(valid_to) === day)), 2)

export const sumOfHectares = (parts: readonly Pick<FieldCrop, 'covered_area'>[] = []): number =>
  parts.reduce((sum, { covered_area = 0 }) => sum + covered_area, 0)

/** Says of all parts of a crop that have made way how many hectares they have, whoever has said it before. */
export function endOnParts(crop: FieldCrop, before: readonly FieldCrop[], parts: readonly EndedPart[]): void {
  const isSame = (one: { valid_to?: Date | undefined }) => (other: { valid_to?: Date | undefined }) =>
    dayOf(one.valid_to) === dayOf(other.valid_to)
  for (const part of before)
    if (!parts.some(isSame(part)))
      FieldCrops.update(withParts(part), { $set: { archived: new Date() } }, { multi: true })
  for (const part of parts) {
    const known = before.find(isSame(part))
    if (known) FieldCrops.update(known._id, { $set: { ...only(crop, [...SOWN, 'crop_name', 'valid_from']), ...part } })
    // the rest may have gone on with what the field has become since
    else growToo(crop, { ...part, passed_on: undefined })
  }
}
