/*
 * Registers the people area with the platform as plain data: routes, a dialog, stores, components
 * and a menu entry. Pages, stores and components are given as functions around dynamic imports, so
 * importing this module loads none of them yet. Routes refer to their parents by route name and to
 * stores by key, so renaming either means following those strings. Some of the names, such as the
 * parent "machines" or the store filterSetsStore, aren't declared here. "profile.settings" has no
 * page of its own and redirects.
 */
import { SEE_PEOPLE } from '../accounts/data/roles.ts'
import { type Area, area, type DialogsOf, type StoresOf } from '../platform/browser.ts'
import { publicSettings } from '../platform/data.ts'

/**
 * Chosen once, when the module loads. The routes under /muj-ucet take it, while the two under
 * /lide name Darker_background_layout outright and keep it even where the instance is "navi".
 */
const layout = publicSettings.instance === 'navi' ? 'Darker_navi_layout' : 'Darker_background_layout'

/**
 * `satisfies` checks the shape but keeps the exact keys in the type. An annotation would widen
 * them, and DialogsOf would no longer know which dialogs there are.
 */
const dialogs = {
  CompanyUserDialog: () => import('./ui/person/CompanyUserDialog.vue'),
} satisfies Area['dialogs']

/**
 * The keys are what a route lists under `stores` and what `storesAtStart` names.
 */
const stores = {
  attendanceList: () => import('./store/attendanceListStore.ts'),
  integrationsPageStore: () => import('./store/integrationsPageStore.ts'),
  userSettingsMenuStore: () => import('./store/userSettingsMenuStore.ts'),
  usersStore: () => import('./store/usersStore.ts'),
} satisfies Area['stores']

/**
 * Adds to Vue's own interfaces by declaration merging, which works for interfaces and not for type
 * aliases; hence the empty bodies. It exists for the type checker alone and leaves nothing at run
 * time.
 */
declare module 'vue' {
  interface GlobalDialogs extends DialogsOf<typeof dialogs> {}
  interface StoreModules extends StoresOf<typeof stores> {}
}

export default area({
  name: 'people',
  dialogs,
  routes: [
    {
      name: 'companyUsers',
      path: '/lide/',
      title: 'Lidé',
      parent: 'machines',
      layout: 'Darker_background_layout',
      may: SEE_PEOPLE,
      page: () => import('./ui/list/CompanyUsersPage.vue'),
      stores: ['filterSetsStore'],
    },
    {
      name: 'companyUsers.edit',
      path: '/lide/uprava/:id?',
      title: 'Zaměstnanec',
      parent: 'companyUsers',
      layout: 'Darker_background_layout',
      may: SEE_PEOPLE,
      // The id in the path is optional, so the page also opens without one and has to cope with
      // that.
      page: () => import('./ui/person/CompanyUserPage.vue'),
      stores: ['activitiesStore', 'attendanceList'],
    },
    {
      name: 'myAttendance',
      path: '/muj-ucet/dochazka',
      title: 'Moje docházka',
      parent: 'profile',
      layout,
      may: 'signedIn',
      // Being signed in is enough here, whereas the page of any person needs SEE_PEOPLE, although
      // both use the attendanceList store.
      page: () => import('./ui/attendance/MyAttendancePage.vue'),
      stores: ['attendanceList'],
    },
    {
      name: 'profile.settings',
      path: '/muj-ucet/nastaveni/',
      title: 'Nastavení uživatelského profilu',
      parent: 'profile',
      layout,
      may: 'signedIn',
      redirect: 'profile.settings.enumerations',
    },
    {
      name: 'profile.settings.integrations',
      path: '/muj-ucet/nastaveni/integrace',
      title: 'Integrace',
      parent: 'profile.settings',
      layout,
      may: 'signedIn',
      stores: ['userSettingsMenuStore', 'integrationsPageStore'],
      page: () => import('./ui/settings/integrations/IntegrationsPage.vue'),
    },
    {
      name: 'profile.settings.view_settings',
      path: '/muj-ucet/nastaveni/nastaveni-zobrazeni',
      title: 'Nastavení zobrazení',
      parent: 'profile.settings',
      layout,
      may: 'signedIn',
      stores: ['userSettingsMenuStore'],
      page: () => import('./ui/settings/ViewSettingsPage.vue'),
    },
    {
      name: 'profile.settings.notification_settings',
      path: '/muj-ucet/nastaveni/nastaveni-upozorneni',
      title: 'Nastavení upozornění',
      parent: 'profile.settings',
      layout,
      may: 'signedIn',
      stores: ['userSettingsMenuStore'],
      page: () => import('./ui/settings/NotificationSettingsPage.vue'),
    },
    {
      name: 'profile.settings.refueling_settings',
      path: '/muj-ucet/nastaveni/nastaveni-tankovani',
      title: 'Nastavení tankování',
      parent: 'profile.settings',
      layout,
      may: 'signedIn',
      stores: ['userSettingsMenuStore'],
      page: () => import('./ui/settings/RefuelingSettingsPage.vue'),
    },
    {
      name: 'profile.settings.roles',
      path: '/muj-ucet/nastaveni/role',
      title: 'Role',
      parent: 'profile.settings',
      layout,
      may: 'user_roles.edit',
      stores: ['userSettingsMenuStore'],
      // Even the list needs the right to edit roles. The lists of activity types and of
      // departments open to whoever is signed in, and only their detail pages ask for more.
      page: () => import('./ui/roles/UsersRolesPage.vue'),
    },
    {
      name: 'profile.settings.roles.edit',
      path: '/muj-ucet/nastaveni/role/detail/:id?',
      title: 'Oprávnění role',
      parent: 'profile.settings.roles',
      layout,
      may: 'user_roles.edit',
      stores: ['userSettingsMenuStore'],
      page: () => import('./ui/roles/UsersRolePage.vue'),
    },
    {
      name: 'profile.settings.user_activities',
      path: '/muj-ucet/nastaveni/uzivatelske-aktivity',
      title: 'Vlastní typy aktivit',
      parent: 'profile.settings',
      layout,
      may: 'signedIn',
      stores: ['userSettingsMenuStore'],
      page: () => import('./ui/activityTypes/UserActivitiesPage.vue'),
    },
    {
      name: 'profile.settings.user_activities.edit',
      path: '/muj-ucet/nastaveni/uzivatelska-aktivita/:id?',
      title: 'Typ aktivity',
      parent: 'profile.settings.user_activities',
      layout,
      may: 'enumerations.edit',
      stores: ['userSettingsMenuStore'],
      // The path isn't nested under that of the list ("uzivatelska-aktivita" against
      // "uzivatelske-aktivity"); the link between the two is `parent` alone.
      page: () => import('./ui/activityTypes/UserActivityPage.vue'),
    },
    {
      name: 'profile.settings.departments',
      path: '/muj-ucet/nastaveni/strediska',
      title: 'Nastavení středisek',
      parent: 'profile.settings',
      layout,
      may: 'signedIn',
      stores: ['userSettingsMenuStore'],
      page: () => import('./ui/departments/DepartmentsPage.vue'),
    },
    {
      name: 'profile.settings.departments.edit',
      path: '/muj-ucet/nastaveni/strediska/editace/:id?',
      title: 'Detail střediska',
      parent: 'profile.settings.departments',
      layout,
      may: 'enumerations.edit',
      stores: ['userSettingsMenuStore'],
      // Asks for enumerations.edit, so somebody who may open the list of departments can still be
      // kept from this page.
      page: () => import('./ui/departments/DepartmentPage.vue'),
    },
  ],
  stores,
  components: {
    CompanyUsersFilters: () => import('./ui/list/CompanyUsersFilters.vue'),
    CompanyUsersSelectedFilters: () => import('./ui/list/CompanyUsersSelectedFilters.vue'),
    // Also the page of a route above. Both imports name the same module, which is evaluated once.
    UserActivitiesPage: () => import('./ui/activityTypes/UserActivitiesPage.vue'),
    UserSettingsLayout: () => import('./ui/settings/UserSettingsLayout.vue'),
  },
  storesAtStart: ['usersStore'],
  menu: [
    {
      route: 'companyUsers',
      label: 'menu.people',
      icon: 'people',
      may: SEE_PEOPLE,
      order: 62,
      group: 'menu.machinesAndPeople',
      routes: ['companyUsers'],
    },
  ],
})
