/*
 * Finds, reads, saves and deletes contracts, looking stored ones up through `owned` or
 * `ownedWhere`. A save runs within `transact`: it reads the stored contract, joins contacts that
 * two people added, and writes what `edited` makes of the stored, sent and begun states. Removing
 * a contract also removes its attachments, through the hook at the end.
 */
import { pageOf } from '../../core/data/listRequest.ts'
import { edited, Failure, latinise, owned, ownedWhere, same } from '../../platform/data.ts'
import { answer, transact } from '../../platform/server.ts'
import { Attachments } from '../../widgets/data/attachments.ts'
import { type Contract, type ContractContact, Contracts, ContractsApi } from '../data/contracts.ts'
import { withoutEmpty, tidyContact } from '../data/tidy.ts'

const textOf = ({ name, number, contacts }: Contract) =>
  latinise([name, number, ...contacts.flatMap(one => [one.name, one.first_name, one.last_name])].join(' '))

answer(ContractsApi.getContracts, ({ search, ...page }) => {
  // Every word must occur somewhere in the text, in whatever order and also inside longer words.
  // An empty word, as a trailing space leaves, is found in every text.
  const words = latinise(search ?? '').split(/\s+/)
  const found = Contracts.find(ownedWhere()).fetch()
  return pageOf(
    found.filter(contract => words.every(word => textOf(contract).includes(word))),
    page,
  )
})

answer(ContractsApi.getContract, ({ _id }) => Contracts.findOne(owned(_id)))

answer(ContractsApi.submitContract, ({ _id, before, ...sent }) =>
  transact(() => {
    const values = { ...sent, contacts: sent.contacts.map(tidyContact) }
    if (!_id) return Contracts.findOne(Contracts.insert(values))!
    const stored = Contracts.findOne(owned(_id))
    if (!stored) throw new Failure(404, 'common.notFound')
    const contacts = before?.contacts !== undefined && together(stored.contacts, values.contacts, before.contacts ?? [])
    const [whole, began] = contacts
      ? [
          { ...values, contacts },
          { ...before, contacts: stored.contacts },
        ]
      : [values, before ?? undefined]
    Contracts.update(_id, { $set: edited(stored, whole, began) })
    return Contracts.findOne(_id)!
  }),
)

/** All parties when two people have only added some since one of them began; nothing when somebody must choose. */
function together(
  stored: readonly ContractContact[],
  sent: readonly ContractContact[],
  began: readonly ContractContact[],
): ContractContact[] | undefined {
  const isIn = (list: readonly ContractContact[]) => (party: ContractContact) =>
    list.some(other => same(withoutEmpty(other), withoutEmpty(party)))
  // A contact that either side changed or removed is missing from one list, so nothing is joined.
  // Begun with A, stored A and B, sent A and C give A, B, C; a B that both added stays single.
  if (!began.every(party => isIn(stored)(party) && isIn(sent)(party))) return undefined
  return [...stored, ...sent.filter(party => !isIn(stored)(party))]
}

answer(ContractsApi.deleteContract, ({ _id }) => {
  if (!Contracts.remove(owned(_id))) throw new Failure(404, 'common.notFound')
})

Contracts.after.remove.push(
  ({ _id }) => void Attachments.documents.remove({ 'meta.context': 'contract', 'meta.context_id': _id }),
)
