import { Activities } from '../../activities/data/activityRecords.ts'
import { Users } from '../../accounts/data/users.ts'
import { MImplements } from '../../machines/data/implementRecords.ts'
import { Machines } from '../../machines/data/machineRecords.ts'
import { currentCaller, ownedWhere } from '../../platform/data.ts'
import type { CustomAttribute } from '../data/customAttributes.ts'

const filled = { $nin: [null, '', []] }

/** Whether any record of the farm has something filled in there, also one that was archived: it is still read. */
export function isFilledIn({ _id, created }: CustomAttribute): boolean {
  const own = { [`custom_attributes.${_id}`]: filled }
  const { userId, user } = currentCaller()
  const colleagues = user?.companyId ? { companyId: user.companyId } : { _id: userId }
  return (
    !!Machines.findOne(ownedWhere(own)) ||
    !!MImplements.findOne(ownedWhere(own)) ||
    !!Users.findOne({ ...colleagues, [`profile.custom_attributes.${_id}`]: filled }) ||
    // of the work of many years only what was written down since can hold it
    !!Activities.findOne(ownedWhere({ ...own, last_update: { $gte: created } }))
  )
}

/** A space that nobody sees would keep the record from whoever looks for what he reads there. */
function trim(holder: { custom_attributes?: unknown } | null | undefined): void {
  if (!holder?.custom_attributes) return
  const values = Object.entries(holder.custom_attributes)
  holder.custom_attributes = Object.fromEntries(
    values.map(([id, value]: [string, unknown]) => [id, typeof value === 'string' ? value.trim() : value]),
  )
}
for (const { before } of [Machines, MImplements, Activities]) {
  before.insert.push(trim)
  before.update.push(trim)
}
Users.before.update.push(({ profile }) => trim(profile))
