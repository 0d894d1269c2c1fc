// Nothing in this program asks these getters: callers outside it do, by these names. So neither the names nor what they give
// may change.
import type { FieldsState } from './fieldsStore.ts'

export const givenGetters = {
  getFilters: (from: FieldsState) => from.filters,
  getSearch: (from: FieldsState) => from.filters.search,
  getValidIn: (from: FieldsState) => from.filters.validIn,
  getLoading: (from: FieldsState) => from.loading,
  getCropsOptions: (from: FieldsState) => from.cropsOptions,
}
