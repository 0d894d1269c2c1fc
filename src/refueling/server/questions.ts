import { colleague } from '../../accounts/data/colleagues.ts'
import { getUserName } from '../../accounts/data/userNames.ts'
import { Users } from '../../accounts/data/users.ts'
import { addDays } from '../../core/data/dates.ts'
import { changeable, Machines, mustBeChangeable } from '../../machines/data/machineRecords.ts'
import { mustBeNoOthersKey } from '../../machines/data/machines.ts'
import { currentCaller, Failure, unchangedSince, userIsCompanyAdmin } from '../../platform/data.ts'
import { answer, transact } from '../../platform/server.ts'
import { isDiesel, Refueling, RefuelingApi } from '../data/refueling.ts'
import { assignAll, pairing } from './pairing.ts'

/** Fillings are a farm's, whoever of it asks. */
function myCompany(): string {
  const companyId = currentCaller().user?.companyId
  if (!companyId) throw new Failure(404, 'common.notFound')
  return companyId
}

/** Machines and people are called what they are called now; who is no longer known keeps the name of then. */
answer(RefuelingApi.filterRefueling, ({ filter }) => {
  const fillings = Refueling.filterRefueling({ company_id: myCompany(), filter })
  const idsOf = (whose: 'machine' | 'user') => [...new Set(fillings.flatMap(filling => filling[whose]?._id ?? []))]
  const machines = new Map(
    Machines.find({ _id: { $in: idsOf('machine') } }).map(({ _id, name, registration }) => [
      _id,
      { name, registration },
    ]),
  )
  const people = new Map(
    Users.find({ _id: { $in: idsOf('user') } }).map(user => [user._id, { name: getUserName(user) }]),
  )
  return fillings.map(({ machine, user, ...filling }) => ({
    ...filling,
    ...(machine && { machine: { ...machine, ...machines.get(machine._id) } }),
    ...(user && { user: { ...user, ...people.get(user._id) } }),
  }))
})
answer(RefuelingApi.getDrivers, () => Refueling.getDrivers({ company_id: myCompany() }))
answer(RefuelingApi.getFuelStations, () => Refueling.getFuelStations({ company_id: myCompany() }))
answer(RefuelingApi.getFuelTypes, () => Refueling.getFuelTypes({ company_id: myCompany() }))
answer(RefuelingApi.getDieselName, () => Refueling.getFuelTypes({ company_id: myCompany() }).find(isDiesel))
answer(RefuelingApi.getFilledUp, () => {
  const company_id = currentCaller().user?.companyId
  const lately = { trans_date: { $gte: addDays(new Date(), -90) } }
  return company_id ? (Refueling.distinct('machine._id', { company_id, ...lately }) as string[]) : []
})
answer(RefuelingApi.getPairingKeys, () => Refueling.getPairingKeys({ company_id: myCompany() }))

answer(RefuelingApi.moveKey, ({ from, to, key, before }) =>
  transact(() => {
    const give = (_id: string, refueling_machine_pairing_key: string | null, known: string | undefined) => {
      const machine = Machines.findOne(changeable(_id))
      if (machine) unchangedSince(machine, { refueling_machine_pairing_key: known })
      Machines.change(changeable(_id), { $set: { refueling_machine_pairing_key } })
    }
    give(from, null, before.from)
    mustBeNoOthersKey(key, to)
    give(to, key, before.to)
  }),
)

answer(RefuelingApi.moveUserKey, ({ from, to, key, before }) =>
  transact(() => {
    const give = (_id: string, refueling_user_pairing_key: string | undefined, known: string | undefined) => {
      const person = colleague(_id)
      if (userIsCompanyAdmin(person) && !userIsCompanyAdmin()) throw new Failure(601, 'accounts.people.byAdministrator')
      unchangedSince(person, { 'profile.refueling_user_pairing_key': known })
      Users.update(_id, { $set: { 'profile.refueling_user_pairing_key': refueling_user_pairing_key } })
    }
    give(from, undefined, before.from)
    give(to, key || undefined, before.to)
  }),
)

answer(RefuelingApi.resetMachineRefueling, ({ machine_id }) => {
  mustBeChangeable(machine_id)
  return assignAll({ company_id: myCompany(), 'machine._id': machine_id }, () => ({ user }) => ({
    machine: undefined,
    user,
  }))
})
answer(RefuelingApi.resetUserRefueling, ({ user_id }) => {
  colleague(user_id)
  return assignAll({ company_id: myCompany(), 'user._id': user_id }, () => ({ machine }) => ({
    machine,
    user: undefined,
  }))
})
const pairAll = (company_id: string) => assignAll({ company_id }, () => pairing(company_id))
answer(RefuelingApi.processCompanyRefueling, () => pairAll(myCompany()))
answer(RefuelingApi.processUserRefueling, ({ user_id }) => {
  colleague(user_id)
  return pairAll(myCompany())
})
