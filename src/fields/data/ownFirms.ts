import { ownerOfFarm } from '../../accounts/data/farmOwner.ts'
import { sortedInCzech } from '../../core/data/czech.ts'
import { type DateLike, dayOf } from '../../core/data/dates.ts'
import { companiesOf } from '../../eagri/data/portal/portalAccounts.ts'
import { ownedWhere } from '../../platform/data.ts'
import { Fields } from './fieldRecords.ts'
import { blockOn, type OnBlock } from './pastLand.ts'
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
  // an ended field keeps the name that a firm had then, so these go first
  const fields = Fields.find(own, {
    fields: { 'land_area.UZIVATEL': 1, former_users: 1 },
    sort: { valid_to: -1 },
  }).frozen()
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

/** The numbers of all whom the registry knows by a name, or once did. */
export function numbersOf(name: string): string[] {
  const named = ['land_area', 'former_users'].map(of => ({ [`${of}.UZIVATEL.OBCHODNIJMENO`]: name }))
  const fields = Fields.find(ownedWhere({ $or: named }), { fields: { 'land_area.UZIVATEL': 1, former_users: 1 } })
  const users = fields.frozen().flatMap(({ land_area, former_users = [] }) => [land_area ?? {}, ...former_users])
  return [...new Set(users.flatMap(({ UZIVATEL }) => (UZIVATEL?.OBCHODNIJMENO === name && UZIVATEL.IC) || []))]
}

/** The farm's own firm that is meant by a name, be it a former one that a filter has kept. */
export function ownFirmNamed(name: string | undefined): LandUser | undefined {
  const firms = name ? ownFirms() : []
  const numbers = firms.length ? numbersOf(name!) : []
  return firms.find(firm => firm.name === name) ?? firms.find(({ id }) => !!id && numbers.includes(id))
}

/**
 * The user of land whom somebody asks for by the registry's number of him, else by his name. A firm that was renamed has all
 * that it had before.
 */
export function landUserAsked(name: string | undefined, eagriUserId?: string) {
  if (!name && !eagriUserId) return undefined
  const known: [key: 'IDUZIVATELE' | 'IC' | 'OBCHODNIJMENO', values: string[]][] = []
  if (eagriUserId) known.push(['IDUZIVATELE', [eagriUserId]])
  // files that land is read from may name a firm without its number
  else if (name) known.push(['IC', numbersOf(name)], ['OBCHODNIJMENO', [name]])
  const had = (of: string) => known.map(([key, values]) => ({ [`${of}.UZIVATEL.${key}`]: { $in: values } }))
  return {
    /** Land that is his, or was at any time. */
    ever: { $or: [...had('land_area'), ...had('former_users')] },
    /** Whether land was his on a day: it may have passed from one firm of the farm to another. */
    had(field: Readonly<OnBlock>, day: DateLike): boolean {
      const user = blockOn(field, dayOf(day))?.UZIVATEL
      return known.some(([key, values]) => values.includes(user?.[key] ?? ''))
    },
  }
}
