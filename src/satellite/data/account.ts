import { method, record, text, userIsCompanyAdmin } from '../../platform/data.ts'

/** Tries the farm's account with what was changed of it, and fails with the reason if it isn't taken. */
export const checkSatelliteAccount = method('Orvana_Satellite_CheckAccount', {
  args: [record({ client_id: text().max(1000).optional(), password: text().max(1000).optional() })],
  clean: true,
  may: () => userIsCompanyAdmin(),
  on: 'server',
})
