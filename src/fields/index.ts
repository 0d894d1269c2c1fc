import { area } from '../platform/browser.ts'

export default area({
  name: 'fields',
  routes: [
    {
      name: 'fields',
      path: '/pole/',
      title: 'Pole',
      parent: 'home',
      layout: 'Darker_background_layout',
      page: () => import('./ui/FieldsListPage.vue'),
    },
    { name: 'Field_edit_page', path: '/pole/:id/:type?', title: 'Pole', parent: 'fields', layout: 'layout' },
    { name: 'Fields_group_edit_page', path: '/areal/upravit/:id?', title: 'Hon', parent: 'fields', layout: 'layout' },
    {
      name: 'Field_thumbnail_page',
      path: '/thumbnail/:id',
      title: 'Náhled',
      parent: 'fields',
      layout: 'layout',
      open: true,
    },
    {
      name: 'Eagri_create_fields_page',
      path: '/parcely/:iddpb',
      title: 'Parcely půdního bloku',
      parent: 'home',
      layout: 'Darker_background_layout',
    },
    {
      name: 'Buffers_map_page',
      path: '/pole/parcely/buffery/:fid',
      title: 'Úprava ochranných pásem parcely',
      parent: 'home',
      layout: 'layout',
    },
    {
      name: 'Add_customer_page',
      path: '/zakaznik/pridat',
      title: 'Přidat půdní bloky zákazníka',
      parent: 'home',
      layout: 'layout',
    },
    {
      name: 'eagri.check',
      path: '/lpis/kontrola',
      title: 'Kontrola parcel a půdních bloků',
      parent: 'fields',
      layout: 'Darker_background_layout',
    },
  ],
  // crops are named and coloured wherever they show
  start: () => void import('./data/registers/index.ts'),
  stores: {
    dynacropStore: () => import('./store/dynacropStore.ts'),
    fieldsStore: () => import('./store/fieldsStore.ts'),
    imageryStore: () => import('./store/imageryStore.ts'),
  },
  components: {
    Eagri_fertilizers_search: () => import('./ui/Eagri_fertilizers_search.vue'),
    Reload_fields_button: () => import('./ui/Reload_fields_button.vue'),
  },
  menu: [
    {
      route: 'fields',
      label: 'menu.fields',
      labelIn: { city: 'shell.menu.fieldsCity' },
      icon: 'view_quilt',
      may: 'fields.view',
      order: 10,
      routes: ['Field', 'Eagri', 'eagri', 'Buffers', 'Add_customer'],
    },
  ],
})
