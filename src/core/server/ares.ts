import { join } from 'node:path'
import { Failure } from '../../platform/data.ts'
import { answer, settings } from '../../platform/server.ts'
import { companyNumber, getGovData, type GovData } from '../data/companyLookup.ts'
import { AresDataFetcher, companyIn, type Element, elementAt } from './aresFetcher.ts'

/** Host of the business register; without one the companies of the sample answers are known. */
const host = settings.aresUrl
const register = new AresDataFetcher(host, join(import.meta.dirname, 'ares'))

const textOf = (element: Element, name: string) => {
  const value = element[name]?.[0]
  return typeof value === 'string' ? value : ''
}

/** A company's VAT number is made of its own; a person's is not, and the register keeps it to itself. */
function vatNumber(company: Element): string {
  const paysVat = textOf(company, 'are:Priznaky_subjektu')[5] === 'A'
  const isPerson = /^10\d$/.test(textOf(elementAt(company, 'are:Pravni_forma'), 'dtt:Kod_PF'))
  return paysVat && !isPerson ? `CZ${textOf(company, 'are:ICO')}` : ''
}

export function govData(company: Element): GovData {
  const address = elementAt(company, 'are:Identifikace', 'are:Adresa_ARES')
  const part = (name: string) => textOf(address, `dtt:${name}`)
  const city = part('Nazev_obce')
  const number = [part('Cislo_domovni'), part('Cislo_orientacni')].filter(Boolean).join('/')
  // villages have no streets
  const street = `${part('Nazev_ulice') || part('Nazev_casti_obce') || city} ${number}`.trim()
  return {
    data: {
      name: textOf(company, 'are:Obchodni_firma'),
      address: {
        ruian: { formatted: [street, `${part('PSC')} ${city}`], data: { city, postal_code: part('PSC') } },
      },
    },
    vat: { data: { dic: vatNumber(company) } },
  }
}

/** That the register does not answer is neither our fault nor the caller's, and he is told so. */
async function asked(number: string) {
  try {
    return await register.fetch(number)
  } catch (error) {
    console.warn('The business register:', error)
    throw new Failure(503, 'common.businessRegisterDown')
  }
}

answer(getGovData, async typed => {
  const number = companyNumber(typed)
  if (!number) return undefined
  const company = companyIn(host ? await asked(number) : await register.fetchFromFile(number).catch(() => ({})))
  return company && govData(company)
})
