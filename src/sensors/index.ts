import { type Area, area, type DialogsOf, loadStores } from '../platform/browser.ts'

const dialogs = {
  SensorsAddWidgetDialog: () => import('./ui/board/SensorsAddWidgetDialog.vue'),
  SensorsChangeTabNameDialog: () => import('./ui/board/SensorsChangeTabNameDialog.vue'),
  SensorsCustomPeriodDialog: () => import('./ui/board/SensorsCustomPeriodDialog.vue'),
} satisfies Area['dialogs']

declare module 'vue' {
  interface GlobalDialogs extends DialogsOf<typeof dialogs> {}
}

const onMap = async () => {
  await loadStores(['sensorsStore'])
  return import('./ui/map/sensorsOnMap.ts')
}

export default area({
  name: 'sensors',
  dialogs,
  routes: [
    {
      name: 'sensors',
      path: '/senzory/',
      title: 'Senzory',
      parent: 'home',
      layout: 'Darker_background_layout',
      may: 'sensors.view',
      page: () => import('./ui/board/SensorsPage.vue'),
    },
    {
      name: 'sensors2',
      path: '/senzory2/',
      title: 'Senzory 2',
      parent: 'home',
      layout: 'Darker_background_layout',
      may: 'sensors.view',
      page: () => import('./ui/older/Sensors_page.vue'),
    },
    {
      name: 'widget',
      path: '/widget/:hash',
      title: 'Widget',
      parent: 'home',
      layout: 'Widget_layout',
      may: 'everyone',
      page: () => import('./ui/public/Widget_page.vue'),
    },
  ],
  map: {
    panels: [
      {
        name: 'sensors',
        label: 'packages.ui-map-lib.components.Map_menu_panel.menuItems.sensors',
        icon: 'icon-senzory',
        may: 'sensors.view',
        order: 50,
        component: () => import('./ui/map/SensorsSidePanel.vue'),
        props: () => onMap().then(({ sensorsSidePanelProps }) => ({ default: sensorsSidePanelProps })),
      },
    ],
    bareWindows: [
      {
        name: 'sensorsPlacing',
        component: () => import('./ui/map/SensorsSnackbar.vue'),
        props: () => onMap().then(({ sensorsSnackbarProps }) => ({ default: sensorsSnackbarProps })),
      },
    ],
    layers: [
      {
        name: 'sensorLabels',
        label: 'menu.sensors',
        may: 'sensors.view',
        order: 50,
        atFirst: true,
        show: () => onMap().then(({ show }) => ({ default: show })),
      },
    ],
    start: () => onMap().then(({ start }) => ({ default: start })),
  },
  menu: [{ route: 'sensors', label: 'menu.sensors', icon: 'icon-senzory', may: 'sensors.view', order: 70 }],
})
