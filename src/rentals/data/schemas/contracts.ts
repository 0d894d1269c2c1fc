/*
 * Describes agreements other than land leases in two forms: as they are stored, and as a form may
 * send them. The second is derived from the first, so a field added to the stored one is accepted
 * from forms too unless it is omitted there. Only the sent form bounds its four days, to the years
 * 1900 to 2199.
 */
import { SchemaDefs } from '../../../core/data/schemas/defs.ts'
import { date, list, number, record, text } from '../../../platform/data.ts'
import { dayOfLease } from './days.ts'

/**
 * Optional text with a limit on its length, 200 characters unless a field names its own.
 */
const words = (length = 200) => text().max(length).optional()
const contact = (key: string) => `packages.ui-contracts.components.ContactForm.labels.${key}`
const column = (key: string) => `packages.ui-contracts.components.ContractsList.headers.${key}`

/**
 * Only `type` is filled in when it is missing, with a person. The other fields may all be left
 * out, so code that shows a party must cope with one that has no name.
 */
export const ContractContactSchema = record({
  /** A legal entity, or a person. */
  type: text().allowed(['PO', 'FO']).default('FO'),
  name: words().label(contact('name')),
  first_name: words().label(contact('firstName')),
  last_name: words().label(contact('lastName')),
  company_number: words(20).label(contact('companyId')),
  vat_number: words(20).label(contact('companyVat')),
  personal_number: words(50).label(contact('personalId')),
  address: words().label(contact('address')),
  city: words().label(contact('city')),
  zip: words(20).label(contact('zip')),
  phone: words(50).label(contact('phone')),
  email: words().label(contact('email')),
})

/**
 * `archived` is taken out of the common fields here, so neither schema below gets it from them;
 * `_` only holds what is dropped.
 */
const { archived: _, ...base } = SchemaDefs.base()

/** Any agreement that isn't a lease of land. */
export const ContractsSchema = record({
  ...base,
  name: text().max(200).label(column('name')),
  number: words(100).label(column('number')),
  signature_date: date().optional().label('contracts.signed'),
  valid_from: date().optional().label(column('validFrom')),
  valid_to: date().optional().label(column('validTo')),
  end_date: date().optional().label(column('endDate')),
  price: number().max(1e12).default(0).label(column('price')),
  content: text().optional().label('contracts.content'),
  contacts: list(ContractContactSchema).max(100).default([]).label('rentals.contract.parties'),
})
  .period('valid_from', 'valid_to')
  .period('valid_from', 'end_date')

/** As forms send it. Stored ones may be older than the rule for their days. */
export const SentContractSchema = ContractsSchema.omit('user_id', 'company_id', 'created', 'updated').extend({
  signature_date: dayOfLease().optional().label('contracts.signed'),
  valid_from: dayOfLease().optional().label(column('validFrom')),
  valid_to: dayOfLease().optional().label(column('validTo')),
  end_date: dayOfLease().optional().label(column('endDate')),
})
