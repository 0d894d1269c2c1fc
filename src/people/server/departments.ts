/*
 * Answers the calls that list, read and save departments, each within the caller's farm. Deleted
 * ones stay in the store as archived: reading finds them, saving doesn't.
 */
import { pageOf } from '../../core/data/listRequest.ts'
import { Failure, owned, ownedAlive, ownedWhere, edited } from '../../platform/data.ts'
import { answer, transact } from '../../platform/server.ts'
import { Departments, DepartmentsApi } from '../data/departments.ts'

answer(DepartmentsApi.findByFilters, ({ held, ...asked }) => {
  // An archived department is offered only when its id comes as "held".
  const offered = ownedWhere({ $or: [{ archived: null }, ...(held ? [{ _id: held }] : [])] })
  return pageOf(Departments.find(offered).fetch(), asked)
})

answer(DepartmentsApi.getById, ({ _id }) => {
  const found = Departments.findOne(owned(_id))
  if (!found) throw new Failure(404, 'common.notFound')
  return found
})

answer(DepartmentsApi.save, ({ _id, before, ...values }) =>
  transact(() => {
    const known = Departments.findOne(_id && ownedAlive(_id))
    if (_id && !known) throw new Failure(404, 'common.notFound')
    if (!known) return Departments.findOne(Departments.insert(values))!
    // "before" is what the caller saw; edited() compares it with the record, so both must happen
    // in one transaction.
    Departments.update(_id, { $set: edited(known, values, before) })
    return Departments.findOne(_id)!
  }),
)
