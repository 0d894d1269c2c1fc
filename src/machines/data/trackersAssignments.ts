import { Users } from '../../accounts/data/users.ts'
import {
  collection,
  currentCaller,
  type DocumentOf,
  Failure,
  method,
  publication,
  record,
  type Selector,
  t,
  text,
  userIsInGroup,
} from '../../platform/data.ts'
import { Refusals } from './refusals.ts'
import { TrackersAssignmentsSchema } from './schemas/trackerDevices.ts'
import { TrackerDevices } from './trackerDevices.ts'

const still = (now: Date): Selector => ({
  from: { $lte: now },
  $or: [{ to: { $in: [null, false] } }, { to: { $gte: now } }],
})

/** The caller and the owner of his company: either may hold the farm's units. */
export function holders(): string[] {
  const { userId, user } = currentCaller()
  return [userId, user?.companyOwnerId].filter(id => !!id) as string[]
}

/** Which customer holds which GPS unit. Its records are his for that time alone. */
export const TrackersAssignments = collection('Orvana.TrackersAssignments', TrackersAssignmentsSchema, {
  indexes: ['tracker_id', 'owner_id'],
  finders: {
    /** Units that the caller may put into a machine now. */
    getAssignedTrackersOptions() {
      const held = this.find({ owner_id: { $in: holders() }, ...still(new Date()) })
      return held.map(({ tracker_id }) => ({ value: tracker_id, label: tracker_id }))
    },
  },
})
export type TrackerAssignment = DocumentOf<typeof TrackersAssignments>

/**
 * One of these units, as it is written there. Pages show ids in capitals, and phones begin with one: whoever types what he
 * sees means the same unit.
 */
export const unitOf = (units: readonly string[], typed: string): string | undefined =>
  units.find(unit => unit === typed) ?? units.find(unit => unit.toLowerCase() === typed.toLowerCase())

/** The service's own people may try a unit that isn't assigned to anybody. */
export const canInsertArbitraryTracker = (): boolean => userIsInGroup('admins', 'sales', 'gpsAdmins')

/**
 * Whoever names another farm's unit would see where its machine drives. One that was never heard may be named ahead: it
 * becomes the farm's whose key it reports with.
 */
export function mustHoldTracker(trackerId: string | null | undefined, former: string | undefined): void {
  if (!trackerId || trackerId === former || canInsertArbitraryTracker()) return
  if (TrackersAssignments.getAssignedTrackersOptions().some(({ value }) => value === trackerId)) return
  if (!isKnown(trackerId)) return
  // people invent the ids of phones, and call them alike
  let number = 2
  while (isKnown(`${trackerId}-${number}`)) number++
  const free = `${trackerId}-${number}`
  throw new Failure('machines.tracker.notAssigned', t('machines.tracker.notAssigned', { free }))
}

const isKnown = (tracker_id: string): boolean =>
  !!(TrackersAssignments.findOne({ tracker_id }) ?? TrackerDevices.findOne({ tracker_id }))

/** Sales staff give units to their own customers alone. */
const isMyCustomer = (userId: string): boolean =>
  !!Users.findOne({ _id: userId, ownerId: currentCaller().userId ?? { $in: [] } })

const isStaff = (): boolean => userIsInGroup('admins', 'sales')

export const TrackersAssignmentsApi = {
  PUB: {
    ALL: publication('Orvana_TrackersAssignments_AllByUser', { may: 'signedIn' }),
    ADMIN_ALL: publication('Orvana_TrackersAssignments_All', { may: isStaff }),
  },

  canInsertArbitraryTracker: method('Orvana_User_CanInsertArbitraryTracker', {
    args: [],
    may: 'signedIn',
    run: canInsertArbitraryTracker,
  }),

  createOrUpdateAssignment: method('Orvana_TrackersAssignments_SubmitAssigment', {
    args: [TrackersAssignmentsSchema.pick('_id', 'tracker_id', 'owner_id', 'from', 'to')],
    may: isStaff,
    refused: Refusals.staff,
    run({ _id, to, ...given }) {
      const stored = _id ? TrackersAssignments.findOne(_id) : undefined
      if (_id && !stored) throw new Failure(404, 'common.notFound')
      const concerned = [given.owner_id, ...(stored ? [stored.owner_id] : [])]
      if (!userIsInGroup('admins') && !concerned.every(isMyCustomer)) Refusals.staff()
      mustBeFree({ _id, to, ...given })
      if (_id) TrackersAssignments.change(_id, { $set: { ...given, to: to ?? null } })
      else {
        const { userId, user } = currentCaller()
        TrackersAssignments.insert({ ...given, to, user_id: userId, company_id: user?.companyId })
      }
    },
  }),

  removeAssignment: method('Orvana_TrackersAssignments_RemoveAssignment', {
    args: [record({ user_id: text().optional(), _id: text().optional() })],
    may: () => userIsInGroup('admins', 'sales', 'gpsAdmins'),
    refused: Refusals.other,
    run({ _id }) {
      const stored = _id ? TrackersAssignments.findOne(_id) : undefined
      if (!stored) return
      const own = stored.user_id === currentCaller().userId && isMyCustomer(stored.owner_id)
      if (!own && !userIsInGroup('admins', 'gpsAdmins')) Refusals.other()
      TrackersAssignments.remove(stored._id)
    },
  }),
}

/** Two holders at one time would each see the other's rides. */
function mustBeFree({
  _id,
  tracker_id,
  from,
  to,
}: Pick<TrackerAssignment, 'tracker_id' | 'from' | 'to'> & { _id?: string | undefined }): void {
  const meanwhile = { ...(to && { from: { $lt: to } }), $or: [{ to: null }, { to: { $gt: from } }] }
  const taken = TrackersAssignments.findOne({ tracker_id, ...meanwhile, ...(_id && { _id: { $ne: _id } }) })
  if (taken) throw new Failure('machines.tracker.taken')
}
