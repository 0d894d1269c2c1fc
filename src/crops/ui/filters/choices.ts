import { computed } from 'vue'
import { useStore } from 'vuex'
import { EagriEnumerationsApi } from '../../../eagri/data/codeLists/codeLists.ts'
import { useAnswer } from '../../../platform/browser.ts'
import { type Choice, t } from '../../../platform/data.ts'
import type { FilterSetsState } from '../../../widgets/store/filterSetsStore.ts'
import { NO_CROP } from '../../data/cropFilters.ts'
import type { CropsState } from '../../store/cropsStore.ts'

const capitalised = (text: string) => text.slice(0, 1).toUpperCase() + text.slice(1)

/** What the filters of the crop plan offer. The chips above it name by them what was chosen. */
export function useCropChoices() {
  const store = useStore<{ cropsStore: CropsState; filterSetsStore: FilterSetsState }>()
  for (const action of [
    'cropsStore/loadCropOptions',
    'filterSetsStore/getCustomersCid',
    'filterSetsStore/getDistricts',
  ])
    void store.dispatch(action)
  const landUses = useAnswer(() => EagriEnumerationsApi.getCultures.call())

  return computed<Record<'crop' | 'customer' | 'cadastral_area' | 'cultures', readonly Choice[]>>(() => ({
    crop: [
      { label: t('packages.ui-crops.components.CropsFilters.labels.withoutCrop'), value: NO_CROP },
      ...store.state.cropsStore.cropOptions.filter(({ value }) => value !== NO_CROP),
    ],
    customer: store.state.filterSetsStore.customersCid,
    cadastral_area: store.state.filterSetsStore.districts.map(({ nazev, kod_ku }) => ({ label: nazev, value: kod_ku })),
    cultures: (landUses.value ?? []).map(({ item }) => ({ label: capitalised(item.NAZEV), value: item.KOD })),
  }))
}
