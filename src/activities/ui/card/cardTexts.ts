import { formatDatesFromToShort, number } from '../../../core/data/formatting.ts'
import { ActivityType } from '../../../core/data/tables/activityTypes.ts'
import { computeActivityCompleteArea } from '../../../core/data/workedArea.ts'
import { feedingCategoryName } from '../../../eagri/data/codeLists/codeLists.ts'
import { Fields } from '../../../fields/data/fields.ts'
import { hectaresForWork, hectaresOn as sizeOn } from '../../../fields/data/pastLand.ts'
import { FieldsGroups } from '../../../fields/data/fieldsGroups.ts'
import { t } from '../../../platform/data.ts'
import { StoreItems } from '../../../stores/data/storeItems.ts'
import type { Activity } from '../../data/activities.ts'
import { nameOfField } from '../../data/fieldName.ts'
import type { ActivityInput } from '../../data/joinedInputs.ts'
import { stallTypes } from '../../data/tables/stallTypes.ts'
import { getActivityTypeLabel } from '../../data/typeLooks.ts'
import { typeOfWork } from '../../data/typesOfWork.ts'
import { type FormerShares, hectaresOn } from '../../data/workOnFields.ts'
import { confirmedTogether, isOfProposals } from '../../store/proposals.ts'

// A work in the few words that its card has room for.

const amount = (value: number | null | undefined, unit: string | null | undefined) =>
  value ? [number(value), unit].filter(Boolean).join('\u00a0') : ''
const joined = (parts: readonly (string | null | undefined | false)[], between = ' ') =>
  parts.filter(Boolean).join(between)

export interface LandText {
  /** "z", "na" … */
  before: string
  names: string
}

/** "na Za humny, U Křížku a 3 další"; between a yard and fields "mezi Dvůr ↔ Za humny". */
export function placeOf(work: Activity): LandText | undefined {
  const { activity_type, land_areas = [], land_areas_groups = [], custom_objects = [] } = work
  const objects = joined(
    custom_objects.map(({ name }) => name),
    ', ',
  )
  // groups are older than the list of their fields, which newer records have instead
  const named = [
    ...land_areas_groups.flatMap(({ land_areas_group_id: id }) => (id && FieldsGroups.findOne(id)?.name) || []),
    ...land_areas.slice(0, 2).flatMap(({ land_area_id }) => {
      const field = Fields.findOne(land_area_id)
      return field ? [nameOfField(field)] : []
    }),
  ]
  const others = land_areas_groups.length + land_areas.length - named.length
  const fields = joined([
    named.join(', '),
    !!named.length && others > 0 && t('activities.list.others', { count: others }),
  ])
  const names = joined([objects, fields], '\u00a0↔ ')
  if (!names) return undefined
  const before = activity_type === ActivityType.MOVING ? 'z' : objects && fields ? 'mezi' : objects ? 've' : 'na'
  return { before, names }
}

/** "Orba, 3. 5. 2026, Za humny" */
export const nameOfWork = (work: Activity): string =>
  joined(
    [
      getActivityTypeLabel(work.activity_type),
      formatDatesFromToShort(work.from_date, work.to_date),
      placeOf(work)?.names,
    ],
    ', ',
  )

/** Of what has left the list while somebody was choosing from it. */
export function goneText({ _id, is_not_confirmed }: Activity): string {
  if (confirmedTogether.has(_id)) return t('activities.proposal.confirmed')
  return t(is_not_confirmed || isOfProposals() ? 'activities.proposal.settled' : 'activities.proposal.gone')
}

/** Who did it. A plan is mostly given to somebody who isn't its driver yet. */
export const doersOf = ({ driver_id, assignees = [], done }: Activity): string[] =>
  [...new Set([driver_id, ...(done === false ? assignees : [])])].filter(id => !!id) as string[]

/**
 * What stands for the place of a work: nothing while the names of its fields are on their way, and undefined for what
 * has no place, as animals in their stalls.
 */
export function whereOf(work: Activity, areNamed: boolean): string | undefined {
  const names = placeOf(work)?.names
  if (names) return names
  const { activity_type, land_areas = [], land_areas_groups = [] } = work
  if (land_areas.length || land_areas_groups.length) return areNamed ? t('activities.list.unknownField') : ''
  return typeOfWork(activity_type).onFields ? t('activities.list.withoutField') : undefined
}

const ANIMALS = ['pasture', 'stalling', 'work_with_animals']

function inputDetail({ input_type, input_name, dose, dose_unit, livestock = {} }: ActivityInput): string {
  if (!ANIMALS.includes(input_type)) return input_name ? joined([input_name, amount(dose, dose_unit)]) : ''
  const stall = input_type === 'stalling' && stallTypes.find(({ value }) => value === livestock.stalling_type)?.label
  const kept = stall && `${t('packages.ui-activities.components.Activity_input_detail.labels.stalling')}: ${stall}`
  const { number: animals, number_unit, feeding_category_id, feeding_category_name } = livestock
  const category = feedingCategoryName(feeding_category_id) || feeding_category_name
  return joined([joined([amount(animals, number_unit), category]), kept], ', ')
}

/** What a kind of work records beside its inputs. */
function ownDetail({ activity_type, activity_data: data = {}, water }: Activity): string {
  const gained = t('packages.ui-activities.components.Activity_detail.labels.yield')
  switch (activity_type) {
    case ActivityType.HARVESTING:
      // named where others stood there too
      return data.yield ? gained + joined([amount(data.yield, data.yield_unit), data.crop_name]) : ''
    case ActivityType.MOVING:
      return data.amount ? gained + amount(data.amount, data.unit) : ''
    case ActivityType.MOVINGTOFIELD:
      return joined([data.fertilizer_name, amount(data.amount, data.unit)])
    case ActivityType.IRRIGATING:
      return amount(water?.amount, water?.unit)
    case ActivityType.FERTILIZING: {
      const { tilling_from_date: from, tilling_to_date: to } = data
      const worked = t('packages.ui-activities.components.Activity_detail.labels.tilingTo')
      return from || to ? `(${worked}${formatDatesFromToShort(from ?? to, to)})` : ''
    }
  }
  if (!typeOfWork(activity_type).product || !data.yield) return ''
  const card = data.store_item_id && StoreItems.findOne(data.store_item_id)?.name
  return gained + joined([joined([amount(data.yield, data.yield_unit), data.product_name]), card], ' / ')
}

/** "Hutton 0,80 l/ha, Caryx 1,00 l/ha" */
export const detailOf = (work: Activity): string =>
  joined([joined((work.inputs ?? []).map(inputDetail), ', '), ownDetail(work)], ', ')

const DRIVES: readonly (string | undefined)[] = [
  ActivityType.MOVING,
  ActivityType.MOVINGTOFIELD,
  ActivityType.TRANSPORT,
]

export interface Covered {
  hectares: number
  /** Per cent of the fields, once they are known. */
  ratio: number | undefined
}

/** How much land was worked, or how much of some fields alone; drives cover none. */
export function coveredBy(work: Activity, fieldIds?: readonly string[], shares?: FormerShares): Covered | undefined {
  if (DRIVES.includes(work.activity_type)) return undefined
  const land_areas = (work.land_areas ?? []).filter(row => !fieldIds || fieldIds.includes(row.land_area_id))
  const hectares = computeActivityCompleteArea({ land_areas })
  if (!hectares) return undefined
  return {
    hectares: fieldIds ? hectaresOn(work, fieldIds, shares) : hectares,
    ratio: ratioOf(work, land_areas, hectares),
  }
}

/** Of what the fields had on the day of the work: they may have been divided, corrected or measured anew since. */
export function ratioOf(
  work: Pick<Activity, 'from_date' | 'land_areas'>,
  land_areas: NonNullable<Activity['land_areas']>,
  hectares: number,
): number | undefined {
  const sizes = land_areas.map(({ land_area_id }) => {
    const field = Fields.findOne(land_area_id)
    return (field && hectaresForWork(field, work, sizeOn(field, work.from_date))) ?? 0
  })
  return sizes.length && sizes.every(Boolean) ? (hectares / sizes.reduce((sum, size) => sum + size)) * 100 : undefined
}
