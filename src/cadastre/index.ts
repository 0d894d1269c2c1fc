import { area } from '../platform/browser.ts'
import { components } from './ui/registered.ts'

export default area({
  name: 'cadastre',
  components,
  stores: {
    cuzkPlatUserDataStore: () => import('./store/platUserDataStore.ts'),
  },
  routes: [
    {
      name: 'cuzk.plats',
      path: '/cuzk/parcely',
      title: 'Parcely',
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
