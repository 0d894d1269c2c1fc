/*
 * Puts a work's schema together from three sets of fields: the common ones, those of its kind
 * under `activity_data`, and who worked when, with the land fields added unless the work is
 * livestock off the fields. `schemaOf` builds each combination once and hands out the same object
 * from then on, so a caller must not alter it.
 */
import { type AnyRecord, number, record, type RecordField, type Fields } from '../../../platform/data.ts'
import { TillingTypes } from '../../../core/data/tables/tillingTypes.ts'
import { type TypeOfWork, type WorkData } from '../tables/typesOfWork.ts'
import { ActivityDataSchema, tillingDates } from './activities.ts'
import { HarvestingSchema, MovingSchema, MovingToFieldSchema } from './inputs.ts'
import { commonFields, landFields, workFields } from './works.ts'

export const TillingSchema = record({ tilling_type: number().optional().hint({ options: TillingTypes.ALL }) })

const dataOf: Record<WorkData, RecordField<Fields>> = {
  harvesting: HarvestingSchema as never,
  moving: MovingSchema as never,
  movingToField: MovingToFieldSchema as never,
  tilling: TillingSchema as never,
  nothing: record({}),
  anything: ActivityDataSchema as never,
}

/** What a record of one kind of work may hold, and must. */
export function createActivitySchema(common: AnyRecord, data: AnyRecord | undefined, group: AnyRecord): AnyRecord {
  const specific = record({ ...tillingDates, ...data?.fields })
  return record({ ...common.fields, activity_data: specific.optional(), ...group.fields })
}

const made = new Map<string, AnyRecord>()

/** The schema that a record of this kind of work is saved under. */
export function schemaOf({ work, onFields, data }: TypeOfWork): AnyRecord {
  // Only these two things make schemas differ, so kinds of work that agree in both share one.
  // Whatever else comes to shape the schema has to join the key.
  const key = `${data} ${onFields || work !== 'livestock'}`
  let schema = made.get(key)
  if (!schema) {
    const onLand = onFields || work !== 'livestock'
    const group = record({ ...workFields.fields, ...(onLand && landFields.fields) })
    made.set(key, (schema = createActivitySchema(commonFields, dataOf[data], group)))
  }
  return schema
}
