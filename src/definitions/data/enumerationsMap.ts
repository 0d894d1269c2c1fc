import { as, collection, type DocumentOf, free, list, method, record, text } from '../../platform/data.ts'
import { ListAsked, type ListPage } from './listing.ts'
import { EnumerationsMapEntry, EnumerationsMapSchema, MAPPED } from './schemas/enumerations.ts'

/** What the farm's kinds of work and crops are called in its accounting. */
export const EnumerationsMap = collection('Orvana.EnumerationsMap', EnumerationsMapSchema, {
  indexes: ['company_id', 'user_id'],
})
export type EnumerationsMapRow = DocumentOf<typeof EnumerationsMap>

/** What stands in a row; none where nothing is mapped. */
export interface MappedValues {
  enumeration_id?: string | undefined
  enumeration_values: string[]
}
export const rowKey = ({ context, context_id }: Pick<EnumerationsMapRow, 'context' | 'context_id'>) =>
  `${context}:${context_id}`

export const EnumerationsMapApi = {
  findByFilters: method('Orvana_CustomAttributes_FindEnumerationsMapByFilters', {
    args: [ListAsked.extend({ context: text().allowed(MAPPED) })],
    clean: true,
    may: 'signedIn',
    on: 'server',
    gives: as<ListPage<EnumerationsMapRow>>(),
  }),

  /**
   * Takes the whole map: what is missing from it goes. Of two people who work in it, each says in `before` which rows he
   * has changed, by "context:context_id", and what stood there; only these are written.
   */
  save: method('Orvana_CustomAttributes_SaveEnumerationsMap', {
    args: [record({ map: list(EnumerationsMapEntry), before: free<Record<string, MappedValues | null>>().optional() })],
    clean: true,
    may: 'enumerations.edit',
    on: 'server',
  }),
}
