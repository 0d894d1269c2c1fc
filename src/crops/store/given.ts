// Nothing in this program asks these getters: callers outside it do, by these names. So neither the names nor what they give
// may change.
import type { GetterTree } from 'vuex'
import { type BulkEditItem, keyOf } from '../data/cells.ts'
import type { CropsState } from './cropsStore.ts'

export const givenGetters = {
  getMapKey: () => keyOf,
  isItemEdited: from => (item: BulkEditItem) => from.bulkEditItems.has(keyOf(item)),
  getOptionByValue: from => (value: unknown) => from.cropOptions.find(option => option.value === value),
} satisfies GetterTree<CropsState, unknown>
