import { Companies } from '../../accounts/data/companies.ts'
import { SchemaDefs } from '../../core/data/schemas/defs.ts'
import { as, collection, flag, method, record, userIsCompanyAdmin } from '../../platform/data.ts'

/**
 * The keys with which systems outside bring in their data, known here by their hashes alone: SHA-256 of the key in
 * hexadecimal digits is the `_id`. A company has one.
 */
export const PublicKeys = collection('Orvana.PublicKeys', record(SchemaDefs.base()), {
  indexes: ['company_id'],
  finders: {
    /** Whose data are brought with the key of this hash; nobody's once its system has been disconnected. */
    findCompany(hash: string) {
      const company = Companies.findOne(this.findOne({ _id: hash })?.company_id)
      return company?.profile?.integrations?.myocto?.enabled ? company : undefined
    },
  },
})

const administers = () => userIsCompanyAdmin()

export const PublicApi = {
  /** Connects MyOcto and answers its key, which is told this once. A key in use gives way only to one asked for `anew`. */
  enableOrCreate: method('Orvana_PublicApi_EnableOrCreate', {
    args: [record({ anew: flag() }).optional()],
    may: administers,
    on: 'server',
    gives: as<string>(),
  }),

  disable: method('Orvana_PublicApi_Disable', { args: [], may: administers, on: 'server' }),
}
