/*
 * Registers the pages, map layers and components of the eagri area, and what is fetched once
 * somebody is signed in. The object given to area() is mostly data: paths, permissions, and
 * functions that import a view when they are called, so the code of a view isn't loaded together
 * with this module. The only work at the beginning is in start(), which follows the user's id. The
 * export components come from the shared `exporting` object, from which the offers to other areas
 * are made too.
 */
import { watch } from 'vue'
import { area, servicesNow, userId } from '../platform/browser.ts'
import { publicSettings } from '../platform/data.ts'
import { exporting } from './ui/export/registered.ts'

export default area({
  name: 'eagri',
  routes: [
    {
      name: 'applogs.import',
      path: '/zaznamy/lpis',
      title: 'Záznam o aktualizaci',
      parent: 'profile',
      layout: publicSettings.instance === 'navi' ? 'Darker_navi_layout' : 'Darker_background_layout',
      may: 'signedIn',
      page: () => import('./ui/portal/AppLogsPage.vue'),
    },
    {
      name: 'Eagri_create_fields_page',
      path: '/parcely/:iddpb',
      title: 'Parcely půdního bloku',
      parent: 'home',
      layout: 'Darker_background_layout',
      may: 'fields.view',
      // `:iddpb` is a parameter, so one route serves all blocks: /parcely/123 opens this page with
      // iddpb '123'.
      page: () => import('./ui/landBlocks/Eagri_create_fields_page.vue'),
    },
    {
      name: 'eagri.check',
      path: '/lpis/kontrola',
      title: 'Kontrola parcel a půdních bloků',
      parent: 'fields',
      layout: 'Darker_background_layout',
      may: 'fields.edit',
      page: () => import('./ui/landBlocks/Eagri_check_page.vue'),
    },
    {
      name: 'Add_customer_page',
      path: '/zakaznik/pridat',
      title: 'Načíst půdní bloky',
      parent: 'home',
      layout: 'layout',
      may: 'fields.view',
      page: () => import('./ui/landBlocks/Add_customer_page.vue'),
    },
  ],
  map: {
    layers: [
      {
        name: 'LPIS_AZZP',
        label: 'packages.ui-map-lib.controls.Layers.lpisAzzp',
        may: 'fields.view',
        order: 10,
        show: () => import('./ui/map/soilTests.ts'),
      },
      {
        name: 'LPIS_OWN_LAND_AREAS',
        label: 'packages.ui-map-lib.controls.Layers.lpisOwnLandAreas',
        may: 'fields.view',
        order: 20,
        show: () => import('./ui/map/ownBlocks.ts'),
      },
    ],
  },
  // Whoever has no id gets nothing loaded. When somebody signs out the id changes as well, and
  // begin() returns at its first line.
  start() {
    const begin = () => {
      if (!userId()) return
      // crops are named and coloured wherever they show
      void import('./data/codeLists/index.ts')
      // whether the portal is a sample decides what many pages offer
      servicesNow()
    }
    // `immediate` runs begin() at once for a user whose id is known already; without it only a
    // later change of the id would load the code lists.
    watch(userId, begin, { immediate: true })
  },
  components: {
    ...exporting,
    AppLogsPage: () => import('./ui/portal/AppLogsPage.vue'),
    CompaniesCRUDTable: () => import('./ui/portal/CompaniesCRUDTable.vue'),
    CompaniesManagementPanel: () => import('./ui/portal/CompaniesManagementPanel.vue'),
    EagriCredentialsDialog: () => import('./ui/portal/EagriCredentialsDialog.vue'),
    EagriCredentialsStepper: () => import('./ui/portal/EagriCredentialsStepper.vue'),
    EagriSettings: () => import('./ui/portal/EagriSettings.vue'),
    EagriUpdateProgressDialog: () => import('./ui/portal/EagriUpdateProgressDialog.vue'),
    Eagri_fertilizers_search: () => import('./ui/Eagri_fertilizers_search.vue'),
    NaviInstaller: () => import('./ui/portal/NaviInstaller.vue'),
    OnboardingDialogs: () => import('./ui/portal/OnboardingDialogs.vue'),
    Reload_fields_button: () => import('./ui/Reload_fields_button.vue'),
  },
})
