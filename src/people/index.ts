import { area } from '../platform/browser.ts'
import { publicSettings } from '../platform/data.ts'

const layout = publicSettings.instance === 'navi' ? 'Darker_navi_layout' : 'Darker_background_layout'

export default area({
  name: 'people',
  routes: [
    { name: 'companyUsers', path: '/lide/', title: 'Lidé', parent: 'machines', layout: 'Darker_background_layout' },
    {
      name: 'companyUsers.edit',
      path: '/lide/uprava/:id?',
      title: 'Lidé',
      parent: 'machines',
      layout: 'Darker_background_layout',
    },
    {
      name: 'profile.settings',
      path: '/muj-ucet/nastaveni/',
      title: 'Nastavení uživatelského profilu',
      parent: 'profile.settings',
      layout,
    },
    {
      name: 'profile.settings.integrations',
      path: '/muj-ucet/nastaveni/integrace',
      title: 'Nastavení uživatelského profilu',
      parent: 'profile.settings',
      layout,
    },
    {
      name: 'profile.settings.view_settings',
      path: '/muj-ucet/nastaveni/nastaveni-zobrazeni',
      title: 'Nastavení uživatelského profilu',
      parent: 'profile.settings',
      layout,
    },
    {
      name: 'profile.settings.notification_settings',
      path: '/muj-ucet/nastaveni/nastaveni-upozorneni',
      title: 'Nastavení uživatelského profilu',
      parent: 'profile.settings',
      layout,
    },
    {
      name: 'profile.settings.refueling_settings',
      path: '/muj-ucet/nastaveni/nastaveni-tankovani',
      title: 'Nastavení tankování',
      parent: 'profile.settings',
      layout,
    },
    {
      name: 'profile.settings.roles',
      path: '/muj-ucet/nastaveni/role',
      title: 'Nastavení uživatelského profilu',
      parent: 'profile.settings',
      layout,
    },
    {
      name: 'profile.settings.roles.edit',
      path: '/muj-ucet/nastaveni/role/detail/:id?',
      title: 'Nastavení uživatelského profilu',
      parent: 'profile.settings',
      layout,
    },
    {
      name: 'profile.settings.user_activities',
      path: '/muj-ucet/nastaveni/uzivatelske-aktivity',
      title: 'Nastavení uživatelského profilu',
      parent: 'profile.settings',
      layout,
    },
    {
      name: 'profile.settings.user_activities.edit',
      path: '/muj-ucet/nastaveni/uzivatelska-aktivita/:id?',
      title: 'Nastavení uživatelského profilu',
      parent: 'profile.settings',
      layout,
    },
    {
      name: 'profile.settings.departments',
      path: '/muj-ucet/nastaveni/strediska',
      title: 'Nastavení středisek',
      parent: 'profile.settings',
      layout,
    },
    {
      name: 'profile.settings.departments.edit',
      path: '/muj-ucet/nastaveni/strediska/editace/:id?',
      title: 'Detail střediska',
      parent: 'profile.settings',
      layout,
    },
  ],
  stores: { usersStore: () => import('./store/usersStore.ts') },
  storesAtStart: ['usersStore'],
  menu: [
    {
      route: 'companyUsers',
      label: 'menu.people',
      icon: 'people',
      may: 'machines.view',
      order: 62,
      group: 'menu.machinesAndPeople',
      routes: ['companyUsers'],
    },
  ],
})
