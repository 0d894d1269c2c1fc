import { Companies, type Company } from '../../../accounts/data/companies.ts'
import type { SystemSchemas } from '../../../accounts/data/schemas/companies.ts'
import { addDays } from '../../../core/data/dates.ts'
import { type Doc, t } from '../../../platform/data.ts'
import { asUser, unseal } from '../../../platform/server.ts'
import { Refueling } from '../../data/refueling.ts'
import { DeliveredSchema } from '../../data/schemas/refueling.ts'
import { type Delivered, type Taken, takeDelivery } from '../importing.ts'

/** What the systems that are asked know a farm by. */
export interface Accounts {
  evotech: Doc<typeof SystemSchemas.evotech>
  fuelomat: Doc<typeof SystemSchemas.fuelomat>
}
export type StationSystem = keyof Accounts

/** A system of filling stations. A real connection takes the place of the sample with `useStations`. */
export interface Stations<Account> {
  /** What a farm has filled up since, and what of it has been taken back. Fails when it doesn't know the account. */
  fillings(account: Account, since: Date): Promise<Delivered[]>
}

const connections: { [System in StationSystem]?: Stations<Accounts[System]> } = {}
export function useStations<System extends StationSystem>(
  system: System,
  connection: Stations<Accounts[System]>,
): void {
  Object.assign(connections, { [system]: connection })
}

/** A farm that connects its stations sees half a year. */
const FIRST = 183
/** Some fillings are told late, or are put right. */
const LATE = 21

type Faults = ReturnType<typeof DeliveredSchema.faults>
interface Refused {
  /** Its place among those that were delivered. */
  index: number
  id_trans: string | undefined
  faults: Faults
}

/** Those that can be used, and why the others can't. */
export function sound(delivered: readonly Delivered[]): { good: Delivered[]; refused: Refused[] } {
  const refused = delivered.flatMap(({ filling }, index) => {
    const faults = faultsOf(filling)
    return faults.length ? [{ index, id_trans: filling.id_trans, faults }] : []
  })
  const bad = new Set(refused.map(({ index }) => index))
  return { good: delivered.filter((_, index) => !bad.has(index)), refused }
}

function faultsOf(filling: Delivered['filling']): Faults {
  const faults = DeliveredSchema.faults(filling)
  // all that the machine does until then would count as its work
  const isAhead = !faults.length && DeliveredSchema.clean(filling).trans_date > addDays(new Date(), 1)
  return isAhead ? [{ name: 'trans_date', type: 'max', message: t('refueling.stations.ahead') }] : faults
}

/** Takes in what the farm has filled up since it was asked about last. */
export async function askFor(company: Company, system: StationSystem): Promise<Taken> {
  const stored = company.profile?.integrations?.[system]
  const connection = connections[system]
  if (!stored?.enabled || !connection) throw new Error('not connected')
  const last = Refueling.findOne(
    { company_id: company._id, provider: system },
    { sort: { trans_date: -1 }, fields: { trans_date: 1 } },
  )
  const since = last ? addDays(last.trans_date, -LATE) : addDays(new Date(), -FIRST)
  const password = 'password' in stored && stored.password ? { password: unseal(stored.password) } : {}
  const delivered = await asUser(company.user_id, () => connection.fillings({ ...stored, ...password }, since))
  const { good, refused } = sound(delivered)
  for (const { id_trans, faults } of refused)
    console.error(`${system}: filling ${id_trans} of farm ${company._id} can't be used:`, faults)
  return takeDelivery(company, system, good)
}

const connected = {
  evotech: () => Companies.getEvotechIntegrationCompanies(),
  fuelomat: () => Companies.getFuelomatIntegrationCompanies(),
}

/** One farm whose account is refused doesn't keep the others from theirs. */
export async function askForAll(system: StationSystem): Promise<void> {
  for (const company of connected[system]())
    await askFor(company, system).catch((error: unknown) =>
      console.error(`${system}: nothing was taken in for farm ${company._id}:`, String(error)),
    )
}
