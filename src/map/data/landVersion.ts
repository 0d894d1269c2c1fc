import { as, collection, list, method, publication, record, text, whole } from '../../platform/data.ts'

/** Of so many fields a device that watches learns by name that they have changed; of more it asks for the whole farm. */
export const NAMED_CHANGES = 50

/** What has become of each farm's land, and of what grows on it: one document for a farm. */
export const LandChanges = collection(
  'Orvana.LandChanges',
  record({
    _id: text().optional(),
    /** The company, or the person who farms without one. */
    farm: text(),
    /** How many fields have changed since the farm began; one that changed twice counts twice. */
    count: whole(),
    /** The last of them, the latest at the end. */
    fields: list(text()),
  }),
  {
    indexes: ['farm'],
    finders: { PUB: { MINE: publication('Orvana_Map_LandChanges', { may: 'signedIn' }) } },
  },
)

/** Changes whenever the farm's land or what grows on it does, so that a device knows when what it has kept is old. */
export const getLandVersion = method('Orvana_Map_GetLandVersion', {
  args: [],
  may: 'signedIn',
  on: 'server',
  gives: as<string>(),
})
