import {
  as,
  collection,
  currentCaller,
  type DocumentOf,
  findUser,
  free,
  list,
  method,
  publication,
  record,
  text,
  userIsCompanyAdmin,
  userIsInGroup,
} from '../../platform/data.ts'
import { CompaniesSchema, IntegrationsSchema } from './schemas/companies.ts'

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

export type Company = DocumentOf<typeof Companies>

/**
 * What people of the company see of it; its administrators see all. Which systems are connected decides what screens
 * offer, what they are told to connect is nobody else's business.
 */
export const COMPANY_FOR_COLLEAGUES = {
  user_id: 1,
  name: 1,
  created: 1,
  last_update: 1,
  devices: 1,
  'profile.view_settings': 1,
  'profile.refueling_settings': 1,
  'profile.integrations.ekosoft': 1,
  'profile.integrations.evotech.enabled': 1,
  'profile.integrations.fuelomat.enabled': 1,
  'profile.integrations.myocto.enabled': 1,
} as const

const administers = () => userIsCompanyAdmin()
const myCompanyId = () => findUser(currentCaller().userId)?.companyId || undefined

export const CompaniesApi = {
  PUB: {
    ALL: publication('Orvana_Companies_All', { may: 'signedIn' }),
    USER_COMPANY: publication('Orvana_Companies_UserCompany', { may: 'signedIn' }),
    ADMIN_ALL: publication('Orvana_Companies_AdminAll', { may: () => userIsInGroup('admins', 'sales') }),
  },

  getMyCompany: method('Orvana_User_GetMyCompany', {
    args: [],
    may: 'signedIn',
    on: 'server',
    gives: as<Company | undefined>(),
  }),

  /** The firms that the farm keeps records for: its branches, the main one among them. */
  getBranches: method('Orvana_User_GetCompanies', {
    args: [],
    may: 'signedIn',
    on: 'server',
    gives: as<{ _id: string; name: string }[]>(),
  }),

  getBranchesOptions: method('Orvana_User_GetCompaniesSelectOptions', {
    args: [record({ list: list(text()).optional() })],
    clean: true,
    may: 'signedIn',
    on: 'server',
    gives: as<{ text: string; value: string }[]>(),
  }),

  /** Takes the whole map: a system that is missing from it is no longer connected. */
  saveIntegrations: method('Orvana_User_SaveCompanyIntegrations', {
    args: [record({ integrations: IntegrationsSchema })],
    may: administers,
    run({ integrations }) {
      Companies.update(myCompanyId(), { $set: { 'profile.integrations': integrations, last_update: new Date() } })
    },
  }),

  /** Stores the parts that are given and leaves the others as they are. */
  saveProfile: method('Orvana_User_SaveCompanyProfile', {
    args: [record({ profile: record({ view_settings: free().optional(), refueling_settings: free().optional() }) })],
    may: administers,
    run({ profile }) {
      const given = Object.entries(profile).filter(([, part]) => part)
      const parts = Object.fromEntries(given.map(([name, part]) => [`profile.${name}`, part]))
      Companies.update(myCompanyId(), { $set: { ...parts, last_update: new Date() } })
    },
  }),
}
