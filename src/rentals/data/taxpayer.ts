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
    ...{ phone, email: emails?.[0]?.address ?? '', vat: company.vat ?? '', cid: company.id ?? '' },
    ...{ personType: company.name ? 'P' : 'F', companyName: company.name ?? '' },
    ...{ street: street.join(' '), streetNumber, orientationNumber },
    ...{ bankAccountNumber: number, bankAccountNumberPrefix: prefix, bankCode },
  }
}
