import { Users } from '../../../accounts/data/users.ts'
import { Machines } from '../../data/machineRecords.ts'
import { notDeleted } from '../../data/ownership.ts'
import { TrackersAssignments } from '../../data/trackersAssignments.ts'

/** Each farm's units in small letters, which are remembered as a thousand of them report each second. */
const units = new Map<string, { named: Set<string>; alike: Map<string, string> }>()
for (const { after } of [TrackersAssignments, Machines])
  for (const hooks of [after.insert, after.update, after.remove]) hooks.push(() => units.clear())

function unitsOf(farm: string) {
  const known = units.get(farm)
  if (known) return known
  const owners = Users.distinct('_id', { companyId: farm })
  const held = TrackersAssignments.distinct('tracker_id', { owner_id: { $in: owners } }) as string[]
  const named = Machines.distinct('tracker_id', { company_id: farm, ...notDeleted }) as string[]
  // one that a machine names goes before one that was only heard
  const alike = new Map([...held, ...named].filter(Boolean).map(unit => [unit.toLowerCase(), unit]))
  const found = { named: new Set(named), alike }
  units.set(farm, found)
  return found
}

/** The farm's unit that a device means by an id in other capitals, or one that nobody knows yet. */
export function unitCalled(farm: string, told: string): string {
  const { named, alike } = unitsOf(farm)
  return named.has(told) ? told : (alike.get(told.toLowerCase()) ?? told)
}
