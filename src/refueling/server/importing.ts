import type { Company } from '../../accounts/data/companies.ts'
import { type Doc, same } from '../../platform/data.ts'
import { transact } from '../../platform/server.ts'
import { Refueling, type Refuelling } from '../data/refueling.ts'
import { DeliveredSchema, DISTRIBUTION_ERROR, type PROVIDER, STATUS } from '../data/schemas/refueling.ts'
import { Changes, pairByKeys } from './pairing.ts'
import { takeBack, UNSHARED } from './spreading.ts'

export type Provider = (typeof PROVIDER)[keyof typeof PROVIDER]
/** A filling as a station's system tells it. */
export interface Delivered {
  filling: Doc<typeof DeliveredSchema>
  /** It was never made, or was taken back. */
  cancelled?: boolean | undefined
  /** As it came. */
  parsed?: Record<string, unknown>
  raw?: string
}
export interface Taken {
  added: number
  changed: number
  same: number
}

/** Each filling is known by its station and its number there: what comes again changes nothing, or puts right what was. */
export function takeFillings({ _id: company_id, user_id }: Company, provider: Provider, delivered: Delivered[]): Taken {
  const taken: Taken = { added: 0, changed: 0, same: 0 }
  transact(() => {
    const changes = new Changes()
    const open: string[] = []
    for (const { filling, cancelled, parsed, raw } of delivered) {
      const values = { ...DeliveredSchema.clean(filling), parsed_value: parsed, raw_data: raw }
      const stored = Refueling.findOne({ company_id, provider, id_trans: filling.id_trans })
      const isReverted = stored?.status === STATUS.REVERTED
      const state = cancelled ? { status: STATUS.REVERTED } : unpaired
      if (!stored) {
        const owner = { company_id, user_id: user_id ?? company_id }
        const id = Refueling.insert({ ...values, ...owner, provider, ...state })
        if (!cancelled) open.push(id)
        taken.added++
      } else if (isReverted === !!cancelled && isSame(stored, values)) taken.same++
      else {
        takeBack(stored)
        changes.add(stored.machine?._id, stored.trans_date)
        // the machine is found anew, since the key may be another one
        const free = { machine: undefined, user: undefined, fuel_distribution_error: undefined, ...UNSHARED }
        Refueling.direct.update(stored._id, { $set: { ...values, ...free, ...state } })
        if (!cancelled) open.push(stored._id)
        taken.changed++
      }
    }
    changes.spread()
    pairByKeys(company_id, Refueling.find({ _id: { $in: open } }, { sort: { trans_date: 1 } }).fetch())
  })
  return taken
}

const unpaired = { status: STATUS.STORED, fuel_distribution_error: DISTRIBUTION_ERROR.MISSING_MACHINE }

const told = Object.keys(DeliveredSchema.fields) as (keyof Doc<typeof DeliveredSchema>)[]
const isSame = (stored: Refuelling, values: Partial<Refuelling>) =>
  told.every(name => same(stored[name] ?? null, values[name] ?? null))
