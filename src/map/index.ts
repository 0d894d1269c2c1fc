import { area } from '../platform/browser.ts'

export default area({
  name: 'map',
  routes: [{ name: 'map', path: '/mapa', title: 'Mapa', parent: 'home', layout: 'Nofooter_layout' }],
  menu: [{ route: 'map', label: 'menu.map', icon: 'map', may: 'map.view', order: 20 }],
})
