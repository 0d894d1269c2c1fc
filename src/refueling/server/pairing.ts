import { Users } from '../../accounts/data/users.ts'
import { getUserName } from '../../accounts/data/userNames.ts'
import { Machines } from '../../machines/data/machineRecords.ts'
import { same } from '../../platform/data.ts'
import { transact } from '../../platform/server.ts'
import { Refueling, type Refuelling } from '../data/refueling.ts'
import { type PairedMachine, STATUS } from '../data/schemas/refueling.ts'
import { faultOf, spreadFuel, takeBack, UNSHARED } from './spreading.ts'

/** Since when and until when a machine's fillings are others than before. */
export class Changes {
  private readonly spans = new Map<string, [from: Date, to: Date]>()

  add(machineId: string | undefined, time: Date): void {
    if (!machineId) return
    const [from, to] = this.spans.get(machineId) ?? [time, time]
    this.spans.set(machineId, [time < from ? time : from, time > to ? time : to])
  }
  spread(): void {
    for (const [machineId, span] of this.spans) spreadFuel(machineId, ...span)
  }
}

/**
 * Every filling belongs to the machine and to the person whose key it names, also an older one. What is no longer at the
 * farm keeps what it has filled up, as long as nobody else has its key.
 */
export function pairByKeys(company_id: string, fillings?: readonly Refuelling[]): void {
  transact(() => {
    const [machineOf, userOf] = [machinesByKey(company_id), usersByKey(company_id)]
    const changes = new Changes()
    for (const filling of fillings ?? Refueling.findCompanyStoredAndPairedTransactions({ company_id }))
      assign(filling, machineOf(filling), userOf(filling), changes)
    changes.spread()
  })
}

export function assign(
  filling: Refuelling,
  machine: PairedMachine | undefined,
  user: Refuelling['user'],
  changes: Changes,
): void {
  const isMoved = filling.machine?._id !== machine?._id || filling.machine?.type !== machine?.type
  if (!isMoved && same([filling.machine, filling.user], [machine, user])) return
  if (isMoved) {
    takeBack(filling)
    changes.add(filling.machine?._id, filling.trans_date)
    changes.add(machine?._id, filling.trans_date)
  }
  const unshared = isMoved && { ...UNSHARED, fuel_distribution_error: faultOf({ ...filling, machine }) }
  const status = machine ? STATUS.PAIRED : STATUS.STORED
  Refueling.direct.update(filling._id, { $set: { machine, user, status, ...unshared } })
}

type Keyed = Pick<Refuelling, 'uk_device' | 'device_number_plate' | 'device_evidence_number' | 'machine'>

function machinesByKey(company_id: string) {
  const known = new Map<string, PairedMachine | undefined>()
  return (refueling: Keyed): PairedMachine | undefined => {
    const keys = [refueling.uk_device, refueling.device_number_plate, refueling.device_evidence_number]
    const all = JSON.stringify(keys)
    if (!known.has(all)) known.set(all, shownMachine(Machines.getRefuelingMachine({ company_id, refueling })))
    const former = known.get(all) ? undefined : Machines.findOne(refueling.machine?._id)
    const isKept = former?.deleted && keys.includes(former.refueling_machine_pairing_key ?? '')
    return isKept ? refueling.machine : known.get(all)
  }
}
function shownMachine(machine: ReturnType<typeof Machines.findOne>): PairedMachine | undefined {
  if (!machine) return undefined
  const { _id, name, registration, type } = machine
  return { _id, ...(name && { name }), ...(registration && { registration }), ...(type && { type }) }
}

function usersByKey(company_id: string) {
  const people = Users.find({ companyId: company_id, 'profile.refueling_user_pairing_key': { $ne: null } }).fetch()
  // those who are still here come first
  people.sort((a, b) => Number(!!a.deleted) - Number(!!b.deleted))
  return ({ driver_evidence_number, uk_driver }: Refuelling) => {
    const keys = [driver_evidence_number, uk_driver].filter(Boolean)
    const person = people.find(({ profile }) => keys.includes(profile?.refueling_user_pairing_key ?? ''))
    return person && { _id: person._id, name: getUserName(person) }
  }
}
