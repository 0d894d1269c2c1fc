import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { Units } from '../../core/data/units.ts'
import type { ActivitiesApi, Activity, ActivityDraft } from '../data/activities.ts'
import { typeOfWork } from '../data/typesOfWork.ts'
import { hectaresIn } from './getters.ts'
import type { CopiedInput, LandAreaRow, WorkingCopy } from './workingCopy.ts'
import { only } from '../../platform/data.ts'

// What the form over many records says of each of them. Whatever was left empty there stays as each record has it.

export const isSet = (value: unknown): boolean =>
  value !== undefined && value !== null && value !== '' && value !== 0 && value !== false
const isEmpty = (value: unknown) =>
  typeof value === 'object' && !(value instanceof Date) && !!value && !Object.keys(value).length
function filledOf(values: object): Record<string, unknown> | undefined {
  const filled = Object.entries(values).filter(([, value]) => isSet(value) && !isEmpty(value))
  return filled.length ? Object.fromEntries(filled) : undefined
}

type Unit = string | null | undefined
const isForAll = (amount: number | null | undefined, unit: Unit) =>
  !!amount && !Units.RELATIVE_UNIT_VALUES.includes(unit ?? '')

/** The amount that a kind of work brings home, or takes away, with its unit. */
function productOf({ activity_data: data = {}, activity_type }: WorkingCopy) {
  const { data: kind } = typeOfWork(activity_type)
  return kind === 'moving' || kind === 'movingToField'
    ? ({ amount: data.amount, unit: data.unit, names: ['amount', 'unit'] } as const)
    : ({ amount: data.yield, unit: data.yield_unit, names: ['yield', 'yield_unit'] } as const)
}

/** Tonnes or litres that are meant for all records together are shared among them; those per hectare hold for each. */
export function isShared(form: WorkingCopy): boolean {
  const { amount, unit } = productOf(form)
  return isForAll(amount, unit) || isForAll(form.water?.amount, form.water?.unit)
}
const partOf = (amount: number, unit: Unit, share: number) => (isForAll(amount, unit) ? amount * share : amount)

export const haveSharedDoses = (inputs: readonly CopiedInput[]): boolean =>
  inputs.some(input => Units.ABSOLUTE_UNIT_VALUES.includes(input.dose_unit ?? ''))

function dataOf(form: WorkingCopy, share: number) {
  const { yield: _, yield_unit: __, amount: ___, unit: ____, ...others } = form.activity_data ?? {}
  const { amount, unit, names } = productOf(form)
  // a unit that the form has preset says nothing without an amount
  const product = amount && { [names[0]]: partOf(amount, unit, share), [names[1]]: unit }
  return filledOf({ ...others, ...product })
}

const plain = [
  'from_date',
  'to_date',
  'machine_id',
  'implements',
  'driver_id',
  'coworkers',
  'department_id',
  'application_type',
] as const satisfies readonly (keyof WorkingCopy)[]

export interface BulkCopy extends WorkingCopy {
  /** What is taken away from all records; a field that is merely empty leaves it as it is. */
  removed?: readonly ('driver_id' | 'coworkers' | 'department_id')[]
}

/** `share` is the record's part of what was entered for all of them. */
export function torsoOf(form: BulkCopy, share: number): ActivityDraft {
  const torso: Record<string, unknown> = {}
  for (const key of form.removed ?? []) torso[key] = null
  for (const key of plain) if (isSet(form[key]) && !isEmpty(form[key])) torso[key] = form[key]
  if (form.note?.trim()) torso.note = form.note
  const attributes = filledOf(form.custom_attributes ?? {})
  if (attributes) torso.custom_attributes = attributes
  const data = dataOf(form, share)
  if (data) torso.activity_data = data
  const { amount, unit } = form.water ?? {}
  if (amount) torso.water = { amount: partOf(amount, unit, share), unit }
  for (const key of ['secondary_employment', 'user_confirmed'] as const)
    if (typeof form[key] === 'boolean') torso[key] = form[key]
  const counted = form.not_included_in_fuel_report
  if (counted !== undefined && counted !== null)
    torso.not_included_in_fuel_report = counted === 'default' ? null : counted
  return torso
}

type Change = Pick<Parameters<typeof ActivitiesApi.updateActivity.call>[0], 'torso' | 'type' | 'fuel' | 'land_areas'>

/**
 * What a record said where it is changed now. Products that come to those of the record take nobody's away; only those that
 * replace them all do.
 */
export function saidBefore(
  work: Partial<Activity>,
  { torso, type, fuel, land_areas }: Change,
  replaceInputs: boolean,
): Record<string, unknown> {
  const { activity_data = {}, custom_attributes, inputs, ...plain } = torso
  // nobody has typed what was shared out of a filling, and it changes with the machine's other works
  const isTyped = !work.refueling_id
  const whole = {
    activity_type: type,
    fuel: isTyped && fuel,
    land_areas: land_areas?.length,
    inputs: replaceInputs && inputs,
  }
  const changed = Object.entries(whole).flatMap(([field, isChanged]) => (isChanged ? [field] : []))
  const parts = Object.keys(activity_data ?? {}).map((part): [string, unknown] => [
    `activity_data.${part}`,
    work.activity_data?.[part as keyof typeof activity_data] ?? null,
  ])
  return {
    // a plan that somebody has carried out since isn't meant any more
    ...(work.done === false && { done: false }),
    ...only(work, [...Object.keys(plain), ...changed]),
    ...Object.fromEntries(parts),
    ...(custom_attributes && { custom_attributes: only(work.custom_attributes, Object.keys(custom_attributes)) }),
  }
}

/** Hectares by fields, where they were filled in. */
export const workedOf = (rows: readonly LandAreaRow[]): (readonly [string, number])[] =>
  rows.flatMap(({ land_area_id, covered_area }) => {
    const hectares = isSet(covered_area) ? hectaresIn(covered_area) : NaN
    return land_area_id && Number.isFinite(hectares) ? [[land_area_id, hectares] as const] : []
  })

/** The type that the records are to have; "" keeps that of each. */
export const newTypeOf = ({ activity_type = '' }: WorkingCopy): string =>
  activity_type === ActivityType.SCOUT_UNDECIDED ? '' : activity_type

/** Whether the form says anything beside type and fuel. */
const hasValues = (form: WorkingCopy): boolean =>
  !!form.inputs?.length || workedOf(form.land_areas ?? []).length > 0 || Object.keys(torsoOf(form, 1)).length > 0

export const isFilledIn = (form: WorkingCopy): boolean =>
  !!newTypeOf(form) || isSet(form.fuel?.consumed) || isSet(form.fuel?.store_item_id) || hasValues(form)
