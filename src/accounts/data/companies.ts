import { collection, findUser, publication, userIsInGroup } from '../../platform/data.ts'
import { CompaniesSchema } from './schemas/companies.ts'

const FUEL = ['evotech', 'fuelomat', 'myocto'] as const
const enabled = (key: string) => ({ [`profile.integrations.${key}.enabled`]: true })

export const Companies = collection('Orvana.Companies', CompaniesSchema, {
  indexes: ['user_id'],
  finders: {
    createNew(userId: string): string {
      const now = new Date()
      return this.insert({ user_id: userId, created: now, last_update: now })
    },
    findUserCompany(userId: string | undefined) {
      const companyId = findUser(userId)?.companyId
      return companyId ? this.findOne(companyId) : undefined
    },
    isUsersRegisteredDevice(userId: string | undefined, addr: string | undefined): boolean {
      const companyId = findUser(userId)?.companyId
      const devices = companyId ? this.findOne(companyId)?.devices : undefined
      return !!addr && [...(devices?.users ?? []), ...(devices?.implements ?? [])].some(device => device.addr === addr)
    },
    getEvotechIntegrationCompanies() {
      return this.find(enabled('evotech')).fetch()
    },
    getFuelomatIntegrationCompanies() {
      return this.find(enabled('fuelomat')).fetch()
    },
    getRefuelingIntegrationCompanies() {
      return this.find({ $or: FUEL.map(enabled) }).fetch()
    },
  },
})

export const CompaniesApi = {
  PUB: {
    ALL: publication('Orvana_Companies_All', { may: 'signedIn' }),
    USER_COMPANY: publication('Orvana_Companies_UserCompany', { may: 'signedIn' }),
    ADMIN_ALL: publication('Orvana_Companies_AdminAll', { may: () => userIsInGroup('admins', 'sales') }),
  },
}
