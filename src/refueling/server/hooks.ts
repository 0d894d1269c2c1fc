import { Companies } from '../../accounts/data/companies.ts'
import { Users } from '../../accounts/data/users.ts'
import { Activities, type Activity } from '../../activities/data/activityRecords.ts'
import { Machines } from '../../machines/data/machineRecords.ts'
import { same } from '../../platform/data.ts'
import { Refueling } from '../data/refueling.ts'
import { pairByKeys } from './pairing.ts'
import { spreadFuel } from './spreading.ts'

// Whichever way work, machines, people and settings are saved, diesel is shared by what holds then, in the same transaction.

/** What decides about the litres of a work. */
const burning = (work: Activity | undefined) =>
  work && [
    ...[work.machine_id, work.to_date, work.archived, work.planned, work.done, work.is_not_confirmed],
    ...[work.activity_type === 'transport', work.distance, work.fuel],
    (work.land_areas ?? []).map(({ covered_area }) => covered_area),
  ]

function share(work: Activity, before?: Activity): void {
  if (before && same(burning(work), burning(before))) return
  const times = new Map<string, Date[]>()
  for (const { machine_id, to_date } of before ? [before, work] : [work])
    if (machine_id) times.set(machine_id, [...(times.get(machine_id) ?? []), to_date])
  for (const [machineId, ends] of times) {
    const [from, to] = ends.sort((a, b) => a.getTime() - b.getTime())
    if (isFollowed(machineId, from!)) spreadFuel(machineId, from, to)
  }
}
/** A station has told of a filling after this work. */
const isFollowed = (machineId: string, time: Date) =>
  !!Refueling.findOne({ 'machine._id': machineId, trans_date: { $gte: time } }, { fields: { trans_date: 1 } })

Activities.after.insert.push(work => share(work))
Activities.after.update.push((work, before) => share(work, before))
Activities.after.remove.push(work => share(work))

Machines.after.insert.push(({ company_id, refueling_machine_pairing_key }) => {
  if (company_id && refueling_machine_pairing_key) pairByKeys(company_id)
})
Machines.after.update.push((machine, before) => {
  const paired = ['refueling_machine_pairing_key', 'name', 'registration', 'type', 'deleted'] as const
  const isKeyed = machine.refueling_machine_pairing_key || before.refueling_machine_pairing_key
  if (machine.company_id && isKeyed && paired.some(name => !same(machine[name], before[name])))
    pairByKeys(machine.company_id)
})

Users.after.update.push((user, before) => {
  const paired = ({ profile }: typeof user) => [profile?.refueling_user_pairing_key, profile?.name]
  const isKeyed = user.profile?.refueling_user_pairing_key || before.profile?.refueling_user_pairing_key
  if (user.companyId && isKeyed && !same(paired(user), paired(before))) pairByKeys(user.companyId)
})

Companies.after.update.push(({ _id, profile }, before) => {
  const threshold = ({ refueling_settings }: NonNullable<typeof profile>) =>
    refueling_settings?.merge_transactions_threshold ?? null
  if (threshold(profile ?? {}) === threshold(before.profile ?? {})) return
  for (const machineId of Refueling.distinct('machine._id', { company_id: _id }) as string[]) spreadFuel(machineId)
})
