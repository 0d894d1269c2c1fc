/*
 * Stores one year's manure figures as a snapshot: the totals and verdicts are plain saved fields,
 * and nothing here recalculates them. Both writing methods share one permission and one refusal.
 * Saving either changes a record or inserts one, and removal only sets a date on it, so the record
 * stays in the collection.
 */
import { SchemaDefs } from '../../core/data/schemas/defs.ts'
import {
  collection,
  date,
  type DocumentOf,
  Failure,
  flag,
  list,
  method,
  number,
  ownedAlive,
  publication,
  record,
  text,
} from '../../platform/data.ts'

/**
 * Innermost level of the tree: categories_l1 holds animals, and an animal holds these. Missing
 * lists become empty ones, while a missing number stays missing and is not taken for 0.
 */
const StockUnits = record({
  category_l3_id: text().optional(),
  fact: number().optional(),
  stock_units: number().optional(),
})
const Animal = record({ animal_id: text().optional(), manures_stock_units: list(StockUnits).default([]) })

/** A farm's manures of one year, as they were when somebody kept them. */
export const ManuresReportsSchema = record({
  ...SchemaDefs.base(),
  name: text(),
  version: number()
    .optional()
    .onSave(() => 1),
  last_update: date()
    .optional()
    .onSave(() => new Date()),
  personal_note: text().optional(),
  public_note: text().optional(),
  year: number(),
  /** Of one firm alone. */
  customer: text().optional(),
  /** Hectares, of which the second are arable. */
  land_area_ha: number(),
  arable_land_area_ha: number(),
  /** Tonnes. */
  yearly_manures_t_y: number().optional(),
  /** Kilograms a hectare. */
  area_nitrogen_kg_ha: number().optional(),
  /** Whether the farm keeps the rule. */
  nitrogen_rule: flag().optional(),
  dzes_rule: flag().optional(),
  categories_l1: list(record({ id: text().optional(), animals: list(Animal).default([]) })).default([]),
})

export const ManuresReports = collection('Kelmora.ManuresReports', ManuresReportsSchema, {
  indexes: ['company_id', 'user_id'],
})
export type ManuresReport = DocumentOf<typeof ManuresReports>

const writing = {
  may: 'evidences.edit',
  // Typed never because it always throws, so it gives no result that could be taken for a method's
  // answer.
  refused: (): never => {
    throw new Failure('not-authorized', 'common.unauthorized')
  },
} as const

export const ManuresReportsApi = {
  PUB: { ALL: publication('Orvana_ManuresReports_All', { may: 'evidences.view' }) },

  /** Keeps an evidence, or changes the one of this id. */
  save: method('Orvana_ManuresReportInsert', {
    args: [ManuresReportsSchema.omit('user_id', 'company_id', 'created', 'updated', 'archived')],
    clean: true,
    ...writing,
    run({ _id, ...values }): void {
      // An id alone doesn't mean a change: one that isn't found yet is inserted, and the new
      // record keeps that id.
      if (_id && ManuresReports.find(_id).count()) ManuresReports.change(ownedAlive(_id), { $set: values })
      else ManuresReports.insert({ ...values, _id })
    },
  }),

  remove: method('Orvana_ManuresReports_Remove', {
    args: [record({ _id: text() })],
    ...writing,
    run: ({ _id }): void => void ManuresReports.change(ownedAlive(_id), { $set: { archived: new Date() } }),
  }),
}
