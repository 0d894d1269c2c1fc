import { area } from '../platform/browser.ts'

export default area({
  name: 'fields',
  routes: [
    {
      name: 'fields',
      path: '/pole/',
      title: 'Pole',
      layout: 'Darker_background_layout',
      page: () => import('./ui/FieldsListPage.vue'),
    },
  ],
  menu: [{ route: 'fields', label: 'shell.menu.fields', icon: 'icon-plodiny', may: 'fields.view', order: 30 }],
})
