/*
 * Declares the stores area to the browser application: its dialogs, components, pages, data stores
 * and menu entry. Nearly everything is given as a function that imports its module when called, so
 * listing it here loads none of that code. The names are the links: routes ask for data stores by
 * their keys, and the menu and parent pages refer to routes by name.
 */
import { type Area, area, type DialogsOf, type StoresOf } from '../platform/browser.ts'

/**
 * Checked with satisfies rather than annotated, so the exact keys and module types survive for
 * DialogsOf below. The components need no such types and are simply annotated.
 */
const dialogs = {
  ItemMoveDialog: () => import('./ui/ItemMoveDialog.vue'),
  StoreDialog: () => import('./ui/StoreDialog.vue'),
  StoreItemDialog: () => import('./ui/StoreItemDialog.vue'),
  StoreItemMergeDialog: () => import('./ui/StoreItemMergeDialog.vue'),
  StoreItemTransferDialog: () => import('./ui/StoreItemTransferDialog.vue'),
  StoreScheduledMoveRuleDialog: () => import('./ui/StoreScheduledMoveRuleDialog.vue'),
  StoresExportDialog: () => import('./ui/StoresExportDialog.vue'),
  StoresScheduledMovesDialog: () => import('./ui/StoresScheduledMovesDialog.vue'),
} satisfies Area['dialogs']

/** The toolbars of lists and the pages of machines find them by these names. */
const components: Area['components'] = {
  ItemMovesFilters: () => import('./ui/ItemMovesFilters.vue'),
  ItemMovesSelectedFilters: () => import('./ui/selectedFilters.ts'),
  StoreItemsFilters: () => import('./ui/StoreItemsFilters.vue'),
  StoreItemsSelectedFilters: () => import('./ui/selectedFilters.ts'),
  TankButton: () => import('./ui/TankButton.vue'),
}

/**
 * A route lists the keys of this object in its own stores, so renaming one means changing the
 * routes too.
 */
const stores = {
  storeDetailStore: () => import('./store/storeDetailStore.ts'),
  storeItemDetailStore: () => import('./store/storeItemDetailStore.ts'),
  storesListStore: () => import('./store/storesListStore.ts'),
  storesStore: () => import('./store/storesStore.ts'),
  suppliersStore: () => import('./store/suppliersStore.ts'),
} satisfies Area['stores']

/**
 * Merged into Vue's own module, so the global types follow from the two objects above: a dialog or
 * store added there is typed without an edit here.
 */
declare module 'vue' {
  interface GlobalDialogs extends DialogsOf<typeof dialogs> {}
  interface StoreModules extends StoresOf<typeof stores> {}
}

export default area({
  name: 'stores',
  dialogs,
  components,
  routes: [
    {
      name: 'stores.list',
      path: '/sklady/',
      title: 'Sklady',
      parent: 'home',
      layout: 'Darker_background_layout',
      may: 'stores.view',
      page: () => import('./ui/StoresListPage.vue'),
      stores: ['storesStore', 'storesListStore', 'suppliersStore'],
    },
    {
      name: 'storeItem.detail',
      path: '/sklady/skladova-karta/:id?',
      title: 'Skladová karta',
      parent: 'stores.list',
      layout: 'Darker_background_layout',
      may: 'stores.view',
      page: () => import('./ui/StoreItemDetailPage.vue'),
      stores: ['storesStore', 'storeItemDetailStore', 'suppliersStore'],
    },
    {
      name: 'store.detail',
      path: '/sklady/:id?',
      title: 'Sklad',
      parent: 'stores.list',
      layout: 'Darker_background_layout',
      may: 'stores.view',
      // With its optional id this path also fits /sklady/, and it would take skladova-karta for an
      // id. It overlaps with both routes above, so mind them when changing any of the three paths.
      page: () => import('./ui/StoreDetailPage.vue'),
      stores: ['storesStore', 'storeDetailStore', 'suppliersStore'],
    },
  ],
  changes: { Orvana_ItemMoves_SubmitItemMove: { label: 'stores.move.name', open: () => import('./ui/openMove.ts') } },
  stores,
  keeps: () => import('./store/kept.ts'),
  menu: [
    {
      route: 'stores.list',
      label: 'menu.stores',
      icon: 'icon-sklady',
      may: 'stores.view',
      order: 80,
      routes: ['store'],
      notIn: ['city'],
    },
  ],
})
