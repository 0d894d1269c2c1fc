import { inCzech } from '../../core/data/czech.ts'
import {
  currentCaller,
  Failure,
  findUser,
  userIsCompanyAdmin,
  userIsInRoleOrIsCompanyAdmin,
} from '../../platform/data.ts'
import { answer, publish } from '../../platform/server.ts'
import { PublicKeys } from '../../people/data/publicKeys.ts'
import { Companies, CompaniesApi, COMPANY_FOR_COLLEAGUES } from '../data/companies.ts'
import { companiesOf } from '../../eagri/data/portal/portalAccounts.ts'
import { ownerOfFarm } from '../data/farmOwner.ts'
import { OTHER } from '../data/roles.ts'
import { getUserName } from '../data/userNames.ts'
import { Users } from '../data/users.ts'

const mine = () =>
  Companies.find(
    findUser(currentCaller().userId)?.companyId || undefined,
    userIsCompanyAdmin() ? {} : { fields: COMPANY_FOR_COLLEAGUES },
  )

const FIRM = ['_id', 'name', 'id']
const PORTAL_ACCOUNT = ['username', 'subjectId', 'password', 'avoidSyncFields', 'avoidSyncCrops']
const shown = (paths: string[]) => Object.fromEntries(paths.map((path): [string, 1] => [path, 1]))
const forUpdates = shown([
  ...['profile.companies', 'profile.company'].flatMap(path => FIRM.map(field => `${path}.${field}`)),
  ...['profile.companies.eagri', 'profile.eagri'].flatMap(path => PORTAL_ACCOUNT.map(field => `${path}.${field}`)),
])

const forAdministrators = shown(['profile.companies', 'profile.company', 'profile.eagri'])

/**
 * The farm's firms: administrators keep them, and whoever edits fields loads land with their accounts. He also sees how
 * far a colleague is with that.
 */
function firms() {
  if (!userIsInRoleOrIsCompanyAdmin('fields.edit')) return []
  const companyId = findUser(currentCaller().userId)?.companyId || { $in: [] }
  return [
    Users.find(ownerOfFarm()?._id, { fields: userIsCompanyAdmin() ? forAdministrators : forUpdates }),
    Users.find(
      { companyId, 'profile.counters': { $exists: true } },
      { fields: shown(['companyId', 'profile.counters']) },
    ),
  ]
}

publish(CompaniesApi.PUB.USER_COMPANY, () => [mine(), ...firms()], 'as asked')
publish(CompaniesApi.PUB.ALL, mine, 'as asked')
publish(CompaniesApi.PUB.ADMIN_ALL, () => Companies.find({}, { fields: { profile: 0 } }), 'as asked')

answer(CompaniesApi.getMyCompany, () => mine().fetch()[0])

answer(CompaniesApi.getAdministrators, () => {
  const companyId = findUser(currentCaller().userId)?.companyId
  if (!companyId) return []
  const able = { companyId, deleted: null, [`roles.${companyId}`]: OTHER.COMPANY_ADMIN }
  return Users.find(able).map(getUserName).sort(inCzech)
})

/** The farm is called as its owner's main firm, once he has entered that. */
Users.after.update.push((user, before) => {
  const name = user.profile?.company?.name
  if (!name || name === before.profile?.company?.name || !user.companyId) return
  Companies.update({ _id: user.companyId, user_id: user._id }, { $set: { name } })
})

/** MyOcto is connected as long as its key is good: neither stands there without the other. */
Companies.after.update.push(({ _id, profile }, before) => {
  const isConnected = !!profile?.integrations?.myocto?.enabled
  if (isConnected === !!before.profile?.integrations?.myocto?.enabled) return
  const company_id = _id
  if (!isConnected) PublicKeys.remove({ company_id })
  else if (!PublicKeys.findOne({ company_id })) throw new Failure(400, 'accounts.integrations.noKey')
})

/** They stand in the profile of the farm's owner, and serve all who work for him. */
function branches(): { _id: string; name: string }[] {
  return companiesOf(ownerOfFarm()).flatMap(({ _id, name = '' }) => (_id ? [{ _id, name }] : []))
}

answer(CompaniesApi.getBranches, branches)

answer(CompaniesApi.getBranchesOptions, ({ list: wanted }) =>
  branches()
    .filter(({ _id }) => !wanted || wanted.includes(_id))
    .map(({ _id, name }) => ({ text: name, value: _id })),
)
