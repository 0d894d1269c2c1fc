import { owned, currentCaller, Failure } from '../../platform/data.ts'
import { answer, transact } from '../../platform/server.ts'
import { Machines } from '../../machines/data/machineRecords.ts'
import { colleague } from '../../accounts/data/colleagues.ts'
import { isDiesel, Refueling, RefuelingApi } from '../data/refueling.ts'
import { assign, Changes, pairByKeys } from './pairing.ts'

/** Fillings are a farm's, whoever of it asks. */
function myCompany(): string {
  const companyId = currentCaller().user?.companyId
  if (!companyId) throw new Failure(404, 'common.notFound')
  return companyId
}

answer(RefuelingApi.filterRefueling, ({ filter }) => Refueling.filterRefueling({ company_id: myCompany(), filter }))
answer(RefuelingApi.getDrivers, () => Refueling.getDrivers({ company_id: myCompany() }))
answer(RefuelingApi.getFuelStations, () => Refueling.getFuelStations({ company_id: myCompany() }))
answer(RefuelingApi.getFuelTypes, () => Refueling.getFuelTypes({ company_id: myCompany() }))
answer(RefuelingApi.getDieselName, () => Refueling.getFuelTypes({ company_id: myCompany() }).find(isDiesel))
answer(RefuelingApi.getPairingKeys, () => Refueling.getPairingKeys({ company_id: myCompany() }))

answer(RefuelingApi.resetMachineRefueling, ({ machine_id }) => {
  if (!Machines.findOne(owned(machine_id))) throw new Failure(404, 'common.notFound')
  undo({ machine_id }, filling => [undefined, filling.user])
})
answer(RefuelingApi.resetUserRefueling, ({ user_id }) => {
  colleague(user_id)
  undo({ user_id }, filling => [filling.machine, undefined])
})
answer(RefuelingApi.processCompanyRefueling, () => pairByKeys(myCompany()))
answer(RefuelingApi.processUserRefueling, ({ user_id }) => {
  colleague(user_id)
  pairByKeys(myCompany())
})

type Filling = ReturnType<typeof Refueling.getRefueling>[number]
function undo(
  whose: { machine_id?: string; user_id?: string },
  left: (filling: Filling) => [machine: Filling['machine'], user: Filling['user']],
): void {
  transact(() => {
    const changes = new Changes()
    for (const filling of Refueling.getRefueling({ company_id: myCompany(), ...whose }))
      assign(filling, ...left(filling), changes)
    changes.spread()
  })
}
