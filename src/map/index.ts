import { area } from '../platform/browser.ts'

export default area({
  name: 'map',
  routes: [
    {
      name: 'map',
      path: '/mapa',
      title: 'Mapa',
      parent: 'home',
      layout: 'Nofooter_layout',
      may: 'map.view',
      page: () => import('./ui/Map_page.vue'),
    },
  ],
  menu: [{ route: 'map', label: 'menu.map', icon: 'map', may: 'map.view', order: 20 }],
  components: {
    Distance_panel: () => import('./ui/Distance_panel.vue'),
    FieldEditControlPanel: () => import('./ui/FieldEditControlPanel.vue'),
    'field-search-dialog': () => import('./ui/FieldSearchDialog.vue'),
    FieldDetailModal: () => import('./ui/FieldDetailModal.vue'),
    FieldsSearchPanel: () => import('./ui/FieldsSearchPanel.vue'),
    FormMapSettings: () => import('./ui/FormMapSettings.vue'),
    MapModal: () => import('./ui/MapModal.vue'),
    MapSearchResultsPanel: () => import('./ui/MapSearchResultsPanel.vue'),
  },
})
