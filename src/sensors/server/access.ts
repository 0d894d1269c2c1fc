import { ownedWhere, type Selector, userIsInGroup, userIsInRoleOrIsCompanyAdmin } from '../../platform/data.ts'
import { Sensors } from '../data/sensors.ts'

const ownSensors = (): Selector => (userIsInRoleOrIsCompanyAdmin('sensors.view') ? ownedWhere() : { _id: { $in: [] } })

function among(addresses: readonly string[], whose: Selector): string[] {
  if (userIsInGroup('admins', 'sales')) return [...addresses]
  const asked = { address: { $in: [...addresses] }, archived: null }
  const found = new Set(Sensors.distinct('address', { $and: [asked, whose] }))
  return addresses.filter(address => found.has(address))
}

/** Those of the addresses whose measurements the caller may read: of his farm's sensors, and of public ones. */
export const readable = (addresses: readonly string[]): string[] =>
  among(addresses, { $or: [ownSensors(), { public: true }] })

export const mayReadAt = (address: string): boolean => readable([address]).length > 0

export const isOwn = (address: string): boolean => among([address], ownSensors()).length > 0
