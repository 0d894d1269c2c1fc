import { collection } from '../documents/collection.ts'
import { as, method } from '../methods/method.ts'
import { userIsCompanyAdmin } from '../rights/rights.ts'
import { date, flag, record, text } from '../schema/schema.ts'

/**
 * The keys by which farms' GPS units and weather stations report. A farm has one for all of them, and it is for sending
 * alone: it reads nothing. Its SHA-256 in hexadecimal digits is the `_id`.
 */
export const DeviceKeys = collection(
  'Orvana.DeviceKeys',
  record({ _id: text().optional(), company_id: text(), key: text().secret(), created: date() }),
  { indexes: ['company_id'] },
)

/** Tells the farm's key, which is made when it is first asked for. One that is made `anew` ends the former. */
export const deviceKey = method('Orvana_DeviceKeys_Get', {
  args: [record({ anew: flag() }).optional()],
  may: () => userIsCompanyAdmin(),
  on: 'server',
  gives: as<string>(),
})
