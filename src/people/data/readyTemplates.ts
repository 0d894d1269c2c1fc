import { EDIT, VIEW } from '../../accounts/data/roles.ts'

/** What a new farm can give its first people in one step, by the endings of the names' keys. */
export const READY_TEMPLATES = {
  agronomist: [
    VIEW.FIELDS_VIEW,
    EDIT.FIELDS_EDIT,
    VIEW.MAP_VIEW,
    VIEW.CROPS_VIEW,
    VIEW.ACTIVITIES_VIEW,
    EDIT.ACTIVITIES_EDIT,
    VIEW.EVIDENCES_VIEW,
    VIEW.MACHINES_VIEW,
    VIEW.SENSORS_VIEW,
    VIEW.CALENDAR_VIEW,
    EDIT.CALENDAR_EDIT,
    VIEW.STORES_VIEW,
    VIEW.NOTES_VIEW,
    EDIT.NOTES_EDIT,
  ],
  driver: [
    VIEW.FIELDS_VIEW,
    VIEW.MAP_VIEW,
    VIEW.ACTIVITIES_VIEW,
    VIEW.ACTIVITIES_OWNER_VIEW,
    EDIT.ACTIVITIES_OWNER_EDIT,
  ],
  storekeeper: [VIEW.STORES_VIEW, EDIT.STORES_EDIT],
  accountant: [
    VIEW.EVIDENCES_VIEW,
    VIEW.STORES_VIEW,
    VIEW.REAL_ESTATES_VIEW,
    EDIT.REAL_ESTATES_EDIT,
    VIEW.BUSINESS_ECONOMY_VIEW,
    VIEW.CONTRACTS_VIEW,
    EDIT.CONTRACTS_EDIT,
  ],
} as const
