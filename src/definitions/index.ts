/*
 * Registers the settings pages for a farm's own lists and attributes, all under the parent
 * profile.settings and with one shared layout. Being signed in is enough to open them; saving and
 * removing are held to enumerations.edit by the methods that the data modules declare.
 */
import { area } from '../platform/browser.ts'
import { publicSettings } from '../platform/data.ts'

/**
 * Chosen once, when the module loads: 'navi' gives Darker_navi_layout, and any other instance, or
 * none, the background layout.
 */
const layout = publicSettings.instance === 'navi' ? 'Darker_navi_layout' : 'Darker_background_layout'

/**
 * A trailing :id? may be left out, so one edit route matches with and without an id. For a list's
 * values the list comes first: detail/editace/a/b gives enumerationId a and id b, while
 * detail/editace/a gives no id.
 */
export default area({
  name: 'definitions',
  routes: [
    {
      name: 'profile.settings.enumerations',
      path: '/muj-ucet/nastaveni/vlastni-ciselniky',
      title: 'Nastavení uživatelského profilu',
      parent: 'profile.settings',
      layout,
      may: 'signedIn',
    },
    {
      name: 'profile.settings.customAttributes',
      path: '/muj-ucet/nastaveni/vlastni-atributy',
      title: 'Nastavení uživatelského profilu',
      parent: 'profile.settings',
      layout,
      may: 'signedIn',
    },
    {
      name: 'profile.settings.customAttributes.edit',
      path: '/muj-ucet/nastaveni/vlastni-atributy/editace/:id?',
      title: 'Nastavení uživatelského profilu',
      parent: 'profile.settings',
      layout,
      may: 'signedIn',
    },
    {
      name: 'profile.settings.enumerations.map',
      path: '/muj-ucet/nastaveni/vlastni-ciselniky/mapovani',
      title: 'Nastavení uživatelského profilu',
      parent: 'profile.settings',
      layout,
      may: 'signedIn',
    },
    {
      name: 'profile.settings.enumerations.edit',
      path: '/muj-ucet/nastaveni/vlastni-ciselniky/editace/:id?',
      title: 'Nastavení uživatelského profilu',
      parent: 'profile.settings',
      layout,
      may: 'signedIn',
    },
    {
      name: 'profile.settings.enumerations.detail',
      path: '/muj-ucet/nastaveni/vlastni-ciselniky/detail/:id',
      title: 'Nastavení uživatelského profilu',
      parent: 'profile.settings',
      layout,
      may: 'signedIn',
    },
    {
      name: 'profile.settings.enumerations.detail.edit',
      path: '/muj-ucet/nastaveni/vlastni-ciselniky/detail/editace/:enumerationId/:id?',
      title: 'Nastavení uživatelského profilu',
      parent: 'profile.settings',
      layout,
      may: 'signedIn',
    },
  ],
})
