import { currentCaller, ownedWhere, type Selector, userIsInRoleOrIsCompanyAdmin } from '../../platform/data.ts'
import { getMachineList } from '../data/machineList.ts'
import { answer, publish } from '../../platform/server.ts'
import { allowedImplements, MImplements } from '../data/implementRecords.ts'
import { MImplementsApi } from '../data/implements.ts'
import { allowedMachines, Machines } from '../data/machineRecords.ts'
import { MachinesApi } from '../data/machines.ts'
import { kept } from '../data/ownership.ts'
import { Refusals } from '../data/refusals.ts'

const NAMED = { name: 1, type: 1, registration: 1, order: 1, company_id: 1, user_id: 1 } as const
const arranged = { sort: { order: 1, name: 1 } } as const

// one that was sold can still be asked for by its id: old work names it
const asked = (id: string | undefined, allowed: Selector) => ({ $and: [id ? { _id: id } : kept, allowed] })
publish(MachinesApi.PUB.ALL, id => Machines.find(asked(id, allowedMachines())))
publish(MachinesApi.PUB.ALL_LIST, () => Machines.find(kept, { fields: NAMED }))
publish(MImplementsApi.PUB.ALL, id => MImplements.find(asked(id, allowedImplements())))
publish(MImplementsApi.PUB.ALL_LIST, () => MImplements.find(kept, { fields: NAMED }))

answer(MachinesApi.getAllMachines, asked =>
  Machines.find(ownedWhere({ ...kept, ...(!asked?.all && allowedMachines()) }), arranged).fetch(),
)
answer(MachinesApi.getSelectOptions, ({ list } = {}) => Machines.getSelectOptions({ list }))
answer(MachinesApi.getBTESettings, ({ _id }) => Machines.getBTESettings(_id, currentCaller().userId))

answer(MImplementsApi.getAllImplements, asked => {
  const { all, not_use_role } = asked ?? {}
  if (not_use_role !== true && !userIsInRoleOrIsCompanyAdmin('machines.view')) Refusals.other()
  return MImplements.find(ownedWhere({ ...kept, ...(!all && allowedImplements()) }), arranged).fetch()
})

answer(getMachineList, asked => {
  const { companyBranches: branches } = (asked ?? {}) as { companyBranches?: unknown }
  const chosen = Array.isArray(branches) && branches.length > 0 && { company_branch_id: { $in: branches.map(String) } }
  const machines = Machines.find(ownedWhere({ ...kept, ...allowedMachines(), ...chosen }), arranged)
  return machines.map(({ _id, name }) => ({ value: _id, label: name }))
})
