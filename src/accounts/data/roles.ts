/*
 * Describes permissions for the screens that deal with people and their rights; it checks nobody's
 * rights itself. The permission tables come from the platform and are passed on from here. The
 * role editor gets its rows from a function, each pairing a title with one permission to view and
 * one to edit. The remaining lists are plain data for those who decide about access: SEE_PEOPLE
 * contains LOOK_AFTER_PEOPLE, so a permission added to the smaller list also opens the list of
 * people. In FALLBACKS the order counts, as the first permitted page is taken.
 */
import { EDIT, GLOBAL, OTHER, type Permission, ROLES, textTable, VIEW } from '../../platform/data.ts'

/**
 * Imported first and exported separately because getUserRoles needs VIEW and EDIT here too. The
 * type Permission isn't passed on.
 */
export { EDIT, GLOBAL, OTHER, ROLES, VIEW }

export const MACHINE_ROLES = { WITHOUT_MACHINE: 'without_machine' } as const

/**
 * Keys of the titles, below the common prefix. They are text keys and not permissions, so they may
 * differ from them: 'field' goes with FIELDS_VIEW, and 'bussinessEconomy' with
 * BUSINESS_ECONOMY_VIEW. A new row needs its key here and its pair of permissions in getUserRoles.
 */
const title = textTable('packages.users.roles.', [
  'field',
  'map',
  'crops',
  'activity',
  'ownActivity',
  'evidences',
  'machines',
  'sensors',
  'sensorsAlerts',
  'animals',
  'calendar',
  'stores',
  'notes',
  'realEstates',
  'enumerations',
  'fuelStations',
  'cadastreUpdates',
  'bussinessEconomy',
  'contracts',
  'machinesGuarding',
  'machinesGuardingNotifications',
  'userRoles',
])

/** The rows of the role editor, with their titles in the language of the moment. */
export function getUserRoles(): { NAME: string; VIEW: Permission; EDIT: Permission }[] {
  // Built anew at each call, since a list made once on loading would keep the titles of the
  // language used then. Within a row, `VIEW` and `EDIT` before the colon are the row's own fields,
  // after it the platform's tables. Viewing and editing stay two separate permissions, and nothing
  // here makes one include the other. A person's own activities have a row apart from activities
  // in general, so the two can be granted independently.
  return [
    { NAME: title('field'), VIEW: VIEW.FIELDS_VIEW, EDIT: EDIT.FIELDS_EDIT },
    { NAME: title('map'), VIEW: VIEW.MAP_VIEW, EDIT: EDIT.MAP_EDIT },
    { NAME: title('crops'), VIEW: VIEW.CROPS_VIEW, EDIT: EDIT.CROPS_EDIT },
    { NAME: title('activity'), VIEW: VIEW.ACTIVITIES_VIEW, EDIT: EDIT.ACTIVITIES_EDIT },
    { NAME: title('ownActivity'), VIEW: VIEW.ACTIVITIES_OWNER_VIEW, EDIT: EDIT.ACTIVITIES_OWNER_EDIT },
    { NAME: title('evidences'), VIEW: VIEW.EVIDENCES_VIEW, EDIT: EDIT.EVIDENCES_EDIT },
    { NAME: title('machines'), VIEW: VIEW.MACHINES_VIEW, EDIT: EDIT.MACHINES_EDIT },
    { NAME: title('sensors'), VIEW: VIEW.SENSORS_VIEW, EDIT: EDIT.SENSORS_EDIT },
    { NAME: title('sensorsAlerts'), VIEW: VIEW.SENSORS_ALERTS_VIEW, EDIT: EDIT.SENSORS_ALERTS_EDIT },
    { NAME: title('animals'), VIEW: VIEW.ANIMALS_VIEW, EDIT: EDIT.ANIMALS_EDIT },
    { NAME: title('calendar'), VIEW: VIEW.CALENDAR_VIEW, EDIT: EDIT.CALENDAR_EDIT },
    { NAME: title('stores'), VIEW: VIEW.STORES_VIEW, EDIT: EDIT.STORES_EDIT },
    { NAME: title('notes'), VIEW: VIEW.NOTES_VIEW, EDIT: EDIT.NOTES_EDIT },
    { NAME: title('realEstates'), VIEW: VIEW.REAL_ESTATES_VIEW, EDIT: EDIT.REAL_ESTATES_EDIT },
    { NAME: title('enumerations'), VIEW: VIEW.ENUMERATIONS_VIEW, EDIT: EDIT.ENUMERATIONS_EDIT },
    { NAME: title('fuelStations'), VIEW: VIEW.FUEL_STATIONS_VIEW, EDIT: EDIT.FUEL_STATIONS_EDIT },
    { NAME: title('cadastreUpdates'), VIEW: VIEW.CADASTRE_UPDATES_VIEW, EDIT: EDIT.CADASTRE_UPDATES_EDIT },
    { NAME: title('bussinessEconomy'), VIEW: VIEW.BUSINESS_ECONOMY_VIEW, EDIT: EDIT.BUSINESS_ECONOMY_EDIT },
    { NAME: title('contracts'), VIEW: VIEW.CONTRACTS_VIEW, EDIT: EDIT.CONTRACTS_EDIT },
    { NAME: title('machinesGuarding'), VIEW: VIEW.MACHINES_GUARDING_VIEW, EDIT: EDIT.MACHINES_GUARDING_EDIT },
    {
      NAME: title('machinesGuardingNotifications'),
      VIEW: VIEW.MACHINES_GUARDING_NOTIFICATION_VIEW,
      EDIT: EDIT.MACHINES_GUARDING_NOTIFICATION_EDIT,
    },
    { NAME: title('userRoles'), VIEW: VIEW.USER_ROLES_VIEW, EDIT: EDIT.USER_ROLES_EDIT },
  ]
}

/** What lets somebody look after the farm's people: their data, their machines or their rights. */
export const LOOK_AFTER_PEOPLE = [
  VIEW.MACHINES_VIEW,
  EDIT.MACHINES_EDIT,
  EDIT.REAL_ESTATES_EDIT,
  VIEW.USER_ROLES_VIEW,
  EDIT.USER_ROLES_EDIT,
] as const

/** Who is shown the list of people: those who count their wages, too. */
export const SEE_PEOPLE = [...LOOK_AFTER_PEOPLE, VIEW.BUSINESS_ECONOMY_VIEW, EDIT.BUSINESS_ECONOMY_EDIT] as const

/** Where somebody is taken who may not open a page: the first of these that he may. */
export const FALLBACKS = [
  'fields',
  'map',
  'crops',
  'activities',
  'evidences',
  'machines',
  'sensors',
  'animals',
  'calendar',
  'stores.list',
  'notes',
  'realEstates',
  'userDefines',
] as const
