import {
  as,
  collection,
  date,
  type Doc,
  type DocumentOf,
  Failure,
  free,
  method,
  number,
  owned,
  ownedWhere,
  record,
  text,
  unchangedSince,
} from '../../platform/data.ts'
import { SchemaDefs } from '../../core/data/schemas/defs.ts'
import { Machines } from './machineRecords.ts'
import { ownedKept } from './ownership.ts'
import { Refusals } from './refusals.ts'

const { user_id, company_id, created } = SchemaDefs.base()

const InsurancePriceSchema = record({
  _id: text().optional(),
  user_id,
  company_id,
  created,
  machine_id: text(),
  name: text().max(200),
  /** CZK a month. */
  price: number().min(0),
  valid_from: date(),
  /** Missing while nobody knows when it ends. */
  valid_to: date().optional(),
}).period('valid_from', 'valid_to')

/** What the insurance of a machine costs. */
export const InsurancePrices = collection('Orvana.Machines.InsurancePrices', InsurancePriceSchema, {
  indexes: ['machine_id', 'company_id'],
})
export type InsurancePrice = DocumentOf<typeof InsurancePrices>

const Sent = InsurancePriceSchema.pick('_id', 'machine_id', 'name', 'price', 'valid_from', 'valid_to')

export const InsurancePricesApi = {
  getByMachineId: method('Orvana_Machines_GetInsurancePricesByMachineId', {
    args: [record({ machine_id: text() })],
    clean: true,
    may: 'machines.view',
    on: 'server',
    gives: as<InsurancePrice[]>(),
  }),

  /** The whole record comes back from the form; whose it is stays as it was. */
  save: method('Orvana_Machines_SaveInsurancePrice', {
    args: [free<Doc<typeof Sent> & { before?: Partial<InsurancePrice> }>()],
    may: 'machines.edit',
    refused: Refusals.save,
    run({ before, ...sent }): string {
      const { _id, ...price } = Sent.clean(sent, { clearing: true })
      if (!Machines.findOne(ownedKept(price.machine_id))) throw new Failure(404, 'common.notFound')
      const stored = _id ? InsurancePrices.findOne(owned(_id)) : undefined
      if (!_id) return InsurancePrices.insert(price)
      if (stored) unchangedSince(stored, before, price)
      InsurancePrices.change(owned(_id), { $set: price })
      return _id
    },
  }),

  remove: method('Orvana_Machines_DeleteInsurancePrice', {
    args: [record({ _id: text() })],
    clean: true,
    may: 'machines.edit',
    refused: Refusals.save,
    run({ _id }): void {
      if (!InsurancePrices.remove(owned(_id))) throw new Failure(404, 'common.notFound')
    },
  }),
}

export const pricesOf = (machine_id: string): InsurancePrice[] =>
  InsurancePrices.find(ownedWhere({ machine_id }), { sort: { valid_from: -1, name: 1 } }).fetch()
