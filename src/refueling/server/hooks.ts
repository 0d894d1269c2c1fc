import { Companies } from '../../accounts/data/companies.ts'
import { getUserName } from '../../accounts/data/userNames.ts'
import { currentUser, getMachinesFromRoles, type User, Users } from '../../accounts/data/users.ts'
import { Activities, type Activity } from '../../activities/data/activityRecords.ts'
import { keepApart } from '../../activities/data/fuelOfActivity.ts'
import { type Machine, Machines } from '../../machines/data/machineRecords.ts'
import { Failure, same, type Selector, t } from '../../platform/data.ts'
import { PLACES, Refueling } from '../data/refueling.ts'
import { Changes } from './pairing.ts'
import { pairByKeys, spreadAll } from './sharing.ts'

// Whichever way work, machines, people and settings are saved, diesel is shared by what holds then: in the same transaction,
// unless that would be the work of years.

/** What decides about the litres of a work. */
const burning = (work: Activity | undefined) =>
  work && [
    work.machine_id,
    work.to_date,
    work.archived,
    work.planned,
    work.done,
    work.is_not_confirmed,
    work.activity_type === 'transport',
    work.distance,
    work.fuel,
    (work.land_areas ?? []).map(({ covered_area }) => covered_area),
  ]

function share(work: Activity, before?: Activity): void {
  if (before && same(burning(work), burning(before))) return
  const changes = new Changes()
  for (const { machine_id, to_date } of before ? [before, work] : [work])
    if (machine_id && isFollowed(machine_id, to_date))
      changes.add({ machine: { _id: machine_id }, trans_date: to_date })
  changes.spread()
}
/** A station has told of a filling after this work. */
const isFollowed = (machineId: string, time: Date) =>
  !!Refueling.findOne({ 'machine._id': machineId, trans_date: { $gte: time } }, { fields: { trans_date: 1 } })

Activities.after.insert.push(work => share(work))
Activities.after.update.push((work, before) => share(work, before))
Activities.after.remove.push(work => share(work))

Activities.before.update.push(keepApart)

const keysIn = (keys: readonly (string | undefined)[], places: readonly string[]): Selector[] =>
  places.map(place => ({ [place]: { $in: keys.filter(Boolean) } }))

function pairMachine({ _id, company_id, refueling_machine_pairing_key: key }: Machine, former?: string): void {
  if (company_id && (key || former))
    pairByKeys(company_id, { $or: [{ 'machine._id': _id }, ...keysIn([key, former], PLACES)] }, _id)
}
/** Whoever may change some machines alone takes no key from the others, and none of their fillings by it. */
function mustBeFree({ _id, company_id, refueling_machine_pairing_key: key }: Machine): void {
  const allowed = getMachinesFromRoles(currentUser())
  if (!allowed.length || !company_id || !key) return
  const holders = [
    ...Machines.distinct('_id', { company_id, refueling_machine_pairing_key: key }),
    ...Refueling.distinct('machine._id', { company_id, $or: keysIn([key], PLACES) }),
  ] as string[]
  if (holders.some(id => id !== _id && !allowed.includes(id))) throw new Failure(403, 'refueling.pairing.othersKey')
}
Machines.before.update.push((machine, before) => {
  if (machine.refueling_machine_pairing_key !== before.refueling_machine_pairing_key) mustBeFree(machine)
})
Machines.after.insert.push(machine => pairMachine(machine))
Machines.after.update.push((machine, before) => {
  const paired = ['refueling_machine_pairing_key', 'type', 'deleted'] as const
  if (paired.some(name => !same(machine[name], before[name])))
    pairMachine(machine, before.refueling_machine_pairing_key)
})

/** Two people of one key would leave it to chance which of them has filled up. */
function mustBeNoOthers({ _id, companyId, profile }: User): void {
  const key = profile?.refueling_user_pairing_key
  if (!key || !companyId) return
  const holding = { companyId, deleted: null, _id: { $ne: _id }, 'profile.refueling_user_pairing_key': key }
  const other = Users.findOne(holding)
  if (!other) return
  const message = t('refueling.pairing.keyInOther', { name: getUserName(other) })
  throw new Failure('refueling.pairing.keyInOther', message, [{ name: 'profile.refueling_user_pairing_key', message }])
}
Users.before.insert.push(mustBeNoOthers)
Users.before.update.push((person, before) => {
  if (person.profile?.refueling_user_pairing_key !== before.profile?.refueling_user_pairing_key) mustBeNoOthers(person)
})

Users.after.update.push(({ _id, companyId, profile, deleted }, before) => {
  const keys = [profile?.refueling_user_pairing_key, before.profile?.refueling_user_pairing_key]
  if (!companyId || !keys.some(Boolean) || (keys[0] === keys[1] && deleted === before.deleted)) return
  pairByKeys(companyId, { $or: [{ 'user._id': _id }, ...keysIn(keys, ['uk_driver', 'driver_evidence_number'])] })
})

Companies.after.update.push(({ _id, profile }, before) => {
  const threshold = ({ refueling_settings }: NonNullable<typeof profile>) =>
    refueling_settings?.merge_transactions_threshold ?? null
  if (threshold(profile ?? {}) !== threshold(before.profile ?? {})) spreadAll(_id)
})
