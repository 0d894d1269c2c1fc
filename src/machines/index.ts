import { area } from '../platform/browser.ts'

export default area({
  name: 'machines',
  routes: [
    {
      name: 'machines',
      path: '/stroje/',
      title: 'Stroje',
      parent: 'home',
      layout: 'Darker_background_layout',
      may: 'machines.view',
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
    },
    {
      name: 'implements',
      path: '/stroje/agregace/',
      title: 'Agregace',
      parent: 'machines',
      layout: 'Darker_background_layout',
      may: 'machines.view',
    },
    {
      name: 'implements.edit',
      path: '/stroje/agregace/uprava/:id?',
      title: 'Agregace',
      parent: 'machines',
      layout: 'Darker_background_layout',
      may: 'machines.view',
    },
  ],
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
