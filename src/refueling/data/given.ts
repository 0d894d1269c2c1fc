// Nothing in this program calls what stands here: callers outside it do, by these names, and load this file for them. So
// neither the names nor what they are given and answer may change.
import type { Selector } from '../../platform/data.ts'
import { closesWork, Refueling as theRefueling } from './refueling.ts'
import { STATUS } from './schemas/refueling.ts'

interface Previous {
  company_id: string
  machine_id: string
  trans_date: Date
}

interface Asked {
  company_id: string
  machine_id?: string | undefined
  user_id?: string | undefined
  status?: string | readonly string[] | undefined
  /** A key of the station or a number from its records: both name a driver. */
  userKey?: string | undefined
}

function getRefueling({ company_id, machine_id, user_id, status, userKey }: Asked) {
  const conditions: Selector[] = [
    { company_id },
    machine_id ? { 'machine._id': machine_id } : {},
    user_id ? { 'user._id': user_id } : {},
    status ? { status: typeof status === 'string' ? status : { $in: [...status] } } : {},
    userKey ? { $or: [{ driver_evidence_number: userKey }, { uk_driver: userKey }] } : {},
  ]
  return theRefueling.find({ $and: conditions }, { sort: { trans_date: 1 } }).fetch()
}

export const Refueling = Object.assign(theRefueling, {
  getRefueling,
  findCompanyStoredAndPairedTransactions({ company_id }: { company_id: string }) {
    return getRefueling({ company_id, status: [STATUS.PAIRED, STATUS.STORED] })
  },
  findMachinePreviousRefueling({ company_id, machine_id, trans_date }: Previous) {
    const earlier = { company_id, 'machine._id': machine_id, trans_date: { $lt: trans_date }, ...closesWork }
    return theRefueling.findOne(earlier, { sort: { trans_date: -1 } })
  },
})
