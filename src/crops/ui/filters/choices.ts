/*
 * Gathers what four filters of the crop plan offer into one computed record. Three lists come from
 * stores, whose loading is started here without waiting, and the land uses from a method call, so
 * each list fills in when its data arrives.
 */
import { computed } from 'vue'
import { EagriEnumerationsApi } from '../../../eagri/data/codeLists/codeLists.ts'
import { act, stateOf, useAnswer } from '../../../platform/browser.ts'
import { type Choice, t } from '../../../platform/data.ts'
import { NO_CROP } from '../../data/cropFilters.ts'

/**
 * Only the first letter changes, so "orná půda" becomes "Orná půda"; an empty text stays empty.
 */
const capitalised = (text: string) => text.slice(0, 1).toUpperCase() + text.slice(1)

/** What the filters of the crop plan offer. The chips above it name by them what was chosen. */
export function useCropChoices() {
  void act('cropsStore/loadCropOptions')
  void act('filterSetsStore/getCustomersCid')
  void act('filterSetsStore/getDistricts')
  const landUses = useAnswer(() => EagriEnumerationsApi.getCultures.call())

  // NO_CROP comes first under a label of its own, and is filtered out of the store's options so
  // that it is not offered twice.
  return computed<Record<'crop' | 'customer' | 'cadastral_area' | 'cultures', readonly Choice[]>>(() => ({
    crop: [
      { label: t('packages.ui-crops.components.CropsFilters.labels.withoutCrop'), value: NO_CROP },
      ...stateOf('cropsStore').cropOptions.filter(({ value }) => value !== NO_CROP),
    ],
    customer: stateOf('filterSetsStore').customersCid,
    cadastral_area: stateOf('filterSetsStore').districts.map(({ nazev, kod_ku }) => ({ label: nazev, value: kod_ku })),
    cultures: (landUses.value ?? []).map(({ item }) => ({ label: capitalised(item.NAZEV), value: item.KOD })),
  }))
}
