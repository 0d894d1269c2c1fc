/*
 * Describes the cadastre to the platform as one area: its stores, map windows and layer, routes
 * and menu entry. Pages, stores and map panels stand behind dynamic imports, so their code is
 * fetched only when one of these functions is called. What the map shows goes through `onMap`,
 * which has the stores loaded before it imports the panels.
 */
import { area, type Area, loadStores, type StoresOf } from '../platform/browser.ts'
import { components } from './ui/registered.ts'

const onMap = async () => {
  // Awaited first, so that the panels' module is not evaluated before both stores are loaded.
  await loadStores(['cuzkSidePanelStore', 'cuzkPlatUserDataStore'])
  return import('./ui/map/parcelPanels.ts')
}

/**
 * `satisfies` checks the shape but keeps the exact keys, from which the store types below are
 * derived.
 */
const stores = {
  cuzkPlatUserDataStore: () => import('./store/platUserDataStore.ts'),
  cuzkSidePanelStore: () => import('./store/sidePanelStore.ts'),
} satisfies Area['stores']

declare module 'vue' {
  interface StoreModules extends StoresOf<typeof stores> {}
}

export default area({
  name: 'cadastre',
  components,
  stores,
  map: {
    start: async () => {
      await loadStores(['cuzkSidePanelStore'])
      return import('./store/returnToMap.ts')
    },
    windows: [
      {
        name: 'cuzk',
        label: 'packages.ui-map.pages.Map_page.modalPropsTexts.cuzk',
        icon: 'real_estate_agent',
        may: 'real_estates.view',
        order: 10,
        component: components.CuzkSidePanel,
        // One module holds the props of several windows, so the named export is handed on as
        // `default`, the form a dynamic import of a module of its own would have.
        props: () => onMap().then(({ cuzkSidePanelProps }) => ({ default: cuzkSidePanelProps })),
      },
    ],
    bareWindows: [
      {
        name: 'selectedPlats',
        component: () => import('./ui/map/SelectedPlatsModal.vue'),
        props: () => onMap().then(({ selectedPlatsModalProps }) => ({ default: selectedPlatsModalProps })),
      },
      {
        name: 'platRentalsFinder',
        component: () => import('./ui/map/platRentalsFinder.ts'),
        props: () => onMap().then(({ rentalsFinderModalProps }) => ({ default: rentalsFinderModalProps })),
      },
    ],
    layers: [
      {
        name: 'KN_PARCELS_PARCELS',
        label: 'packages.ui-map-lib.controls.Layers.knParcelsParcels',
        may: 'real_estates.view',
        order: 80,
        show: () => onMap().then(({ showPlats }) => ({ default: showPlats })),
      },
    ],
  },
  routes: [
    {
      name: 'cuzk.plats',
      path: '/cuzk/parcely',
      title: 'Katastr',
      parent: 'home',
      layout: 'Darker_background_layout',
      may: 'real_estates.view',
      page: () => import('./ui/parcels/CuzkPlatsTable.vue'),
      stores: ['cuzkPlatUserDataStore', 'filterSetsStore'],
    },
    {
      name: 'cuzk.plats.detail',
      path: '/cuzk/parcela/:id',
      title: 'Parcela',
      parent: 'cuzk.plats',
      layout: 'Darker_background_layout',
      may: 'real_estates.view',
      page: () => import('./ui/parcel/CuzkPlatDetail.vue'),
    },
  ],
  menu: [
    {
      route: 'cuzk.plats',
      label: 'menu.plats',
      icon: 'real_estate_agent',
      may: 'real_estates.view',
      order: 114,
      group: 'menu.land',
      routes: ['cuzk'],
      notIn: ['city'],
    },
  ],
})
