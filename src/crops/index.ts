/*
 * Registers the crops area: its pages, menu entries, components and the loaders of its stores.
 * Pages and stores are functions around import(), so a module is fetched when its function is
 * called and not together with this one. A menu entry names its route and repeats that route's
 * permission.
 */
import { area, type Area, type StoresOf } from '../platform/browser.ts'
import { components } from './ui/registered.ts'

/**
 * The keys are what routes list under stores. With satisfies they stay literal, and typeof stores
 * below gives StoreModules its types from them.
 */
const stores = {
  businessEconomyStore: () => import('./store/businessEconomyStore.ts'),
  cropsStore: () => import('./store/cropsStore.ts'),
} satisfies Area['stores']

declare module 'vue' {
  interface StoreModules extends StoresOf<typeof stores> {}
}

export default area({
  name: 'crops',
  components,
  stores,
  routes: [
    {
      name: 'crops',
      path: '/plodiny/',
      title: 'Plodiny',
      parent: 'home',
      layout: 'Nofooter_layout',
      may: 'crops.view',
      page: () => import('./ui/Crops_page.vue'),
      stores: ['cropsStore', 'filterSetsStore'],
    },
    {
      name: 'businessEconomy',
      path: '/ekonomika-podniku/',
      title: 'Ekonomika podniku',
      parent: 'home',
      layout: 'Darker_background_layout',
      may: 'business_economy.view',
      page: () => import('./ui/economics/BusinessEconomyPage.vue'),
      stores: ['businessEconomyStore'],
    },
    {
      name: 'yield',
      path: '/produkce',
      title: 'Produkce',
      parent: 'home',
      layout: 'layout',
      may: 'signedIn',
      page: () => import('./ui/Yield_list_page.vue'),
    },
  ],
  menu: [
    { route: 'crops', label: 'menu.crops', icon: 'icon-plodiny', may: 'crops.view', order: 30, notIn: ['city'] },
    {
      route: 'businessEconomy',
      label: 'menu.businessEconomy',
      icon: 'savings',
      may: 'business_economy.view',
      order: 130,
      notIn: ['city'],
    },
  ],
})
