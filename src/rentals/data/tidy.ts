import { areaCode, parcelCode } from '../../cadastre/data/parcelCode.ts'
import type { ContractContact } from './contracts.ts'
import type { RentalLender, RentalPlat } from './rentals.ts'
import { FOREST } from './tables/kinds.ts'

/** People have no company's data, and companies none of a person's. */
export function tidyLender({ name, personal_id, company_name, company, ...lender }: RentalLender): RentalLender {
  return lender.type === 'FO' ? { ...lender, name, personal_id } : { ...lender, company_name, company }
}

export function tidyContact(contact: ContractContact): ContractContact {
  const { name, company_number, vat_number, first_name, last_name, personal_number, ...shared } = contact
  return contact.type === 'PO'
    ? { ...shared, name, company_number, vat_number }
    : { ...shared, first_name, last_name, personal_number }
}

/** Codes are stored as the cadastre writes them, and only forests have a forest type. */
export const tidyPlat = <P extends Partial<RentalPlat>>(plat: P): P => ({
  ...plat,
  ...(plat.plat_code && { plat_code: parcelCode(plat.plat_code) }),
  ...(plat.cadastral_community_code && { cadastral_community_code: areaCode(plat.cadastral_community_code) }),
  ...(plat.forest_type && plat.land_type !== FOREST && { forest_type: undefined }),
})

/** Without whatever says nothing: forms leave out rows that nobody has filled in, and stored records have them. */
export function withoutEmpty<T>(value: T): T {
  if (Array.isArray(value)) return value.map(withoutEmpty).filter(row => !isNothing(row)) as T
  if (!isPlain(value)) return value
  const members = Object.entries(value).map(([name, member]) => [name, withoutEmpty<unknown>(member)] as const)
  return Object.fromEntries(members.filter(([, member]) => !isNothing(member))) as T
}
const isPlain = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !(value instanceof Date) && !Array.isArray(value)
const isNothing = (value: unknown): boolean =>
  value === null ||
  value === undefined ||
  value === false ||
  (isPlain(value) && Object.keys(value).every(name => name === 'type'))
