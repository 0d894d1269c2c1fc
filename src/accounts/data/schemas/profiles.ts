import { smallerThan } from '../../../platform/data.ts'

/** More than the settings of all screens come to. They are added one by one, and each change writes all of them. */
export const staysSmall = smallerThan(200_000, 'accounts.profileTooLarge')

/** What the map shows, by the names of its layers. */
export const areLayers = (layers: object) =>
  (Object.keys(layers).length <= 100 &&
    Object.entries(layers).every(([name, isOn]) => name.length <= 100 && typeof isOn === 'boolean')) ||
  'common.badArguments'
