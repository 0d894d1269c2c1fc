// Nothing in this program asks these getters: callers outside it do, by these names. So neither the names nor what they give
// may change.
import type { GetterTree } from 'vuex'
import { StoreHelpers } from '../../stores/data/given.ts'
import { ownType } from './getters.ts'
import type { ActivitiesState as State } from './state.ts'

export const givenGetters = {
  yieldStoresOptions: () => StoreHelpers.getYieldStoresOptions,
  fertilizersStoresOptions: () => StoreHelpers.getFertilizerStoresOptions,
  plantsProtectionsStoresOptions: () => StoreHelpers.getSprayingStoresOptions,
  cropsStoresOptions: () => StoreHelpers.getCropStoresOptions,
  fieldCropsStoresOptions:
    ({ activity }: State) =>
    (row: number, chosen?: string) =>
      StoreHelpers.getFieldCropStoresOptions(
        activity.land_areas?.[row]?.land_area_id,
        activity.from_date ?? new Date(),
        activity.to_date ?? new Date(),
        chosen,
      ),
  otherStoresOptions: () => StoreHelpers.getOtherStoresOptions,
  userActivityHasProduct: () => (code: string) => ownType(code)?.has_product,
  getNutrients: (from: State) => (fieldId: string) => from.nutrients[fieldId],
  fertilizersCount: (from: State) => from.fertilizerSearch.allCount,
  harmfulOrganismsOptions: (from: State) => from.harmfulOrganisms,
} satisfies GetterTree<State, unknown>
