import { ownedWhere, userIsInGroup, userIsInRoleOrIsCompanyAdmin } from '../../platform/data.ts'
import { Sensors } from '../data/sensors.ts'

/** Those of the addresses whose measurements the caller may read: of his farm's sensors, and of public ones. */
export function readable(addresses: readonly string[]): string[] {
  if (userIsInGroup('admins', 'sales')) return [...addresses]
  const asked = { address: { $in: [...addresses] }, archived: null }
  const whose = userIsInRoleOrIsCompanyAdmin('sensors.view') ? [ownedWhere(), { public: true }] : [{ public: true }]
  const own = Sensors.find({ $and: [asked, { $or: whose }] }, { fields: { address: 1 } })
  const found = new Set(own.map(({ address }) => address))
  return addresses.filter(address => found.has(address))
}

export const mayReadAt = (address: string): boolean => readable([address]).length > 0
