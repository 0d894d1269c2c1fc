/*
 * Words the label of a field that two people have changed so that each sees what differs. The
 * stored and the typed value are turned into lists of readable parts, and parts found on both
 * sides are dropped. What remains picks the message: both sides, stored alone, typed alone, or the
 * bare label.
 */
import { formatHectares, formatNumber } from '../../core/data/formatting.ts'
import { Fields } from '../../fields/data/fieldRecords.ts'
import { t } from '../../platform/data.ts'
import type { Activity } from './activityRecords.ts'
import { nameOfField } from './fieldName.ts'
import { type ActivityInput, isLivestock } from './joinedInputs.ts'
import { getActivityTypeLabel } from './typeLooks.ts'

/** A record, or what somebody makes of it. */
export type Work = Partial<Record<keyof Activity, unknown>>

const joined = (...parts: readonly (string | null | undefined)[]) => parts.filter(Boolean).join(' ')

/** What people see of some fields, or of each of their parts. */
const inWords = {
  activity_type: getActivityTypeLabel,
  land_areas: ({ land_area_id, covered_area }: NonNullable<Activity['land_areas']>[number]) =>
    joined(nameOfField(Fields.findOne(land_area_id) ?? {}), formatHectares(covered_area), 'ha'),
  inputs(input: ActivityInput) {
    const { input_name, dose, dose_unit, livestock = {} } = input
    const { feeding_category_name, number, number_unit } = livestock
    return isLivestock(input)
      ? joined(feeding_category_name, formatNumber(number), number_unit)
      : joined(input_name, formatNumber(dose), dose_unit)
  },
  // No amount, or zero, gives an empty text, which counts as nothing when the differences are
  // joined.
  fuel: ({ consumed, unit }: NonNullable<Activity['fuel']>) => (consumed ? joined(formatNumber(consumed), unit) : ''),
} as const
const hasParts = (field: string): field is keyof typeof inWords => Object.hasOwn(inWords, field)

/**
 * Wrapping and flattening lets a single value and a list go the same way; a missing value gives no
 * parts.
 */
export const partsInWords = (field: keyof typeof inWords, work: Work): string[] =>
  [work[field] ?? []].flat().map(part => inWords[field](part as never))

/** The label of a field that two have changed, with what only one of them has there. */
export function withDifference(label: string, field: string, stored: Work, typed: Work): string {
  if (!hasParts(field)) return label
  const [there, here] = [partsInWords(field, stored), partsInWords(field, typed)]
  // Words are compared, not data: stored A, B against typed B, C leaves A here and C below. Values
  // that read the same leave nothing, and the bare label is returned.
  const others = there.filter(part => !here.includes(part)).join(', ')
  const own = here.filter(part => !there.includes(part)).join(', ')
  if (others && own) return t('activities.form.differs', { label, stored: others, typed: own })
  if (others) return t('activities.form.moreStored', { label, stored: others })
  return own ? t('activities.form.moreTyped', { label, typed: own }) : label
}
