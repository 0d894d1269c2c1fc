/*
 * Removes a group by marking it as archived instead of deleting it.
 */
import { Failure, ownedAlive } from '../../platform/data.ts'
import { answer, transact } from '../../platform/server.ts'
import { FieldsGroups, FieldsGroupsApi } from '../data/fieldsGroups.ts'
import { leaveToFields } from '../data/groupsPassedOn.ts'

answer(FieldsGroupsApi.removeFieldsGroup, ({ _id }) =>
  transact(() => {
    const group = _id ? FieldsGroups.findOne(ownedAlive(_id)) : undefined
    if (!group) throw new Failure(404, 'common.notFound')
    // One moment serves both steps, so what leaveToFields is given matches the mark on the group.
    const archived = new Date()
    leaveToFields(group, archived)
    FieldsGroups.update(group._id, { $set: { archived } })
  }),
)
