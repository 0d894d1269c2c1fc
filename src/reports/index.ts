/*
 * Declares the reports area for the platform: its filter components, the routes of its pages and
 * one menu entry that leads to their list. Most routes spread `book`, which brings the parent,
 * layout, permission and stores they have in common, and then add their own name, path, title and
 * page. Keys written after the spread win over those of `book`, so the order within a route
 * matters. Each page is a dynamic import inside a function, so its code is loaded when the page is
 * first asked for and not with this list.
 */
import { area } from '../platform/browser.ts'
import { components } from './ui/filters/registered.ts'

/** Whoever may see one record book may see all. */
const book = {
  parent: 'evidences',
  layout: 'Nofooter_layout',
  may: 'evidences.view',
  // a work opens over its book
  stores: ['activitiesStore', 'filterSetsStore'],
} as const

export default area({
  name: 'reports',
  components,
  routes: [
    {
      name: 'evidences',
      path: '/evidence/',
      title: 'Moje evidence',
      layout: 'Darker_background_layout',
      may: 'evidences.view',
      // The list can't spread `book`, as it would become its own parent.
      page: () => import('./ui/pages/Evidences_show_page.vue'),
    },
    {
      ...book,
      name: 'evidences.fields_fertilizers',
      path: '/evidence/hnojiva-pudni-bloky/:print?',
      title: 'Hnojiva na půdních blocích',
      // The last segment is optional, so one route serves the address with and without `print`.
      page: () => import('./ui/pages/Report_fields_fertilizers_page.vue'),
    },
    {
      ...book,
      name: 'evidences.fields_nutrients',
      path: '/evidence/ziviny-pudni-bloky/:print?',
      title: 'Živiny na půdních blocích',
      page: () => import('./ui/pages/ReportFieldsNutrientsPage.vue'),
    },
    {
      ...book,
      name: 'evidences.manures',
      path: '/evidence/statkova-hnojiva/:print?',
      title: 'Statková hnojiva',
      page: () => import('./ui/pages/Report_manures_page.vue'),
    },
    {
      name: 'evidences.kept_manures',
      path: '/evidence/ulozena-statkova-hnojiva/:id',
      title: 'Uložená evidence',
      parent: 'evidences',
      layout: 'Nofooter_layout',
      may: 'evidences.view',
      // `id` is required here, unlike `print` elsewhere. What this route shares with `book` is
      // written out, without the stores, so a change to `book` doesn't reach it.
      page: () => import('./ui/manures/KeptManuresPage.vue'),
    },
    {
      ...book,
      name: 'evidences.fuel',
      path: '/evidence/denik-nafty/:print?/:from?/:to?/',
      title: 'Deník nafty',
      printLayout: 'Empty_layout',
      // Optional segments fill from the left: a date can stand as `from` only behind some value
      // for `print`, or it would itself be taken for `print`.
      page: () => import('./ui/fuel/Report_fuel_page.vue'),
    },
    {
      ...book,
      name: 'evidences.plants_protections',
      path: '/evidence/pripravky-na-ochranu-rostlin/:print?',
      title: 'Evidence přípravků na ochranu rostlin',
      page: () => import('./ui/pages/Report_plants_protections_page.vue'),
    },
    {
      ...book,
      name: 'evidences.crops_report',
      path: '/evidence/sled-plodin/:print?',
      title: 'Sled plodin',
      page: () => import('./ui/pages/Crops_report_page.vue'),
    },
    {
      ...book,
      name: 'evidences.base_report',
      path: '/evidence/prehled-pudni-bloky/:print?',
      title: 'Aktivity na půdních blocích',
      page: () => import('./ui/pages/Report_activities_page.vue'),
    },
    {
      ...book,
      name: 'evidences.machines',
      path: '/evidence/prehled-vyuziti-stroju/:print?',
      title: 'Přehled využití strojů',
      page: () => import('./ui/machines/Report_machines_page.vue'),
    },
    {
      ...book,
      name: 'evidences.custom_objects',
      path: '/evidence/prehled-vlastnich-objektu/:print?',
      title: 'Přehled vlastních objektů',
      page: () => import('./ui/pages/Report_custom_objects_page.vue'),
    },
    {
      ...book,
      name: 'evidences.custom_objects_activities',
      path: '/evidence/prehled-aktivit-na-vlastnich-objektech/:print?',
      title: 'Přehled aktivit na vlastních objektech',
      page: () => import('./ui/pages/ReportCustomObjectsActivitiesPage.vue'),
    },
    {
      ...book,
      name: 'evidences.ekosoft',
      path: '/evidence/ekosoft-export/:print?',
      title: 'Ekosoft - export',
      layout: 'Darker_background_layout',
      // This `layout` replaces that of `book` because it comes after the spread; above it,
      // `Nofooter_layout` would win.
      page: () => import('./ui/payroll/EkosoftExportPage.vue'),
    },
  ],
  menu: [
    {
      route: 'evidences',
      label: 'menu.reports',
      icon: 'icon-evidence',
      may: 'evidences.view',
      order: 50,
      routes: ['evidences'],
      notIn: ['city'],
    },
  ],
})
