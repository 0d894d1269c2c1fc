/*
 * Describes the map area as one object handed to area(): its route, its menu entry, its
 * components, and the panels, windows and layers of the map. Screens and stores are given as
 * functions that call import(), so reading this description loads none of them. A panel or window
 * pairs a component with a second import for its props. A layer has a name, a label and a starting
 * state in `atFirst`, and may have a loader in `show`. Panels, windows and layers each carry their
 * own `order` numbers.
 */
import { area } from '../platform/browser.ts'
import { publicSettings } from '../platform/data.ts'

/**
 * Read once when the module loads, and used only to choose the label of the fields panel;
 * everything else is the same for both kinds of instance.
 */
const city = publicSettings.instance === 'city'
/**
 * Five of the six layers share this loader; offlineMachines has none. Repeated calls give the same
 * module, so state kept in it is common to those layers.
 */
const ownLayers = () => import('./store/ownLayers.ts')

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
      stores: ['telematicsStore'],
    },
  ],
  menu: [{ route: 'map', label: 'menu.map', icon: 'map', may: 'map.view', order: 20 }],
  components: {
    Distance_panel: () => import('./ui/Distance_panel.vue'),
    FieldEditControlPanel: () => import('./ui/FieldEditControlPanel.vue'),
    'field-search-dialog': () => import('./ui/FieldSearchDialog.vue'),
    FieldDetailModal: () => import('./ui/FieldDetailModal.vue'),
    // The search panel below imports the same file, so a change to its props concerns both uses.
    FieldsSearchPanel: () => import('./ui/FieldsSearchPanel.vue'),
    // Also the content of the map_settings window, which takes its props from settingsPanel.ts.
    FormMapSettings: () => import('./ui/FormMapSettings.vue'),
    MapModal: () => import('./ui/MapModal.vue'),
    MapSearchResultsPanel: () => import('./ui/MapSearchResultsPanel.vue'),
  },
  map: {
    panels: [
      {
        name: 'search',
        label: 'packages.ui-map-lib.components.Map_menu_panel.menuItems.search',
        icon: 'search',
        order: 10,
        component: () => import('./ui/FieldsSearchPanel.vue'),
        props: () => import('./store/searchPanel.ts'),
      },
      {
        name: 'fields',
        label: city
          ? 'packages.ui-map-lib.components.Map_menu_panel.menuItems.fieldsCity'
          : 'packages.ui-map-lib.components.Map_menu_panel.menuItems.fields',
        icon: 'icon-nastroje_pole',
        may: 'fields.edit',
        order: 20,
        component: () => import('./ui/Map_side_panel.vue'),
        props: () => import('./store/fieldsPanel.ts'),
      },
    ],
    windows: [
      {
        name: 'layers',
        label: 'packages.ui-map.pages.Map_page.modalPropsTexts.layers',
        icon: 'layers',
        order: 20,
        component: () => import('./ui/LayersSidePanel.vue'),
        props: () => import('./store/layersPanel.ts'),
      },
      {
        name: 'map_settings',
        label: 'packages.ui-map.pages.Map_page.modalPropsTexts.mapSettings',
        icon: 'settings',
        order: 30,
        component: () => import('./ui/FormMapSettings.vue'),
        props: () => import('./store/settingsPanel.ts'),
      },
    ],
    layers: [
      {
        name: 'lpisFields',
        label: 'packages.ui-vue-components.components.LayersSidePanel.fields',
        order: 10,
        atFirst: true,
        show: ownLayers,
      },
      {
        name: 'fieldNameLabels',
        label: 'packages.ui-vue-components.components.LayersSidePanel.fieldNames',
        order: 20,
        atFirst: true,
        show: ownLayers,
      },
      {
        name: 'fieldLabels',
        label: 'packages.ui-vue-components.components.LayersSidePanel.fieldLabels',
        order: 30,
        atFirst: false,
        show: ownLayers,
      },
      {
        name: 'machineLabels',
        label: 'packages.ui-vue-components.components.LayersSidePanel.machineLabels',
        order: 40,
        atFirst: false,
        show: ownLayers,
      },
      {
        name: 'offlineMachines',
        label: 'packages.ui-vue-components.components.LayersSidePanel.offlineMachines',
        order: 60,
        atFirst: false,
      },
      {
        name: 'customerFields',
        label: 'packages.ui-vue-components.components.LayersSidePanel.customerFields',
        order: 70,
        atFirst: true,
        show: ownLayers,
      },
    ],
  },
})
