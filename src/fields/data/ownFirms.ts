import { ownerOfFarm } from '../../accounts/data/farmOwner.ts'
import { sortedInCzech } from '../../core/data/czech.ts'
import { companiesOf } from '../../eagri/data/portal/portalAccounts.ts'
import { ownedWhere } from '../../platform/data.ts'
import { Fields } from './fieldRecords.ts'
import { alive } from './validity.ts'

/** A firm as the land registry knows it. */
export interface LandUser {
  name: string
  /** Its registration number. */
  id: string | undefined
}

/**
 * The firms that the farm's own land is or was registered to, where the farmer keeps several; one that was renamed is still
 * one, and land that is only registered to a neighbour or to his wife makes no further one.
 */
export function ownFirms(): LandUser[] {
  if (companiesOf(ownerOfFarm()).length < 2) return []
  const own = ownedWhere({ ...alive, 'land_area.customer': { $ne: 1 } })
  const byNumber = new Map<string, LandUser>()
  const fields = Fields.find(own, { fields: { 'land_area.UZIVATEL': 1, former_users: 1 } }).frozen()
  // one that has passed on all its land still claims for the months before; what is said of one today holds
  const former = fields.flatMap(({ former_users = [] }) => former_users)
  for (const { UZIVATEL } of [...former, ...fields.map(({ land_area }) => land_area ?? {})]) {
    const { OBCHODNIJMENO: name, IC: id } = UZIVATEL ?? {}
    if (name) byNumber.set(id || name, { name, id })
  }
  // files that land is read from may name a firm without its number
  const firms = new Map([...byNumber.values()].map(firm => [firm.name, firm]))
  return firms.size > 1 ? sortedInCzech([...firms.values()], ({ name }) => name) : []
}
