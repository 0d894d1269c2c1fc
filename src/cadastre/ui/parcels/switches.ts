import { t } from '../../../platform/data.ts'

const labels = {
  checkChanges: 'packages.ui-lib.helpers.filtersHelper.checkChanges',
  downloadedPropertySheet: 'cuzk.downloaded_property_sheet',
  downloadedPlatDetail: 'cuzk.downloaded_plat_detail',
  parcelsWithoutRentals: 'cuzk.plats_without_rentals',
  unUsedParcels: 'cuzk.unused_plats',
  usedParcels: 'cuzk.used_plats',
  ownRealEstates: 'cuzk.own_real_estates',
  withoutOwnRealEstates: 'cuzk.without_own_real_estates',
} as const
export type Switch = keyof typeof labels

/** The filters that are on or off, as their panel and the chips name them. */
export const switches = () => Object.entries(labels).map(([name, key]) => ({ name: name as Switch, label: t(key) }))
