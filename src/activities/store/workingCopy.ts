import { ActivityType } from '../../core/data/tables/activityTypes.ts'
import { Units } from '../../core/data/units.ts'
import { newId } from '../../platform/data.ts'
import { type Activity, ApplicationTypes } from '../data/activities.ts'
import { fuelUnitsFor } from '../data/fuelUnits.ts'
import type { UsedProduct } from '../data/protectedLand.ts'
import { lengthToldAt, type ToldTime } from '../data/toldTime.ts'
import { typeOfWork } from '../data/typesOfWork.ts'

type Typed = number | string | null | undefined
type Text = string | null | undefined

/** A field of the work, or a row that waits for one. */
export interface LandAreaRow {
  land_area_id?: Text
  /** Hectares. */
  covered_area?: Typed
  /** Metres of the field's edge along water. */
  water_length?: Typed
  land_areas_group_id?: Text
  opvz?: string[] | string | undefined
  visits?: number | undefined
  visited_at?: Date[] | undefined
}

/** Fields by what grew there. */
export interface HarvestedCrop {
  id: string
  name: string
  rows: LandAreaRow[]
}

export interface CopiedInput extends UsedProduct {
  /** The stock move is found again by it. */
  id: string
  input_type: string
  input_id?: Text
  input_name?: Text
  dose?: number | null | undefined
  dose_unit?: Text
  store_item_id?: Text
  item_move_id?: Text
  seed?: { varieties?: { variety?: string; share?: number }[] }
  protection?: {
    selected_rules?: string[]
    is_efficient?: boolean
    targetOrganism?: Text
    reason?: Text
  }
  fertilizer?: { selected_rules?: string[] }
  livestock?: {
    stalling_type?: number | null
    feeding_category_id?: Text
    feeding_category_name?: Text
    number?: number | null
    number_unit?: Text
  }
  other?: object
}

export interface ActivityData {
  yield?: number | null
  yield_unit?: Text
  amount?: number | null
  unit?: Text
  product_name?: Text
  crop_id?: Text
  crop_name?: Text
  product_quality?: Record<string, unknown>
  store_item_id?: Text
  store_filled_in?: boolean | undefined
  new_in?: Text
  item_move_id?: Text
  fertilizer_id?: Text
  fertilizer_name?: Text
  tilling_type?: number | null
  tilling_from_date?: Date | null
  tilling_to_date?: Date | null
}

/** An activity while somebody writes it: fields may be empty, numbers half typed. */
export interface WorkingCopy extends Partial<
  Omit<
    Activity,
    | ('inputs' | 'land_areas' | 'activity_data' | 'fuel' | 'from_date' | 'to_date' | 'length_told' | 'water')
    | (
        | 'left_behind'
        | 'price'
        | 'distance'
        | 'driver_id'
        | 'machine_id'
        | 'department_id'
        | 'not_included_in_fuel_report'
      )
  >
> {
  from_date?: Date | null
  to_date?: Date | null
  length_told?: Date | null | undefined
  /** What these two follow from, once somebody has told anything of them. */
  told?: ToldTime | undefined
  land_areas?: LandAreaRow[] | undefined
  /** What else was harvested: it gets a record of its own as soon as this one is saved. */
  other_crops?: HarvestedCrop[] | undefined
  known_as?: string | undefined
  beside?: boolean | undefined
  inputs?: CopiedInput[]
  activity_data?: ActivityData
  left_behind?: Record<string, { land_areas?: LandAreaRow[]; inputs?: CopiedInput[] } | undefined>
  fuel?: {
    consumed?: number | null
    unit?: Text
    store_item_id?: Text
    store_filled_in?: boolean | undefined
    item_move_id?: Text
  }
  water?: { amount?: number | null; unit?: string } | undefined
  price?: Typed
  distance?: number | null
  driver_id?: Text
  machine_id?: Text
  department_id?: Text
  /** Null leaves it to the report's own rules; the bulk form says so by "default". */
  not_included_in_fuel_report?: boolean | null | 'default'
}

const DAY = 86_400_000
const firstNozzles = Units.DRIFT_REDUCTIONS[0].value

export const blankCopy = (): WorkingCopy => ({
  activity_type: '',
  application_type: '',
  done: true,
  land_areas: [{}],
  inputs: [],
  from_date: new Date(Date.now() - DAY),
  to_date: new Date(),
  drift_reduction: firstNozzles,
})

/** What the module begins with. */
export const initialCopy = (): WorkingCopy => ({
  ...blankCopy(),
  from_date: new Date(),
  activity_data: { product_quality: {} },
  fuel: {},
  price_vat: 21,
  custom_objects: [],
})

/** A record with all that the form expects of one. */
export function formCopy(record: object): WorkingCopy {
  const { fuel, activity_data, application_type, drift_reduction, land_areas, inputs, ...others } =
    record as WorkingCopy
  return {
    ...others,
    // an amount without a unit has always counted as litres
    fuel: { unit: fuel?.consumed ? Units.L.value : usualFuelUnit(others.activity_type), ...fuel },
    activity_data: { product_quality: {}, ...activity_data },
    application_type: application_type || ApplicationTypes.OWN,
    drift_reduction: drift_reduction ?? firstNozzles,
    ...(land_areas && { land_areas: land_areas.map(row => ({ ...row })) }),
    ...(inputs && { inputs: inputs.map(withRules) }),
  }
}
/** Zones to be kept are marked in a list that is there from the start. */
const withRules = (input: CopiedInput): CopiedInput =>
  input.input_type === 'protection'
    ? { ...input, protection: { selected_rules: [], ...input.protection } }
    : { ...input }

const used = (unit: string) => ({ dose: 0, dose_unit: unit })
const animals = () => ({ livestock: { number: 0, number_unit: Units.ITEMS.value } })
const ofKind: Readonly<Record<string, () => Partial<CopiedInput>>> = {
  crop: () => used('kg/ha'),
  fertilizer: () => ({ fertilizer: { selected_rules: [] }, ...used('kg/ha') }),
  protection: () => ({
    protection: { selected_rules: [], is_efficient: true, targetOrganism: null },
    ...used('kg/ha'),
  }),
  pasture: animals,
  stalling: animals,
  work_with_animals: animals,
  other: () => ({ other: {}, ...used('ks') }),
}

export const newInput = (kind: string): CopiedInput => ({
  id: newId(),
  input_type: kind,
  store_item_id: null,
  ...ofKind[kind]?.(),
})

const usualKind: Readonly<Record<string, string>> = {
  [ActivityType.SPRAYING]: 'protection',
  [ActivityType.FERTILIZING]: 'fertilizer',
  [ActivityType.PLANTING]: 'crop',
  [ActivityType.PASTURING]: 'pasture',
  [ActivityType.STALLING]: 'stalling',
}
/** What a kind of work hardly does without is asked for at once. */
export const usualInputs = (type: Text): CopiedInput[] => {
  const kind = usualKind[type ?? '']
  return kind ? [newInput(kind)] : []
}

export interface PickedField {
  id: string
  /** Hectares that the field, or its part in a group, has. */
  coveredArea?: number | undefined
  fieldsGroupId?: string | undefined
  waterLength?: number | null | undefined
}

/** The row with a field in it. What was typed stays, unless the field is smaller. */
export function withField(row: LandAreaRow, { id, coveredArea, fieldsGroupId, waterLength }: PickedField): LandAreaRow {
  const typed = Number(row.covered_area) || 0
  const fits = typed > 0 && !(coveredArea !== undefined && typed > coveredArea)
  return {
    ...row,
    land_area_id: id,
    water_length: waterLength ?? null,
    covered_area: fits ? row.covered_area : coveredArea,
    ...(fieldsGroupId && { land_areas_group_id: fieldsGroupId }),
  }
}

export const emptyRow = (): LandAreaRow => ({ covered_area: null, land_area_id: null })
/** A row that nobody has filled in says nothing. */
export const isBlankRow = (row: LandAreaRow): boolean => !row.land_area_id && !Number(row.covered_area)

/** In which somebody most likely tells what the work took. */
export function usualFuelUnit(type: Text): string {
  const { fuelUnit } = typeOfWork(type)
  const offered = fuelUnitsFor(type, fuelUnit).map(({ value }) => value)
  return [fuelUnit, Units.L_HA.value].find(unit => unit && (offered as string[]).includes(unit)) ?? Units.L.value
}

/** Whoever takes a field back has it in this work. */
export function otherCropsOf({ land_areas = [], other_crops = [] }: WorkingCopy): HarvestedCrop[] {
  const here = new Set(land_areas.map(row => row.land_area_id))
  return other_crops
    .map(crop => ({ ...crop, rows: crop.rows.filter(row => !here.has(row.land_area_id)) }))
    .filter(crop => crop.rows.length)
}

/** What is sent: without rows that nobody has filled in, and without what the form has looked up for itself. */
export function toSave({ land_areas, inputs, other_crops, left_behind: _, told, ...copy }: WorkingCopy) {
  return {
    ...copy,
    length_told: told && lengthToldAt(told, copy),
    ...(other_crops && { other_crops: otherCropsOf({ land_areas, other_crops }) }),
    ...(land_areas && {
      land_areas: land_areas.filter(row => !isBlankRow(row)).map(row => ({ ...row, opvz: [row.opvz ?? []].flat() })),
    }),
    ...(inputs && { inputs: inputs.map(({ input_info: _, ...input }) => input) }),
  }
}
