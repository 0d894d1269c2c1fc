import { as, method } from '../../platform/data.ts'

/** Changes whenever the farm's land or what grows on it does, so that a device knows when what it has kept is old. */
export const getLandVersion = method('Orvana_Map_GetLandVersion', {
  args: [],
  may: 'signedIn',
  on: 'server',
  gives: as<string>(),
})
