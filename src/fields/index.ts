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
      may: 'fields.view',
      page: () => import('./ui/FieldsListPage.vue'),
    },
    {
      name: 'Field_edit_page',
      path: '/pole/:id/:type?',
      title: 'Pole',
      parent: 'fields',
      layout: 'layout',
      may: 'fields.view',
    },
    {
      name: 'Fields_group_edit_page',
      path: '/areal/upravit/:id?',
      title: 'Hon',
      parent: 'fields',
      layout: 'layout',
      may: 'fields.view',
    },
    {
      name: 'Field_thumbnail_page',
      path: '/thumbnail/:id',
      title: 'Náhled',
      parent: 'fields',
      layout: 'layout',
      may: 'everyone',
    },
    {
      name: 'Buffers_map_page',
      path: '/pole/parcely/buffery/:fid',
      title: 'Úprava ochranných pásem parcely',
      parent: 'home',
      layout: 'layout',
      may: 'fields.view',
    },
  ],
  stores: {
    fieldsStore: () => import('./store/fieldsStore.ts'),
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
