/*
 * Keeps what the insurance of machines costs and lets it be read, saved and removed. Both save and
 * remove ask mustBeChangeable about the machine before they write, and what they do to stored
 * prices is limited by owned. The order of pricesOf comes from two sorts: the query puts the
 * latest start first, then goes by name, and the array is sorted by the latest end. That second
 * sort is stable, so prices that end together keep the query's order.
 */
import {
  as,
  collection,
  date,
  type Doc,
  type DocumentOf,
  edited,
  Failure,
  free,
  method,
  number,
  owned,
  ownedWhere,
  record,
  text,
} from '../../platform/data.ts'
import { SchemaDefs } from '../../core/data/schemas/defs.ts'
import { mustBeChangeable } from './machineRecords.ts'
import { Refusals } from './refusals.ts'

const { user_id, company_id, created } = SchemaDefs.base()

const InsurancePriceSchema = record({
  _id: text().optional(),
  user_id,
  company_id,
  created,
  machine_id: text(),
  name: text().max(200).optional().label('machines.insurance.name'),
  /** CZK a month. */
  price: number().min(0).label('machines.insurance.price'),
  valid_from: date().label('machines.insurance.from'),
  /** Missing while nobody knows when it ends. */
  valid_to: date().optional().label('machines.insurance.to'),
}).period('valid_from', 'valid_to')

/** What the insurance of a machine costs. */
export const InsurancePrices = collection('Orvana.Machines.InsurancePrices', InsurancePriceSchema, {
  indexes: ['machine_id', 'company_id'],
})
export type InsurancePrice = DocumentOf<typeof InsurancePrices>

/** What an editor fills in; whose it is stays as it was. */
export const InsurancePriceForm = InsurancePriceSchema.pick(
  '_id',
  'machine_id',
  'name',
  'price',
  'valid_from',
  'valid_to',
)

export const InsurancePricesApi = {
  getByMachineId: method('Orvana_Machines_GetInsurancePricesByMachineId', {
    args: [record({ machine_id: text() })],
    clean: true,
    may: 'machines.view',
    on: 'server',
    gives: as<InsurancePrice[]>(),
  }),

  save: method('Orvana_Machines_SaveInsurancePrice', {
    args: [free<Doc<typeof InsurancePriceForm> & { before?: Partial<InsurancePrice> }>()],
    may: 'machines.edit',
    refused: Refusals.save,
    run({ before, ...sent }): string {
      const { _id, ...price } = InsurancePriceForm.clean(sent, { clearing: true })
      // Asked of the machine that was sent, before either the insert or the change, so it holds
      // for new prices too.
      mustBeChangeable(price.machine_id)
      if (!_id) return InsurancePrices.insert(price)
      const stored = InsurancePrices.findOne(owned(_id))
      // The sent machine_id may differ from the stored one, which moves the price to another
      // machine; both machines have to be changeable then.
      if (stored) mustBeChangeable(stored.machine_id)
      InsurancePrices.change(owned(_id), { $set: stored ? edited(stored, price, before) : price })
      return _id
    },
  }),

  remove: method('Orvana_Machines_DeleteInsurancePrice', {
    args: [record({ _id: text() })],
    clean: true,
    may: 'machines.edit',
    refused: Refusals.save,
    run({ _id }): void {
      const stored = InsurancePrices.findOne(owned(_id))
      // Asked while the stored price can still tell its machine. An id that isn't found skips this
      // and ends in the 404 below, as nothing is removed.
      if (stored) mustBeChangeable(stored.machine_id)
      if (!InsurancePrices.remove(owned(_id))) throw new Failure(404, 'common.notFound')
    },
  }),
}

/** An insurance without an end outlasts the others. */
export const endOfPrice = ({ valid_to }: InsurancePrice): number => valid_to?.getTime() ?? Number.MAX_SAFE_INTEGER

/** Those that hold the longest come first. */
export const pricesOf = (machine_id: string): InsurancePrice[] =>
  InsurancePrices.find(ownedWhere({ machine_id }), { sort: { valid_from: -1, name: 1 } })
    .fetch()
    .sort((a, b) => endOfPrice(b) - endOfPrice(a))
