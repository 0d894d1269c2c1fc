/*
 * Keeps the global roles of users equal to what settings.staff grants to their proved addresses.
 * One function compares and writes; it runs after updates that touch addresses or deletion, and at
 * the start for whoever may be concerned.
 */
import { GLOBAL, GLOBAL_ROLES, same } from '../../platform/data.ts'
import { atStart, settings } from '../../platform/server.ts'
import { type User, Users } from '../data/users.ts'

const GROUPS: readonly string[] = Object.values(GLOBAL)

/** Brings a person's groups to what the setting says. An address that nobody has proved may be anybody's. */
function appoint({ _id, emails = [], roles, deleted }: User): void {
  const { staff } = settings
  // Without the setting, stored roles stay as they are, whereas an empty map takes them away.
  if (!staff) return
  const proved = emails.filter(({ verified }) => verified && !deleted)
  const groups = [...new Set(proved.flatMap(({ address = '' }) => staff.get(address.toLowerCase()) ?? []))]
  // The write below runs the update hook again, which stops there because neither emails nor
  // deletion have changed.
  if (same(groups, roles?.[GLOBAL_ROLES] ?? [])) return
  const path = `roles.${GLOBAL_ROLES}`
  Users.update(_id, groups.length ? { $set: { [path]: groups } } : { $unset: { [path]: 1 } })
}

Users.after.update.push((user, before) => {
  if (!same(user.emails, before.emails) || user.deleted !== before.deleted) appoint(user)
})

atStart(() => {
  for (const [address, groups] of settings.staff ?? []) {
    const unknown = groups.filter(group => !GROUPS.includes(group))
    if (unknown.length || !groups.length)
      console.error(`STAFF: ${address} needs groups out of ${GROUPS.join(', ')}; not known: ${unknown.join(', ')}`)
    if (!Users.findOne({ emails: { $elemMatch: { address, verified: true } } }))
      console.warn(`STAFF: nobody has proved the address ${address} yet`)
  }
  const addresses = [...(settings.staff?.keys() ?? [])]
  // The second condition finds those whom the setting no longer names, so that they lose their
  // groups.
  const concerned = {
    $or: [{ 'emails.address': { $in: addresses } }, { [`roles.${GLOBAL_ROLES}`]: { $exists: true } }],
  }
  for (const person of Users.find(concerned).fetch()) appoint(person)
})
