import { SchemaDefs } from '../../../core/data/schemas/defs.ts'
import { date, list, number, record, text } from '../../../platform/data.ts'

const name = text().max(500).label('packages.ui-custom-attributes.pages.EnumerationValuePage.options.name')
const coded = record({ internal_id: text().max(50).label('definitions.values.internalId'), name })

/** What a wage is counted from, in the words of the accounting program. */
export const MULTIPLICATIONS = ['dny', 'hodiny', 'množství'] as const

/**
 * What the values of a list consist of, by the list's adapter. The farm fills in "default" by hand; the others are code
 * lists of its accounting, which that program exports.
 */
export const valueSchemas = {
  default: record({
    name,
    value: text()
      .max(2000)
      .optional()
      .label('packages.ui-custom-attributes.pages.EnumerationValuePage.options.value')
      .hint({ rows: 2 }),
  }),
  ekosoftInternalDivision: coded,
  ekosoftInternalValuationOfMachinesAndServices: coded,
  ekosoftWagesTypes: coded.extend({
    rate: number().min(0).max(1_000_000).optional().label('definitions.values.rate'),
    multiplication: text().allowed(MULTIPLICATIONS).label('definitions.values.multiplication'),
  }),
  ekosoftWorks: coded,
  ekosoftProfessions: coded,
  ekosoftWorkers: coded,
} as const
export type Adapter = keyof typeof valueSchemas
export const ADAPTERS = Object.keys(valueSchemas) as Adapter[]

export const EnumerationsSchema = record({
  ...SchemaDefs.base(),
  name: text().max(200).label('packages.ui-custom-attributes.pages.EnumerationPage.labels.name'),
  adapter: text()
    .allowed(ADAPTERS)
    .default('default')
    .label('packages.ui-custom-attributes.pages.EnumerationPage.labels.adapter'),
  /** The fields that together say which value is meant, in this order. */
  label: list(text().max(50)).min(1).label('packages.ui-custom-attributes.pages.EnumerationPage.labels.label'),
})

const { _id, user_id, company_id, created } = SchemaDefs.base()

/** The columns of every adapter; which of them a value has is told by the list that it belongs to. */
export const ValueFields = valueSchemas.default.extend(valueSchemas.ekosoftWagesTypes).partial()

export const EnumerationValuesSchema = ValueFields.extend({
  _id,
  user_id,
  company_id,
  created,
  enumeration_id: text(),
  last_update: date().onSave(() => new Date()),
  /** What files have said of the value, as JSON. */
  import_hash: text().optional(),
  deleted: date().optional().default(null),
})

export const MAPPED = ['activity', 'crop'] as const

/** What a kind of work, or a crop, is called in one of the farm's lists. */
export const EnumerationsMapEntry = record({
  context: text().allowed(MAPPED),
  context_id: text().max(100),
  enumeration_id: text().optional(),
  enumeration_values: list(text()).max(100),
})
export const EnumerationsMapSchema = EnumerationsMapEntry.extend(SchemaDefs.base())
