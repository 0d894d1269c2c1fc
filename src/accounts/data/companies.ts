import {
  as,
  collection,
  currentCaller,
  type DocumentOf,
  Failure,
  findUser,
  free,
  list,
  method,
  publication,
  record,
  text,
  unchangedSince,
  userIsCompanyAdmin,
  userIsInGroup,
} from '../../platform/data.ts'
import {
  CompaniesSchema,
  IntegrationChangesSchema,
  RefuelingSettingsSchema,
  SystemSchemas,
  ViewSettingsSchema,
} from './schemas/companies.ts'
import { staysSmall } from './schemas/profiles.ts'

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

/** The farm is his: no administrator whom he has made takes it from him. */
export const isFounder = ({ _id, companyId }: { _id: string; companyId?: string | null | undefined }): boolean =>
  Companies.findOne(companyId ?? undefined)?.user_id === _id

/** Whether the company's refuelling comes from connected stations. */
export const isRefuelingEnabled = (company: Company | null | undefined): boolean =>
  FUEL.some(key => company?.profile?.integrations?.[key]?.enabled)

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
const mine = () => Companies.findUserCompany(currentCaller().userId)

const change = (paths: Readonly<Record<string, unknown>>): void =>
  void Companies.change(findUser(currentCaller().userId)?.companyId || undefined, {
    $set: { ...paths, last_update: new Date() },
  })

type Members = Record<string, unknown>
/** Writes some members of a part of the profile, unless somebody else has changed them since the caller saw them. */
function changeMembers(part: string, stored: object | undefined, given: object, before: Members | undefined): void {
  unchangedSince({ _id: part, ...stored }, before, given)
  change(Object.fromEntries(Object.entries(given).map(([member, value]) => [`profile.${part}.${member}`, value])))
}

/** Systems that are told something by the farm; MyOcto is connected by being given a key. */
const TOLD = ['ekosoft', 'evotech', 'fuelomat', 'copernicus'] as const

/** Refuses a connection that lacks what its system asks for. */
function mustBeComplete(
  systems: { readonly [key in keyof typeof SystemSchemas]?: object | undefined } | undefined,
): void {
  for (const key of TOLD) {
    const faults = systems?.[key] ? SystemSchemas[key].faults(systems[key]) : []
    if (faults[0]) throw new Failure(501, faults[0].message, faults)
  }
}

const System = text().allowed(TOLD)

function changeSystem(key: (typeof TOLD)[number], given: object | undefined, before?: Members): void {
  if (!given) return change({ [`profile.integrations.${key}`]: undefined })
  const stored = mine()?.profile?.integrations?.[key]
  if (!stored && !('enabled' in given && given.enabled)) throw new Failure(404, 'accounts.integrations.disconnected')
  mustBeComplete({ [key]: { ...stored, ...given } })
  // of a stored secret nobody sees more than that there is one
  const { password: _, ...seen } = before ?? {}
  changeMembers(`integrations.${key}`, stored, given, seen)
}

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

  /** The names of those whom colleagues ask for what they may not do themselves. */
  getAdministrators: method('Orvana_User_GetAdministrators', {
    args: [],
    may: 'signedIn',
    on: 'server',
    gives: as<string[]>(),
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

  /**
   * With a `key` that system alone: what was changed of it, or nothing when it is switched off. Without one the whole
   * map, from which a system that is no longer connected is missing.
   */
  saveIntegrations: method('Orvana_User_SaveCompanyIntegrations', {
    args: [
      record({
        integrations: IntegrationChangesSchema.check(staysSmall),
        key: System.optional(),
        before: free<Members>().optional(),
      }),
    ],
    may: administers,
    run({ integrations, key, before }) {
      if (key) changeSystem(key, integrations[key], before)
      else {
        mustBeComplete(integrations)
        change({ 'profile.integrations': integrations })
      }
      // where no secret is stored, the sign that stands for one has left nothing
      mustBeComplete(mine()?.profile?.integrations)
    },
  }),

  /** Stores what is given and leaves the rest as it is. `before` has the same fields as they were when editing began. */
  saveProfile: method('Orvana_User_SaveCompanyProfile', {
    args: [
      record({
        profile: record({
          view_settings: ViewSettingsSchema.optional(),
          refueling_settings: RefuelingSettingsSchema.optional(),
        }).check(staysSmall),
        before: free<Members>().optional(),
      }),
    ],
    may: administers,
    run({ profile, before }) {
      for (const part of ['view_settings', 'refueling_settings'] as const)
        if (profile[part]) changeMembers(part, mine()?.profile?.[part], profile[part], before)
    },
  }),
}
