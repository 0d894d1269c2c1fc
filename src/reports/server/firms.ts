import { ownerOfFarm } from '../../accounts/data/farmOwner.ts'
import { companiesOf } from '../../eagri/data/portal/portalAccounts.ts'
import { answer } from '../../platform/server.ts'
import { FirmsApi } from '../data/firms.ts'

// their accounts at the ministry stay here
answer(FirmsApi.getFirms, () => {
  const firms = companiesOf(ownerOfFarm()).map(({ name, id, street, city, zip }) => ({ name, id, street, city, zip }))
  // whoever has only just begun has one all the same, which books are to ask the name of
  return firms.length ? firms : [{}]
})
