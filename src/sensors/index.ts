import { area } from '../platform/browser.ts'

export default area({
  name: 'sensors',
  routes: [
    {
      name: 'sensors',
      path: '/senzory/',
      title: 'Senzory',
      parent: 'home',
      layout: 'Darker_background_layout',
      may: 'sensors.view',
    },
    {
      name: 'sensors2',
      path: '/senzory2/',
      title: 'Senzory 2',
      parent: 'home',
      layout: 'Darker_background_layout',
      may: 'signedIn',
    },
    {
      name: 'widget',
      path: '/widget/:hash',
      title: 'Widget',
      parent: 'home',
      layout: 'Widget_layout',
      may: 'everyone',
    },
  ],
  menu: [{ route: 'sensors', label: 'menu.sensors', icon: 'icon-senzory', may: 'sensors.view', order: 70 }],
})
