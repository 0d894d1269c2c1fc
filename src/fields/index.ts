/*
 * Declares what the fields area gives to the application: dialogs, a store, routes, components,
 * words for changes, additions to the map and a menu entry. Nearly all of it is plain data, and
 * the code behind it is reached through functions that import a module when they are called, so
 * loading this declaration loads none of those pages. The objects for dialogs and stores also feed
 * the global types, which keeps names and modules in step.
 */
import { type Area, area, type DialogsOf, type StoresOf } from '../platform/browser.ts'

/**
 * `satisfies` checks the shape but keeps the exact keys, which an annotation with the area's type
 * could lose; the global types below are derived from them.
 */
const dialogs = {
  DialogFieldsBulkEdit: () => import('./ui/bulk/DialogFieldsBulkEdit.vue'),
  FieldSizeDialog: () => import('./ui/size/FieldSizeDialog.vue'),
  DialogLandArea: () => import('./ui/landBlocks/DialogLandArea.vue'),
} satisfies Area['dialogs']

const stores = {
  fieldsStore: () => import('./store/fieldsStore.ts'),
} satisfies Area['stores']

/**
 * Merges into interfaces that are global to the program, so a key added to either object above is
 * typed everywhere without another edit here.
 */
declare module 'vue' {
  interface GlobalDialogs extends DialogsOf<typeof dialogs> {}
  interface StoreModules extends StoresOf<typeof stores> {}
}

export default area({
  name: 'fields',
  dialogs,
  routes: [
    {
      name: 'fields',
      path: '/pole/',
      title: 'Pole',
      parent: 'home',
      layout: 'Darker_background_layout',
      may: 'fields.view',
      page: () => import('./ui/lists/Fields_list_page.vue'),
      stores: ['fieldsStore'],
    },
    {
      name: 'Field_edit_page',
      path: '/pole/:id/:type?',
      title: 'Pole',
      parent: 'fields',
      layout: 'layout',
      may: 'fields.view',
      page: () => import('./ui/page/Field_edit_page.vue'),
      stores: ['activitiesStore'],
    },
    {
      name: 'Fields_group_edit_page',
      path: '/areal/upravit/:id?',
      title: 'Hon',
      parent: 'fields',
      layout: 'layout',
      may: 'fields.view',
      page: () => import('./ui/groups/Fields_group_edit_page.vue'),
    },
    {
      name: 'Field_thumbnail_page',
      path: '/thumbnail/:id',
      title: 'Náhled',
      parent: 'fields',
      layout: 'layout',
      may: 'everyone',
      page: () => import('./ui/page/Field_thumbnail_page.vue'),
    },
    {
      name: 'thumb',
      path: '/nahled/:id',
      title: 'Náhled',
      layout: 'Empty_layout',
      may: 'everyone',
      // The same page as the route before it, under another path and in another layout; a change
      // to the page shows in both.
      page: () => import('./ui/page/Field_thumbnail_page.vue'),
    },
    {
      name: 'Buffers_map_page',
      path: '/pole/parcely/buffery/:fid',
      title: 'Úprava ochranných pásem parcely',
      parent: 'home',
      layout: 'layout',
      may: 'fields.view',
      // Three segments follow "/pole", while the edit page takes at most two (`:id` and `:type`),
      // so the two paths don't compete.
      page: () => import('./ui/buffers/Buffers_map_page.vue'),
    },
  ],
  components: {
    FieldsFiltersSideMenu: () => import('./ui/filters/FieldsFiltersSideMenu.vue'),
    FieldsTable: () => import('./ui/lists/FieldsTable.vue'),
    FieldsToolbar: () => import('./ui/lists/FieldsToolbar.vue'),
    ShpImport: () => import('./ui/shapefiles/ShpImport.vue'),
    PageLandArea: () => import('./ui/landBlocks/PageLandArea.vue'),
    WrapperDialogLandArea: () => import('./ui/landBlocks/WrapperDialogLandArea.vue'),
    Eagri_user_select: () => import('./ui/Eagri_user_select.vue'),
    Upload_shapefile_modal: () => import('./ui/Upload_shapefile_modal.vue'),
  },
  changes: {
    Orvana_FieldCrops_SubmitFieldsCrop: { label: 'fields.list.crop', words: () => import('./ui/CropInWords.vue') },
    Orvana_FieldCrops_RemoveFieldsCrop: { label: 'crops.removeButton', words: () => import('./ui/CropInWords.vue') },
    Orvana_FieldCrops_RecordForSowing: {
      label: 'fields.list.cropsOfSowing',
      words: () => import('./ui/CropsOfSowingInWords.vue'),
      isAlong: true,
    },
  },
  stores,
  map: {
    fieldActions: [
      {
        name: 'select',
        label: 'map.field.select',
        icon: 'library_add_check',
        may: ['fields.edit', 'crops.edit'],
        order: 20,
        // The module is fetched at the first run, and later runs get the same instance.
        run: async (fieldId, map) => (await import('./ui/map/selection.ts')).selectField(fieldId, map),
      },
    ],
    layers: [
      {
        name: 'FIELDS_GROUPS',
        label: 'packages.ui-map-lib.controls.Layers.fieldsGroups',
        may: 'fields.view',
        order: 30,
        show: () => import('./ui/map/groupsLayer.ts'),
      },
    ],
    bareWindows: [
      {
        name: 'selectedFields',
        component: () => import('./ui/map/SelectedFieldsModal.vue'),
        // The same module as the "select" action imports. A module is evaluated once, so the
        // window and the action work with one shared state; splitting it in two would part them.
        props: () => import('./ui/map/selection.ts'),
      },
    ],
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
