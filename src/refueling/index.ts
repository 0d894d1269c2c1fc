/*
 * Describes the refuelling screens to the platform: their route, menu entry, components, dialogs
 * and store. Screens and the store stand behind dynamic imports, so listing them here doesn't load
 * them.
 */
import { type Area, area, type DialogsOf, type StoresOf } from '../platform/browser.ts'

/**
 * `satisfies` checks the shape but keeps the exact keys, from which the types below are derived.
 */
const dialogs = {
  RefuelingMergedDialog: () => import('./ui/table/RefuelingMergedDialog.vue'),
  RefuelingPairingDialog: () => import('./ui/pairing/RefuelingPairingDialog.vue'),
} satisfies Area['dialogs']

const stores = { refuelingStore: () => import('./store/refuelingStore.ts') } satisfies Area['stores']

/**
 * Merges the dialogs and stores into Vue's global interfaces; a new entry in the objects above is
 * typed without a change here.
 */
declare module 'vue' {
  interface GlobalDialogs extends DialogsOf<typeof dialogs> {}
  interface StoreModules extends StoresOf<typeof stores> {}
}

export default area({
  name: 'refueling',
  dialogs,
  routes: [
    {
      name: 'refueling',
      path: '/tankovani/',
      title: 'Tankování',
      parent: 'machines',
      layout: 'Darker_background_layout',
      may: 'machines.view',
      page: () => import('./ui/page/RefuelingPage.vue'),
      stores: ['filterSetsStore', 'refuelingStore'],
    },
  ],
  components: {
    RefuelingFilters: () => import('./ui/page/RefuelingFilters.vue'),
    RefuelingSelectedFilters: () => import('./ui/page/RefuelingSelectedFilters.vue'),
  },
  stores,
  menu: [
    {
      route: 'refueling',
      label: 'shell.menu.refueling',
      icon: 'local_gas_station',
      may: 'machines.view',
      order: 61.5,
      group: 'menu.machinesAndPeople',
      forFuelStations: true,
    },
  ],
})
