/*
 * Describes the satellite area to the platform: its dialogs, stores and components, and what it
 * adds to the map. The modules behind them are imported dynamically, each when its loader is
 * called. The two panels wait for their stores first, and both field actions go through one module
 * that is handed the map.
 */
import { type Area, area, type DialogsOf, loadStores, type StoresOf } from '../platform/browser.ts'

/**
 * `satisfies` checks the shape but keeps the exact keys, from which the global types below are
 * derived.
 */
const dialogs = {
  DynacropApplicationMapDialog: () => import('./ui/zones/DynacropApplicationMapDialog.vue'),
  DynacropCreateZonationDialog: () => import('./ui/zones/DynacropCreateZonationDialog.vue'),
} satisfies Area['dialogs']

const stores = {
  dynacropStore: () => import('./store/dynacropStore.ts'),
  imageryStore: () => import('./store/imageryStore.ts'),
} satisfies Area['stores']

declare module 'vue' {
  interface GlobalDialogs extends DialogsOf<typeof dialogs> {}
  interface StoreModules extends StoresOf<typeof stores> {}
}

const components = {
  async DynacropControlPanel() {
    // The store is awaited before the import, so this loader never hands out the panel without it.
    await loadStores(['dynacropStore'])
    return import('./ui/zones/DynacropControlPanel.vue')
  },
  async ImagerySidePanel() {
    await loadStores(['imageryStore'])
    return import('./ui/imagery/ImagerySidePanel.vue')
  },
  FieldFromAbove: () => import('./ui/FieldFromAbove.vue'),
} satisfies Area['components']

export default area({
  name: 'satellite',
  dialogs,
  components,
  stores,
  map: {
    fieldActions: [
      {
        name: 'imagery',
        label: 'map.field.imagery',
        icon: 'satellite',
        order: 24,
        run: async (fieldId, map) => (await import('./store/satelliteMap.ts')).satellite(map).showImagery(fieldId),
      },
      {
        name: 'zones',
        label: 'satellite.zones',
        icon: 'layers',
        order: 26,
        run: async (fieldId, map) =>
          (await import('./store/satelliteMap.ts')).satellite(map).showImageryDynacrop(fieldId),
      },
    ],
    windows: [
      {
        name: 'imagery',
        label: 'packages.ui-map.pages.Map_page.modalPropsTexts.imagery',
        icon: 'satellite',
        order: 40,
        noButton: true,
        component: components.ImagerySidePanel,
        props: () => import('./ui/imagery/imageryPanel.ts'),
      },
    ],
    bottomPanels: [
      {
        name: 'DynacropControlPanel',
        component: components.DynacropControlPanel,
        props: () => import('./ui/zones/zonesPanel.ts'),
      },
    ],
    // The field actions import this module too; it is evaluated once, so they share its state.
    start: () => import('./store/satelliteMap.ts'),
  },
})
