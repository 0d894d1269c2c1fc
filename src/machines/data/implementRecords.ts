/*
 * Holds the collection of implements together with the conditions on which of them a caller may
 * reach. For changes, the limits from his roles are joined to a condition on ownership or company,
 * while findByInspectionDueDate goes through securityQueryWrapper for the given user.
 */
import { currentUser, getImplementsFromRoles } from '../../accounts/data/users.ts'
import {
  collection,
  companyWiseIdQuery,
  type DocumentOf,
  type Options,
  securityQueryWrapper,
  type Selector,
} from '../../platform/data.ts'
import { dueOn } from './machineRecords.ts'
import { notDeleted, ownedNotDeleted } from './ownership.ts'
import { MImplementsSchema } from './schemas/implements.ts'
import { getRecordsTrackersQuery } from './trackerHistory.ts'

export { defaultImplements } from './schemas/implements.ts'
export { ScoutModes } from './tables/scoutModes.ts'

export function allowedImplements(): Selector {
  const ids = getImplementsFromRoles(currentUser())
  // No ids from the roles means no limit: the empty selector matches everything, so a change has
  // to join it with a condition on the owner.
  return ids.length ? { _id: { $in: ids } } : {}
}

/** What the caller may change of these implements: the farm's own that it still has, unless his roles name others. */
export const changeableImplements = (ids: string | readonly string[]): Selector => ({
  $and: [ownedNotDeleted(ids), allowedImplements()],
})

/** What machines pull or carry. Implements change only through the methods of `MImplementsApi`. */
export const MImplements = collection('Orvana.MImplements', MImplementsSchema, {
  indexes: ['company_id', 'user_id', 'tracker_id'],
  finders: {
    createNew: () => ({ fuel_cons: [] }),
    createFuelCons: () => ({}),
    getRecordsTrackersQuery,
    // Has to be called on the collection, as it reaches change through this. The conditions stand
    // in an $and because more than one may name _id, and a spread would keep just the last.
    updateOrder(id: string, order: number, user: { _id: string } | undefined) {
      return this.change(
        { $and: [companyWiseIdQuery(id, user?._id), notDeleted, allowedImplements()] },
        { $set: { order } },
      )
    },
    findByInspectionDueDate(date: Date, user: { _id: string }, options: Options = {}) {
      return this.find(securityQueryWrapper({ ...notDeleted, ...dueOn(date) }, user._id), options)
    },
  },
})

export type MImplement = DocumentOf<typeof MImplements>
