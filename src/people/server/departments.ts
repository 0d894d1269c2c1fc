import { pageOf } from '../../core/data/listRequest.ts'
import { Failure, owned, ownedAlive, ownedWhere } from '../../platform/data.ts'
import { answer } from '../../platform/server.ts'
import { Departments, DepartmentsApi } from '../data/departments.ts'

answer(DepartmentsApi.findByFilters, asked => pageOf(Departments.find(ownedWhere({ archived: null })).fetch(), asked))

answer(DepartmentsApi.getById, ({ _id }) => {
  const found = Departments.findOne(owned(_id))
  if (!found) throw new Failure(404, 'common.notFound')
  return found
})

answer(DepartmentsApi.save, ({ _id, ...values }) => {
  if (_id) Departments.change(ownedAlive(_id), { $set: values })
  return Departments.findOne(_id ?? Departments.insert(values))!
})
