/*
 * Declares the collections for Bluetooth chips, connected ones and known ones, with publications
 * that ask for the same rights. Nothing is stored by the finders here: one looks a chip up by its
 * address, the other only puts a record together.
 */
import { collection, companyIdByUser, list, publication, text } from '../../platform/data.ts'
import { CurrentActiveConnectionsSchema, IdDevicesSchema } from './schemas/bluetooth.ts'

const SEE_CHIPS = ['machines.view', 'map.view', 'activities.view'] as const

/** Chips that are connected now. Only the server writes them. */
export const CurrentActiveConnections = collection('Orvana.CurrentActiveConnections', CurrentActiveConnectionsSchema, {
  indexes: ['company_id', 'device_mac', 'tracker_id'],
  finders: {
    PUB: {
      /** Those that the given machines see, or all. */
      ALL: publication('Orvana_CurrentActiveConnections_All', { args: [list(text()).optional()], may: SEE_CHIPS }),
    },
    isMacOnline(mac: string | null | undefined): boolean {
      return !!mac && !!this.findOne({ device_mac: mac })
    },
  },
})

export const IdDevices = collection('Orvana.IdDevices', IdDevicesSchema, {
  indexes: ['company_id', 'user_id', 'mac'],
  finders: {
    PUB: { ALL: publication('Orvana_IdDevices_All', { may: SEE_CHIPS }) },
    // Returns a plain object without inserting it, so the caller has to store it. The company is
    // looked up from the user.
    createNew: (user_id: string, mac: string, type: 'implement' | 'user') => ({
      mac,
      type,
      created: new Date(),
      last_update: new Date(),
      user_id,
      company_id: companyIdByUser(user_id),
    }),
  },
})
