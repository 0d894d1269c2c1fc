/** Machines are named wherever work is written down or shown, so each of these lets their list be read. */
export const SEE_MACHINES = [
  'machines.view',
  'map.view',
  'activities.view',
  'evidences.view',
  'calendar.view',
  'fuelStations.view',
  'stores.view',
] as const
