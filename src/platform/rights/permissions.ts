// Stored in user documents and role templates, so each is written exactly as here, odd forms included.

export const VIEW = {
  FIELDS_VIEW: 'fields.view',
  MAP_VIEW: 'map.view',
  CROPS_VIEW: 'crops.view',
  ACTIVITIES_VIEW: 'activities.view',
  ACTIVITIES_OWNER_VIEW: 'activities.owner.view',
  EVIDENCES_VIEW: 'evidences.view',
  MACHINES_VIEW: 'machines.view',
  SENSORS_VIEW: 'sensors.view',
  SENSORS_ALERTS_VIEW: 'sensors_alerts.view',
  ANIMALS_VIEW: 'animals.view',
  CALENDAR_VIEW: 'calendar.view',
  STORES_VIEW: 'stores.view',
  NOTES_VIEW: 'notes.view',
  REAL_ESTATES_VIEW: 'real_estates.view',
  ENUMERATIONS_VIEW: 'enumerations.view',
  FUEL_STATIONS_VIEW: 'fuelStations.view',
  CADASTRE_UPDATES_VIEW: 'cadastre_updates.view',
  BUSINESS_ECONOMY_VIEW: 'business_economy.view',
  CONTRACTS_VIEW: 'contracts.view',
  MACHINES_GUARDING_VIEW: 'machines_guarding.view',
  MACHINES_GUARDING_NOTIFICATION_VIEW: 'machines_guarding_notification.view',
  USER_ROLES_VIEW: 'user_roles.view',
  MACHINES_INSPECTION_NOTIFICATION_VIEW: 'machines_inspection_notification.view',
} as const

/**
 * An edit string can't be worked out from its view string by swapping the ending:
 * 'real_estates.view' goes with 'real_estate.edit'. Take both from these constants, or a role that
 * a user holds will not be found.
 */
export const EDIT = {
  FIELDS_EDIT: 'fields.edit',
  MAP_EDIT: 'map.edit',
  CROPS_EDIT: 'crops.edit',
  ACTIVITIES_EDIT: 'activities.edit',
  ACTIVITIES_OWNER_EDIT: 'activities.owner.edit',
  EVIDENCES_EDIT: 'evidences.edit',
  MACHINES_EDIT: 'machines.edit',
  SENSORS_EDIT: 'sensors.edit',
  SENSORS_ALERTS_EDIT: 'sensors_alerts.edit',
  ANIMALS_EDIT: 'animals.edit',
  CALENDAR_EDIT: 'calendar.edit',
  STORES_EDIT: 'stores.edit',
  NOTES_EDIT: 'notes.edit',
  REAL_ESTATES_EDIT: 'real_estate.edit',
  ENUMERATIONS_EDIT: 'enumerations.edit',
  FUEL_STATIONS_EDIT: 'fuelStations.edit',
  CADASTRE_UPDATES_EDIT: 'cadastre_updates.edit',
  BUSINESS_ECONOMY_EDIT: 'business_economy.edit',
  CONTRACTS_EDIT: 'contracts.edit',
  MACHINES_GUARDING_EDIT: 'machines_guarding.edit',
  MACHINES_GUARDING_NOTIFICATION_EDIT: 'machines_guarding_notification.edit',
  USER_ROLES_EDIT: 'user_roles.edit',
  MACHINES_INSPECTION_NOTIFICATION_EDIT: 'machines_inspection_notification.edit',
} as const

/**
 * The key endings keep the two sets apart. A key standing in both would silently take its value
 * from EDIT, which is spread last.
 */
export const ROLES = { ...VIEW, ...EDIT } as const

/**
 * These stand in the same lists as the permissions but are not part of ROLES, so `Permission`
 * leaves them out. `userIsCompanyAdmin` looks for COMPANY_ADMIN in the list of the user's own
 * company.
 */
export const OTHER = { COMPANY_ADMIN: 'companyAdmin', COMPANY_USER: 'companyUser' } as const

/**
 * Held under GLOBAL_ROLES instead of under a company, and compared exactly, capitals included.
 */
export const GLOBAL = {
  ADMINS: 'admins',
  SALES: 'sales',
  SUPPORT_SALES: 'support_sales',
  DEVS: 'devs',
  GPSADMINS: 'gpsAdmins',
} as const

/** The key of the global groups among a user's roles by company. */
export const GLOBAL_ROLES = '__global_roles__'

/**
 * A union of the stored strings, such as 'fields.view', not of the keys.
 */
export type Permission = (typeof ROLES)[keyof typeof ROLES]
/**
 * The parameter type of `userIsInGroup`, so a misspelt group does not compile.
 */
export type GlobalGroup = (typeof GLOBAL)[keyof typeof GLOBAL]
