import { PaginationSchema } from '../../core/data/schemas/defs.ts'
import { as, collection, type DocumentOf, free, method, ownedAlive, record, text } from '../../platform/data.ts'
import { DepartmentsSchema } from './schemas/departments.ts'

export const Departments = collection('Orvana.Departments', DepartmentsSchema, { indexes: ['company_id', 'user_id'] })
export type Department = DocumentOf<typeof Departments>

/** What the editor holds; whose it is and since when is no matter of a form. */
export const DepartmentForm = DepartmentsSchema.pick('_id', 'name', 'code')

// everybody who writes down work chooses one, so every colleague may read them
export const DepartmentsApi = {
  findByFilters: method('Orvana_Departments_FindDepartmentsByFilters', {
    // what a record holds keeps its name, also when it is offered no more
    args: [PaginationSchema.extend({ held: text().optional() })],
    clean: true,
    may: 'signedIn',
    on: 'server',
    gives: as<{ items: Department[]; totalItems: number }>(),
  }),

  getById: method('Orvana_Departments_GetDepartmentById', {
    args: [record({ _id: text() })],
    may: 'signedIn',
    on: 'server',
    gives: as<Department>(),
  }),

  save: method('Orvana_Departments_SaveDepartment', {
    args: [DepartmentForm.extend({ before: free<{ name?: string; code?: string }>().optional() })],
    clean: true,
    may: 'enumerations.edit',
    on: 'server',
    gives: as<Department>(),
  }),

  /** It is offered no more; work that was booked to it keeps its name. */
  remove: method('Orvana_Departments_DeleteDepartment', {
    args: [record({ _id: text() })],
    may: 'enumerations.edit',
    run: ({ _id }) => void Departments.change(ownedAlive(_id), { $set: { archived: new Date() } }),
  }),
}
