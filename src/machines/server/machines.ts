import { currentCaller, ownedWhere, type Selector, userIsInRoleOrIsCompanyAdmin } from '../../platform/data.ts'
import { getMachineList } from '../data/machineList.ts'
import { answer, publish } from '../../platform/server.ts'
import { allowedImplements, MImplements } from '../data/implementRecords.ts'
import { MImplementsApi } from '../data/implements.ts'
import { allowedMachines, Machines } from '../data/machineRecords.ts'
import { MachinesApi } from '../data/machines.ts'
import { notDeleted } from '../data/ownership.ts'
import { Refusals } from '../data/refusals.ts'

const only = (...names: string[]) => Object.fromEntries(names.map(name => [name, 1 as const]))
const NAMED = ['name', 'type', 'registration', 'order', 'company_id', 'user_id', 'deleted', 'default_driver_id']
const named = { fields: only(...NAMED) }
/** With the width, by which the area of past work is measured. */
const namedImplements = { fields: only(...NAMED, 'width') }
/** What the map draws and work is written down with: neither what a machine has cost nor when it is guarded. */
const shown = {
  fields: only(
    ...NAMED,
    'theme',
    'tracker_id',
    'company_branch_id',
    'department_id',
    'show_notice_offline_time',
    'speed_categories',
    'track_arrow_spacing',
    'fuel_cons',
    'm_implements',
    'inspection_due_date',
    'default_implement_id',
    'default_implement_type',
  ),
}
const mayKnowAll = () => userIsInRoleOrIsCompanyAdmin('machines.view')
const arranged = { sort: { order: 1, name: 1 } } as const

// old work names one that was sold: it stays in the lists of names, and can be asked for by its id
const asked = (id: string | undefined, allowed: Selector) => ({ $and: [id ? { _id: id } : notDeleted, allowed] })
publish(MachinesApi.PUB.ALL, id => Machines.find(asked(id, allowedMachines()), mayKnowAll() ? {} : shown))
publish(MachinesApi.PUB.ALL_LIST, () => Machines.find({}, named))
publish(MImplementsApi.PUB.ALL, id => MImplements.find(asked(id, allowedImplements())))
publish(MImplementsApi.PUB.ALL_LIST, () => MImplements.find({}, namedImplements))

// whoever grants others the right to a machine knows its name, and no more than his own roles let him see
answer(MachinesApi.getAllMachines, asked => {
  const { all, removed } = asked ?? {}
  const wanted = { ...(!removed && notDeleted), ...(!all && allowedMachines()) }
  return Machines.find(ownedWhere(wanted), { ...arranged, ...(all && named) }).fetch()
})
answer(MachinesApi.getSelectOptions, ({ list } = {}) => Machines.getSelectOptions({ list }, named))
answer(MachinesApi.getBTESettings, ({ _id }) => Machines.getBTESettings(_id, currentCaller().userId))

answer(MImplementsApi.getAllImplements, asked => {
  const { all, not_use_role } = asked ?? {}
  if (not_use_role !== true && !mayKnowAll()) Refusals.other()
  const isWhole = !all && mayKnowAll()
  const wanted = { ...notDeleted, ...(!all && allowedImplements()) }
  return MImplements.find(ownedWhere(wanted), { ...arranged, ...(!isWhole && namedImplements) }).fetch()
})

answer(getMachineList, asked => {
  const { companyBranches: branches } = (asked ?? {}) as { companyBranches?: unknown }
  const chosen = Array.isArray(branches) && branches.length > 0 && { company_branch_id: { $in: branches.map(String) } }
  const machines = Machines.find(ownedWhere({ ...notDeleted, ...allowedMachines(), ...chosen }), arranged)
  return machines.map(({ _id, name }) => ({ value: _id, label: name }))
})
