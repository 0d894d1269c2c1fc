import { area } from '../platform/browser.ts'

export default area({
  name: 'stores',
  routes: [
    {
      name: 'stores.list',
      path: '/sklady/',
      title: 'Sklady',
      parent: 'home',
      layout: 'Darker_background_layout',
      may: 'stores.view',
    },
    {
      name: 'storeItem.detail',
      path: '/sklady/skladova-karta/:id?',
      title: 'Skladová karta',
      parent: 'stores.list',
      layout: 'Darker_background_layout',
      may: 'stores.view',
    },
    {
      name: 'store.detail',
      path: '/sklady/:id?',
      title: 'Sklad',
      parent: 'stores.list',
      layout: 'Darker_background_layout',
      may: 'stores.view',
    },
  ],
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
