/*
 * Fills an installation with sample data: two founders with a farm each, and two colleagues in the
 * first farm. One random password is hashed once and shared by all four accounts. The first farm
 * has to be there before the colleagues, whose company and roles are built from the ids that
 * ownFarm returns.
 */
import { randomBytes } from 'node:crypto'
import {
  createAccount,
  hashPassword,
  rememberPerson,
  rememberSignIn,
  runSignUp,
  sample,
} from '../../platform/server.ts'
import { Companies } from '../data/companies.ts'
import { EDIT, OTHER, VIEW } from '../data/roles.ts'
import { Users } from '../data/users.ts'

sample('accounts', [], async () => {
  const password = randomBytes(6).toString('base64url')
  const hash = await hashPassword(password)

  const ownFarm = async (person: 'farmer' | 'neighbour', email: string, name: string, farm: string) => {
    const id = createAccount({ email, profile: { name } }, hash)
    // Awaited because the next steps read the company that the sign-up has given him.
    await runSignUp(id)
    rememberPerson(person, id)
    const companyId = Users.findOne(id)!.companyId!
    Companies.update(companyId, { $set: { name: farm } })
    // nobody gets mail there, and text messages go only to people whose address is proved
    Users.update(id, { $set: { 'emails.0.verified': true } })
    return { id, companyId }
  }
  const farm = await ownFarm('farmer', 'farmar@orvana.example', 'Jana Novotná', 'Farma Horní Lhota')
  await ownFarm('neighbour', 'soused@orvana.example', 'Karel Beneš', 'Statek Beneš')

  const colleague = (person: 'storekeeper' | 'driver', email: string, name: string, roles: readonly string[]) => {
    // A colleague gets his company at creation and goes through no sign-up, so no farm is founded
    // for him.
    const id = createAccount({ email, profile: { name } }, hash, {
      companyId: farm.companyId,
      companyOwnerId: farm.id,
      roles: { [farm.companyId]: [OTHER.COMPANY_USER, ...roles] },
    })
    rememberPerson(person, id)
  }
  colleague('storekeeper', 'skladnik@orvana.example', 'Petr Skála', [VIEW.STORES_VIEW])
  // what the ready role "Řidič" gives
  colleague('driver', 'ridic@orvana.example', 'Tomáš Dvořák', [
    VIEW.FIELDS_VIEW,
    VIEW.MAP_VIEW,
    VIEW.ACTIVITIES_VIEW,
    VIEW.ACTIVITIES_OWNER_VIEW,
    EDIT.ACTIVITIES_OWNER_EDIT,
  ])
  rememberSignIn('farmar@orvana.example', password)
})
