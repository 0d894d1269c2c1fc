import { formatNumber } from '../../core/data/formatting.ts'
import {
  type AnyField,
  as,
  collection,
  type DocumentOf,
  free,
  method,
  record,
  t,
  text,
  textTable,
  userIsInRoleOrIsCompanyAdmin,
} from '../../platform/data.ts'
import { ids, ListAsked, type ListPage } from './listing.ts'
import {
  type Adapter,
  ADAPTERS,
  EnumerationsSchema,
  EnumerationValuesSchema,
  ValueFields,
  valueSchemas,
} from './schemas/enumerations.ts'

/** A farm's own lists: shifts, orders, and the codes of its accounting. */
export const Enumerations = collection('Orvana.Enumerations', EnumerationsSchema, {
  indexes: ['company_id', 'user_id'],
})
export type Enumeration = DocumentOf<typeof Enumerations>

export const EnumerationValues = collection('Orvana.EnumerationValues', EnumerationValuesSchema, {
  indexes: ['enumeration_id'],
})
export type EnumerationValue = DocumentOf<typeof EnumerationValues>

const adapterName = textTable('packages.ui-custom-attributes.pages.EnumerationPage.adapters.', [
  'default',
  'ekosoftInternalDivision',
  'ekosoftInternalValuationOfMachinesAndServices',
  'ekosoftWagesTypes',
  'ekosoftWorks',
  'ekosoftProfessions',
  'ekosoftWorkers',
])
/** Lists of the accounting program are for farms that have it connected. */
export const adapterOptions = (withAccounting: boolean) =>
  ADAPTERS.filter(adapter => withAccounting || adapter === 'default').map(value => ({
    label: adapterName(value),
    value,
  }))

/** A field of a list's values, for its column and its input. */
export interface ValueColumn {
  key: keyof typeof ValueFields.fields
  label: string
  optional: boolean
}

/** As far as the caller may see them: rates of pay are for those who keep the lists. */
export function columnsOf(adapter: Adapter): ValueColumn[] {
  const keepsLists = userIsInRoleOrIsCompanyAdmin('enumerations.edit')
  return Object.entries<AnyField>(valueSchemas[adapter].fields)
    .filter(([key]) => key !== 'rate' || keepsLists)
    .map(([key, { rules }]) => ({ key: key as 'name', label: t(rules.label!), optional: !!rules.optional }))
}

/** How a value is told wherever one is chosen: by the fields that its list names. */
export const valueLabel = (value: { _id: string }, label: readonly string[] | undefined): string =>
  label ? label.map(field => written((value as Record<string, unknown>)[field])).join(', ') : value._id
const written = (part: unknown) =>
  typeof part === 'number' ? formatNumber(part) : ((part as string | undefined) ?? '')

export const EnumerationForm = EnumerationsSchema.pick('_id', 'name', 'adapter', 'label')
const editing = { clean: true, may: 'enumerations.edit', on: 'server' } as const
const reading = { may: 'signedIn', on: 'server' } as const

export const EnumerationsApi = {
  findByFilters: method('Orvana_CustomAttributes_FindByFilters', {
    args: [ListAsked],
    clean: true,
    ...reading,
    gives: as<ListPage<Enumeration>>(),
  }),
  getById: method('Orvana_CustomAttributes_GetEnumerationById', {
    args: [record({ _id: text() })],
    ...reading,
    gives: as<Enumeration | undefined>(),
  }),
  save: method('Orvana_CustomAttributes_SaveEnumeration', {
    args: [EnumerationForm.extend({ before: free().optional() })],
    ...editing,
    gives: as<Enumeration>(),
  }),
  /** What records hold of its values keeps its text; a list that is still asked for can't go. */
  remove: method('Orvana_CustomAttributes_DeleteEnumeration', { args: [record({ _id: text() })], ...editing }),

  getFieldsByAdapter: method('Orvana_CustomAttributes_GetFieldsByAdapter', {
    args: [record({ adapter: text().allowed(ADAPTERS) })],
    may: 'signedIn',
    run: ({ adapter }) =>
      Object.fromEntries(
        columnsOf(adapter).map(({ key, label, optional }) => {
          const inputComponent = ValueFields.fields[key].rules.hint?.rows ? 'VTextarea' : 'VTextField'
          return [key, { label, optional, inputComponent }]
        }),
      ),
  }),
}

export const EnumerationValuesApi = {
  findByFilters: method('Orvana_CustomAttributes_FindEnumerationValuesByFilters', {
    args: [ListAsked.extend({ enumeration_id: text(), search: text().max(200).optional(), _id: ids() })],
    clean: true,
    ...reading,
    gives: as<ListPage<EnumerationValue>>(),
  }),
  getById: method('Orvana_CustomAttributes_GetEnumerationValueById', {
    args: [record({ _id: text(), enumeration_id: text() })],
    ...reading,
    gives: as<EnumerationValue>(),
  }),
  save: method('Orvana_CustomAttributes_SaveEnumerationValue', {
    args: [ValueFields.extend({ _id: text().optional(), enumeration_id: text(), before: free().optional() })],
    ...editing,
    gives: as<EnumerationValue>(),
  }),
  /** It is offered no more; records that hold it still tell its name. */
  remove: method('Orvana_CustomAttributes_DeleteEnumerationValue', {
    args: [record({ _id: text(), enumeration_id: text() })],
    ...editing,
  }),
}
