/*
 * Answers the calls that list, read, save, remove and hand out role templates. Each lookup of a
 * template goes through `owned` or `ownedWhere`. A person points to a template by
 * `profile.role_id`, while his rights are set separately through `RolesApi.setRoles`. Saving a
 * template therefore changes nobody's rights: it only counts the people left behind, and
 * `applyToAll` brings them up to it. Saving and both ways of applying run within `transact`.
 */
import { colleague } from '../../accounts/data/colleagues.ts'
import { mayGrant, offered, RolesApi, rolesOf } from '../../accounts/data/rolesApi.ts'
import { type User, Users } from '../../accounts/data/users.ts'
import { pageOf } from '../../core/data/listRequest.ts'
import {
  currentCaller,
  Failure,
  latinise,
  owned,
  ownedWhere,
  t,
  unchangedSince,
  userIsCompanyAdmin,
} from '../../platform/data.ts'
import { answer, transact } from '../../platform/server.ts'
import { type RoleTemplate, RoleTemplates, RoleTemplatesApi } from '../data/roleTemplates.ts'

/**
 * Stops the call with a 404 when there is no such template, so callers use the result unchecked;
 * `getById` answers without that failure.
 */
function found(_id: string): RoleTemplate {
  const template = RoleTemplates.findOne(owned(_id))
  if (!template) throw new Failure(404, 'people.roles.gone')
  return template
}

answer(RoleTemplatesApi.findByFilters, asked => {
  const { items, totalItems } = pageOf(RoleTemplates.find(ownedWhere()).fetch(), asked)
  return { items, serverItemsLength: totalItems }
})

answer(RoleTemplatesApi.getById, ({ _id }) => RoleTemplates.findOne(owned(_id)))

/** Those who got their rights from the template before it gave these. An administrator has them all without it. */
function behind({ _id, roles }: RoleTemplate): User[] {
  const holders = Users.find({ companyId: currentCaller().user?.companyId, 'profile.role_id': _id, deleted: null })
  return holders.fetch().filter(person => {
    // A template stores offered roles only, so a right outside them must not make a person count
    // as different.
    const held = rolesOf(person).filter(offered)
    // Order doesn't matter: for a template of [a, b], held [b, a] is the same, [a] fails by its
    // length and [a, c] by c.
    const isSame = held.length === roles.length && held.every(role => roles.includes(role))
    return !isSame && !userIsCompanyAdmin(person) && mayGrant(person)
  })
}

/** Of two with one name, nobody would know which he gives. */
function mustBeFreeName(name: string, own?: string): void {
  // `own` leaves out the template being saved, which may keep its own name.
  const isSame = (other: RoleTemplate) => other._id !== own && latinise(other.name).trim() === latinise(name).trim()
  if (!RoleTemplates.find(ownedWhere()).fetch().some(isSame)) return
  const message = t('people.roles.nameTaken')
  throw new Failure(409, message, [{ name: 'name', type: 'nameTaken', message }])
}

answer(RoleTemplatesApi.save, ({ _id, before, name, roles }) =>
  transact(() => {
    // nobody becomes an administrator through a template, whoever wrote it
    const values = { name, roles: [...new Set(roles)].filter(offered) }
    if (!_id) {
      mustBeFreeName(name)
      return { ...RoleTemplates.findOne(RoleTemplates.insert(values))!, behind: 0 }
    }
    const stored = found(_id)
    unchangedSince(stored, before, values)
    // a form holds the whole template, and what its user hasn't changed may be another by now
    const changed = Object.entries(values).filter(([field]) => !before || Object.hasOwn(before, field))
    // With `before` holding just `name`, the stored roles stay even if the form sent others;
    // without `before`, both fields are written.
    const next = { ...stored, ...Object.fromEntries(changed) }
    if (next.name !== stored.name) mustBeFreeName(next.name, _id)
    RoleTemplates.update(_id, { $set: Object.fromEntries(changed) })
    // Read again, so that `behind` compares people with the roles just stored.
    const template = found(_id)
    return { ...template, behind: behind(template).length }
  }),
)

answer(RoleTemplatesApi.applyToAll, ({ _id }) =>
  transact(() => {
    const template = found(_id)
    for (const person of behind(template)) RolesApi.setRoles.here({ userId: person._id, roles: template.roles })
  }),
)

// Going through `found` first turns the removal of a missing template into a 404.
answer(RoleTemplatesApi.remove, ({ _id }) => void RoleTemplates.remove(found(_id)._id))

answer(RoleTemplatesApi.apply, ({ userId, _id }) =>
  transact(() => {
    const person = colleague(userId)
    const template = _id ? found(_id) : undefined
    Users.update(person._id, { $set: { 'profile.role_id': template?._id } })
    // Without a template no roles are set, and the person's present ones are the answer.
    return template ? RolesApi.setRoles.here({ userId, roles: template.roles }) : [...rolesOf(person)]
  }),
)
