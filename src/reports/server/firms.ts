import { ownerOfFarm } from '../../accounts/data/farmOwner.ts'
import type { CompanyItem } from '../../eagri/data/portal/companiesApi.ts'
import { companiesOf } from '../../eagri/data/portal/portalAccounts.ts'
import { numbersOf, ownFirmNamed } from '../../fields/data/ownFirms.ts'
import { answer } from '../../platform/server.ts'
import { FirmsApi } from '../data/firms.ts'

/** The farm's firm that is meant by the name of a user of land. The farmer may call it otherwise than the registry. */
export function firmNamed(name: string): Partial<CompanyItem> | undefined {
  const companies = companiesOf(ownerOfFarm())
  const own = ownFirmNamed(name)
  const numbers = numbersOf(name)
  return (
    companies.find(({ id }) => !!id && numbers.includes(id)) ?? companies.find(company => company.name === name) ?? own
  )
}

answer(FirmsApi.getFirms, chosen => {
  const named = chosen ? [firmNamed(chosen)] : companiesOf(ownerOfFarm())
  // their accounts at the ministry stay here
  const firms = named.flatMap(firm => {
    if (!firm) return []
    const { name, id, street, city, zip } = firm
    return { name, id, street, city, zip }
  })
  // whoever has only just begun has one all the same, which books are to ask the name of
  return firms.length || chosen ? firms : [{}]
})
