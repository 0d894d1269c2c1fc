import type { Company } from '../../accounts/data/companies.ts'
import { type Doc, same } from '../../platform/data.ts'
import { inPortions, transact } from '../../platform/server.ts'
import { Refueling, type Refuelling } from '../data/refueling.ts'
import { DeliveredSchema, type PROVIDER, STATUS } from '../data/schemas/refueling.ts'
import { change, Changes, pairing, PORTION, stateOf } from './pairing.ts'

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

/** Takes in a delivery of any size. */
export async function takeDelivery(company: Company, provider: Provider, delivered: Delivered[]): Promise<Taken> {
  const taken: Taken = { added: 0, changed: 0, same: 0 }
  for await (const portion of inPortions(delivered, PORTION)) {
    const { added, changed, same } = takeFillings(company, provider, portion)
    taken.added += added
    taken.changed += changed
    taken.same += same
  }
  return taken
}

/** Each filling is known by its station and its number there: what comes again changes nothing, or puts right what was. */
export function takeFillings(
  { _id: company_id, user_id }: Company,
  provider: Provider,
  delivered: Iterable<Delivered>,
): Taken {
  const taken: Taken = { added: 0, changed: 0, same: 0 }
  transact(() => {
    const pairOf = pairing(company_id)
    for (const { filling, cancelled, parsed, raw } of delivered) {
      const changes = new Changes()
      const told = { ...DeliveredSchema.clean(filling), parsed_value: parsed, raw_data: raw }
      const stored = Refueling.findOne({ company_id, provider, id_trans: told.id_trans })
      if (stored && (stored.status === STATUS.REVERTED) === !!cancelled && isSame(stored, told)) {
        taken.same++
        continue
      }
      const values = {
        ...told,
        ...(cancelled
          ? { status: STATUS.REVERTED, machine: undefined, user: undefined }
          : { status: STATUS.STORED, ...pairOf({ ...stored, ...told }) }),
      }
      if (stored) {
        change(stored, values, changes)
        taken.changed++
      } else {
        const owner = { company_id, user_id: user_id ?? company_id }
        const added = { ...values, ...owner, provider } as Refuelling
        Refueling.insert({ ...added, ...stateOf(added) })
        changes.add(added)
        taken.added++
      }
      changes.spread()
    }
  })
  return taken
}

const told = Object.keys(DeliveredSchema.fields) as (keyof Doc<typeof DeliveredSchema>)[]
const isSame = (stored: Refuelling, values: Partial<Refuelling>) =>
  told.every(name => same(stored[name] ?? null, values[name] ?? null))
