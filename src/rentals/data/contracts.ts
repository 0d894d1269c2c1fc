/*
 * Stores contracts, works out when one ends, and declares the methods by which clients list, read,
 * submit and delete them. Reading and attached files' viewing ask for one permission, changes for
 * another, and both kinds of access to files look the contract up through its owner filter.
 */
import { PaginationSchema } from '../../core/data/schemas/defs.ts'
import { as, collection, type DocumentOf, free, method, owned, record, text } from '../../platform/data.ts'
import { attachesFiles } from '../../widgets/data/attachments.ts'
import { ContractsSchema, SentContractSchema } from './schemas/contracts.ts'

export const Contracts = collection('Orvana.Contracts', ContractsSchema, {
  grows: true,
  indexes: ['company_id', 'user_id'],
})
export type Contract = DocumentOf<typeof Contracts>
/** A contract that was ended holds no longer than that. */
export function contractEnd({ valid_to: last, end_date: ended }: Partial<Contract>): Date | null {
  // With one date missing the other decides, and with neither the result is null. Of two the
  // earlier wins: valid to 31 December but ended 30 June gives 30 June.
  if (!last || !ended) return last ?? ended ?? null
  return ended < last ? ended : last
}
export type ContractContact = Contract['contacts'][number]

attachesFiles('contract', {
  see: 'contracts.view',
  change: 'contracts.edit',
  record: id => Contracts.findOne(owned(id)),
})

const One = record({ _id: text() })
const seeing = { may: 'contracts.view', on: 'server' } as const
const editing = { may: 'contracts.edit', on: 'server' } as const

/**
 * In getContracts "on" must stay below the spread of seeing, or "server" would replace "reader".
 */
export const ContractsApi = {
  getContracts: method('Orvana_Rentals_GetContracts', {
    args: [PaginationSchema.extend({ search: text().max(200).optional() })],
    clean: true,
    ...seeing,
    on: 'reader',
    gives: as<{ items: Contract[]; totalItems: number }>(),
  }),
  getContract: method('Orvana_Rentals_GetContract', { args: [One], ...seeing, gives: as<Contract | undefined>() }),
  submitContract: method('Orvana_Rentals_SubmitContract', {
    args: [SentContractSchema.extend({ before: free<Partial<Contract>>().optional() })],
    clean: 'changes',
    ...editing,
    gives: as<Contract>(),
  }),
  deleteContract: method('Orvana_Rentals_DeleteContract', { args: [One], ...editing }),
}
