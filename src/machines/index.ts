/*
 * Describes the machines area to the platform: its pages, dialogs, stores, map panels and menu
 * entries, all in one object given to `area`. Nearly everything is a function that imports its
 * module when called, so describing the area doesn't load its screens. What belongs to tracks is
 * merged in from its own registration. The types of dialogs and stores are derived from the same
 * objects, so names and types can't drift apart.
 */
import { type Area, area, type DialogsOf, type StoresOf } from '../platform/browser.ts'
import * as tracks from './ui/tracks/registered.ts'

/**
 * `satisfies` checks the shape but keeps the exact keys and import types; a plain annotation would
 * widen them, and the declaration below would have no names to take.
 */
const dialogs = {
  BulkGuardDialog: () => import('./ui/guard/BulkGuardDialog.vue'),
  ImplementDialog: () => import('./ui/implements/ImplementDialog.vue'),
  BTESettingsDialog: () => import('./ui/bluetooth/BTESettingsDialog.vue'),
  MachineAttachmentDialog: () => import('./ui/attachments/MachineAttachmentDialog.vue'),
  MachineAttachmentUploadDialog: () => import('./ui/attachments/MachineAttachmentUploadDialog.vue'),
  MachineDialog: () => import('./ui/machine/MachineDialog.vue'),
  TrackActivityDialog: () => import('./ui/tracks/TrackActivityDialog.vue'),
} satisfies Area['dialogs']

/**
 * The stores of tracks are spread first, so a key written below would win over the same key from
 * there.
 */
const stores = {
  ...tracks.stores,
  implementsStore: () => import('./store/implementsStore.ts'),
  machinesStore: () => import('./store/machinesStore.ts'),
  eventsDataTableStore: () => import('./store/eventsDataTableStore.ts'),
  insuranceStore: () => import('./store/insuranceStore.ts'),
  trackerDevicesStore: () => import('./store/trackerDevicesStore.ts'),
} satisfies Area['stores']

/**
 * Merges into Vue's own interfaces by declaration merging. A new entry in `dialogs` or `stores` is
 * typed by that alone, with nothing to add here.
 */
declare module 'vue' {
  interface GlobalDialogs extends DialogsOf<typeof dialogs> {}
  interface StoreModules extends StoresOf<typeof stores> {}
}

/**
 * Routes refer to each other by name: `parent`, `redirect` and the menu's `route` and `routes`
 * repeat these strings. Whoever renames a route has to change them too, for instance 'machines' in
 * the edit route's parent and in the menu.
 */
export default area({
  name: 'machines',
  dialogs,
  routes: [
    {
      name: 'machines',
      path: '/stroje/',
      title: 'Stroje',
      parent: 'home',
      layout: 'Darker_background_layout',
      may: 'machines.view',
      page: () => import('./ui/list/MachinesPage.vue'),
      stores: ['filterSetsStore', 'machinesStore'],
    },
    {
      name: 'machines.new',
      path: '/stroje/novy',
      layout: 'Darker_background_layout',
      may: 'machines.view',
      redirect: 'machines',
    },
    {
      name: 'machines.edit',
      path: '/stroje/uprava/:id?',
      title: 'Stroje',
      parent: 'machines',
      layout: 'Darker_background_layout',
      may: 'machines.view',
      // The id in this path is optional, so the page can also be opened without one.
      page: () => import('./ui/machine/MachinePage.vue'),
      stores: ['machinesStore', 'activitiesStore', 'eventsDataTableStore', 'insuranceStore'],
    },
    {
      name: 'implements',
      path: '/stroje/agregace/',
      title: 'Agregace',
      parent: 'machines',
      layout: 'Darker_background_layout',
      may: 'machines.view',
      page: () => import('./ui/implements/ImplementsPage.vue'),
      stores: ['filterSetsStore', 'implementsStore'],
    },
    {
      name: 'implements.new',
      path: '/stroje/agregace/nova',
      layout: 'Darker_background_layout',
      may: 'machines.view',
      redirect: 'implements',
    },
    {
      name: 'implements.edit',
      path: '/stroje/agregace/uprava/:id?',
      title: 'Agregace',
      parent: 'implements',
      layout: 'Darker_background_layout',
      may: 'machines.view',
      // The table of events is needed here as well as on the machine's page, so both routes name
      // its store.
      page: () => import('./ui/implements/ImplementPage.vue'),
      stores: ['implementsStore', 'eventsDataTableStore'],
    },
  ],
  components: {
    ...tracks.components,
    ImplementsFilters: () => import('./ui/implements/ImplementsFilters.vue'),
    ImplementsSelectedFilters: () => import('./ui/implements/ImplementsSelectedFilters.vue'),
    MachinesFilters: () => import('./ui/list/MachinesFilters.vue'),
    MachinesSelectedFilters: () => import('./ui/list/MachinesSelectedFilters.vue'),
    MapMachinesCard: () => import('./ui/map/MapMachinesCard.vue'),
    MapMachinesList: () => import('./ui/map/MapMachinesList.vue'),
  },
  map: {
    panels: [
      {
        name: 'machines',
        label: 'packages.ui-map-lib.components.Map_menu_panel.menuItems.machines',
        icon: 'icon-stroje',
        order: 30,
        component: () => import('./ui/map/Machines_side_panel2.vue'),
        // The props are a module of their own, imported on demand like the component.
        props: () => import('./ui/map/machinesPanel.ts'),
      },
      ...tracks.panels,
    ],
    bottomPanels: tracks.bottomPanels,
  },
  stores,
  menu: [
    {
      route: 'machines',
      label: 'menu.machines',
      icon: 'icon-stroje',
      may: 'machines.view',
      order: 60,
      group: 'menu.machinesAndPeople',
      routes: ['machines'],
    },
    {
      route: 'implements',
      label: 'menu.implements',
      icon: 'icon-stroje',
      may: 'machines.view',
      order: 61,
      group: 'menu.machinesAndPeople',
      routes: ['implements'],
    },
  ],
})
