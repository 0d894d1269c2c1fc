import { area } from '../platform/browser.ts'

export default area({
  name: 'activities',
  routes: [
    { name: 'activities', path: '/aktivity/', title: 'Aktivity', parent: 'home', layout: 'Darker_background_layout' },
    {
      name: 'activities.proposed',
      path: '/aktivity/ulozena-aktivita/:paid?',
      title: 'Navrhovaná aktivita',
      parent: 'activities',
      layout: 'Nofooter_layout',
    },
    {
      name: 'fields.select',
      path: '/aktivity/vyber/pudni-blok/:activity_type/:land_areas_ids?',
      title: 'Výběr polí',
      parent: 'activities',
      layout: 'layout',
    },
    {
      name: 'activities.new',
      path: '/aktivity/nova/:activity_type?/:land_areas_ids?/:machine_id?/:from_date?/:to_date?',
      title: 'Nová aktivita',
      parent: 'activities',
      layout: 'Nofooter_layout',
    },
    {
      name: 'activities.edit',
      path: '/aktivity/uprava/:id?',
      title: 'Aktivita',
      parent: 'activities',
      layout: 'Nofooter_layout',
    },
    { name: 'animals', path: '/zvirata/', title: 'Zvířata', parent: 'home', layout: 'Darker_background_layout' },
    {
      name: 'animals.new',
      path: '/zvirata/nova/:activity_type?/:land_areas_ids?/',
      title: 'Zvířata',
      parent: 'activities',
      layout: 'Darker_background_layout',
    },
    {
      name: 'animals.edit',
      path: '/zvirata/:id?',
      title: 'Zvířata',
      parent: 'animals',
      layout: 'Darker_background_layout',
    },
  ],
  menu: [
    {
      route: 'activities',
      label: 'menu.activities',
      icon: 'icon-aktivity',
      may: 'activities.view',
      order: 40,
      routes: ['activities'],
    },
    {
      route: 'animals',
      label: 'menu.animals',
      icon: 'pets',
      may: 'animals.view',
      order: 75,
      routes: ['animals'],
      notIn: ['city'],
    },
  ],
})
