import { call, type Choice, type Collection, collections } from '../../../platform/data.ts'
import type { Search } from './inputs.ts'

// What forms choose crops from. `getSelectOptions` gives all that the page has; `getSearchSelectOptions` is bound to a
// SchemaField, which then asks the server while somebody types.

export interface Entry {
  _id: string
}
interface Crop extends Entry {
  'lpi:NAZEV'?: string
  archived?: Date
}

/** Not every page has every register. */
export const entries = <T extends Entry>(collection: string) =>
  (collections.get(collection) as unknown as Collection<T> | undefined)?.find().fetch() ?? []

export const SearchSelectHelpers = {
  createSearchSelectOptions: <T>(method: string, choice: (found: T) => Choice): { search: Search } => ({
    search: async search => ((await call(method, { search, limit: 1000 })) as { results: T[] }).results.map(choice),
  }),
}
const { createSearchSelectOptions } = SearchSelectHelpers

const crop = (found: Crop): Choice => ({ label: found['lpi:NAZEV'] ?? '', value: found._id })

export const CropsOptions = {
  getSelectOptions: () =>
    entries<Crop>('Kelmora.EagriCrops')
      .filter(({ archived }) => !archived)
      .map(crop),
  getSearchSelectOptions: () => createSearchSelectOptions('Orvana_Activities_SearchCrops', crop),
}
