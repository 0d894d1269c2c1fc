import { area } from '../platform/browser.ts'

export default area({
  name: 'refueling',
  routes: [
    {
      name: 'refueling',
      path: '/tankovani/',
      title: 'Tankování',
      parent: 'machines',
      layout: 'Darker_background_layout',
      may: 'machines.view',
    },
  ],
  menu: [
    {
      route: 'refueling',
      label: 'shell.menu.refueling',
      icon: 'local_gas_station',
      may: 'machines.view',
      order: 61.5,
      group: 'menu.machinesAndPeople',
      forFuelStations: true,
    },
  ],
})
