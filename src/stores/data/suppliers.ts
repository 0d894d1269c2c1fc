import {
  anything,
  as,
  collection,
  currentCaller,
  type DocumentOf,
  Failure,
  method,
  owned,
  ownedWhere,
  t,
} from '../../platform/data.ts'
import { SuppliersSchema } from './schemas/suppliers.ts'
import { onlyId } from './stores.ts'

/** Shared by the whole company, and deleted for good. */
export const Suppliers = collection('Orvana.Suppliers', SuppliersSchema, {
  indexes: ['company_id', 'user_id'],
  finders: { COLLECTION_NAME: 'Orvana.Suppliers' },
})
export type Supplier = DocumentOf<typeof Suppliers>

/** Whoever is signed in and lacks the right needn't be sent to the sign-in. */
function lacksRight(): void {
  if (currentCaller().userId) throw new Failure(601, 'common.unauthorized')
}
const mayNotSave = (): never => {
  lacksRight()
  throw new Failure('stores.edit.unauthorized', t('you_need_to_login_or_register_to_add_stores'))
}
const mayNotRemove = (): never => {
  lacksRight()
  throw new Failure(601, t('you_need_to_login_or_register_to_remove_store'))
}

export const SuppliersApi = {
  createOrUpdateSupplier: method('Orvana_Suppliers_SubmitSupplier', {
    args: [SuppliersSchema.pick('_id', 'name')],
    clean: true,
    may: 'stores.edit',
    refused: mayNotSave,
    run({ _id, name }): Supplier {
      if (_id) Suppliers.change(owned(_id), { $set: { name } })
      return Suppliers.findOne(_id ?? Suppliers.insert({ name }))!
    },
  }),
  removeSupplier: method('Orvana_Suppliers_DeleteSupplier', {
    args: [onlyId()],
    clean: true,
    may: 'stores.edit',
    refused: mayNotRemove,
    run({ _id }): void {
      if (!Suppliers.remove(owned(_id))) throw new Failure(404, 'common.notFound')
    },
  }),
  /** In spite of the spelling; callers know it by this name. */
  findAllSupliers: method('Orvana_Suppliers_FindAllSuppliers', {
    // callers send whatever they hold along
    args: [anything().optional()],
    may: 'stores.view',
    refused: mayNotRemove,
    on: 'server',
    gives: as<Supplier[]>(),
  }),
}

export const suppliersOfCaller = (): Supplier[] => Suppliers.find(ownedWhere(), { sort: { name: 1 } }).fetch()
