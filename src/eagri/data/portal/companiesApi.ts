import { CompanySchema, EagriSchema } from '../../../core/data/schemas/defs.ts'
import { as, type Doc, free, type Input, method, record, text, userIsCompanyAdmin } from '../../../platform/data.ts'

/** A company that the user keeps records for, with its account at the portal. */
export type CompanyItem = Doc<typeof CompanySchema>

export interface SavedCompany {
  savedCompanyId: string
  companies: CompanyItem[]
}

const own = { may: 'signedIn', on: 'server' } as const

const kept = { may: () => userIsCompanyAdmin(), on: 'server' } as const

/** The firms of the farm, kept by its administrators. A key that comes back as its placeholder is unchanged. */
export const UserCompaniesApi = {
  /**
   * Null empties a field, and what is absent stays. `before` says by dotted paths what the changed fields were when
   * somebody began to change them.
   */
  save: method('Orvana_User_SaveEagriAccount', {
    args: [free<Input<typeof CompanySchema> & { before?: Record<string, unknown> }>()],
    ...kept,
    gives: as<SavedCompany>(),
  }),
  remove: method('Orvana_User_DeleteCompany', { args: [record({ _id: text() })], ...kept, gives: as<CompanyItem[]>() }),
  setPrimary: method('Orvana_User_SetPrimary', { args: [text()], ...kept }),
}

/** The farm's way to the land registry. Bodies stand with the fields, which the updates write. */
export const RegistryApi = {
  /** What the first-run dialogs need to know. */
  getBasicInfo: method('Orvana_Onboarding_GetBasicInfo', {
    args: [],
    ...own,
    gives: as<{ fieldsCnt: number; updateInProgress: boolean }>(),
  }),
  /** `_id` names the saved company whose key a placeholder stands for. */
  checkCredentials: method('Orvana_Onboarding_CheckCredentials', {
    args: [record({ _id: text().optional(), eagri: EagriSchema })],
    clean: true,
    may: 'fields.edit',
    on: 'server',
  }),
  /** With the account of this company, or of the primary one. */
  startUpdate: method('Orvana_Onboarding_StartEagriUpdate', {
    args: [record({ _id: text().optional(), eagri: EagriSchema.pick('avoidSyncFields', 'avoidSyncCrops').optional() })],
    clean: true,
    may: 'fields.edit',
    on: 'server',
  }),
  stopUpdate: method('Orvana_Onboarding_StopEagriUpdate', { args: [], may: 'fields.edit', on: 'server' }),
}
