import { Users } from '../../accounts/data/users.ts'
import { ownedWhere } from '../../platform/data.ts'
import { asUser, sample, samplePerson } from '../../platform/server.ts'
import { RoleTemplates } from '../data/roleTemplates.ts'

const holders = [
  ['Řidič', 'driver'],
  // he is new and may only look so far: his rights differ from the template
  ['Skladník', 'storekeeper'],
] as const

sample('roleTemplates', ['accounts'], () => {
  const farmer = samplePerson('farmer')
  asUser(farmer, () => {
    // a farm that was founded before every new one got them
    if (!RoleTemplates.findOne(ownedWhere()))
      RoleTemplates.createDefaults(farmer, Users.findOne(farmer)!.companyId!, 'cs')
    for (const [name, person] of holders) {
      const template = RoleTemplates.findOne(ownedWhere({ name }))
      if (template) Users.update(samplePerson(person), { $set: { 'profile.role_id': template._id } })
    }
  })
})
