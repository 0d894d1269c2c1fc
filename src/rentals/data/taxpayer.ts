import { type CadastralOwner, cuzkData } from '../../cadastre/data/cuzkData.ts'
import { latinise } from '../../platform/data.ts'
import type { TaxReturn } from './taxes.ts'

interface Company {
  name?: string | undefined
  id?: string | undefined
  vat?: string | undefined
  street?: string | undefined
  accountNumber?: string | undefined
}
interface Payer {
  emails?: readonly { address?: string }[] | undefined
  profile?: { name?: string | undefined; phone?: string | undefined; company?: Company | undefined } | undefined
}

/** Whoever farms under his own name has a firm without any of these in it. */
const LEGAL_FORM =
  /^(obec|město|městys) |(^|[\s,.])(s\.? ?r\.? ?o|spol|a\.? ?s|v\.? ?o\.? ?s|k\.? ?s|z\.? ?s|s\.? ?p|o\.? ?p\.? ?s|\S*družstvo)([\s,.]|$)/i

/** The head of a return, as far as the profile of a farm's owner knows it. */
export function taxpayerOf({ profile = {}, emails }: Payer): Partial<TaxReturn> {
  const { name = '', phone = '', company = {} } = profile
  const [firstName = '', ...last] = name.trim().split(/\s+/)
  const lastName = last.join(' ')
  const street = (company.street ?? '').trim().split(/\s+/)
  // "Dlouhá 12/3"; a village has its number alone
  const houseNumber = /\d/.test(street.at(-1) ?? '') ? street.pop()! : ''
  const [streetNumber = '', orientationNumber = ''] = houseNumber.split('/')
  const [account = '', bankCode = ''] = (company.accountNumber ?? '').split('/')
  const [number = '', prefix = ''] = account.split('-').reverse()
  return {
    ...(lastName && { firstName, lastName, birthName: lastName }),
    phone,
    email: emails?.[0]?.address ?? '',
    vat: company.vat ?? '',
    cid: company.id ?? '',
    personType: LEGAL_FORM.test(company.name ?? '') ? 'P' : 'F',
    companyName: company.name ?? '',
    street: street.join(' '),
    streetNumber,
    orientationNumber,
    bankAccountNumber: number,
    bankAccountNumberPrefix: prefix,
    bankCode,
  }
}

/** Whether an owner on a property sheet is the farm: by its number, or by the name of whoever farms. */
export function isTaxpayer(owner: CadastralOwner, { cid, firstName, lastName }: Partial<TaxReturn>): boolean {
  const id = cuzkData.getCompanyId(owner)
  if (id) return id === cid
  return !!lastName && latinise(cuzkData.getFullName(owner)) === latinise(`${firstName} ${lastName}`)
}
