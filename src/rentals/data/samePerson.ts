import { latinise } from '../../platform/data.ts'
import { readBankAccount } from './bankAccount.ts'
import type { Rental, RentalLender } from './rentals.ts'

/** What somebody is known by, however it is written. */
export interface Identity {
  /** The birth number's digits. Some extracts have only the six of the date. */
  born?: string | undefined
  company?: string | undefined
  name?: string | undefined
}
type Named = Partial<Pick<RentalLender, 'name' | 'company_name' | 'personal_id' | 'company'>>

const TITLES = [
  'pan|pani|ing|arch|mgr|mga|bc|bca|mudr|mvdr|mddr|judr|phdr|rndr|pharmdr|paeddr|thdr|thlic|rsdr|dr|doc|prof',
  'csc|drsc|dis|bba|mba|mpa|msc|ph ?d|th ?d|ll ?m',
]
const title = new RegExp(`\\b(${TITLES.join('|')})\\b`, 'g')
const legalForms: [RegExp, string][] = [
  [/\bspolecnost s rucenim omezenym\b|\b(spol(ecnost)? )?s ?r ?o\b/g, 'sro'],
  [/\bakciova spolecnost\b|\ba ?s\b/g, 'as'],
  [/\bverejna obchodni spolecnost\b|\bv ?o ?s\b/g, 'vos'],
  [/\bkomanditni spolecnost\b|\bk ?s\b/g, 'ks'],
  [/\bzapsany spolek\b|\bz ?s\b/g, 'zs'],
]

/** The same for "Ing. Jan Novák, CSc." and "Novák Jan", and for "Agro, s. r. o." and "AGRO s.r.o.". */
export function plainName({ name, company_name }: Named): string {
  const words = latinise([name, company_name].filter(Boolean).join(' '))
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim()
  const formed = legalForms.reduce((text, [form, short]) => text.replace(form, short), words)
  return (formed.replace(title, ' ').trim() || formed).split(/\s+/).sort().join(' ')
}

const digits = (number: string | null | undefined) => (number ?? '').replace(/\D/g, '')

export const identityOf = (lender: Named): Identity => ({
  born: digits(lender.personal_id),
  company: digits(lender.company?.company_id).replace(/^0+/, ''),
  name: plainName(lender),
})

/**
 * Father and son have one name and two numbers, but each his account: with one account, too, a number was mistyped.
 * Where a number is missing, the account tells, and then the name.
 */
export function isSamePerson(one: Identity, other: Identity, haveOneAccount = false): boolean {
  const haveOneName = !!one.name && one.name === other.name
  const areAlike = haveOneAccount && haveOneName
  if (one.company && other.company) return one.company === other.company || areAlike
  if (one.born && other.born) {
    const [short, long] = [one.born, other.born].sort((a, b) => a.length - b.length) as [string, string]
    const isDateOnly = short.length === 6 && long.length > 6
    if (!isDateOnly || !long.startsWith(short)) return one.born === other.born || areAlike
  }
  return haveOneAccount || haveOneName
}

/** The same for an account with and without the zeros before its number. */
export function plainAccount({ bank_account_number: text }: Pick<Rental, 'bank_account_number'>): string {
  const account = readBankAccount(text)
  return account ? Object.values(account).join() : (text ?? '').replace(/\s/g, '')
}
